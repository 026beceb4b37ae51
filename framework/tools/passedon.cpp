#include "framework/tools/passedon.h"

#include <algorithm>

#include "platform/base/characters.h"
#include "platform/carto/repointing.h"
#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/layerobjects.h"
#include "platform/gp/valueparts.h"
#include "platform/gp/valuetext.h"
#include "platform/text/dataformats.h"
#include "platform/text/errortext.h"
#include "platform/text/filesystempath.h"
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

// By its name as a word of its own, in whatever text: a path, a list of them, a sentence.
bool says(const String& text, const Place& place) {
  const String name = FileSystemPath(place.name()).GetBaseName();
  const auto isInWord = [&](int at) {
    return at >= 0 && at < text.GetLength() && (isLetterOrDigit(text[at]) || text[at] == L'_');
  };
  for (int at = text.FindNoCase(name.view()); at >= 0; at = text.FindNoCase(name.view(), at + 1))
    if (!isInWord(at - 1) && !isInWord(at + name.GetLength())) return true;
  return false;
}

bool leadsTo(IGPValue* value, const Place& place) {
  const String text = textOf(value);
  const Place there = Place::at(text, L"");  // a workspace, perhaps
  return says(text, place) || (there && place.isIn(there)) ||
         shows(layerMeantBy<IUnknown>(value).get(), place);
}

// Layer files and maps, relationships and mosaics: nobody looks into them.
bool mayShowOthers(IGPValue* value) {
  if (!query<IDataElement>(value) || !isFilled(value)) return false;
  const DataKind kind = kindOfElement(value);
  return kind == DataKind::file || kind == DataKind::folder || kind == DataKind::catalog ||
         formatOf(textOf(value).view()).kind == DataFormatKind::mosaic;
}

template <class Visit>
void forEachOutput(IArray* valuesOfStep, const Visit& visit) {
  for (const auto& parameter : elementsOf<IGPParameter>(valuesOfStep)) {
    ComPtr<IGPValue> value;
    if (!isOutput(parameter.get())) continue;
    check(GPFunctionBase::UnpackGPValue(parameter.get(), value.out()));
    for (const ValuePart& member : membersOf(value.get())) visit(*parameter, member.value.get());
  }
}

}  // namespace

Place placeBehind(IGPValue* value) {
  const KeptError quiet;
  ComPtr<IDataElement> element;
  create<IGPUtilities>(CLSID_GPUtilities)->DecodeDataElement(value, element.out());
  const String path = told(element, &IDataElement::get_CatalogPath);
  return path.IsEmpty() ? Place() : Place::at(path, L"");
}

void PassedOn::add(IArray* valuesOfStep, const std::function<Hold(IGPParameter&, const Place&)>& holdOf) {
  forEachOutput(valuesOfStep, [&](IGPParameter& parameter, IGPValue* value) {
    const Place place = placeBehind(value);
    auto hold = place ? holdOf(parameter, place) : nullptr;
    const KeptError quiet;
    answer([&] {
      if (!hold) return;
      if (LeftData made(place); made.isKnown()) made_.push_back({std::move(made), std::move(hold)});
    });
  });
}

void PassedOn::leaveOut(std::size_t first, const Test& isSaid) {
  const auto isNamed = [&](const Made& made) { return isSaid(made.data.place()); };
  made_.erase(std::remove_if(made_.begin() + static_cast<std::ptrdiff_t>(first), made_.end(), isNamed),
              made_.end());
}

void PassedOn::mark(IArray* valuesOfStep, const Test& isRead) {
  if (made_.empty()) return;
  forEachOutput(valuesOfStep, [&](IGPParameter&, IGPValue* value) {
    if (mayShowOthers(value)) return made_.clear();
    const Place place = made_.empty() ? Place() : placeBehind(value);
    for (Made& made : made_)
      if (place && !made.isRead && made.data.place() == place) made.isRead = isRead(place);
  });
}

void PassedOn::handOut(const Values& shown) {
  for (Made& made : made_)
    if (std::ranges::any_of(shown,
                            [&](const auto& value) { return leadsTo(value.get(), made.data.place()); }))
      made.isRead = false;
}

void PassedOn::end(const Values& shown, IGPMessages* messages) {
  handOut(shown);
  for (const Made& made : made_)
    if (!made.isRead || !remove(made, messages)) ChangedTables::takeIn(made.data.place());
}

void PassedOn::keepAll() const {
  for (const Made& made : made_) ChangedTables::takeIn(made.data.place());
}

bool PassedOn::remove(const Made& made, IGPMessages* messages) {
  const Place& place = made.data.place();
  const KeptError kept;
  bool isGone = false;
  const HRESULT hr = answer([&] { isGone = made.data.remove(); });
  if (!isGone)
    messages->AddMessage(
        String::formatted(L"'%s', which the steps have made for each other, stays: %s", place.path(),
                          FAILED(hr) ? takeErrorText() : String(L"others may have written there since.")));
  return isGone;
}

}  // namespace qiro
