#include "platform/carto/layersource.h"

#include <vector>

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
#include "platform/text/documentplace.h"
#include "platform/text/objectstream.h"
#include "platform/text/told.h"

namespace qiro {
namespace {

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
  if (!narrow || FAILED(narrow->get_WhereClause(clause.out()))) return nullptr;
  narrow->put_WhereClause(String(bothConditions(definition.str(), std::wstring(clause.view()))));
  return narrow;
}

}  // namespace

KeptSelection& KeptSelection::operator=(KeptSelection other) noexcept {
  std::swap(selection_, other.selection_);
  std::swap(ids_, other.ids_);
  return *this;
}

void KeptSelection::set(ISelectionSet* selection) {
  selection_ = selection;
  ids_.reset();
}

void KeptSelection::letGo(ITable& table) {
  if (!selection_) return;
  const auto ids = idSetOf(selection_.get());
  ids_ =
      areReplaced(ids.get()) ? lostRows(ids.get(), table) : ComPtr<IFIDSet>(make<FIDSet>(idsOf(ids.get())));
  selection_.reset();
}
void KeptSelection::lose(ITable& now) {
  if (ids_ && !areReplaced(ids_.get())) ids_ = lostRows(ids_.get(), now);
}

const ComPtr<ISelectionSet>& KeptSelection::on(ITable* table) {
  ComPtr<ITable> target;
  if (!table) return selection_;
  // One of other data, or from before something was joined, is made anew. One whose rows are gone stays: who
  // uses it is told so.
  if (selection_ && SUCCEEDED(selection_->get_Target(target.out())) && target &&
      !isSameObject(target.get(), table) && !areReplaced(idSetOf(selection_.get()).get()))
    *this = KeptSelection(static_cast<const KeptSelection&>(*this));
  if (selection_ || !ids_) return selection_;
  const auto replaced = replacedTableOf(ids_.get());
  if (replaced) table = replaced.get();
  if (!replaced && areReplaced(ids_.get())) {
    if (const auto lost = lostSelection(ids_.get(), *table)) set(lost.get());
    return selection_;
  }
  const KeptError quiet;
  answer([&] { set(selectionIn(*table, ids_.get()).get()); });
  return selection_;
}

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
  if (!isEmpty && loss == Loss::ofSelection) kept.reset();
  if (kept && loss == Loss::ofRows) kept = create<IFIDSet>(CLSID_FIDSet);
  if (areReplaced(kept.get())) kept = create<IFIDSet>(CLSID_FIDSet);  // none of its rows is left
  return SaveObject(kept.get(), stream, false);
}
HRESULT KeptSelection::load(IStream* stream) {
  selection_.reset();
  return LoadObject(ids_, stream);
}
bool operator==(const KeptSelection& a, const KeptSelection& b) {
  const auto first = a.ids(), second = b.ids();
  return first && second ? isEqualObject(first.get(), second.get()) : !first && !second;
}

LayerSource::LayerSource(const LayerSource& other)
    : definition(other.definition),
      relativeBase(other.relativeBase),
      labelField(other.labelField),
      fieldInfo(cloneOf(other.fieldInfo)),
      name_(copyOrSame(other.name_)),  // whoever moves a copy changes its name in place
      table_(other.table_),
      shown_(other.shown_),
      recognises_(other.recognises_),
      joins_(other.joins_),
      relates_(other.relates_),
      selection_(other.selection_),
      definitionSelection_(other.definitionSelection_) {}

LayerSource& LayerSource::operator=(LayerSource other) noexcept {
  std::swap(definition, other.definition);
  std::swap(relativeBase, other.relativeBase);
  std::swap(labelField, other.labelField);
  std::swap(fieldInfo, other.fieldInfo);
  std::swap(name_, other.name_);
  std::swap(recognises_, other.recognises_);
  std::swap(table_, other.table_);
  std::swap(shown_, other.shown_);
  std::swap(joins_, other.joins_);
  std::swap(relates_, other.relates_);
  std::swap(selection_, other.selection_);
  std::swap(definitionSelection_, other.definitionSelection_);
  return *this;
}

void LayerSource::setName(IName* name) {
  name_ = name;
  table_.reset(), shown_.reset();
  recognises_ = nullptr;
  selection_.set(nullptr);
  definitionSelection_.set(nullptr);
}

void LayerSource::setTable(ITable* table) {
  const auto name = told(table, &IDataset::get_FullName);
  setName(name.get());
  table_ = table;
}

// Its table may have been renamed, while the layer had it open or had closed it.
const ComPtr<IName>& LayerSource::name() {
  if (recognises_) table();
  const String before = told(name_, &IDatasetName::get_Name), now = told(table_, &IDataset::get_Name);
  if (before.IsEmpty() || now.IsEmpty() || before == now || isReplaced(query<IUnknown>(table_).get()))
    return name_;
  const auto current = told(table_, &IDataset::get_FullName);
  const Place place = Place::of(current.get());
  if (place && place.identity() != Place::of(name_.get()).identity()) name_ = current;
  return name_;
}

const ComPtr<ITable>& LayerSource::table() {
  ComPtr<IUnknown> opened;
  if (table_ && !isReplaced(query<IUnknown>(table_).get())) return table_;
  if (table_) loseRows();
  if (name_ && SUCCEEDED(name_->Open(opened.out()))) table_ = query<ITable>(opened), shown_.reset();
  if (const auto recognises = std::exchange(recognises_, nullptr); recognises) findAgain(recognises);
  return table_;
}

// Rows are selected in the data, whatever that is called by now.
void LayerSource::findAgain(const RecognisesTable& recognises) {
  const bool hasRows = selection_.ids() || definitionSelection_.ids();
  if (!hasRows || (table_ && recognises(*table_))) return;
  if (const auto renamed = renamedTable(name_.get(), recognises)) {
    table_ = renamed;
    query<IDataset>(renamed)->get_FullName(name_.out());
  } else if (table_) {
    loseRows();
  }
}

// Ids that wait for their table are those of the one that was there.
void LayerSource::loseRows() { selection_.lose(*table_), definitionSelection_.lose(*table_); }

void LayerSource::letGo() {
  if (!table_ || !name_) return;
  const KeptError quiet;
  answer([&] {
    const bool isGone = isReplaced(query<IUnknown>(table_).get());
    recognises_ = isGone ? nullptr : recognitionOf(table_.get());
    if (!recognises_ && !isGone) return;
    selection_.letGo(*table_), definitionSelection_.letGo(*table_);
    if (isGone) loseRows();
    table_.reset(), shown_.reset();
  });
}

const ComPtr<ITable>& LayerSource::shown() {
  if (!table()) return shown_;
  if (shown_ && !isPartnerReplaced(shown_)) return shown_;
  ComPtr<ITable> shown = table();
  for (const Join& join : joins_) {
    ComPtr<ITable> joined;
    check(joinTables(shown.get(), join.relationship.open(shown.get()).get(), join.type, joined.out()));
    shown = joined;
  }
  return shown_ = shown;
}

const ComPtr<ITable>& LayerSource::shownOrNone() {
  const KeptError quiet;
  answer([&] { shown(); });
  return shown_;
}

void LayerSource::join(IRelationshipClass* relationship, qiroJoinType type) {
  ComPtr<ITable> joined;
  if (!shown()) throw Failure{E_FAIL, L"Nothing can be joined to data that cannot be opened."};
  check(joinTables(shown_.get(), relationship, type, joined.out()));
  ComPtr<ITable> partner;
  check(query<IRelQueryTable>(joined)->get_DestinationTable(partner.out()));
  Join kept{KeptRelationship(*relationship), type};
  ComPtr<IObjectClass> origin;
  check(relationship->get_OriginClass(origin.out()));
  (isSameObject(origin.get(), partner.get()) ? kept.relationship.destination : kept.relationship.origin)
      .reset();
  joins_.push_back(std::move(kept));
  shown_ = joined;
}

void LayerSource::removeJoins() {
  joins_.clear();
  shown_.reset();
}

void LayerSource::relate(IRelationshipClass* relationship) {
  KeptRelationship kept(*relationship);
  if (table()) kept.leavesOpen(query<IObjectClass>(table()).get());
  relates_.push_back(std::move(kept));
}

std::vector<ComPtr<IRelationshipClass>> LayerSource::relates() {
  std::vector<ComPtr<IRelationshipClass>> opened;
  for (const KeptRelationship& relate : relates_) opened.push_back(relate.open(table().get()));
  return opened;
}

std::vector<ComPtr<IName>*> LayerSource::linkedNames(qiroDataLink link) {
  std::vector<ComPtr<IName>*> names;
  const auto add = [&](KeptRelationship& kept) {
    for (ComPtr<IName>* const side : {&kept.origin, &kept.destination})
      if (*side) names.push_back(side);
  };
  if (link == qiroDataLinkOwn && name()) names.push_back(&name_);
  if (link == qiroDataLinkJoin)
    for (Join& join : joins_) add(join.relationship);
  if (link == qiroDataLinkRelate)
    for (KeptRelationship& relate : relates_) add(relate);
  return names;
}

void LayerSource::linksChanged(qiroDataLink link) {
  shown_.reset();
  if (link != qiroDataLinkOwn) return;
  table_.reset();
  recognises_ = nullptr;
  // The ids wait for the new data.
  for (KeptSelection* const rows : {&selection_, &definitionSelection_})
    *rows = KeptSelection(static_cast<const KeptSelection&>(*rows));
}

HRESULT LayerSource::find(IQueryFilter* filter, bool justOne, ISelectionSet** found) {
  const auto option = justOne ? qiroSelectionOptionOnlyOne : qiroSelectionOptionNormal;
  ComPtr<IQueryFilter> rows;
  RETURN_IF_FAILED(answer([&] { rows = narrowed(filter, definition); }));
  if (!definition.IsEmpty() && !rows) return E_FAIL;
  if (const auto& among = definitionSelection()) {
    return among->Select(rows.get(), qiroSelectionTypeIDSet, option, nullptr, found);
  }
  return shown_->Select(rows.get(), qiroSelectionTypeIDSet, option, nullptr, found);
}

HRESULT LayerSource::openShown() {
  return answer(
      [&] { return shown() ? S_OK : reportError(E_FAIL, L"The data of the layer cannot be opened."); });
}

HRESULT LayerSource::search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** rows) {
  RETURN_IF_FAILED(openShown());
  ComPtr<IQueryFilter> narrow;
  RETURN_IF_FAILED(answer([&] { narrow = narrowed(filter, definition); }));
  if (!definition.IsEmpty() && !narrow) return E_FAIL;
  const auto& among = definitionSelection();
  return among ? among->Search(narrow.get(), recycling, rows) : shown_->Search(narrow.get(), recycling, rows);
}

HRESULT LayerSource::select(IQueryFilter* filter, qiroSelectionResultEnum method, bool justOne) {
  constexpr qiroSetOperation operations[] = {qiroSetUnion, qiroSetUnion, qiroSetDifference,
                                             qiroSetIntersection, qiroSetSymDifference};
  if (method < qiroSelectionResultNew || method > qiroSelectionResultXOR) return E_INVALIDARG;
  RETURN_IF_FAILED(openShown());
  const auto before = method == qiroSelectionResultNew ? nullptr : selection();
  const bool takesAway = method == qiroSelectionResultSubtract || method == qiroSelectionResultAnd;
  if (!before && takesAway) return S_OK;
  ComPtr<ISelectionSet> found, combined;
  RETURN_IF_FAILED(find(filter, justOne, found.out()));
  if (before) RETURN_IF_FAILED(before->Combine(found.get(), operations[method], combined.out()));
  setSelection(before ? combined.get() : found.get());
  return S_OK;
}

HRESULT LayerSource::save(IStream* stream) {
  const RelativePart movesAlong(!relativeBase.IsEmpty());
  RETURN_IF_FAILED(SaveObject(name().get(), stream, false));
  RETURN_IF_FAILED(WritePath(stream, relativeBase));
  RETURN_IF_FAILED(WriteString(stream, definition));
  // Ids that end with the open table lead to other rows in the next one.
  const bool passes = table_ && hasPassingIds(*table_);
  const Losses told(passes ? datasetNameOf(query<IUnknown>(table_).get()) : std::wstring());
  using Loss = KeptSelection::Loss;
  RETURN_IF_FAILED(selection_.save(stream, passes ? Loss::ofSelection : Loss::none));
  RETURN_IF_FAILED(definitionSelection_.save(stream, passes ? Loss::ofRows : Loss::none));
  RETURN_IF_FAILED(SaveObject(fieldInfo.get(), stream, false));
  RETURN_IF_FAILED(WriteString(stream, labelField));
  return saveLinks(stream);
}

HRESULT LayerSource::load(IStream* stream) {
  RETURN_IF_FAILED(LoadObject(name_, stream));
  RETURN_IF_FAILED(ReadPath(stream, relativeBase));
  RETURN_IF_FAILED(ReadString(stream, definition));
  RETURN_IF_FAILED(selection_.load(stream));
  RETURN_IF_FAILED(definitionSelection_.load(stream));
  RETURN_IF_FAILED(LoadObject(fieldInfo, stream));
  RETURN_IF_FAILED(ReadString(stream, labelField));
  return loadLinks(stream);
}

HRESULT LayerSource::saveLinks(IStream* stream) const {
  RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::uint32_t>(joins_.size())));
  for (const Join& join : joins_) {
    RETURN_IF_FAILED(join.relationship.save(stream));
    RETURN_IF_FAILED(KelStreamWrite(stream, join.type));
  }
  RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::uint32_t>(relates_.size())));
  for (const KeptRelationship& relate : relates_) RETURN_IF_FAILED(relate.save(stream));
  return S_OK;
}

// The counts of a damaged stream end with it.
HRESULT LayerSource::loadLinks(IStream* stream) {
  std::uint32_t count = 0;
  RETURN_IF_FAILED(KelStreamRead(stream, &count));
  for (; count > 0; --count) {
    Join join;
    RETURN_IF_FAILED(join.relationship.load(stream));
    RETURN_IF_FAILED(KelStreamRead(stream, &join.type));
    joins_.push_back(std::move(join));
  }
  RETURN_IF_FAILED(KelStreamRead(stream, &count));
  for (; count > 0; --count) {
    KeptRelationship relate;
    RETURN_IF_FAILED(relate.load(stream));
    relates_.push_back(std::move(relate));
  }
  return S_OK;
}

bool operator==(const LayerSource& a, const LayerSource& b) {
  return a.definition == b.definition && a.relativeBase == b.relativeBase && a.labelField == b.labelField &&
         a.joins_ == b.joins_ && a.relates_ == b.relates_ && isEqualObject(a.name_.get(), b.name_.get()) &&
         isEqualObject(a.fieldInfo.get(), b.fieldInfo.get()) && a.selection_ == b.selection_ &&
         a.definitionSelection_ == b.definitionSelection_;
}

}  // namespace qiro
