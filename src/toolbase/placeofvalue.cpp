#include "src/toolbase/placeofvalue.h"

#include "platform/com/errorinfo.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/layerobjects.h"
#include "platform/gp/layervalues.h"
#include "platform/text/bstring.h"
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
  if (element) element->get_CatalogPath(path.out());
  utilities.get_CurrentWorkspace(workspace.out());
  return Place::at(path.c_str(), workspace.c_str());
}

}  // namespace qiro
