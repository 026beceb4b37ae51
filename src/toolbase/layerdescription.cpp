/*
 * Gives a layer that has no description the one of its source, or failing that its own name, and
 * leaves an existing description alone.
 */
#include "platform/carto/layer.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {

void GPFunctionBase::AddLayerDescription(ILayer* source, ILayer* target) {
  const auto described = query<ILayerDescription>(target);
  BString text;
  if (!described || (SUCCEEDED(described->get_Description(text.out())) && !text.IsEmpty())) return;
  if (const auto other = query<ILayerDescription>(source)) other->get_Description(text.out());
  if (text.IsEmpty()) target->get_Name(text.out());
  described->put_Description(text);
}

}  // namespace qiro
