#include "framework/tools/scratchnames.h"

#include "framework/tools/toolmodel.h"
#include "framework/utilities/namedlayers.h"
#include "platform/carto/layer.h"
#include "platform/carto/layerwords.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/samerows.h"
#include "platform/gp/valueparts.h"
#include "platform/gp/valuetext.h"
#include "platform/os/chosennames.h"
#include "platform/text/filesystempath.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

// In full, for what lies in a scratch place by the words of the model; empty for all else. A client's words name nothing.
String scratchPath(IGPValue* value, IGPEnvironmentManager* settings) {
  const String text = value && !isForeign(value) ? textOf(value) : String();
  BString path;
  if (text.StartsWithNoCase(L"%scratchGDB%/") || text.StartsWithNoCase(L"%scratchFolder%/"))
    check(create<IInlineVariableExpander>(CLSID_InlineVariableExpander)
              ->Expand(text, query<IGPVariableManager>(settings).get(), path.out()));
  return path.c_str();
}

// Data at each of the places gets the name of the other. False where somebody keeps one of them: then both stay.
bool exchangeNames(const Place& one, const Place& other) {
  const KeptError quiet;
  return SUCCEEDED(answer([&] {
    const auto second = query<IDataset>(other.open());
    if (!second) throw E_NOINTERFACE;
    if (!one.lookedUp()) return second->Rename(one.name());
    const FileSystemPath name(one.name());
    const String ending = name.GetExtension(true);
    Place between = one;
    for (int i = 1; !between.takeIfFree(); ++i)  // which other runs may have chosen for what they make next
      between = one.called(String::formatted(L"%s_%d%s", name.GetBaseName(), i, ending));
    const auto first = query<IDataset>(one.open());
    if (!first) throw E_NOINTERFACE;
    check(first->Rename(between.name()));
    if (const HRESULT hr = second->Rename(one.name()); FAILED(hr)) {
      check(first->Rename(one.name()));
      return hr;
    }
    return first->Rename(other.name());
  }));
}

}  // namespace

void ScratchNames::begin(IArray* values, IGPEnvironmentManager* settings) {
  settings_ = settings;
  ofStep_.clear();
  forEachValue(values, true, [&](IGPParameter&, const ComPtr<IGPValue>& value) {
    const String path = scratchPath(value.get(), settings);
    if (path.IsEmpty()) return;
    String& name = written_[path];
    if (name.IsEmpty()) name = nameFor(path);
    whole_.names_[path] = ofStep_[path] = name;
  });
  for (const bool areOutputs : {false, true})
    forEachValue(values, areOutputs, [&](IGPParameter& parameter, const ComPtr<IGPValue>& value) {
      if (const auto own = meant(value.get()); own != value)
        check(GPFunctionBase::PackGPValue(own.get(), &parameter));
    });
}

// A name that an earlier step has got means what that one has made: it is not given to another.
String ScratchNames::nameFor(const String& path) {
  const bool mayReplace = GPFunctionBase::GetOverwriteOutputs(settings_.get()) != VARIANT_FALSE;
  const auto take = [&](const String& candidate) {
    const Place place = Place::at(candidate, L"");
    if (!place) return true;  // the tool will say why
    if (whole_.said_.contains(candidate)) return false;
    if (!mayReplace) return place.takeIfFree();
    const bool isHereAlone = place.factory() == CLSID_InMemoryWorkspaceFactory;
    return (isHereAlone ? chooseNameHere : chooseName)(place.identity());
  };
  const String ending = FileSystemPath(path).GetExtension();
  const String beginning = path.Left(path.GetLength() - ending.GetLength());
  String name = path;
  for (int i = 1; !take(name); ++i) name = String::formatted(L"%s_%d%s", beginning, i, ending);
  whole_.said_[name] = path;
  return name;
}

ComPtr<IGPValue> ScratchNames::meant(IGPValue* value) const {
  const auto rename = [&](const ValuePart& part) {
    const auto known = whole_.names_.find(scratchPath(part.value.get(), settings_.get()));
    return known == whole_.names_.end() ? nullptr : movedTo(known->second, part.value);
  };
  const auto own = textOf(value).Find(L'%') < 0 ? nullptr : changedCopy(value, rename);
  return own ? own : ComPtr<IGPValue>(value);
}

String ScratchNames::said(const String& path) const {
  const auto known = whole_.said_.find(path);
  return known == whole_.said_.end() ? path : known->second;
}

void ScratchNames::end() {
  // Steps of an inner model may have said the same for something of their own.
  for (const auto& [path, name] : ofStep_) whole_.names_[path] = name;
  // The layer that a step leaves is called like its data, and later steps say what that is called in the model.
  for (const auto& [said, path] : whole_.names_) {
    const Place data = path == said ? Place() : Place::at(path, L"");
    if (const auto layer = data ? knownLayer(FileSystemPath(path).GetBaseName(), data) : nullptr)
      check(query<ILayerWords>(layer)->put_Words(FileSystemPath(said).GetBaseName()));
  }
}

void ScratchNames::giveLast(IArray* parameters) {
  Names moved;
  for (const auto& [path, last] : names_)
    if (last != path && said_.contains(path) && exchangeNames(Place::at(path, L""), Place::at(last, L"")))
      moved[path] = last, moved[last] = path;
  if (moved.empty()) return;
  forEachValue(parameters, true, [&](IGPParameter& parameter, const ComPtr<IGPValue>& value) {
    const auto other = changedCopy(value.get(), [&](const ValuePart& part) {
      const auto known = moved.find(textOf(part.value.get()));
      return known == moved.end() ? nullptr : movedTo(known->second, part.value);
    });
    if (other) check(GPFunctionBase::PackGPValue(other.get(), &parameter));
  });
}

}  // namespace qiro
