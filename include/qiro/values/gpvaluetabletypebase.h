// GPValueTableTypeBase: the base of value table types: a data type, a width, a name and a control for
// every column. A value is tested cell by cell; a single value as a table of one column.
#pragma once

#include <vector>

#include "platform/gp/gpdatatype.h"
#include "platform/text/bstring.h"

namespace qiro {

class GPValueTableTypeBase : public GPDataType, public IGPValueTableType {
 public:
  using Interfaces = InterfaceList<IGPDataType, IClone, IGPValueTableType>;
  using GPDataType::GPDataType;

  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  HRESULT get_Count(std::int32_t* count) override;
  HRESULT get_DataType(std::int32_t index, IGPDataType** type) override;
  HRESULT get_Width(std::int32_t index, std::int32_t* width) override;
  HRESULT get_DisplayName(std::int32_t index, BSTR* name) override;
  // A width of 0 becomes 20.
  HRESULT AddDataType(IGPDataType* type, const wchar_t* displayName, std::int32_t width,
                      IUID* control) override;
  HRESULT RemoveDataType(std::int32_t index) override;
  HRESULT get_ControlCLSID(std::int32_t index, IUID** control) override;
  virtual HRESULT Clear();

  using GPDataType::get_ControlCLSID;
  using GPDataType::get_DisplayName;
  HRESULT get_FullName(IName** name) override;  // lists the columns
  HRESULT CreateValue(const wchar_t* text, IGPValue** value) override;
  HRESULT ValidateDataType(IGPDataType* type, IGPMessage** message) override;
  HRESULT ValidateValue(IGPValue* value, IGPDomain* domain, IGPMessage** message) override;

  HRESULT Assign(IClone* source) override;  // adds the source's columns behind its own
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override;

 private:
  struct Column {
    ComPtr<IGPDataType> type;
    String displayName;
    std::int32_t width = 20;
    ComPtr<IUID> control;
  };
  const Column* columnAt(std::int32_t index) const;

  std::vector<Column> columns_;
};

}  // namespace qiro
