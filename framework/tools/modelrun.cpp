#include "framework/tools/modelrun.h"

#include <algorithm>

#include "framework/tools/toolmodel.h"
#include "framework/utilities/gputilities.h"
#include "framework/utilities/layervalue.h"
#include "framework/utilities/meantvalue.h"
#include "framework/utilities/valuebynow.h"
#include "platform/carto/layerwords.h"
#include "platform/carto/repointing.h"
#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/replaceddata.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/valueparts.h"
#include "platform/gp/valuetext.h"
#include "platform/text/filesystempath.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

thread_local ModelRun* innermost = nullptr;

// Where the value's data lies, of a layer that of its data. Nowhere for what names none.
Place placeBehind(IGPValue* value) {
  const KeptError quiet;
  ComPtr<IDataElement> element;
  create<IGPUtilities>(CLSID_GPUtilities)->DecodeDataElement(value, element.out());
  const String path = told(element, &IDataElement::get_CatalogPath);
  return path.IsEmpty() ? Place() : Place::at(path, L"");
}

// Whether a path may lead to data of that name, which has its owner's in front on servers.
bool hasName(const String& path, const String& name) {
  const String file = FileSystemPath(path).GetFile();
  return file.CompareNoCase(name) == 0 || file.EndsWithNoCase((L"." + name).view());
}

template <class Rows>
void loseStoredRows(const ComPtr<Rows>& value, const String& table) {
  const auto lost = lostStoredRows(told(value, &Rows::get_FIDSet).get(), table.str());
  if (lost) check(value->putref_FIDSet(lost.get()));
}

}  // namespace

ModelRun::ModelRun(IArray* parameters, Steps steps)
    : outer_(innermost),
      whole_(outer_ ? outer_->whole_ : *this),
      steps_(steps),
      later_(steps),
      names_(outer_ ? &outer_->names_ : nullptr) {
  whole_.makesOnlyNew_ = whole_.makesOnlyNew_ && haveOnlyPlainOutputs(parameters);
  if (!outer_ && makesOnlyNew_)
    forEachValue(parameters, false, [&](IGPParameter&, const ComPtr<IGPValue>& value) {
      for (const ValuePart& part : membersOf(value.get()))
        if (const auto layer = layerObjectOf(part.value.get())) given_.push_back(layer);
    });
  innermost = this;
}
ModelRun::~ModelRun() { innermost = outer_; }

void ModelRun::begin(IArray* values, IGPEnvironmentManager* settings) {
  step_ = later_.front(), later_ = later_.subspan(1);
  values_ = values;
  if (mayDoAnything(step_)) whole_.makesOnlyNew_ = false;
  if (!reads_) reads_.emplace(later_);
  names_.begin(values, settings);
  selected_.begin(values);
  forEachValue(values, false, [&](IGPParameter& parameter, const ComPtr<IGPValue>& value) {
    if (const auto lost = withLostRows(value.get()))
      check(GPFunctionBase::PackGPValue(lost.get(), &parameter));
    if (whole_.makesOnlyNew_) noteSources(meantValue(&parameter, value.get(), settings).get());
  });
  reads_->follow(values);
  hold(settings);
  named_.clear();
  forEachValue(values, true, [&](IGPParameter& output, const ComPtr<IGPValue>& value) {
    if (isFilled(value.get())) named_.insert(&output);
  });
  if (whole_.makesOnlyNew_) proposed_.emplace();
}

// A layer that has its selected rows from the model refuses to take others for them, as one does that is open.
ComPtr<IGPValue> ModelRun::withLostRows(IGPValue* value) const {
  if (whole_.made_.empty()) return nullptr;
  return changedCopy(value, [&](const ValuePart& part) -> ComPtr<IGPValue> {
    if (layerObjectOf(part.value.get()) || !selectedRowsOf(part.value.get())) return nullptr;
    const Place place = placeBehind(part.value.get());
    if (!place || std::ranges::find(whole_.made_, place) == whole_.made_.end()) return nullptr;
    const auto lost = cloneOf(part.value);
    loseStoredRows(query<IGPFeatureLayer>(lost), place.name());
    loseStoredRows(query<IGPTableView>(lost), place.name());
    return lost;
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
void ModelRun::hold(IGPEnvironmentManager* settings) {
  const bool mayBeReadAround = isReadAround();
  forEachValue(values_.get(), true, [&](IGPParameter& parameter, const ComPtr<IGPValue>& value) {
    const String path = textOf(value.get()), name = FileSystemPath(path).GetFile();
    if (name.IsEmpty() || !query<IDataElement>(value)) return;
    const auto meant = meantValue(&parameter, value.get(), settings);
    const Place place = Place::at(textOf(meant.get()), L"", kindOfElement(meant.get()));
    if (told(&parameter, &IGPParameter::get_ParameterType) != qiroGPParameterTypeDerived) noteMade(place);
    const auto isThere = [&](IGPValue* read) {
      const String text = textOf(names_.meant(read).get());
      return hasName(text, name) && Place::at(text, currentWorkspace()) == place;
    };
    if (mayBeReadAround || isRead(path, isThere))
      whole_.held_.push_back({place, holdPlace(place), outer_ != nullptr});
  });
}

// Steps may say the path as it was before this run had a name for it.
bool ModelRun::isRead(const String& path, const LaterReads::Test& test) const {
  const String said = names_.said(path);
  return reads_->any(path, later_.size(), test) || (said != path && reads_->any(said, later_.size(), test));
}

// Steps of the models around this one may read by a variable what nobody knows before.
bool ModelRun::isReadAround() const {
  for (const ModelRun* around = outer_; around; around = around->outer_)
    if (!around->later_.empty()) return true;
  return false;
}

void ModelRun::end() {
  selected_.end(values_.get());
  names_.end();
  if (!makesOnlyNewData(step_)) whole_.makesOnlyNew_ = false;
  notePassedOn();
  const auto isOver = [&](const Held& held) { return held.isOfInner && !isRead(held.place); };
  if (!outer_) std::erase_if(held_, isOver);
}

// Before a variable has the place of new data, only the model itself can say that.
void ModelRun::notePassedOn() {
  std::vector<Place> outputs;
  if (whole_.makesOnlyNew_)
    forEachValue(values_.get(), true, [&](IGPParameter& output, const ComPtr<IGPValue>& value) {
      const Place& place = outputs.emplace_back(placeBehind(value.get()));
      const bool isProposed = place && !named_.contains(&output) && proposed_->has(place);
      if (isProposed && !isRead(place.path(), testFor(place))) whole_.passedOn_.add(place);
    });
  proposed_.reset();
  reads_->follow(values_.get());
  for (const Place& place : outputs) whole_.passedOn_.mark(place, [&] { return isRead(place); });
}

// By its path, or by a layer that shows it.
bool ModelRun::isRead(const Place& place) const {
  const auto isThere = testFor(place);
  return isRead(place.path(), isThere) || reads_->anyName(later_.size(), isThere);
}

LaterReads::Test ModelRun::testFor(const Place& place) const {
  return [this, place](IGPValue* read) { return placeBehind(names_.meant(read).get()) == place; };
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
  if (!outer_) names_.giveLast(parameters);
}

}  // namespace qiro
