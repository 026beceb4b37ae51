/*
 * Holds what a layer knows of its data as a snapshot that is not altered once it is shared: a
 * change copies the state, edits the copy and swaps it in if nobody else was faster. The table is
 * opened at the first need, joins are laid over it to give the shown table, and selections wait as
 * ids while no table is there for them. letGo closes a table and keeps a means to recognise it;
 * open then checks that the same data came back, or marks the selected rows as lost. Searches run
 * on the shown table, narrowed by the definition and the defining selection.
 */
#include "platform/carto/layersource.h"

#include <algorithm>
#include <map>
#include <utility>
#include <vector>

#include "platform/carto/layerwords.h"
#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/losses.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/idset.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/replaceddata.h"
#include "platform/geodatabase/tableview.h"
#include "platform/os/workingthread.h"
#include "platform/text/documentplace.h"
#include "platform/text/objectstream.h"
#include "platform/text/told.h"

namespace qiro {
namespace {

// Goes from the outermost join inwards. For A joined with B and then with C it looks at C, then at
// B, and ends at A, which is no join; State::isOpen looks at that one.
bool isPartnerReplaced(ComPtr<ITable> joined) {
  while (const auto join = query<IRelQueryTable>(joined)) {
    ComPtr<ITable> partner;
    if (SUCCEEDED(join->get_DestinationTable(partner.out())) && isReplaced(query<IUnknown>(partner).get()))
      return true;
    joined.reset();
    join->get_SourceTable(joined.out());
  }
  return false;
}

// The filter, held to the rows that a definition admits.
ComPtr<IQueryFilter> narrowed(IQueryFilter* filter, const String& definition) {
  if (definition.IsEmpty()) return filter;
  auto narrow = filter ? cloneOf(filter) : create<IQueryFilter>(CLSID_QueryFilter);
  BString clause;
  // Null here means that the definition could not be applied. find and search make an error of it,
  // as going on without it would show rows outside the definition.
  if (!narrow || FAILED(narrow->get_WhereClause(clause.out()))) return nullptr;
  narrow->put_WhereClause(String(bothConditions(definition.str(), std::wstring(clause.view()))));
  return narrow;
}

}  // namespace

// Layers whose data is to be closed, and the threads that have opened it. They are no longer listed once that was tried: some
// data had better stay open.
class LayerSource::IdleOnes {
 public:
  static IdleOnes& all() {
    static auto& all = *new IdleOnes;  // layers may go after everything else
    return all;
  }

  void add(const Shared& layer) {
    const std::lock_guard lock(mutex_);
    threads_.insert_or_assign(layer, workingThread());
  }
  bool haveOwn() {
    const std::lock_guard lock(mutex_);
    return std::ranges::any_of(threads_, isOwn);
  }
  // Hands over the listed layers of this thread and strikes them off. Entries of other threads
  // stay unless their layer is gone.
  std::vector<Shared> takeOwn() {
    std::vector<Shared> own;
    const std::lock_guard lock(mutex_);
    std::erase_if(threads_, [&](const auto& each) {
      if (!isOwn(each)) return each.first.expired();
      if (auto layer = each.first.lock()) own.push_back(std::move(layer));
      return true;
    });
    return own;
  }

 private:
  using Threads = std::map<std::weak_ptr<Current>, ThreadNumber, std::owner_less<>>;
  static bool isOwn(const Threads::value_type& each) { return each.second == workingThread(); }

  std::mutex mutex_;
  // std::owner_less orders weak pointers by their owner, which does not change when the layer
  // ends, so the map stays in order.
  Threads threads_;
};

bool areLayersOpen() { return LayerSource::IdleOnes::all().haveOwn(); }

// A failure with one layer does not stop the rest. A layer that State::letGo leaves open counts as
// done and is not listed again, as its table stayed the same.
bool letGoOfLayers() {
  const KeptError quiet;
  bool areClosed = true;
  for (const LayerSource::Shared& layer : LayerSource::IdleOnes::all().takeOwn()) {
    const auto close = [&] { LayerSource::change(layer, [](LayerSource::State& now) { now.letGo(); }); };
    if (SUCCEEDED(answer(close))) continue;
    // Back on the list, so that the next call tries it again.
    LayerSource::IdleOnes::all().add(layer);
    areClosed = false;
  }
  return areClosed;
}

// Gives ids alone, without the selection set, so that a set is made anew at the next use and two
// layers do not change the same one.
KeptSelection KeptSelection::ofItsOwn() const {
  KeptSelection own;
  own.ids_ = ids();
  return own;
}

// When rows were found in one table says nothing of those that have their ids in another one. What is gone stays so.
KeptSelection KeptSelection::inOtherData() const {
  KeptSelection other = ofItsOwn();
  if (other.ids_ && !areReplaced(other.ids_.get()))
    other.ids_ = make<FIDSet>(SortedIds(idsOf(other.ids_.get()).list()));
  return other;
}

// Turns the selection into ids while its table is still at hand. Ids whose rows were replaced go
// to lostRows, the others are copied.
void KeptSelection::letGo(ITable& table) {
  const auto ids = this->ids();
  if (!ids) return;
  ids_ =
      areReplaced(ids.get()) ? lostRows(ids.get(), table) : ComPtr<IFIDSet>(make<FIDSet>(idsOf(ids.get())));
  selection_.reset();
}
// Concerns only the ids that wait in ids_. An empty set has no rows to lose, and ids that count as
// replaced already are left alone.
void KeptSelection::lose(ITable& now) {
  const bool hasRows = ids_ && !idsOf(ids_.get()).list().empty();
  if (hasRows && !areReplaced(ids_.get())) ids_ = lostRows(ids_.get(), now);
}

// One of other data, or from before something was joined, is made anew. One whose rows are gone stays: who
// uses it is told so.
bool KeptSelection::isMadeOn(ITable* table) const {
  // Without a table there is nothing to make, so the answer is true. With a table but no selection
  // it is true only when no ids wait: ids 3, 4 give false, and makeOn goes to work.
  ComPtr<ITable> target;
  if (!table || !selection_) return !table || !ids_;
  return FAILED(selection_->get_Target(target.out())) || !target || isSameObject(target.get(), table) ||
         areReplaced(idSetOf(selection_.get()).get());
}

ComPtr<ISelectionSet> KeptSelection::makeOn(ITable* table) {
  if (isMadeOn(table)) return selection_;
  const auto ids = selection_ ? idSetOf(selection_.get()) : ids_;
  const auto replaced = replacedTableOf(ids.get());
  // The ids go into ids_ before anything is tried: if the making below throws, they are still
  // there for the next call.
  selection_.reset(), ids_ = ids;
  // Replaced rows for which replacedTableOf knows no table go to lostSelection and not to the
  // current table, where the same ids may belong to other rows.
  if (!replaced && areReplaced(ids.get())) {
    if (const auto lost = lostSelection(ids.get(), *table)) *this = KeptSelection(lost.get());
    return selection_;
  }
  const KeptError quiet;
  answer([&] { *this = KeptSelection(selectionIn(replaced ? *replaced : *table, ids.get()).get()); });
  return selection_;
}

// While there is a selection set, it is what counts; ids_ matters only without one. The clone
// keeps callers from changing ids_.
ComPtr<IFIDSet> KeptSelection::ids() const { return selection_ ? idSetOf(selection_.get()) : cloneOf(ids_); }

HRESULT KeptSelection::save(IStream* stream, Loss loss) const {
  auto kept = ids();
  VARIANT_BOOL isEmpty = VARIANT_TRUE;
  if (kept && loss != Loss::none) RETURN_IF_FAILED(kept->IsEmpty(&isEmpty));
  if (!isEmpty)
    Losses::tell(std::wstring(loss == Loss::ofRows
                                  ? L"the saved layer shows no rows"
                                  : L"the saved layer does not know which rows are selected") +
                 L": the table has no ids that last, by which they could be found");
  // Ids 7 and 8 are saved as null in the one case and as an empty set in the other. Null for a
  // defining selection would let the saved layer show rows that it did not show before.
  if (!isEmpty && loss == Loss::ofSelection) kept.reset();
  if (kept && loss == Loss::ofRows) kept = create<IFIDSet>(CLSID_FIDSet);
  bool isGone = false;
  {
    const KeptError quiet;  // the ids stay where nobody can tell, as of a server that is away
    answer([&] { isGone = areReplaced(kept.get()); });
  }
  if (isGone) {
    Losses::tell(
        L"the saved layer has none of its selected rows: they were deleted since, or written anew. Select them again");
    kept = create<IFIDSet>(CLSID_FIDSet);
  }
  return SaveObject(kept.get(), stream, false);
}
HRESULT KeptSelection::load(IStream* stream) {
  selection_.reset();
  return LoadObject(ids_, stream);
}
bool operator==(const KeptSelection& a, const KeptSelection& b) {
  // Compared as ids, so a selection that is made equals one that still waits for its table. Null
  // equals only null, not an empty set.
  const auto first = a.ids(), second = b.ids();
  return first && second ? isEqualObject(first.get(), second.get()) : !first && !second;
}

LayerSource::LayerSource(const LayerSource& other) {
  State copy = *other.state();
  copy.fieldInfo = cloneOf(copy.fieldInfo);
  copy.name = copyOrSame(copy.name);  // whoever moves a copy changes its name in place
  copy.selectAnew();
  put(std::move(copy));
}

LayerSource& LayerSource::operator=(const LayerSource& other) {
  // The copy is complete before the own state is replaced, so a failure in copying leaves it as it
  // was, and assigning to itself does no harm.
  put(*LayerSource(other).state());
  return *this;
}

LayerSource::Known LayerSource::stateOf(const Shared& current) {
  const std::lock_guard lock(current->mutex);
  return current->state;
}

void LayerSource::put(State state) {
  const Known now = std::make_shared<const State>(std::move(state));
  while (!replace(current_, this->state(), now)) {
  }
}

// The state that goes may close files: whoever has it in his hand ends it behind the lock.
bool LayerSource::replace(const Shared& current, const Known& before, const Known& now) {
  {
    const std::lock_guard lock(current->mutex);
    // Compares pointers, not contents: a different snapshot means that somebody else changed the
    // layer, and the caller has to start over from that one.
    if (current->state != before) return false;
    current->state = now;
  }
  // A layer is listed when its table was just opened or closing was just switched on. A change
  // that keeps the table, such as a new label field, does not list it again.
  const bool wasListed = before->closesWhenIdle && before->table == now->table;
  if (now->closesWhenIdle && now->table && !wasListed) IdleOnes::all().add(current);
  return true;
}

// The step can run more than once, each time on a fresh copy of the latest state, so it must not
// count on being called once. If it throws, nothing has changed.
template <class Step>
LayerSource::Known LayerSource::change(const Shared& current, const Step& step) {
  for (;;) {
    const Known before = stateOf(current);
    State next = *before;
    step(next);
    const Known now = std::make_shared<const State>(std::move(next));
    if (replace(current, before, now)) return now;
  }
}
template <class Step>
LayerSource::Known LayerSource::after(const Step& step) {
  return change(current_, step);
}

void LayerSource::closeWhenIdle(bool closes) {
  after([&](State& now) { now.closesWhenIdle = closes; });
}

void LayerSource::setName(IName* name) {
  // Definition, joins, relates and field info stay. The recogniser goes too, else open would
  // measure the new data against the old.
  after([&](State& now) {
    now.name = name;
    now.table.reset(), now.shown.reset();
    now.recognises = nullptr;
    now.selection = now.definitionSelection = KeptSelection();
  });
}

void LayerSource::setTable(ITable* table) {
  const auto name = told(table, &IDataset::get_FullName);
  // Comes before the table is put in, because it clears the table.
  setName(name.get());
  after([&](State& now) { now.table = table; });
}

void LayerSource::setDefinition(const String& condition) {
  after([&](State& now) { now.definition = condition; });
}
void LayerSource::setRelativeBase(const String& folder) {
  after([&](State& now) { now.relativeBase = folder; });
}
void LayerSource::setLabelField(const String& name) {
  after([&](State& now) { now.labelField = name; });
}
void LayerSource::setFieldInfo(const ComPtr<IGPFieldInfo>& info) {
  after([&](State& now) { now.fieldInfo = info; });
}

void LayerSource::setSelection(ISelectionSet* selection) {
  after([&](State& now) { now.selection = KeptSelection(selection); });
}
void LayerSource::setDefinitionSelection(ISelectionSet* selection) {
  after([&](State& now) { now.definitionSelection = KeptSelection(selection); });
}

// Its table may have been renamed, while the layer had it open or had closed it.
ComPtr<IName> LayerSource::name() {
  // recognises is set when a table was let go, and only opening shows whether the data has another
  // name by now.
  if (state()->recognises) table();
  const Known now = state();
  const auto current = now->nameNow();
  if (current != now->name)
    after([&](State& next) {
      if (next.table == now->table) next.name = current;
    });
  return current;
}

ComPtr<ITable> LayerSource::table() {
  const Known now = state();
  return now->isOpen() ? now->table : after([](State& next) { next.open(); })->table;
}

// A replaced table is still returned when it cannot be opened again, so a table that is not null
// is not enough.
bool LayerSource::isThere() { return table() && state()->isOpen(); }

ComPtr<ITable> LayerSource::shown() {
  if (!table()) return nullptr;
  const Known now = state();
  return now->isShown() ? now->shown : after([](State& next) { next.show(); })->shown;
}

// Serves both selections, chosen by the pointer to member. The first test answers without a new
// snapshot; otherwise showing the table and making the selection on it happen in one change, so
// that they match.
ComPtr<ISelectionSet> LayerSource::rowsOf(KeptSelection State::*rows) {
  const Known now = state();
  if (now->isShown() && (now.get()->*rows).isMadeOn(now->shown.get())) return (now.get()->*rows).made();
  const Known ready = after([&](State& next) {
    next.showIfPossible();
    (next.*rows).makeOn(next.shown.get());
  });
  return (ready.get()->*rows).made();
}

void LayerSource::letGo() {
  const KeptError quiet;
  answer([&] { after([](State& now) { now.letGo(); }); });
}

void LayerSource::letGoOfMemory() {
  const KeptError quiet;
  answer([&] { after([](State& now) { now.letGoOfMemory(); }); });
}

bool LayerSource::State::isOpen() const { return table && !isReplaced(query<IUnknown>(table).get()); }
bool LayerSource::State::isShown() const { return isOpen() && shown && !isPartnerReplaced(shown); }

ComPtr<IName> LayerSource::State::nameNow() const {
  const String before = told(name, &IDatasetName::get_Name), called = told(table, &IDataset::get_Name);
  // Missing or equal names settle it at once. Only a differing name leads to the full one, and the
  // old object stays when both point to the same place.
  if (before.IsEmpty() || called.IsEmpty() || before == called || !isOpen()) return name;
  const auto current = told(table, &IDataset::get_FullName);
  const Place place = Place::of(current.get());
  return place && place.identity() != Place::of(name.get()).identity() ? current : name;
}

void LayerSource::State::open() {
  ComPtr<IUnknown> opened;
  if (isOpen()) return;
  // The old table was replaced: the waiting ids are marked as lost while it is still known, before
  // the new one takes its place.
  if (table) loseRows();
  // The joined table was built on the old one, so it goes too. If opening fails, a replaced table
  // stays and isOpen still says no.
  if (name && SUCCEEDED(name->Open(opened.out()))) table = query<ITable>(opened), shown.reset();
  if (recognises) findAgain();
  if (table) recognises = nullptr;  // else other data may come in its place
}

// Rows are selected in the data, whatever that is called by now. To look for it opens all that lies there.
void LayerSource::State::findAgain() {
  const bool hasRows = selection.ids() || definitionSelection.ids();
  if (!hasRows || (table && recognises(*table))) return;
  // wasSought lets this costly search run only once until letGo resets it.
  if (const auto renamed = std::exchange(wasSought, true) ? nullptr : renamedTable(name.get(), recognises)) {
    table = renamed;
    query<IDataset>(renamed)->get_FullName(name.out());
  } else if (table) {
    // Another table lies under the name and the former one was not found, so the ids would point
    // to foreign rows.
    loseRows();
  }
}

// Ids that wait for their table are those of the one that was there.
void LayerSource::State::loseRows() { selection.lose(*table), definitionSelection.lose(*table); }

void LayerSource::State::selectAnew() {
  selection = selection.ofItsOwn();
  definitionSelection = definitionSelection.ofItsOwn();
}

void LayerSource::State::letGo() {
  if (!table || !name) return;
  const bool isGone = !isOpen();
  recognises = isGone ? nullptr : recognitionOf(table.get());
  // Data that could not be recognised later stays open, as its selected rows could not be told
  // from others.
  if (!recognises && !isGone) return;
  wasSought = false;
  // Has to come before the reset below: nameNow and both letGo calls need the table.
  name = nameNow();
  selection.letGo(*table), definitionSelection.letGo(*table);
  if (isGone) loseRows();
  for (const auto& closed : {table, shown}) letGoOfSets(closed.get(), name.get(), recognises);
  table.reset(), shown.reset();
}

// What was replaced stays so, and its rows are refused.
void LayerSource::State::letGoOfMemory() {
  const auto isInMemory = [](const ComPtr<IName>* each) {
    const Place place = Place::of(each->get());
    return place && place.factory() == CLSID_InMemoryWorkspaceFactory;
  };
  const bool isOwn = isInMemory(&name);
  if (!isOpen() || !(isOwn || std::ranges::any_of(links(qiroDataLinkJoin), isInMemory))) return;
  selection.letGo(*table), definitionSelection.letGo(*table);
  // The table goes only when it lies in memory itself; when just a partner does, dropping the
  // joined table is enough.
  if (isOwn) name = nameNow(), table.reset();
  shown.reset();
}

void LayerSource::State::show() {
  open();
  if (!table || isShown()) return;
  // Each join is laid over the result of the one before, so their order matters: the table, then
  // that with the first, then that with the second. shown is set only once the last one is done.
  ComPtr<ITable> whole = table;
  for (const Join& join : joins) {
    ComPtr<ITable> joined;
    check(joinTables(whole.get(), join.relationship.open(whole.get()).get(), join.type, joined.out()));
    whole = joined;
  }
  shown = whole;
}

void LayerSource::State::showIfPossible() {
  const KeptError quiet;
  answer([&] { show(); });
}

void LayerSource::join(IRelationshipClass* relationship, qiroJoinType type) {
  ComPtr<ITable> joined;
  const auto before = shown();
  if (!before) throw Failure{E_FAIL, L"Nothing can be joined to data that cannot be opened."};
  check(joinTables(before.get(), relationship, type, joined.out()));
  ComPtr<ITable> partner;
  check(query<IRelQueryTable>(joined)->get_DestinationTable(partner.out()));
  Join kept{KeptRelationship(*relationship), type};
  ComPtr<IObjectClass> origin;
  // The side that is not the partner is the layer's own. It is left empty, and show hands the
  // table at hand to open, so the join still works after the layer's own data was changed.
  check(relationship->get_OriginClass(origin.out()));
  (isSameObject(origin.get(), partner.get()) ? kept.relationship.destination : kept.relationship.origin)
      .reset();
  // The joined table is there already, so show need not build it again. Selections made on the
  // former one have another target and are made anew by rowsOf.
  after([&](State& now) {
    now.joins.push_back(kept);
    now.shown = joined;
  });
}

void LayerSource::removeJoins() {
  after([](State& now) {
    now.joins.clear();
    now.shown.reset();
  });
}

void LayerSource::relate(IRelationshipClass* relationship) {
  KeptRelationship kept(*relationship);
  if (const auto own = table()) kept.leavesOpen(query<IObjectClass>(own).get());
  after([&](State& now) { now.relates.push_back(kept); });
}
void LayerSource::removeRelates() {
  after([](State& now) { now.relates.clear(); });
}

std::vector<ComPtr<IRelationshipClass>> LayerSource::relates() {
  std::vector<ComPtr<IRelationshipClass>> opened;
  const auto own = table();
  for (const Known now = state(); const KeptRelationship& relate : now->relates)
    opened.push_back(relate.open(own.get()));
  return opened;
}

// The pointers lead into this state and hold only while it lives and its lists do not grow. Empty
// sides are skipped: two joins with one side left out each give two names, and index 1 is that of
// the second join.
std::vector<ComPtr<IName>*> LayerSource::State::links(qiroDataLink link) {
  std::vector<ComPtr<IName>*> names;
  const auto add = [&](KeptRelationship& kept) {
    for (ComPtr<IName>* const side : {&kept.origin, &kept.destination})
      if (*side) names.push_back(side);
  };
  if (link == qiroDataLinkOwn && name) names.push_back(&name);
  if (link == qiroDataLinkJoin)
    for (Join& join : joins) add(join.relationship);
  if (link == qiroDataLinkRelate)
    for (KeptRelationship& relate : relates) add(relate);
  return names;
}

std::vector<ComPtr<IName>> LayerSource::linkedNames(qiroDataLink link) {
  std::vector<ComPtr<IName>> names;
  if (link == qiroDataLinkOwn) name();
  // A copy, as links gives pointers that can be written through, and the shared snapshot must not
  // be touched.
  State now = *state();
  for (const ComPtr<IName>* const each : now.links(link)) names.push_back(*each);
  return names;
}

// In other data of the layer's own the ids of what is selected wait for that.
bool LayerSource::putLinkedName(qiroDataLink link, std::size_t index, IName* name) {
  bool isThere = false;
  after([&](State& now) {
    const auto names = now.links(link);
    // Set anew at each run of the step; an index past the end replaces no name.
    if (isThere = index < names.size(); !isThere) return;
    *names[index] = name;
    now.shown.reset();
    if (link != qiroDataLinkOwn) return;
    for (KeptSelection* const rows : {&now.selection, &now.definitionSelection}) {
      rows->makeOn(now.table.get());  // it knows whether they are gone
      *rows = rows->inOtherData();
    }
    // The next use then opens the new name, and findAgain does not compare its data with the old.
    now.table.reset();
    now.recognises = nullptr;
  });
  return isThere;
}

HRESULT LayerSource::find(ITable& shown, IQueryFilter* filter, bool justOne, ISelectionSet** found) {
  const auto option = justOne ? qiroSelectionOptionOnlyOne : qiroSelectionOptionNormal;
  const String condition = definition();
  ComPtr<IQueryFilter> rows;
  RETURN_IF_FAILED(answer([&] { rows = narrowed(filter, condition); }));
  if (!condition.IsEmpty() && !rows) return E_FAIL;
  // With a defining selection the search runs within it, so the rows found meet both it and the
  // condition.
  const auto among = definitionSelection();
  return among ? among->Select(rows.get(), qiroSelectionTypeIDSet, option, nullptr, found)
               : shown.Select(rows.get(), qiroSelectionTypeIDSet, option, nullptr, found);
}

HRESULT LayerSource::openShown(ComPtr<ITable>& table) {
  return answer([&] {
    table = shown();
    return table ? S_OK : reportError(E_FAIL, L"The data of the layer cannot be opened.");
  });
}

HRESULT LayerSource::search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** rows) {
  ComPtr<ITable> shown;
  ComPtr<IQueryFilter> narrow;
  const String condition = definition();
  RETURN_IF_FAILED(openShown(shown));
  RETURN_IF_FAILED(answer([&] { narrow = narrowed(filter, condition); }));
  if (!condition.IsEmpty() && !narrow) return E_FAIL;
  const auto among = definitionSelection();
  return among ? among->Search(narrow.get(), recycling, rows) : shown->Search(narrow.get(), recycling, rows);
}

HRESULT LayerSource::select(IQueryFilter* filter, qiroSelectionResultEnum method, bool justOne) {
  constexpr qiroSetOperation operations[] = {qiroSetUnion, qiroSetUnion, qiroSetDifference,
                                             qiroSetIntersection, qiroSetSymDifference};
  if (method < qiroSelectionResultNew || method > qiroSelectionResultXOR) return E_INVALIDARG;
  ComPtr<ITable> shown;
  RETURN_IF_FAILED(openShown(shown));
  const auto before = method == qiroSelectionResultNew ? nullptr : selection();
  const bool takesAway = method == qiroSelectionResultSubtract || method == qiroSelectionResultAnd;
  // Nothing can be taken from no selection, so it stays as it is. The data was opened before this,
  // so missing data is an error here too.
  if (!before && takesAway) return S_OK;
  ComPtr<ISelectionSet> found, combined;
  RETURN_IF_FAILED(find(*shown, filter, justOne, found.out()));
  // With 1, 2, 3 selected and 3, 4 found, add gives 1 to 4, subtract 1, 2, and gives 3, xor 1, 2,
  // 4. The first entry only fills the place of new, for which before is null.
  if (before) RETURN_IF_FAILED(before->Combine(found.get(), operations[method], combined.out()));
  setSelection(before ? combined.get() : found.get());
  return S_OK;
}

HRESULT LayerSource::save(IStream* stream) {
  const RelativePart movesAlong(!relativeBase().IsEmpty());
  RETURN_IF_FAILED(SaveObject(name().get(), stream, false));
  // Taken after name(), which may have changed the state; all that follows is written from this
  // one snapshot.
  const Known now = state();
  RETURN_IF_FAILED(WritePath(stream, now->relativeBase));
  RETURN_IF_FAILED(WriteString(stream, now->definition));
  // Ids that end with the open table lead to other rows in the next one.
  const bool passes = now->isOpen() && hasPassingIds(*now->table);
  const Losses told(datasetNameOf(query<IUnknown>(now->table).get()));
  using Loss = KeptSelection::Loss;
  RETURN_IF_FAILED(now->selection.save(stream, passes ? Loss::ofSelection : Loss::none));
  RETURN_IF_FAILED(now->definitionSelection.save(stream, passes ? Loss::ofRows : Loss::none));
  RETURN_IF_FAILED(SaveObject(now->fieldInfo.get(), stream, false));
  RETURN_IF_FAILED(WriteString(stream, now->labelField));
  return now->saveLinks(stream);
}

HRESULT LayerSource::load(IStream* stream) {
  // Filled in the order of save and put in place only at the end, so a damaged stream leaves the
  // layer as it was.
  State loaded;
  RETURN_IF_FAILED(LoadObject(loaded.name, stream));
  RETURN_IF_FAILED(ReadPath(stream, loaded.relativeBase));
  RETURN_IF_FAILED(ReadString(stream, loaded.definition));
  RETURN_IF_FAILED(loaded.selection.load(stream));
  RETURN_IF_FAILED(loaded.definitionSelection.load(stream));
  RETURN_IF_FAILED(LoadObject(loaded.fieldInfo, stream));
  RETURN_IF_FAILED(ReadString(stream, loaded.labelField));
  RETURN_IF_FAILED(loaded.loadLinks(stream));
  return put(std::move(loaded)), S_OK;
}

HRESULT LayerSource::State::saveLinks(IStream* stream) const {
  RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::uint32_t>(joins.size())));
  for (const Join& join : joins) {
    RETURN_IF_FAILED(join.relationship.save(stream));
    RETURN_IF_FAILED(KelStreamWrite(stream, join.type));
  }
  RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::uint32_t>(relates.size())));
  for (const KeptRelationship& relate : relates) RETURN_IF_FAILED(relate.save(stream));
  return S_OK;
}

// The counts of a damaged stream end with it.
HRESULT LayerSource::State::loadLinks(IStream* stream) {
  std::uint32_t count = 0;
  RETURN_IF_FAILED(KelStreamRead(stream, &count));
  // Entries are added one by one and no memory is set aside by the count, so a count that is too
  // high ends at the first failed read.
  for (; count > 0; --count) {
    Join join;
    RETURN_IF_FAILED(join.relationship.load(stream));
    RETURN_IF_FAILED(KelStreamRead(stream, &join.type));
    joins.push_back(std::move(join));
  }
  RETURN_IF_FAILED(KelStreamRead(stream, &count));
  for (; count > 0; --count) {
    KeptRelationship relate;
    RETURN_IF_FAILED(relate.load(stream));
    relates.push_back(std::move(relate));
  }
  return S_OK;
}

// What is merely open, such as table and shown, does not count, so a closed layer can equal an
// open one.
bool operator==(const LayerSource& a, const LayerSource& b) {
  const auto first = a.state(), second = b.state();
  return first->definition == second->definition && first->relativeBase == second->relativeBase &&
         first->labelField == second->labelField && first->joins == second->joins &&
         first->relates == second->relates && isEqualObject(first->name.get(), second->name.get()) &&
         isEqualObject(first->fieldInfo.get(), second->fieldInfo.get()) &&
         first->selection == second->selection && first->definitionSelection == second->definitionSelection;
}

}  // namespace qiro
