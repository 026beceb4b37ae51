#include "framework/tools/modelrun.h"

#include <algorithm>
#include <functional>

#include "framework/tools/toolmodel.h"
#include "framework/utilities/gputilities.h"
#include "framework/utilities/layervalue.h"
#include "framework/utilities/meantvalue.h"
#include "framework/utilities/namedlayers.h"
#include "framework/utilities/valuebynow.h"
#include "platform/carto/layer.h"
#include "platform/carto/layerwords.h"
#include "platform/carto/repointing.h"
#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/replaceddata.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/layerobjects.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/saidname.h"
#include "platform/gp/samerows.h"
#include "platform/gp/valueparts.h"
#include "platform/gp/valuetext.h"
#include "platform/os/chosennames.h"
#include "platform/text/filesystempath.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

thread_local ModelRun* innermost = nullptr;

// In full, for what lies in a scratch place by the words of the model; empty for all else. A client's words name nothing.
String scratchPath(IGPValue* value, IGPEnvironmentManager* settings) {
  const String text = value && !isForeign(value) ? textOf(value) : String();
  BString path;
  if (text.StartsWithNoCase(L"%scratchGDB%/") || text.StartsWithNoCase(L"%scratchFolder%/"))
    check(create<IInlineVariableExpander>(CLSID_InlineVariableExpander)
              ->Expand(text, query<IGPVariableManager>(settings).get(), path.out()));
  return path.c_str();
}

// Where the value's data lies, of a layer that of its data. Nowhere for what names none.
Place placeBehind(IGPValue* value) {
  const KeptError quiet;
  ComPtr<IDataElement> element;
  create<IGPUtilities>(CLSID_GPUtilities)->DecodeDataElement(value, element.out());
  const String path = told(element, &IDataElement::get_CatalogPath);
  return path.IsEmpty() ? Place() : Place::at(path, L"");
}

// Visits the values of a step's inputs, or of its outputs.
template <class Visit>
void forEachValue(IArray* parameters, bool areOutputs, const Visit& visit) {
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPValue> value;
    if (!parameter || isOutput(parameter.get()) != areOutputs) continue;
    check(GPFunctionBase::UnpackGPValue(parameter.get(), value.out()));
    if (value) visit(*parameter, value);
  }
}

// Whether a path may lead to data of that name, which has its owner's in front on servers.
bool hasName(const String& path, const String& name) {
  const String file = FileSystemPath(path).GetFile();
  return file.CompareNoCase(name) == 0 || file.EndsWithNoCase((L"." + name).view());
}

// The value with others in place of itself or its members; null where `change` answers null for all of them.
template <class Change>
ComPtr<IGPValue> changedParts(IGPValue* value, const Change& change) {
  if (const auto itself = change(value)) return itself;
  const auto whole = cloneOf(ComPtr<IGPValue>(value));
  bool isOther = false;
  const auto changeOne = [&](const ValuePart& part) {
    const auto other = change(part.value.get());
    isOther = isOther || other;
    return other;
  };
  query<IGPFieldMapping>(whole) ? changeParts(whole.get(), changeOne) : changeMembers(whole.get(), changeOne);
  return isOther ? whole : nullptr;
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

template <class Rows>
void loseStoredRows(const ComPtr<Rows>& value, const String& table) {
  const auto lost = lostStoredRows(told(value, &Rows::get_FIDSet).get(), table.str());
  if (lost) check(value->putref_FIDSet(lost.get()));
}

}  // namespace

ModelRun::ModelRun(IArray* parameters, Steps steps)
    : outer_(innermost), whole_(outer_ ? outer_->whole_ : *this), steps_(steps) {
  whole_.makesOnlyNew_ = whole_.makesOnlyNew_ && haveOnlyPlainOutputs(parameters);
  if (!outer_ && makesOnlyNew_)
    forEachValue(parameters, false, [&](IGPParameter&, const ComPtr<IGPValue>& value) {
      for (const ValuePart& part : membersOf(value.get()))
        if (const auto layer = layerObjectOf(part.value.get())) given_.push_back(layer);
    });
  innermost = this;
}
ModelRun::~ModelRun() { innermost = outer_; }

void ModelRun::begin(IArray* values, Steps later, IGPEnvironmentManager* settings) {
  hasLater_ = !later.empty();
  step_ = steps_[steps_.size() - later.size() - 1];
  values_ = values;
  if (mayDoAnything(step_)) whole_.makesOnlyNew_ = false;
  if (!reads_) reads_.emplace(later);
  chooseNames(values, settings);
  for (const bool areOutputs : {false, true})
    forEachValue(values, areOutputs, [&](IGPParameter& parameter, const ComPtr<IGPValue>& value) {
      if (const auto own = named(value.get(), settings))
        check(GPFunctionBase::PackGPValue(own.get(), &parameter));
    });
  std::vector<SelectedRows::InLayer> layers;
  forEachValue(values, false, [&](IGPParameter& parameter, const ComPtr<IGPValue>& value) {
    if (const auto selected = withSelectedRows(parameter, value.get()))
      check(GPFunctionBase::PackGPValue(selected.get(), &parameter));
    for (const ValuePart& part : membersOf(value.get()))
      if (query<IGPFeatureLayer>(part.value) || query<IGPTableView>(part.value))
        if (const auto layer = layerMeantBy<IUnknown>(part.value.get())) layers.push_back({layer});
  });
  selecting_.emplace(std::move(layers));
  forEachValue(values, false, [&](IGPParameter& parameter, const ComPtr<IGPValue>& value) {
    if (const auto lost = withLostRows(value.get()))
      check(GPFunctionBase::PackGPValue(lost.get(), &parameter));
    if (whole_.makesOnlyNew_) noteSources(meantValue(&parameter, value.get(), settings).get());
  });
  reads_->follow(values);
  hold(values, later, settings);
  named_.clear();
  forEachValue(values, true, [&](IGPParameter& output, const ComPtr<IGPValue>& value) {
    if (isFilled(value.get())) named_.insert(&output);
  });
  if (whole_.makesOnlyNew_) proposed_.emplace();
}

void ModelRun::chooseNames(IArray* values, IGPEnvironmentManager* settings) {
  const bool mayReplace = GPFunctionBase::GetOverwriteOutputs(settings) != VARIANT_FALSE;
  ofStep_.clear();
  forEachValue(values, true, [&](IGPParameter&, const ComPtr<IGPValue>& value) {
    const String path = scratchPath(value.get(), settings);
    if (path.IsEmpty()) return;
    String& name = written_[path];
    if (name.IsEmpty()) name = nameFor(path, mayReplace);
    whole_.names_[path] = ofStep_[path] = name;
  });
}

// A name that an earlier step has got means what that one has made: it is not given to another.
String ModelRun::nameFor(const String& path, bool mayReplace) {
  const auto take = [&](const String& candidate) {
    const Place place = Place::at(candidate, L"");
    if (!place) return true;  // the tool will say why
    if (whole_.chosen_.contains(candidate)) return false;
    if (!mayReplace) return place.takeIfFree();
    const bool isHereAlone = place.factory() == CLSID_InMemoryWorkspaceFactory;
    return (isHereAlone ? chooseNameHere : chooseName)(place.identity());
  };
  const String ending = FileSystemPath(path).GetExtension();
  const String beginning = path.Left(path.GetLength() - ending.GetLength());
  String name = path;
  for (int i = 1; !take(name); ++i) name = String::formatted(L"%s_%d%s", beginning, i, ending);
  whole_.chosen_[name] = path;
  return name;
}

// With this run's names in place of the model's: its own, and those of its members and tables. Null where it says none.
ComPtr<IGPValue> ModelRun::named(IGPValue* value, IGPEnvironmentManager* settings) const {
  if (textOf(value).Find(L'%') < 0) return nullptr;
  const auto rename = [&](IGPValue* one) -> ComPtr<IGPValue> {
    const auto known = whole_.names_.find(scratchPath(one, settings));
    if (known == whole_.names_.end()) return nullptr;
    return movedTo(known->second, one);
  };
  return changedParts(value, rename);
}

// A layer that has its selected rows from the model refuses to take others for them, as one does that is open.
ComPtr<IGPValue> ModelRun::withLostRows(IGPValue* value) const {
  if (whole_.made_.empty()) return nullptr;
  return changedParts(value, [&](IGPValue* one) -> ComPtr<IGPValue> {
    if (layerObjectOf(one) || !selectedRowsOf(one)) return nullptr;
    const Place place = placeBehind(one);
    if (!place || std::ranges::find(whole_.made_, place) == whole_.made_.end()) return nullptr;
    const auto lost = cloneOf(ComPtr<IGPValue>(one));
    loseStoredRows(query<IGPFeatureLayer>(lost), place.name());
    loseStoredRows(query<IGPTableView>(lost), place.name());
    return lost;
  });
}

// Who gives a layer to a model gives it to all its steps: what one of them selects there counts for those that follow.
// What a step has made goes on meaning the rows of then.
ComPtr<IGPValue> ModelRun::withSelectedRows(IGPParameter& parameter, IGPValue* value) const {
  const auto variable = told(&parameter, &IGPParameter::get_Value);
  if (selected_.empty() || std::ranges::find(variables_, variable) != variables_.end()) return nullptr;
  return changedParts(value, [&](IGPValue* one) -> ComPtr<IGPValue> {
    const auto layer = layerObjectOf(one);
    const auto isIt = [&](const auto& selected) { return isSameObject(selected.layer, layer); };
    const auto last = std::ranges::find_if(selected_, isIt);
    if (!layer || last == selected_.end()) return nullptr;
    const auto now = cloneOf(ComPtr<IGPValue>(one));
    if (const auto own = query<IGPFeatureLayer>(now)) check(own->putref_FIDSet(last->rows->get()));
    if (const auto own = query<IGPTableView>(now)) check(own->putref_FIDSet(last->rows->get()));
    return now;
  });
}

void ModelRun::noteSelected() {
  const auto layers = selecting_->now();
  selecting_.reset();
  for (const auto& each : layers) {
    if (!each.rows) continue;
    SelectedRows::note(each);  // this model may be a step of another one
    selected_.insert(selected_.begin(), each);
  }
  forEachValue(values_.get(), true, [&](IGPParameter& output, const ComPtr<IGPValue>&) {
    variables_.push_back(told(&output, &IGPParameter::get_Value));
  });
}

void ModelRun::noteSources(IGPValue* value) {
  for (const ValuePart& part : membersOf(value))
    if (const Place place = placeBehind(part.value.get())) whole_.read_.push_back(place);
}

// Where data is written over that was read before, what the steps have of it may be the last copy.
void ModelRun::noteMade(const Place& place) {
  whole_.made_.push_back(place);
  if (std::ranges::find(whole_.read_, place) != whole_.read_.end()) whole_.makesOnlyNew_ = false;
}

// The step that writes there finds the place held by its own thread.
void ModelRun::hold(IArray* values, Steps later, IGPEnvironmentManager* settings) {
  const bool mayBeReadAround = isReadAround();
  forEachValue(values, true, [&](IGPParameter& parameter, const ComPtr<IGPValue>& value) {
    const String path = textOf(value.get()), name = FileSystemPath(path).GetFile();
    if (name.IsEmpty() || !query<IDataElement>(value)) return;
    const auto meant = meantValue(&parameter, value.get(), settings);
    const Place place = Place::at(textOf(meant.get()), L"", kindOfElement(meant.get()));
    if (told(&parameter, &IGPParameter::get_ParameterType) != qiroGPParameterTypeDerived) noteMade(place);
    const auto isThere = [&](IGPValue* read) {
      const auto own = named(read, settings);
      const String text = textOf(own ? own.get() : read);
      return hasName(text, name) && Place::at(text, currentWorkspace()) == place;
    };
    if (mayBeReadAround || isRead(path, later, isThere))
      whole_.held_.push_back({place, holdPlace(place), outer_ != nullptr});
  });
}

// Steps may say the path as it was before this run had a name for it.
bool ModelRun::isRead(const String& path, Steps later, const LaterReads::Test& test) {
  const auto said = whole_.chosen_.find(path);
  return reads_->any(path, later.size(), test) ||
         (said != whole_.chosen_.end() && reads_->any(said->second, later.size(), test));
}

// Steps of the models around this one may read by a variable what nobody knows before.
bool ModelRun::isReadAround() const {
  for (const ModelRun* around = outer_; around; around = around->outer_)
    if (around->hasLater_) return true;
  return false;
}

// The layer that a step leaves is called like its data, and later steps say what that is called in the model.
void ModelRun::nameLayers() const {
  for (const auto& [said, path] : whole_.names_) {
    const Place data = path == said ? Place() : Place::at(path, L"");
    if (const auto layer = data ? knownLayer(FileSystemPath(path).GetBaseName(), data) : nullptr)
      check(query<ILayerWords>(layer)->put_Words(FileSystemPath(said).GetBaseName()));
  }
}

void ModelRun::end(Steps later, IGPEnvironmentManager* settings) {
  noteSelected();
  // Steps of an inner model may have said the same for something of their own.
  for (const auto& [path, name] : ofStep_) whole_.names_[path] = name;
  nameLayers();
  if (!makesOnlyNewData(step_)) whole_.makesOnlyNew_ = false;
  notePassedOn(later, settings);
  const auto isOver = [&](const Held& held) {
    return held.isOfInner && !isRead(held.place, later, settings);
  };
  if (!outer_) std::erase_if(held_, isOver);
}

// Before a variable has the place of new data, only the model itself can say that.
void ModelRun::notePassedOn(Steps later, IGPEnvironmentManager* settings) {
  std::vector<Place> outputs;
  if (whole_.makesOnlyNew_)
    forEachValue(values_.get(), true, [&](IGPParameter& output, const ComPtr<IGPValue>& value) {
      const Place& place = outputs.emplace_back(placeBehind(value.get()));
      const bool isProposed = place && !named_.contains(&output) && proposed_->has(place);
      if (isProposed && !isRead(place.path(), later, testFor(place, settings))) whole_.passedOn_.add(place);
    });
  proposed_.reset();
  reads_->follow(values_.get());
  for (const Place& place : outputs)
    whole_.passedOn_.mark(place, [&] { return isRead(place, later, settings); });
}

// By its path, or by a layer that shows it.
bool ModelRun::isRead(const Place& place, Steps later, IGPEnvironmentManager* settings) {
  const auto isThere = testFor(place, settings);
  return isRead(place.path(), later, isThere) || reads_->anyName(later.size(), isThere);
}

LaterReads::Test ModelRun::testFor(const Place& place, IGPEnvironmentManager* settings) const {
  return [this, place, settings](IGPValue* read) {
    const auto own = named(read, settings);
    return placeBehind(own ? own.get() : read) == place;
  };
}

// Steps may have joined data to layers that stay when the run has ended, also such as have failed.
HRESULT ModelRun::leaveShown() {
  const KeptError why;
  const auto leave = [&](IName* name, qiroDataLink) {
    whole_.passedOn_.leave(Place::of(name));
    return S_FALSE;
  };
  const auto look = [&](IGPParameter&, const ComPtr<IGPValue>& value) {
    for (const ValuePart& part : membersOf(value.get())) {
      const auto layer = layerMeantBy(part.value.get());
      const auto isIt = [&](const auto& given) { return isSameObject(given, layer); };
      if (layer && (!isMadeByTool(layer.get()) || std::ranges::any_of(whole_.given_, isIt)))
        check(repointNames(layer.get(), leave));
    }
  };
  return answer([&] {
    for (const auto& step : steps_)
      for (const bool areOutputs : {false, true})
        forEachValue(told(step, &IMdProcess::get_Parameters).get(), areOutputs, look);
  });
}

void ModelRun::finish(const std::vector<ComPtr<IGPValue>>& outputs, HRESULT ended, IGPMessages* messages) {
  if (!outer_ || SUCCEEDED(ended))
    for (const auto& value : outputs) whole_.passedOn_.mark(placeBehind(value.get()), [] { return false; });
  if (whole_.makesOnlyNew_ && FAILED(leaveShown())) whole_.makesOnlyNew_ = false;
  // Where a step has failed behind one that has written data over, its copies may be the last ones, however that was read.
  const bool mayGo = FAILED(ended) ? changed_.names().empty() : changed_.areIn(made_);
  if (!outer_ && makesOnlyNew_ && mayGo) passedOn_.remove();
  if (outer_ || SUCCEEDED(ended)) return;
  // As warnings: behind an error nobody would say any more why the model has failed.
  for (const std::wstring& path : passedOn_.left())
    messages->AddWarning(
        (L"'" + path + L"' stays, which was made for later steps. Delete it when nobody needs it.").c_str());
}

void ModelRun::giveLastNames(IArray* parameters) {
  Names moved;
  if (outer_) return;
  for (const auto& [path, last] : names_)
    if (last != path && chosen_.contains(path) && exchangeNames(Place::at(path, L""), Place::at(last, L"")))
      moved[path] = last, moved[last] = path;
  if (moved.empty()) return;
  forEachValue(parameters, true, [&](IGPParameter& parameter, const ComPtr<IGPValue>& value) {
    const auto rename = [&](IGPValue* one) {
      const auto known = moved.find(textOf(one));
      return known == moved.end() ? ComPtr<IGPValue>() : movedTo(known->second, one);
    };
    if (const auto other = changedParts(value.get(), rename))
      check(GPFunctionBase::PackGPValue(other.get(), &parameter));
  });
}

}  // namespace qiro
