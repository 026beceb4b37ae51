/*
 * Adds to a tool's messages what its users should know about selections in its inputs. Both public
 * functions walk the input parameters, unpack each value, split it into its parts and hand every
 * part to a teller for one value. One teller counts selected rows, or warns that a selection
 * elsewhere does not count; the other turns a refusal over replaced data into an error. They share
 * no state, and nothing is returned but the messages.
 */
#include "framework/utilities/selectionmessages.h"

#include "framework/utilities/knownlayers.h"
#include "framework/utilities/layervalue.h"
#include "framework/utilities/namedlayers.h"
#include "platform/carto/layerrows.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/idset.h"
#include "platform/geodatabase/replaceddata.h"
#include "platform/geodatabase/selection.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/messages.h"
#include "platform/gp/utilities.h"
#include "platform/gp/valueparts.h"
#include "platform/gp/valuetext.h"
#include "platform/text/told.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

// Not by changing an input, and not as a layer.
bool makesData(IArray* parameters) {
  // One output that is not derived is enough. With derived outputs alone, or no parameters, the
  // answer is false and an empty selection gets a plain message.
  for (const auto& parameter : elementsOf<IGPParameter>(parameters))
    if (isOutput(parameter.get()) &&
        told(parameter, &IGPParameter::get_ParameterType) != qiroGPParameterTypeDerived)
      return true;
  return false;
}

// "46 of 241 rows of 'lots' are selected." Where none is, a new output lacks them all, and may replace a full one.
void tellOfSelection(IGPValue* value, bool isForNewData, IGPMessages* messages) {
  std::int32_t selected = 0, all = 0;
  // A value with selected rows is dealt with wholly in this branch, so the warnings further down
  // are for values without any.
  if (selectedRowsOf(value)) {
    const KeptError quiet;
    ComPtr<ITable> table;
    ComPtr<IQueryFilter> filter;  // selected rows may be gone by now
    // The full count takes no filter, the selected count takes the one decoded from the value. If
    // any step fails, nothing is said.
    if (FAILED(create<IGPUtilities>(CLSID_GPUtilities)->DecodeTableView(value, table.out(), filter.out())) ||
        FAILED(table->RowCount(nullptr, &all)) || FAILED(table->RowCount(filter.get(), &selected)))
      return;
    const String words =
        String::formatted(L"%d of %d rows of '%s' are selected.", selected, all, textOf(value));
    // 0 of 241 rows with a new output is a warning; 0 of 0 is a plain message, since the selection
    // holds no rows back.
    if (isForNewData && selected == 0 && all > 0)
      messages->AddWarning(words + L" ClearSelection_management ends the selection.");
    else
      messages->AddMessage(words);
    // This comes in addition to the count, not in its place.
    const std::wstring gone = toldOfReplaced(told(filter, &IFilterFIDSet::get_FIDSet).get());
    if (!gone.empty()) messages->AddWarning(String(gone));
    return;
  }
  if (!query<IDETable>(value) && !query<IGPLayer>(value) && !query<IGPTableView>(value)) return;
  // A value that holds its layer was given as the layer, so no selection is being passed over.
  if (layerObjectOf(value)) return;
  const auto layers = newestKnown();
  const std::wstring place = layers.empty() ? std::wstring() : identityOf(placeNamed(textOf(value)));
  // The first layer that fits ends the search, so a value gets one such warning at most.
  for (const Known& layer : layers) {
    const auto& object = layer->object;
    if (layer->isEnded || !layer->isMade || !layer->hasDataAt(place)) continue;
    const auto selection = selectionOf(object.get());
    if (!selection) continue;
    const wchar_t* const reason = areReplaced(idSetOf(selection.get()).get())
                                      ? L"All rows of '%s' are used. What was selected in the layer '%s' "
                                        L"went when its data was written anew."
                                      : L"All rows of '%s' are used. The selection in the layer '%s' counts "
                                        L"when the layer is given.";
    messages->AddWarning(String::formatted(reason, textOf(value), nameOfLayer(object.get())));
    return;
  }
}

// Tools say in words of their own that they cannot use such an input.
void tellOfReplacedData(IGPValue* value, IGPMessages* messages) {
  try {
    // The failure is caught for each value, so that one refused input does not keep the later ones
    // from being told.
    refuseReplaced(selectedRowsOf(value).get());
  } catch (const Failure& failure) {
    messages->AddError(failure.code, failure.words.c_str());
  }
}

template <class Tell>
void forEachInput(IArray* parameters, const Tell& tell) {
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPValue> value;
    if (!isInput(parameter.get())) continue;
    GPFunctionBase::UnpackGPValue(parameter.get(), value.out());
    for (const ValuePart& part : membersOf(value.get())) tell(part.value.get());
  }
}

}  // namespace

// Outputs may stand after inputs in the array, so all parameters are looked through before the
// first input is told of.
void tellOfSelections(IArray* parameters, IGPMessages* messages) {
  const bool isForNewData = makesData(parameters);
  forEachInput(parameters, [&](IGPValue* value) { tellOfSelection(value, isForNewData, messages); });
}
void tellOfReplacedData(IArray* parameters, IGPMessages* messages) {
  forEachInput(parameters, [&](IGPValue* value) { tellOfReplacedData(value, messages); });
}

}  // namespace qiro
