/*
 * Finds where the data behind a tool parameter or a data element lies. Values are unpacked first,
 * then turned into a data element if they are none, whose catalog path gives the place. Inputs
 * take a detour for layer files, and elements prefer their name object to their path.
 */
#include "src/toolbase/placeofvalue.h"

#include "platform/carto/layer.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/valuetext.h"
#include "platform/text/bstring.h"
#include "platform/text/told.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {

Place placeOfValue(IGPUtilities& utilities, IGPValue* value) {
  const KeptError quiet;
  ComPtr<IGPValue> plain;
  ComPtr<IDataElement> element;
  BString path, workspace;
  if (!value || FAILED(GPFunctionBase::UnpackGPValue(value, plain.out())) || !plain) return {};
  plain->GetAsText(path.out());
  if (path.IsEmpty()) return {};
  element = query<IDataElement>(plain);
  if (!element) utilities.DecodeDataElement(plain.get(), element.out());
  // The element's catalog path replaces the text of the value; where no element could be made, the
  // text itself serves as the path.
  if (element) element->get_CatalogPath(path.out());
  utilities.get_CurrentWorkspace(workspace.out());
  return Place::at(path.c_str(), workspace.c_str());
}

Place placeOfInput(IGPUtilities& utilities, IGPValue* value) {
  const KeptError quiet;
  ComPtr<IGPValue> plain;
  ComPtr<ILayer> stored;
  GPFunctionBase::UnpackGPValue(value, plain.out());
  if (!query<IDataElement>(plain) && textOf(plain.get()).EndsWithNoCase(L".lyr"))
    utilities.DecodeLayer(plain.get(), stored.out());
  // A layer that could not be opened, or has no data source name, falls back to the place of the
  // value, which for a layer file is the file itself.
  const auto data = told(query<IDataLayer>(stored), &IDataLayer::get_DataSourceName);
  return data ? Place::of(data.get()) : placeOfValue(utilities, value);
}

// An element may lead to data through its name object alone.
Place placeOfElement(IDataElement& element, IGPUtilities& utilities) {
  ComPtr<IName> name;
  BString path, workspace;
  if (const auto named = query<IDataElementName>(&element)) named->get_NameObject(name.out());
  if (name) return Place::of(name.get());
  element.get_CatalogPath(path.out());
  utilities.get_CurrentWorkspace(workspace.out());
  return Place::at(path.c_str(), workspace.c_str(), kindOfElement(&element));
}

}  // namespace qiro
