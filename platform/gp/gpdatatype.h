// GPDataType: the base of every data type. A type is described by one record and made by name
// through a factory; it accepts values of its own name and what the overrides add.
//
//   class GPCityType final : public Object<GPDataType> { public: GPCityType() : Object(kCity) {} };
#pragma once

#include "platform/com/clone.h"
#include "platform/com/object.h"
#include "platform/gp/datatype.h"
#include "platform/text/string.h"

namespace qiro {

struct DataTypeInfo {
  const wchar_t* name = L"";         // "GPString"
  const wchar_t* displayName = L"";  // "String"
  CLSID valueClass;                  // of the values it makes
  CLSID typeClass;                   // of the type itself; null when it is made by name alone
};

class GPDataType : public IGPDataType, public IClone {
 public:
  using Interfaces = InterfaceList<IGPDataType, IClone>;

  explicit GPDataType(const DataTypeInfo& info) : info_(&info) {}
  GPDataType(const GPDataType&) = default;
  GPDataType& operator=(const GPDataType&) = default;

  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  HRESULT get_Name(BSTR* name) override;
  HRESULT get_DisplayName(BSTR* name) override;
  HRESULT get_ControlCLSID(IUID** control) override;
  HRESULT get_FullName(IName** name) override;
  HRESULT get_HelpFile(BSTR* file) override;
  HRESULT get_HelpContext(std::int32_t* context) override;
  HRESULT get_MetadataFile(BSTR* file) override;
  HRESULT CreateValue(const wchar_t* text, IGPValue** value) override;
  HRESULT ValidateDataType(IGPDataType* type, IGPMessage** message) override;
  HRESULT ValidateValue(IGPValue* value, IGPDomain* domain, IGPMessage** message) override;

  HRESULT Clone(IClone** clone) override;
  HRESULT Assign(IClone* source) override;
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override;  // of the same name
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) override;

 protected:
  // Whether a value that is no list, and not empty, can be one of this type.
  virtual bool AcceptsValue(IGPValue* value);
  virtual bool AcceptsDataType(IGPDataType* type);

  // ValidateValue for types that take certain kinds of values alone, whether or not they are empty.
  HRESULT ValidateKindOfValue(IGPValue* value, IGPDomain* domain, IGPMessage** message);

  // The value behind a parameter or variable; null for null.
  static HRESULT UnpackValue(IUnknown* element, IGPValue** value);
  // The standard message of a test, or a message without a fault. Answers S_OK, or S_FALSE for a fault.
  static HRESULT MakeValueErrorMessage(bool valid, IGPValue* value, IGPMessage** message);
  static HRESULT MakeDataTypeErrorMessage(bool valid, IGPDataType* type, IGPMessage** message);
  const DataTypeInfo& info() const { return *info_; }

 private:
  const DataTypeInfo* info_;
};

// The name of a data type; empty for none.
String dataTypeName(IGPDataType* type);
// Whether a type takes a value, whatever its domain says.
bool acceptsValue(IGPDataType* type, IGPValue* value);

}  // namespace qiro
