// Field mappings that a tool keeps between two validations: whether they still fit their inputs, and where data
// lies that came in a package.
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/place.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/utilities.h"
#include "platform/text/filesystempath.h"
#include "platform/text/told.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

// ResolveFieldMappingPackageWorkspace looks for this at the start of a path, in upper or lower
// case; elsewhere in a path it is left alone.
constexpr const wchar_t* packageToken = L"%packageworkspace%";

// Scripts name data as seen from the workspace, in mappings too. A layer is its name.
String placeOf(const ComPtr<IDataElement>& element) {
  const String path = told(element, &IDataElement::get_CatalogPath);
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ComPtr<IUnknown> layer;
  BString whole;
  // A path that FindTableView knows as a layer is returned as it stands. When a step fails, the
  // raw path is returned too, so the comparison falls back to the text.
  if (!utilities || FAILED(utilities->FindTableView(path, layer.out(), nullptr)) || layer ||
      FAILED(query<IGPUtilitiesData>(utilities)->QualifyPath(path, whole.out())))
    return path;
  return String(whole.view());
}

// Inputs are compared by position, so the same data in another order counts as different. Two
// empty arrays do not match either, nor does a place where an element is missing.
bool namesSameData(IArray* first, IArray* second) {
  const std::int32_t count = countOf(first);
  if (count == 0 || count != countOf(second)) return false;
  for (std::int32_t i = 0; i < count; ++i) {
    const auto a = elementAt<IDataElement>(first, i), b = elementAt<IDataElement>(second, i);
    if (!a || !b || !isSamePlace(placeOf(a), placeOf(b))) return false;
  }
  return true;
}

}  // namespace

HRESULT GPFunctionBase::ResetFieldMapping(IGPFieldMapping* mapping, IArray* newInputs) {
  if (!mapping || !newInputs) return E_POINTER;
  const auto inputs = told(mapping, &IGPFieldMappingInputs::get_Inputs);
  // S_FALSE says that the mapping was kept; otherwise the caller gets what Reset answers.
  return namesSameData(inputs.get(), newInputs) ? S_FALSE : mapping->Reset();
}

void GPFunctionBase::ResolveFieldMappingPackageWorkspace(IGPFieldMapping* mapping,
                                                         IGPEnvironmentManager* environments) {
  const auto holder = query<IGPFieldMappingInputs>(mapping);
  const auto expander = holder ? create<IInlineVariableExpander>(CLSID_InlineVariableExpander) : nullptr;
  const auto variables = query<IGPVariableManager>(environments);
  if (!expander) return;
  const auto resolve = [&](IDataElement* element) {
    const String path = told(element, &IDataElement::get_CatalogPath);
    BString expanded;
    // When the variable cannot be expanded, or expands to nothing, the element keeps its old path
    // rather than an empty one.
    if (path.StartsWithNoCase(packageToken) &&
        SUCCEEDED(expander->Expand(path, variables.get(), expanded.out())) && !expanded.IsEmpty()) {
      element->put_CatalogPath(FileSystemPath(expanded.c_str()));
    }
  };
  ComPtr<IDataElement> output;
  ComPtr<IArray> inputs;
  if (SUCCEEDED(holder->get_OutputElement(output.out())) && output) resolve(output.get());
  if (FAILED(holder->get_Inputs(inputs.out())) || !inputs) return;
  for (const auto& table : elementsOf<IDETable>(inputs)) {
    if (const auto element = query<IDataElement>(table)) resolve(element.get());
  }
  // The elements were changed within the array, so the mapping is handed the array again once all
  // paths are resolved. The output element is only changed in place.
  holder->putref_Inputs(inputs.get());
}

}  // namespace qiro
