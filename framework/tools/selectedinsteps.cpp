/*
 * Carries the rows that one step of a model selects in a layer over to the steps after it. begin()
 * gives them to the inputs of a step and starts to watch their layers; end() collects what was
 * selected there and notes the step's outputs, whose values withRows() then leaves alone. The two
 * must alternate, as end() uses the watcher that begin() has made.
 */
#include "framework/tools/selectedinsteps.h"

#include <algorithm>

#include "framework/tools/toolmodel.h"
#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/layerobjects.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/valueparts.h"
#include "platform/text/told.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {

void SelectedInSteps::begin(IArray* values) {
  std::vector<SelectedRows::InLayer> layers;
  forEachValue(values, false, [&](IGPParameter& parameter, const ComPtr<IGPValue>& value) {
    if (const auto selected = withRows(parameter, value.get()))
      check(GPFunctionBase::PackGPValue(selected.get(), &parameter));
    for (const ValuePart& part : membersOf(value.get()))
      if (query<IGPFeatureLayer>(part.value) || query<IGPTableView>(part.value))
        if (const auto layer = layerMeantBy<IUnknown>(part.value.get())) layers.push_back({layer});
  });
  // Replaces a watcher that is still there from a step that never came to end().
  selecting_.emplace(std::move(layers));
}

ComPtr<IGPValue> SelectedInSteps::withRows(IGPParameter& parameter, IGPValue* value) const {
  const auto variable = told(&parameter, &IGPParameter::get_Value);
  // Compared by identity, and with what the parameter itself holds, not with the unpacked `value`:
  // end() has noted outputs in the same way.
  if (selected_.empty() || std::ranges::find(variables_, variable) != variables_.end()) return nullptr;
  return changedCopy(value, [&](const ValuePart& part) -> ComPtr<IGPValue> {
    const auto layer = layerObjectOf(part.value.get());
    const auto isIt = [&](const auto& each) { return isSameObject(each.layer, layer); };
    // The first hit is the latest selection, because end() inserts at the front. Older entries for
    // the same layer remain behind it unused.
    const auto last = std::ranges::find_if(selected_, isIt);
    if (!layer || last == selected_.end()) return nullptr;
    // The rows go into a clone, so the value that the model holds keeps its own.
    const auto now = cloneOf(part.value);
    if (const auto own = query<IGPFeatureLayer>(now)) check(own->putref_FIDSet(last->rows->get()));
    if (const auto own = query<IGPTableView>(now)) check(own->putref_FIDSet(last->rows->get()));
    return now;
  });
}

void SelectedInSteps::end(IArray* values) {
  const auto layers = selecting_->now();
  selecting_.reset();
  for (const auto& each : layers) {
    // Without rows there is nothing to pass on, and an earlier entry for this layer stays in
    // force.
    if (!each.rows) continue;
    SelectedRows::note(each);  // this model may be a step of another one
    selected_.insert(selected_.begin(), each);
  }
  forEachValue(values, true, [&](IGPParameter& output, const ComPtr<IGPValue>&) {
    variables_.push_back(told(&output, &IGPParameter::get_Value));
  });
}

}  // namespace qiro
