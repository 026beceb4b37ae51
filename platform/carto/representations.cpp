// Representation classes, kept with their rules in the workspace of their feature class. A feature's own
// exceptions lie in its override field, as a stored set of properties.
#include "platform/carto/representation.h"

#include "platform/com/answer.h"
#include "platform/com/array.h"
#include "platform/com/createinstance.h"
#include "platform/com/propertyset.h"
#include "platform/com/stream.h"
#include "platform/com/valueobject.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/table.h"
#include "platform/geodatabase/workspace.h"
#include "platform/text/objectstream.h"
#include "platform/text/told.h"

namespace qiro {
namespace {

// Together with a class's name, this is the key under which its properties are stored, so another
// value here would no longer find what is already kept.
constexpr const wchar_t* kind = L"representation";
constexpr const wchar_t* ruleProperty = L"RuleIDField";
constexpr const wchar_t* overrideProperty = L"OverrideField";
constexpr const wchar_t* requireProperty = L"RequireShapeOverride";
constexpr const wchar_t* rulesProperty = L"Rules";
constexpr const wchar_t* attributesProperty = L"GraphicAttributes";
constexpr const wchar_t* shapeOverride = L"Shape";

// The result of GetProperty is not checked, since Rules and GraphicAttributes are stored only when
// given; a missing property leaves the value as it was constructed.
Variant propertyOf(IPropertySet* properties, const wchar_t* name) {
  Variant value;
  properties->GetProperty(name, value.out());
  return value;
}

// What a representation class is, read from its workspace.
struct Kept {
  ComPtr<IWorkspace> workspace;
  std::wstring name;
  // Name of the feature class, by which get_FeatureClass opens it in the workspace.
  std::wstring table;
  ComPtr<IPropertySet> properties;
};

// Throws when the workspace cannot keep properties or gives none for this name, so it is called
// inside answer.
Kept readKept(const ComPtr<IWorkspace>& workspace, const std::wstring& name) {
  Kept kept{workspace, name, {}, nullptr};
  BString table;
  const auto keeper = query<IWorkspaceKeptProperties>(workspace);
  if (!keeper) throw E_FAIL;
  check(keeper->GetProperties(kind, name.c_str(), kept.properties.out(), table.out()));
  kept.table = table.view();
  return kept;
}

// The exceptions of one feature.
class Representation final : public Object<IRepresentation> {
 public:
  Representation(std::int32_t field, ComPtr<IPropertySet> overrides)
      : field_(field), overrides_(std::move(overrides)) {}

  HRESULT RemoveShapeOverride() override {
    // Works on the set in memory; the feature learns of it in UpdateFeature. That Shape may not be
    // there is no failure.
    if (overrides_) overrides_->RemoveProperty(shapeOverride);
    return S_OK;
  }
  // Writes the exceptions for overridesIn to read later: the property set saved into a stream, or
  // null when there are none, which overridesIn takes for no exceptions again.
  HRESULT UpdateFeature(IFeature* feature) override {
    if (!feature) return E_POINTER;
    // Without an override field there is nowhere to write, which counts as success.
    if (field_ < 0) return S_OK;
    std::int32_t count = 0;
    if (overrides_) RETURN_IF_FAILED(overrides_->get_Count(&count));
    // A set emptied by RemoveShapeOverride is stored as null, not as an empty set, so the feature
    // looks like one that never had exceptions.
    if (count == 0) return feature->put_Value(field_, Variant::null());
    ComPtr<IStream> stream;
    RETURN_IF_FAILED(CreateMemoryStream(stream.out()));
    RETURN_IF_FAILED(SaveObject(overrides_.get(), stream.get(), 0));
    return feature->put_Value(field_, Variant(query<IUnknown>(stream).get()));
  }

 private:
  std::int32_t field_;
  ComPtr<IPropertySet> overrides_;  // null for none
};

// Only a byte array holds stored exceptions. Null, or a value never read because there is no
// field, gives a null set.
ComPtr<IPropertySet> overridesIn(const Variant& value) {
  if (value.vt != (VT_ARRAY | VT_UI1)) return nullptr;
  std::int32_t lower = 0, upper = -1;
  void* data = nullptr;
  ComPtr<IStream> stream;
  ComPtr<IPropertySet> overrides;
  check(SafeArrayGetLBound(value.parray, 1, &lower));
  check(SafeArrayGetUBound(value.parray, 1, &upper));
  check(CreateMemoryStream(stream.out()));
  check(SafeArrayAccessData(value.parray, &data));
  // Both bounds are inclusive: 0 and 99 make 100 bytes. The result is checked only after the array
  // is released, since a throw in between would leave it locked.
  const HRESULT copied =
      query<IMemoryBlob>(stream)->ImportFromMemory(data, static_cast<ULONG>(upper - lower + 1), 0);
  SafeArrayUnaccessData(value.parray);
  check(copied);
  check(LoadObject(overrides, stream.get()));
  return overrides;
}

// Holds the properties read for it, so that the field names can be told without opening the class.
// Name and workspace are fixed: their setters answer E_NOTIMPL.
class RepresentationClassName final : public Object<IRepresentationClassName, IDatasetName, IName> {
 public:
  explicit RepresentationClassName(Kept kept) : kept_(std::move(kept)) {
    const auto name = told(kept_.workspace, &IDataset::get_FullName);
    workspaceName_ = query<IWorkspaceName>(name);
  }

  HRESULT get_RuleIDFieldName(BSTR* name) override {
    return answerText(propertyOf(kept_.properties.get(), ruleProperty).text().view(), name);
  }
  HRESULT get_OverrideFieldName(BSTR* name) override {
    return answerText(propertyOf(kept_.properties.get(), overrideProperty).text().view(), name);
  }

  HRESULT get_Name(BSTR* name) override { return answerText(kept_.name, name); }
  HRESULT put_Name(const wchar_t*) override { return E_NOTIMPL; }
  HRESULT get_Type(qiroDatasetType* type) override { return answerValue(qiroDTRepresentationClass, type); }
  HRESULT get_Category(BSTR* category) override { return answerText(L"Representation Class", category); }
  HRESULT put_Category(const wchar_t*) override { return E_NOTIMPL; }
  HRESULT get_WorkspaceName(IWorkspaceName** workspace) override { return workspaceName_.copyTo(workspace); }
  HRESULT putref_WorkspaceName(IWorkspaceName*) override { return E_NOTIMPL; }
  HRESULT get_SubsetNames(IEnumDatasetName** names) override {
    return enumerate<IEnumDatasetName, IDatasetName>({}).copyTo(names);
  }
  HRESULT put_NameString(const wchar_t*) override { return E_NOTIMPL; }
  HRESULT get_NameString(BSTR* text) override { return get_Name(text); }
  HRESULT Open(IUnknown** object) override;

 private:
  Kept kept_;
  ComPtr<IWorkspaceName> workspaceName_;
};

// The opened class. Its answers come from kept_, which readKept filled; the feature class itself
// is opened anew for each call that needs it.
class RepresentationClass final : public Object<IRepresentationClass, IDataset> {
 public:
  explicit RepresentationClass(Kept kept) : kept_(std::move(kept)) {}

  HRESULT get_RuleIDFieldIndex(std::int32_t* index) override { return fieldIndex(ruleProperty, index); }
  HRESULT get_OverrideFieldIndex(std::int32_t* index) override { return fieldIndex(overrideProperty, index); }
  HRESULT get_FeatureClass(IFeatureClass** featureClass) override {
    return query<IFeatureWorkspace>(kept_.workspace)->OpenFeatureClass(kept_.table.c_str(), featureClass);
  }
  HRESULT get_Rules(IUnknown** rules) override { return part(rulesProperty, rules); }
  HRESULT get_GraphicAttributes(IUnknown** attributes) override {
    return part(attributesProperty, attributes);
  }
  HRESULT get_RequireShapeOverride(VARIANT_BOOL* require) override {
    return answerBool(propertyOf(kept_.properties.get(), requireProperty).boolean(), require);
  }
  // The map context is not used. Without an override field the value stays empty, overridesIn
  // gives null, and the representation has no exceptions and writes nothing in UpdateFeature.
  HRESULT GetRepresentation(IFeature* feature, IUnknown*, IRepresentation** representation) override {
    if (!feature || !representation) return E_POINTER;
    *representation = nullptr;
    return answer([&] {
      std::int32_t field = -1;
      Variant value;
      check(get_OverrideFieldIndex(&field));
      if (field >= 0) check(feature->get_Value(field, value.out()));
      return make<Representation>(field, overridesIn(value)).copyTo(representation);
    });
  }

  HRESULT get_Name(BSTR* name) override { return answerText(kept_.name, name); }
  HRESULT get_BrowseName(BSTR* name) override { return get_Name(name); }
  HRESULT put_BrowseName(const wchar_t*) override { return E_NOTIMPL; }
  HRESULT get_FullName(IName** name) override { return make<RepresentationClassName>(kept_).copyTo(name); }
  HRESULT get_Type(qiroDatasetType* type) override { return answerValue(qiroDTRepresentationClass, type); }
  HRESULT get_Category(BSTR* category) override { return answerText(L"Representation Class", category); }
  HRESULT get_Workspace(IWorkspace** workspace) override { return kept_.workspace.copyTo(workspace); }
  HRESULT get_Subsets(IEnumDataset** subsets) override {
    return enumerate<IEnumDataset, IDataset>({}).copyTo(subsets);
  }
  HRESULT CanCopy(VARIANT_BOOL* can) override { return answerBool(false, can); }
  HRESULT CanDelete(VARIANT_BOOL* can) override { return answerBool(true, can); }
  HRESULT CanRename(VARIANT_BOOL* can) override { return answerBool(false, can); }
  HRESULT Copy(const wchar_t*, IWorkspace*, IDataset**) override { return E_NOTIMPL; }
  // Puts null in place of the properties under this kind and name. The feature class and its two
  // fields are not touched.
  HRESULT Delete() override {
    return query<IWorkspaceKeptProperties>(kept_.workspace)
        ->PutProperties(kind, kept_.name.c_str(), nullptr, nullptr);
  }
  HRESULT Rename(const wchar_t*) override { return E_NOTIMPL; }

 private:
  // Turns a stored field name into its present index, so a shifted field order does no harm. It
  // opens the feature class each time; a caller in a loop does better to keep the index.
  HRESULT fieldIndex(const wchar_t* property, std::int32_t* index) {
    ComPtr<IFeatureClass> featureClass;
    if (!index) return E_POINTER;
    RETURN_IF_FAILED(get_FeatureClass(featureClass.out()));
    return featureClass->FindField(propertyOf(kept_.properties.get(), property).text(), index);
  }
  HRESULT part(const wchar_t* property, IUnknown** object) {
    return ComPtr<IUnknown>(propertyOf(kept_.properties.get(), property).object()).copyTo(object);
  }

  Kept kept_;
};

// Reads the properties again instead of using those in kept_, so changes since the name was made
// count, and a class no longer kept fails here. Defined this late because RepresentationClass must
// be complete.
HRESULT RepresentationClassName::Open(IUnknown** object) {
  if (!object) return E_POINTER;
  *object = nullptr;
  return answer([&] {
    const auto opened = make<RepresentationClass>(readKept(kept_.workspace, kept_.name));
    return opened->QueryInterface(IUnknown::iid, reinterpret_cast<void**>(object));
  });
}

// putref_Workspace must come first: the other methods get at the stored properties through keeper,
// which throws without a workspace that keeps them.
class RepresentationExtension final : public Object<IRepresentationWorkspaceExtension, IWorkspaceExtension> {
 public:
  HRESULT putref_Workspace(IWorkspace* workspace) override {
    workspace_ = workspace;
    return query<IWorkspaceKeptProperties>(workspace) ? S_OK : E_FAIL;
  }

  HRESULT get_HasRepresentations(IFeatureClass* featureClass, VARIANT_BOOL* has) override {
    return answer([&] { return answerBool(!namesFor(featureClass).empty(), has); });
  }
  HRESULT get_RepresentationClassNames(IFeatureClass* featureClass, IEnumDatasetName** names) override {
    if (!names) return E_POINTER;
    *names = nullptr;
    return answer([&] {
      std::vector<ComPtr<IDatasetName>> found;
      // One class that cannot be read ends the listing, and names stays null.
      for (const std::wstring& name : namesFor(featureClass)) {
        found.push_back(make<RepresentationClassName>(readKept(workspace_, name)));
      }
      return enumerate<IEnumDatasetName>(std::move(found)).copyTo(names);
    });
  }
  HRESULT CreateRepresentationClass(IFeatureClass* featureClass, const wchar_t* name,
                                    const wchar_t* ruleIdField, const wchar_t* overrideField,
                                    VARIANT_BOOL requireShapeOverride, IUnknown* rules,
                                    IUnknown* graphicAttributes, IRepresentationClass** made) override {
    if (!featureClass || !name || !made) return E_POINTER;
    *made = nullptr;
    return answer([&] {
      // Both fields must exist before anything is written. A null name is looked up as empty text,
      // and index starts at -1 to mean not found.
      for (const wchar_t* field : {ruleIdField, overrideField}) {
        std::int32_t index = -1;
        check(featureClass->FindField(field ? field : L"", &index));
        if (index < 0) throw Failure{E_INVALIDARG, L"The feature class has no such field for drawing rules."};
      }
      const auto properties = create<IPropertySet>(CLSID_PropertySet);
      if (!properties) throw E_FAIL;
      check(properties->SetProperty(ruleProperty, Variant(ruleIdField)));
      check(properties->SetProperty(overrideProperty, Variant(overrideField)));
      // Any VARIANT_BOOL other than VARIANT_FALSE counts as true, so 1 is stored like -1.
      check(properties->SetProperty(requireProperty, Variant(requireShapeOverride != VARIANT_FALSE)));
      if (rules) check(properties->SetProperty(rulesProperty, Variant(rules)));
      if (graphicAttributes) check(properties->SetProperty(attributesProperty, Variant(graphicAttributes)));
      // The feature class's dataset name is stored alongside, and namesFor searches by the same
      // datasetNameOf; if the two differed, new classes would not be listed.
      check(keeper()->PutProperties(kind, name, datasetNameOf(featureClass).c_str(), properties.get()));
      // Built from what the workspace now keeps, as Open does, and not from the properties put
      // together above.
      return make<RepresentationClass>(readKept(workspace_, name)).copyTo(made);
    });
  }

 private:
  ComPtr<IWorkspaceKeptProperties> keeper() const {
    auto keeper = query<IWorkspaceKeptProperties>(workspace_);
    if (!keeper) throw Failure{E_FAIL, L"The drawing rules belong to no workspace yet."};
    return keeper;
  }
  std::vector<std::wstring> namesFor(IFeatureClass* featureClass) {
    ComPtr<IStringArray> names;
    std::int32_t count = 0;
    check(keeper()->GetNames(kind, datasetNameOf(featureClass).c_str(), names.out()));
    check(names->get_Count(&count));
    std::vector<std::wstring> result;
    for (std::int32_t i = 0; i < count; ++i) {
      BString name;
      check(names->get_Element(i, name.out()));
      result.emplace_back(name.view());
    }
    return result;
  }

  ComPtr<IWorkspace> workspace_;
};

// Finds names that no representation class of the output's workspace has.
class RepresentationNaming final : public Object<IRepresentationNaming> {
 public:
  // Must come before get_OutputName, which fails without a workspace. A feature class that gives
  // none is refused with E_INVALIDARG.
  HRESULT putref_FeatureClass(IFeatureClass* featureClass) override {
    workspace_ = workspaceOf(featureClass);
    return workspace_ ? S_OK : E_INVALIDARG;
  }
  HRESULT get_OutputName(const wchar_t* name, BSTR* outputName) override {
    const auto keeper = query<IWorkspaceKeptProperties>(workspace_);
    if (!name || !outputName) return E_POINTER;
    if (!keeper) return E_FAIL;
    const KeptError quiet;  // the last one is not there
    // A name is taken if properties can be read for it; any failure counts as free. The table name
    // is not wanted, hence the null.
    const auto isTaken = [&](const String& candidate) {
      ComPtr<IPropertySet> properties;
      return SUCCEEDED(keeper->GetProperties(kind, candidate, properties.out(), nullptr));
    };
    String free(name);
    // The number is added to the given name, not to the last candidate: if Roads and Roads_1 are
    // taken, the answer is Roads_2, not Roads_1_2. A free name comes back unchanged.
    for (int number = 1; isTaken(free); ++number) free = String::formatted(L"%s_%d", name, number);
    return answerText(free.view(), outputName);
  }

 private:
  ComPtr<IWorkspace> workspace_;
};

// The category is registered too, so that the extension can be found among those of workspaces;
// the naming class has only its class id.
const ClassRegistration extensionClass = registerClass<RepresentationExtension>(
    CLSID_RepresentationWorkspaceExtension, L"qiro.RepresentationExtension", {CATID_WorkspaceExtensions});
const ClassRegistration namingClass =
    registerClass<RepresentationNaming>(CLSID_RepresentationNaming, L"qiro.RepresentationNaming");

}  // namespace
}  // namespace qiro
