// Annotation classes of a geodatabase: feature classes whose rows are texts on the map.
#include "platform/com/createinstance.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/schema/classsettings.h"
#include "platform/geodatabase/workspace/workspaceobject.h"

namespace qiro {
namespace {

// The classes of the text, as the settings keep them: names by their ids.
ComPtr<IPropertySet> keptClasses(IUnknown* annotationClasses) {
  // Where the query yields nothing the loop is skipped, and the caller stores an empty set.
  const auto classes = query<IEnumSubtype>(annotationClasses);
  const auto kept = create<IPropertySet>(CLSID_PropertySet);
  std::int32_t id = 0;
  BString name;
  // The caller may have read from the enumeration already; without this the classes it has passed
  // would be missing.
  if (classes) classes->Reset();
  // Any answer but S_OK ends the reading.
  while (classes && classes->Next(&id, name.out()) == S_OK) {
    check(kept->SetProperty(std::to_wstring(id).c_str(), Variant(name)));
  }
  return kept;
}

}  // namespace

// The class has to exist before its settings can be attached, so it is made first, in the dataset
// if one is given and otherwise in the workspace itself.
HRESULT WorkspaceObject::CreateAnnotationClass(const wchar_t* name, IFields* fields, IUID* rowClass,
                                               IUID* extensionClass, const wchar_t* shapeField,
                                               const wchar_t* keyword, IFeatureDataset* dataset,
                                               IFeatureClass* linked, IUnknown* annotationClasses,
                                               IUnknown* referenceScale, IUnknown* symbols,
                                               VARIANT_BOOL requireSymbolFromTable,
                                               IFeatureClass** annotationClass) {
  // A failure here returns before any setting is touched. Both ways pass the annotation type,
  // whatever the caller's fields say.
  RETURN_IF_FAILED(dataset
                       ? dataset->CreateFeatureClass(name, fields, rowClass, extensionClass, qiroFTAnnotation,
                                                     shapeField, keyword, annotationClass)
                       : CreateFeatureClass(name, fields, rowClass, extensionClass, qiroFTAnnotation,
                                            shapeField, keyword, annotationClass));
  return answer([&] {
    ClassSettings settings(annotationSettings);
    // Without a reference scale, 0 is written for both the scale and the units.
    double scale = 0;
    std::int32_t units = 0;
    if (const auto given = query<IReferenceScale>(referenceScale)) {
      given->get_ReferenceScale(&scale);
      given->get_Units(&units);
    }
    check(settings.attach(*annotationClass));
    check(settings.set(L"ReferenceScale", Variant(scale)));
    check(settings.set(L"Units", Variant(units)));
    // A VARIANT_BOOL is a number, with -1 for true; the comparison makes a plain bool of it.
    check(settings.set(L"RequireSymbol", Variant(requireSymbolFromTable != VARIANT_FALSE)));
    check(settings.set(L"Classes", Variant(query<IUnknown>(keptClasses(annotationClasses)).get())));
    // Symbols and the linked class are written only if given, unlike the settings above.
    if (symbols) check(settings.set(L"Symbols", Variant(symbols)));
    if (linked) check(settings.set(L"LinkedClass", Variant(std::wstring_view(datasetNameOf(linked)))));
    return settings.save();
  });
}

}  // namespace qiro
