// GPTableViewBase: the base of table view values: a table's name or path as text, the element it stands
// for, a where clause, a set of object ids and the fields that are seen.
#pragma once

#include <memory>

#include "platform/gp/domain.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/layervalues.h"

namespace qiro {

class TableSource;

class GPTableViewBase : public GPValue,
                        public IGPTableView,
                        public IGPTableViewImpl,
                        public IGPValueExpression {
 public:
  using Interfaces = InterfaceList<IGPValue, IGPDescribe, IClone, IPersistStream, IXMLSerialize, IGPTableView,
                                   IGPTableViewImpl, IGPValueExpression>;
  explicit GPTableViewBase(REFCLSID classId, const wchar_t* dataType = L"");
  GPTableViewBase(const GPTableViewBase& other);
  GPTableViewBase& operator=(const GPTableViewBase& other);
  virtual ~GPTableViewBase();

  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  HRESULT IsEmpty(VARIANT_BOOL* empty) override;
  HRESULT Empty() override;
  HRESULT GetAsText(BSTR* text) override;
  // Becomes a copy of the table view that the framework knows by the text, else holds only the text.
  HRESULT SetAsText(const wchar_t* text, IGPMessage** message) override;
  HRESULT Describe(const wchar_t* name, VARIANT* value) override;

  HRESULT get_NameString(BSTR* name) override;
  HRESULT put_NameString(const wchar_t* name) override;
  HRESULT get_DETable(IDETable** element) override;
  HRESULT putref_DETable(IDETable* element) override;
  HRESULT get_FieldInfo(IGPFieldInfo** info) override;
  HRESULT putref_FieldInfo(IGPFieldInfo* info) override;
  HRESULT get_WhereClause(BSTR* clause) override;
  HRESULT put_WhereClause(const wchar_t* clause) override;
  HRESULT get_FIDSet(IFIDSet** ids) override;
  HRESULT putref_FIDSet(IFIDSet* ids) override;
  HRESULT AddToFIDSet(std::int32_t id) override;
  HRESULT get_OriginalDE(IDETable** element) override;

  HRESULT get_Resolved(VARIANT_BOOL* resolved) override;
  HRESULT put_Resolved(VARIANT_BOOL) override { return S_OK; }
  HRESULT ResolveValue(IGPVariableManager* variables, IGPValue** value) override;
  HRESULT GetVariableNames(IStringArray** names) override;
  HRESULT get_Variables(IArray** variables) override;
  HRESULT putref_Variables(IArray*) override { return S_OK; }
  HRESULT GetAsText(IGPVariableManager* variables, BSTR* text) override;

  HRESULT Assign(IClone* source) override;
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override;
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, BOOL clearDirty) override;
  HRESULT Serialize(IXMLSerializeData* data) override;
  HRESULT Deserialize(IXMLSerializeData* data) override;

 protected:
  // Shows the element as it was set, with the fields that the field information leaves.
  void ModifyFields();

 private:
  String name_;
  ComPtr<IDETable> element_;
  std::unique_ptr<TableSource> source_;
};

class GPTableViewTypeBase : public GPDataType, public IGPTableViewType, public IGxFilterInfo {
 public:
  using Interfaces = InterfaceList<IGPDataType, IClone, IGPTableViewType, IGxFilterInfo>;
  using GPDataType::GPDataType;

  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  HRESULT CreateValue(const wchar_t* text, IGPValue** value) override;
  HRESULT ValidateValue(IGPValue* value, IGPDomain* domain, IGPMessage** message) override;
  HRESULT get_OpenGxObjectFilters(IArray** filters) override;
  HRESULT get_SaveGxObjectFilters(IArray** filters) override { return get_OpenGxObjectFilters(filters); }

 protected:
  bool AcceptsDataType(IGPDataType* type) override;
  bool AcceptsValue(IGPValue* value) override;
};

}  // namespace qiro
