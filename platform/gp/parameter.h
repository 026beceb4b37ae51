// Parameters of a tool, the schema of their outputs, and the variables of a model.
#pragma once

#include "platform/com/classid.h"
#include "platform/com/dispatch.h"
#include "platform/gp/datatype.h"
#include "platform/gp/domain.h"

namespace qiro {

// The fixed underlying type keeps these four bytes wide, which get_Direction relies on when it
// writes through a pointer.
enum qiroGPParameterDirection : std::int32_t {
  qiroGPParameterDirectionInput = 0,
  qiroGPParameterDirectionOutput = 1
};
enum qiroGPParameterType : std::int32_t {
  qiroGPParameterTypeRequired = 0,
  qiroGPParameterTypeOptional = 1,
  qiroGPParameterTypeDerived = 2,
};

struct IGPEnvironmentManager;
// Declared ahead because IGPSchema takes a pointer to it before its definition.
struct IGPParameter;

// What the output of a tool will look like, told before it runs.
struct IGPSchema : IUnknown {
  static constexpr GUID iid = "{0F6A3E0B-5B5C-4C7A-9F93-5D2E7B1C8A01}"_guid;
  virtual HRESULT get_CloneDependency(VARIANT_BOOL* clone) = 0;
  virtual HRESULT put_CloneDependency(VARIANT_BOOL clone) = 0;
  // UpdateSchema gives the output a path only when one is generated, so this has to be put before
  // that call to count there.
  virtual HRESULT get_GenerateOutputCatalogPath(VARIANT_BOOL* generate) = 0;
  virtual HRESULT put_GenerateOutputCatalogPath(VARIANT_BOOL generate) = 0;
  // Gives the output its description (and its path, when one is generated) from the other parameters.
  virtual HRESULT UpdateSchema(IGPParameter* output, IArray* parameters, IGPEnvironmentManager* environments,
                               const wchar_t* toolName) = 0;
};
inline constexpr CLSID CLSID_GPSchema = "{A7F5C1D2-6B3E-4F8A-9C0D-1E2B3A4C5D03}"_guid;

// The reading side of a parameter. IGPParameterEdit, the writing side, does not derive from it, so
// whoever holds one reaches the other through QueryInterface and not by a cast.
struct IGPParameter : IUnknown {
  static constexpr GUID iid = "{40EF6D06-4E62-4B3D-98E6-85F7A0607730}"_guid;
  // As with other BSTR results in COM, the caller frees the string; interface pointers that the
  // getters below return are released by the caller.
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_DisplayName(BSTR* name) = 0;
  virtual HRESULT get_Direction(qiroGPParameterDirection* direction) = 0;
  virtual HRESULT get_DataType(IGPDataType** type) = 0;
  virtual HRESULT get_ParameterType(qiroGPParameterType* type) = 0;
  // Dependencies are given as names of parameters, not as pointers to them.
  virtual HRESULT get_ParameterDependencies(IEnumBSTR** names) = 0;  // null when there are none
  virtual HRESULT get_Domain(IGPDomain** domain) = 0;
  // VARIANT_TRUE is -1, so the answer is to be compared with VARIANT_FALSE and not with 1.
  virtual HRESULT get_Enabled(VARIANT_BOOL* enabled) = 0;
  virtual HRESULT get_Value(IGPValue** value) = 0;
  virtual HRESULT get_ControlCLSID(IUID** control) = 0;
  virtual HRESULT get_DefaultEnvironmentName(BSTR* name) = 0;
  virtual HRESULT get_DisplayOrder(std::int32_t* order) = 0;
  virtual HRESULT get_Altered(VARIANT_BOOL* altered) = 0;
  virtual HRESULT get_HasBeenValidated(VARIANT_BOOL* validated) = 0;
};
// Adds to the end of IGPParameter. Its 14 methods follow the three of IUnknown in slots 3 to 16,
// so get_Category has slot 17. A method put into the base would move this one and break callers
// that are already built.
struct IGPParameter2 : IGPParameter {
  using Base = IGPParameter;
  // The ids of IGPSchema, IGPParameter3, IGPParameterEdit2 and IGPParameterEdit3 differ from this
  // one only in the last digit. A new interface needs an id of its own, or QueryInterface cannot
  // tell the two apart.
  static constexpr GUID iid = "{0F6A3E0B-5B5C-4C7A-9F93-5D2E7B1C8A02}"_guid;
  virtual HRESULT get_Category(BSTR* category) = 0;
};
// Base leads from here to IGPParameter2 and from there to IGPParameter, which names none and ends
// the chain.
struct IGPParameter3 : IGPParameter2 {
  using Base = IGPParameter2;
  static constexpr GUID iid = "{0F6A3E0B-5B5C-4C7A-9F93-5D2E7B1C8A03}"_guid;
  virtual HRESULT get_ChoiceList(IGPChoiceList** choices) = 0;
  virtual HRESULT get_Managed(VARIANT_BOOL* managed) = 0;
  virtual HRESULT get_Schema(IGPSchema** schema) = 0;
  virtual HRESULT get_SymbologyLayer(BSTR* layer) = 0;
};

// The setters stand in the order of the getters of IGPParameter, with AddDependency after them.
struct IGPParameterEdit : IUnknown {
  static constexpr GUID iid = "{41EA73EE-8C7F-4EC8-BF00-1C5B11EF781D}"_guid;
  virtual HRESULT put_Name(const wchar_t* name) = 0;
  virtual HRESULT put_DisplayName(const wchar_t* name) = 0;
  virtual HRESULT put_Direction(qiroGPParameterDirection direction) = 0;
  // By the COM convention putref_ sets a reference to the object itself. put_ParameterDependencies
  // and put_ControlCLSID take interface pointers too, though they are named put_.
  virtual HRESULT putref_DataType(IGPDataType* type) = 0;
  virtual HRESULT put_ParameterType(qiroGPParameterType type) = 0;
  virtual HRESULT put_ParameterDependencies(IEnumBSTR* names) = 0;
  virtual HRESULT putref_Domain(IGPDomain* domain) = 0;
  virtual HRESULT put_Enabled(VARIANT_BOOL enabled) = 0;
  virtual HRESULT putref_Value(IGPValue* value) = 0;
  virtual HRESULT put_ControlCLSID(IUID* control) = 0;
  virtual HRESULT put_DefaultEnvironmentName(const wchar_t* name) = 0;
  virtual HRESULT put_DisplayOrder(std::int32_t order) = 0;
  virtual HRESULT put_Altered(VARIANT_BOOL altered) = 0;
  virtual HRESULT put_HasBeenValidated(VARIANT_BOOL validated) = 0;
  // Takes a single name, without an enumerator. There is no call that removes one; for that the
  // whole list is put again with put_ParameterDependencies.
  virtual HRESULT AddDependency(const wchar_t* name) = 0;
};
// AddDependency makes the base one method longer than IGPParameter, so put_Category has slot 18
// where get_Category has 17.
struct IGPParameterEdit2 : IGPParameterEdit {
  using Base = IGPParameterEdit;
  static constexpr GUID iid = "{0F6A3E0B-5B5C-4C7A-9F93-5D2E7B1C8A04}"_guid;
  virtual HRESULT put_Category(const wchar_t* category) = 0;
};
struct IGPParameterEdit3 : IGPParameterEdit2 {
  using Base = IGPParameterEdit2;
  static constexpr GUID iid = "{0F6A3E0B-5B5C-4C7A-9F93-5D2E7B1C8A05}"_guid;
  virtual HRESULT putref_ChoiceList(IGPChoiceList* choices) = 0;
  virtual HRESULT put_Managed(VARIANT_BOOL managed) = 0;
  virtual HRESULT putref_Schema(IGPSchema* schema) = 0;
  virtual HRESULT put_SymbologyLayer(const wchar_t* layer) = 0;
};
inline constexpr CLSID CLSID_GPParameter = "{31D06F12-3F00-47F8-A657-3A2E4EA85FE2}"_guid;

// Unlike a parameter, a variable is read and written through the same interface.
struct IGPVariable : IUnknown {
  static constexpr GUID iid = "{91290E84-B518-43E3-8E7A-9EE8E0CEF5C9}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT put_Name(const wchar_t* name) = 0;
  // Changes to the copy do not reach the variable until it is handed back with putref_Value.
  virtual HRESULT get_Value(IGPValue** value) = 0;  // a copy of the value
  virtual HRESULT putref_Value(IGPValue* value) = 0;
  virtual HRESULT get_DataType(IGPDataType** type) = 0;
  virtual HRESULT putref_DataType(IGPDataType* type) = 0;
  virtual HRESULT get_Derived(VARIANT_BOOL* derived) = 0;
  virtual HRESULT put_Derived(VARIANT_BOOL derived) = 0;
};
inline constexpr CLSID CLSID_GPVariable = "{A7F5C1D2-6B3E-4F8A-9C0D-1E2B3A4C5D02}"_guid;

// The variables that a text such as "%name%" is filled from.
struct IGPVariableManager : IUnknown {
  static constexpr GUID iid = "{FA365292-DB48-438A-860C-3CC58BF5B43A}"_guid;
  // S_FALSE passes SUCCEEDED, so a caller that tests only for failure takes an unknown name for a
  // found one. Compare with S_OK before using the value.
  virtual HRESULT FindVariable(const wchar_t* name, IGPValue** value) = 0;  // S_FALSE when unknown
  virtual HRESULT putref_Enclosing(IGPVariableManager* manager) = 0;
  virtual HRESULT Reset(std::int32_t flags) = 0;
};

// The variables come with each call that fills something in, so none have to be set on the
// expander beforehand.
struct IInlineVariableExpander : IUnknown {
  static constexpr GUID iid = "{CAAFCC67-8CD1-4EFC-B226-CAD47311A8CC}"_guid;
  virtual HRESULT Expand(const wchar_t* text, IGPVariableManager* variables, BSTR* expanded) = 0;
  // Needs no variables, so the names in a text can be collected before there is a manager that
  // knows them.
  virtual HRESULT GetVariableNames(const wchar_t* text, IStringArray** names) = 0;
  virtual HRESULT ResolveValue(IGPValue* value, IGPVariableManager* variables, IGPValue** resolved) = 0;
};
inline constexpr CLSID CLSID_InlineVariableExpander = "{A0BD1DD1-D912-41AF-BA32-A11ABF3A4EC9}"_guid;

}  // namespace qiro
