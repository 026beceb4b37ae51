#include "framework/tools/passedon.h"

#include <algorithm>

#include "platform/carto/repointing.h"
#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/dataset.h"
#include "platform/gp/layerobjects.h"
#include "platform/gp/valueparts.h"
#include "platform/gp/valuetext.h"
#include "platform/text/errortext.h"
#include "platform/text/told.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

// The data of a layer or of those in a group, what is joined to it, and what is related.
bool shows(IUnknown* layer, const Place& place) {
  const auto isThere = [&](IName* name, qiroDataLink) {
    return Place::of(name) == place ? E_ABORT : S_FALSE;
  };
  const auto members = elementsOf(query<ICompositeLayer>(layer));
  return (layer && repointNames(layer, isThere) == E_ABORT) ||
         std::ranges::any_of(members, [&](const auto& member) { return shows(member.get(), place); });
}

bool isIn(IGPValue* value, const Place& place) {
  return std::ranges::any_of(membersOf(value), [&](const ValuePart& member) {
    return placeBehind(member.value.get()) == place ||
           shows(layerMeantBy<IUnknown>(member.value.get()).get(), place);
  });
}

}  // namespace

Place placeBehind(IGPValue* value) {
  const KeptError quiet;
  ComPtr<IDataElement> element;
  create<IGPUtilities>(CLSID_GPUtilities)->DecodeDataElement(value, element.out());
  const String path = told(element, &IDataElement::get_CatalogPath);
  return path.IsEmpty() ? Place() : Place::at(path, L"");
}

void PassedOn::note(IArray* valuesOfStep, const std::function<bool(const Place&)>& isRead) {
  if (proposed_.areNone()) return;
  for (const auto& parameter : elementsOf<IGPParameter>(valuesOfStep)) {
    ComPtr<IGPValue> value;
    if (!isOutput(parameter.get())) continue;
    check(GPFunctionBase::UnpackGPValue(parameter.get(), value.out()));
    for (const ValuePart& member : membersOf(value.get()))
      if (const Place place = placeBehind(member.value.get()); proposed_.has(place) && isRead(place))
        places_.push_back(place);
  }
}

void PassedOn::leaveOut(const std::vector<ComPtr<IGPValue>>& shown) {
  std::erase_if(places_, [&](const Place& place) {
    return std::ranges::any_of(shown, [&](const auto& value) { return isIn(value.get(), place); });
  });
}

void PassedOn::take(const PassedOn& ofInner) {
  places_.insert(places_.end(), ofInner.places_.begin(), ofInner.places_.end());
}

void PassedOn::remove(IGPMessages* messages) const {
  for (const Place& place : places_) {
    const KeptError kept;
    const HRESULT hr = answer([&] {
      const auto data = place.lookedUp() ? query<IDataset>(place.open()) : nullptr;
      return data ? data->Delete() : S_OK;
    });
    if (FAILED(hr))
      messages->AddWarning(String::formatted(L"What the steps have made for each other stays in '%s': %s",
                                             place.path(), takeErrorText()));
  }
}

}  // namespace qiro
