// GPParameterBase: the base of tool parameters: name, data type, value, domain, dependencies, state.
//
// Copying the object shares the objects it holds; Assign and Clone copy them (but for data types and
// model variables, which are always shared).
#pragma once

#include <vector>

#include "platform/com/clone.h"
#include "platform/com/object.h"
#include "platform/com/stream.h"
#include "platform/gp/parameter.h"
#include "platform/text/bstring.h"
#include "platform/xml/xmlserialize.h"

namespace qiro {

// Describes one tool parameter in private fields that readers reach through the getters and
// editors through the put_, putref_ and AddDependency methods. A derived class supplies object
// identity and reference counting. It gets at the stored state through the public methods and a
// few protected helpers, since the fields are private. Streams go through Load and Save, XML
// through Serialize and Deserialize. A change flag runs beside the fields, and IsDirty reports it.
class GPParameterBase : public IGPParameter3,
                        public IGPParameterEdit3,
                        public IClone,
                        public IPersistStream,
                        public IXMLSerialize {
 public:
  using Interfaces = InterfaceList<IGPParameter3, IGPParameterEdit3, IClone, IPersistStream, IXMLSerialize>;

  // One override answers for all five interface bases. Being pure, these three also keep this
  // class from being created by itself.
  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  HRESULT get_Name(BSTR* name) override;
  HRESULT get_DisplayName(BSTR* name) override;
  HRESULT get_Direction(qiroGPParameterDirection* direction) override;
  HRESULT get_DataType(IGPDataType** type) override;
  HRESULT get_ParameterType(qiroGPParameterType* type) override;
  HRESULT get_ParameterDependencies(IEnumBSTR** names) override;
  HRESULT get_Domain(IGPDomain** domain) override;
  HRESULT get_Enabled(VARIANT_BOOL* enabled) override;
  HRESULT get_Value(IGPValue** value) override;
  // S_FALSE passes SUCCEEDED, so a caller must test for S_OK or a null pointer before using the
  // control.
  HRESULT get_ControlCLSID(IUID** control) override;  // S_FALSE and null for none
  HRESULT get_DefaultEnvironmentName(BSTR* name) override;
  HRESULT get_DisplayOrder(std::int32_t* order) override;
  HRESULT get_Altered(VARIANT_BOOL* altered) override;  // never for a managed parameter
  HRESULT get_HasBeenValidated(VARIANT_BOOL* validated) override;
  HRESULT get_Category(BSTR* category) override;
  HRESULT get_ChoiceList(IGPChoiceList** choices) override;
  HRESULT get_Managed(VARIANT_BOOL* managed) override;
  HRESULT get_Schema(IGPSchema** schema) override;
  HRESULT get_SymbologyLayer(BSTR* layer) override;

  HRESULT put_Name(const wchar_t* name) override;
  HRESULT put_DisplayName(const wchar_t* name) override;
  HRESULT put_Direction(qiroGPParameterDirection direction) override;
  HRESULT putref_DataType(IGPDataType* type) override;
  HRESULT put_ParameterType(qiroGPParameterType type) override;
  HRESULT put_ParameterDependencies(IEnumBSTR* names) override;
  HRESULT putref_Domain(IGPDomain* domain) override;
  HRESULT put_Enabled(VARIANT_BOOL enabled) override;
  HRESULT putref_Value(IGPValue* value) override;
  HRESULT put_ControlCLSID(IUID* control) override;
  HRESULT put_DefaultEnvironmentName(const wchar_t* name) override;
  HRESULT put_DisplayOrder(std::int32_t order) override;
  HRESULT put_Altered(VARIANT_BOOL altered) override;
  HRESULT put_HasBeenValidated(VARIANT_BOOL validated) override;
  HRESULT AddDependency(const wchar_t* name) override;  // empty names are ignored
  HRESULT put_Category(const wchar_t* category) override;
  HRESULT putref_ChoiceList(IGPChoiceList* choices) override;
  HRESULT put_Managed(VARIANT_BOOL managed) override;
  HRESULT putref_Schema(IGPSchema* schema) override;
  HRESULT put_SymbologyLayer(const wchar_t* layer) override;

  // A derived class with state of its own, or one that must clone as itself, has to override this.
  HRESULT Clone(IClone** clone) override;  // always a parameter of the framework's own class
  HRESULT Assign(IClone* source) override;
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override;

  // Both answers are success codes, so compare the result with S_OK; SUCCEEDED would hold for an
  // unchanged parameter too.
  HRESULT IsDirty() override { return modified_ ? S_OK : S_FALSE; }
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, BOOL clearDirty) override;
  HRESULT GetSizeMax(ULARGE_INTEGER*) override { return S_OK; }
  HRESULT Serialize(IXMLSerializeData* data) override;
  HRESULT Deserialize(IXMLSerializeData* data) override;

 protected:
  void SetModified(bool modified) { modified_ = modified; }
  // Leaves the change flag alone: a derived class that wants the removal to count as a change
  // calls SetModified(true) as well.
  void EmptyParamDependencies() { dependencies_.clear(); }
  HRESULT SerializeParamDependencies(IXMLSerializeData* data);
  HRESULT DeserializeParamDependencies(IXMLSerializeData* data);

 private:
  // The version comes from the caller. A stream is read in the order it was written, so a field
  // added to saveFields needs its counterpart at the same place here.
  HRESULT loadFields(IStream* stream, short version);
  HRESULT saveFields(IStream* stream, short version, BOOL clearDirty);

  String name_;
  String displayName_;
  String category_;
  qiroGPParameterDirection direction_ = qiroGPParameterDirectionInput;
  ComPtr<IGPDataType> dataType_;
  qiroGPParameterType type_ = qiroGPParameterTypeRequired;
  // Holds names only, with no pointers to the parameters meant, so it neither keeps those alive
  // nor follows a change of name.
  std::vector<String> dependencies_;
  ComPtr<IGPDomain> domain_;
  ComPtr<IGPChoiceList> choices_;
  // The only flag that starts as true: a new parameter is an enabled, required input.
  VARIANT_BOOL enabled_ = VARIANT_TRUE;
  ComPtr<IGPValue> value_;
  CLSID control_;
  String environment_;
  std::int32_t displayOrder_ = -1;
  // The stored flag can differ from what get_Altered answers, because managed_ overrules it there.
  VARIANT_BOOL altered_ = VARIANT_FALSE;
  VARIANT_BOOL validated_ = VARIANT_FALSE;
  VARIANT_BOOL managed_ = VARIANT_FALSE;
  ComPtr<IGPSchema> schema_;
  String symbologyLayer_;
  // Belongs to saving and is what IsDirty reads; altered_ is a property of the parameter itself.
  bool modified_ = false;
};

}  // namespace qiro
