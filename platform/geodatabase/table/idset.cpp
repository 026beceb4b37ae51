/*
 * Keeps sets of object ids and hands them out as COM objects. The ids gather in a SortedIds, whose
 * vector has an ordered front of sorted_ entries without duplicates, while ids that came out of
 * order wait behind it; list() folds that tail in once an ordered view is needed. FIDSet and IdSet
 * both build on this, and FIDSet also goes to streams and XML. A FIDSet can carry the table its
 * rows were selected in, so combining two sets has to settle the table and the moment of finding
 * as well as the ids.
 */
#include "platform/geodatabase/idset.h"

#include <algorithm>
#include <iterator>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/replaceddata.h"
#include "platform/geodatabase/store/replacedtable.h"
#include "platform/geodatabase/table.h"
#include "platform/geodatabase/table/selectionobject.h"
#include "platform/os/utf8.h"
#include "platform/text/numbers.h"
#include "platform/text/objectstream.h"
#include "platform/text/streamversion.h"

namespace qiro {
namespace {

const ClassRegistration registration = registerClass<FIDSet>(CLSID_FIDSet, L"qiro.FIDSet");
const XmlTypeRegistration xmlRegistration(L"FIDSet", CLSID_FIDSet);

// Two sets are equal when their ordered lists are, so neither the order of adding nor repeats
// count: 3, 1, 3 equals 1, 3.
class IdSet final : public ValueObject<IdSet, IIdSet> {
 public:
  IdSet() = default;
  explicit IdSet(SortedIds ids) : ids_(std::move(ids)) {}
  bool equals(const IdSet& other) const { return ids_.list() == other.ids_.list(); }

  HRESULT Initialise(std::int32_t, std::int32_t) override {
    // The two numbers are ignored; to initialise is just to empty the set.
    ids_.clear();
    return S_OK;
  }
  HRESULT Add(std::int32_t id) override {
    return answer([&] { ids_.add(id); });
  }
  HRESULT Count(std::int32_t* count) override { return answerValue(ids_.list().size(), count); }
  HRESULT Intersect(IIdSet* other, IIdSet** result) override {
    // Reads the other set's ids_ directly, so it must be of this very class. Null fails the cast
    // too and ends in E_INVALIDARG.
    const auto* same = dynamic_cast<IdSet*>(other);
    if (!same) return E_INVALIDARG;
    return answer([&] {
      return make<IdSet>(SortedIds::combine(ids_, same->ids_, qiroSetIntersection)).copyTo(result);
    });
  }
  HRESULT get_IDs(IEnumIDs** ids) override {
    return answer([&] { return make<IdEnumeration>(ids_.list()).copyTo(ids); });
  }

 private:
  SortedIds ids_;
};
const ClassRegistration idSetRegistration = registerClass<IdSet>(CLSID_IdSet, L"qiro.IdSet");

}  // namespace

void SortedIds::add(std::int64_t id) {
  // True while nothing waits in the tail. Adding 3, 5, 5, 4, 9 puts 3 and 5 in the front, drops
  // the second 5 and leaves 4 waiting. The 9 must wait too, though it is the largest, because the
  // front has to stay one unbroken run.
  const bool isInOrder = sorted_ == ids_.size();
  if (isInOrder && !ids_.empty() && id == ids_.back()) return;
  if (isInOrder && (ids_.empty() || id > ids_.back())) ++sorted_;
  ids_.push_back(id);
}

void SortedIds::remove(std::int64_t id) {
  // Orders everything first, since equal_range would not see ids in the tail. Afterwards the whole
  // vector is front again, hence the new sorted_.
  list();
  const auto [first, last] = std::ranges::equal_range(ids_, id);
  ids_.erase(first, last);
  sorted_ = ids_.size();
}

bool SortedIds::contains(std::int64_t id) const {
  const std::size_t waiting = ids_.size() - sorted_;
  // A short tail is searched one by one, a long one is merged first. The limit is the square root
  // of the size: with 100 ids, 10 waiting are still scanned, 11 are merged. The iterator to the
  // tail has to be taken after this, because list() moves entries and changes sorted_.
  if (waiting * waiting > ids_.size()) list();
  const auto behind = ids_.begin() + static_cast<std::ptrdiff_t>(sorted_);
  return std::binary_search(ids_.begin(), behind, id) || std::find(behind, ids_.end(), id) != ids_.end();
}

std::vector<std::int64_t> SortedIds::list() && {
  // Puts the ids in order before giving the vector away. The set is spent afterwards, as sorted_
  // is not adjusted.
  std::as_const(*this).list();
  return std::move(ids_);
}
// Const for the caller, yet it may reorder and shorten ids_, so iterators taken before the call
// may no longer hold. With front 3, 5 and tail 4, 3 the tail becomes 3, 4, the merge gives 3, 3,
// 4, 5 and unique leaves 3, 4, 5.
const std::vector<std::int64_t>& SortedIds::list() const& {
  if (sorted_ == ids_.size()) return ids_;
  const auto behind = ids_.begin() + static_cast<std::ptrdiff_t>(sorted_);
  std::sort(behind, ids_.end());
  std::inplace_merge(ids_.begin(), behind, ids_.end());
  ids_.erase(std::unique(ids_.begin(), ids_.end()), ids_.end());
  sorted_ = ids_.size();
  return ids_;
}

// Ids of two fillings mean other rows, also where they are the same.
static std::optional<SortedIds::Moment> laterMoment(const SortedIds& a, const SortedIds& b) {
  const bool areOfOne = !a.foundAt || !b.foundAt || a.foundAt->filling == b.foundAt->filling;
  // An empty optional compares less than a filled one, so max picks the known moment if there is
  // just one, and the later if there are two.
  if (areOfOne) return std::max(a.foundAt, b.foundAt);
  // Ids of different fillings may meet only if one side has none; then the other side's moment
  // holds.
  if (a.list().empty()) return b.foundAt;
  if (b.list().empty()) return a.foundAt;
  store::refuseReplacedRows(L"");
}

// The set algorithms need ordered input, which list() provides, and give ordered output, so the
// result is all front. For a = 1, 2, 3 and b = 2, 3, 4: union 1, 2, 3, 4; intersection 2, 3;
// difference 1; symmetric difference 1, 4. Only the difference depends on which set comes first.
SortedIds SortedIds::combine(const SortedIds& a, const SortedIds& b, qiroSetOperation operation) {
  SortedIds result;
  const auto out = std::back_inserter(result.ids_);
  switch (operation) {
    case qiroSetUnion:
      std::ranges::set_union(a.list(), b.list(), out);
      break;
    case qiroSetIntersection:
      std::ranges::set_intersection(a.list(), b.list(), out);
      break;
    case qiroSetDifference:
      std::ranges::set_difference(a.list(), b.list(), out);
      break;
    case qiroSetSymDifference:
      std::ranges::set_symmetric_difference(a.list(), b.list(), out);
      break;
    default:
      throw Failure{E_INVALIDARG, L"Unknown operation on sets."};
  }
  result.sorted_ = result.ids_.size();
  result.foundAt = laterMoment(a, b);
  return result;
}

HRESULT FIDSet::Add(std::int32_t id) {
  return answer([&] { ids_.add(id); });
}
HRESULT FIDSet::Remove(std::int32_t id) {
  ids_.remove(id);
  return S_OK;
}
HRESULT FIDSet::SetEmpty() {
  ids_.clear();
  // Without this, ids added after the emptying would be skipped up to the old place.
  return Reset();
}
HRESULT FIDSet::Reset() {
  next_ = 0;
  return S_OK;
}
HRESULT FIDSet::Next(std::int32_t* id) {
  if (!id) return E_POINTER;
  *id = -1;
  if (next_ >= ids_.list().size()) return S_FALSE;
  // next_ is a place in the ordered list, not an id. It moves on before objectIdOf runs, so if
  // that throws, the caller keeps -1 and the next call goes on with the following id.
  return answer([&] { *id = objectIdOf(ids_.list()[next_++]); });
}

HRESULT FIDSet::combine(IFIDSet* other, qiroSetOperation operation, IFIDSet** result) {
  if (!other || !result) return E_POINTER;
  return answer([&] {
    const auto* const own = dynamic_cast<FIDSet*>(other);
    // The result belongs to one table: this set's, unless it has none or areReplaced answers true
    // for the other. A set of a foreign class brings ids but no table.
    const bool isOther = own && own->selectedIn_ && (!selectedIn_ || areReplaced(other));
    return make<FIDSet>(SortedIds::combine(ids_, idsOf(other), operation),
                        isOther ? own->selectedIn_ : selectedIn_)
        .copyTo(result);
  });
}
HRESULT FIDSet::Intersect(IFIDSet* other, IFIDSet** result) {
  return combine(other, qiroSetIntersection, result);
}
HRESULT FIDSet::Union(IFIDSet* other, IFIDSet** result) { return combine(other, qiroSetUnion, result); }
HRESULT FIDSet::Difference(IFIDSet* other, IFIDSet** result) {
  return combine(other, qiroSetDifference, result);
}

// Writes version, 32-bit count and the ids as raw 64-bit values: three ids take 24 bytes after the
// count. The table is not written, so Load clears it.
HRESULT FIDSet::Save(IStream* stream, BOOL) {
  const auto& ids = ids_.list();
  RETURN_IF_FAILED(WriteVersion(stream));
  RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::int32_t>(ids.size())));
  return KelStreamWrite(stream, ids.data(), static_cast<ULONG>(ids.size() * sizeof ids[0]));
}

HRESULT FIDSet::Load(IStream* stream) {
  return answer([&] {
    std::int32_t count = 0;
    ULARGE_INTEGER left = 0;
    check(ReadVersion(stream));
    check(KelStreamRead(stream, &count));
    check(bytesLeft(stream, &left));
    // Compares the count with the bytes left before a vector of that size is made: a count of 1000
    // needs 8000 bytes. The members change only after every read has succeeded, so a broken stream
    // leaves the set as it was.
    if (count < 0 || static_cast<ULARGE_INTEGER>(count) * sizeof(std::int64_t) > left)
      throw Failure{E_FAIL, L"The stream holds no set of object ids."};
    std::vector<std::int64_t> ids(static_cast<std::size_t>(count));
    check(KelStreamRead(stream, ids.data(), static_cast<ULONG>(ids.size() * sizeof ids[0])));
    ids_ = SortedIds(std::move(ids));
    selectedIn_.reset();
    next_ = 0;
  });
}

HRESULT FIDSet::Serialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  RETURN_IF_FAILED(data->SetTypeName(L"FIDSet"));
  RETURN_IF_FAILED(data->SetTypeNamespace(c_xml_ns_qiro));
  return answer([&] {
    for (const std::int64_t id : ids_.list()) check(data->AddText(L"Int", std::to_wstring(id).c_str()));
  });
}

HRESULT FIDSet::Deserialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  std::int32_t count = 0;
  RETURN_IF_FAILED(data->get_Count(&count));
  return answer([&] {
    // Collected apart, so that a bad text leaves the old set whole. The texts may come in any
    // order and repeat, as add copes with both.
    SortedIds ids;
    for (std::int32_t i = 0; i < count; ++i) {
      BString text;
      check(data->GetText(i, text.out()));
      const auto id = numberIn<std::int64_t>(toUtf8(text.view()));
      if (!id) throw Failure{E_FAIL, L"'" + std::wstring(text.view()) + L"' is no object id."};
      ids.add(*id);
    }
    ids_ = std::move(ids);
    selectedIn_.reset();
    next_ = 0;
  });
}

// A set without rows has none to lose, whatever becomes of the table.
static ComPtr<IFIDSet> setOfRowsIn(const ComPtr<IUnknown>& table, SortedIds ids) {
  // Must look at the ids before they are moved into the new set.
  const auto selectedIn = ids.list().empty() ? nullptr : tableForSets(table);
  return ComPtr<IFIDSet>(make<FIDSet>(std::move(ids), selectedIn));
}
ComPtr<IFIDSet> idSetOf(ISelectionSet* selection) {
  ComPtr<IEnumIDs> ids;
  ComPtr<ITable> table;
  if (const auto* const own = dynamic_cast<SelectionSet*>(selection))
    return setOfRowsIn(own->selectedIn(), own->ids());
  if (!selection) return nullptr;
  check(selection->get_IDs(ids.out()));  // no set at all would mean all rows
  std::vector<std::int64_t> list;
  if (!ids) throw E_FAIL;
  HRESULT next = S_OK;
  for (std::int32_t id = 0; (next = ids->Next(&id)) == S_OK;) list.push_back(id);
  // The loop stops at anything but S_OK; this tells a failure from the S_FALSE of a normal end,
  // which would otherwise yield a set cut short.
  check(next);
  selection->get_Target(table.out());
  return setOfRowsIn(query<IUnknown>(table), SortedIds(std::move(list)));
}

// Null gives an empty set. A foreign set has to be walked, which loses its caller's place: it is
// left at its start. Its ids carry no moment, so combine takes the other side's.
SortedIds idsOf(IFIDSet* set) {
  if (const auto* own = dynamic_cast<FIDSet*>(set)) return own->ids();
  SortedIds ids;
  if (!set) return ids;
  check(set->Reset());
  HRESULT next = S_OK;
  for (std::int32_t id = 0; (next = set->Next(&id)) == S_OK;) ids.add(id);
  check(next);
  check(set->Reset());
  return ids;
}

HRESULT IdEnumeration::Next(std::int32_t* id) {
  if (!id) return E_POINTER;
  *id = -1;
  if (next_ == ids_.size()) return S_FALSE;
  return answer([&] { *id = objectIdOf(ids_[next_++]); });
}
HRESULT IdEnumeration::Reset() {
  next_ = 0;
  return S_OK;
}

}  // namespace qiro
