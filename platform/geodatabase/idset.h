// Sets of object ids as sorted lists, and the objects around them.
#pragma once

#include <optional>
#include <vector>

#include "platform/com/stream.h"
#include "platform/com/valueobject.h"
#include "platform/geodatabase/selection.h"
#include "platform/xml/xmlserialize.h"

namespace qiro {

struct ITable;

// Ids in ascending order, each once, as the stores have them: interfaces that hand them out have room for 32 bits, and
// refuse larger ones by name. What comes out of this order waits behind the others, and is sorted in
// when the set is read as a whole, or when there is so much of it that looking for an id would take long. Sets that
// several threads read are brought in order first.
class SortedIds {
 public:
  SortedIds() = default;
  explicit SortedIds(std::vector<std::int64_t> ids) : ids_(std::move(ids)) { list(); }

  void add(std::int64_t id);
  void remove(std::int64_t id);
  bool contains(std::int64_t id) const;
  void clear() { ids_.clear(), sorted_ = 0; }
  const std::vector<std::int64_t>& list() const&;
  std::vector<std::int64_t> list() &&;  // of a set that goes: for (id : idsOf(set).list()) …

  static SortedIds combine(const SortedIds& a, const SortedIds& b, qiroSetOperation operation);

  // Of selected rows: the table's greatest id when they were, how often this process had deleted some of its rows, and which
  // rows the ids meant (GrowingTable::filling).
  struct Moment {
    std::int64_t lastRow;
    std::uint32_t ownDeletions;
    std::int64_t filling = 0;
    friend auto operator<=>(const Moment&, const Moment&) = default;
  };
  std::optional<Moment> foundAt;  // the later one for sets that were combined, which were of one filling

 private:
  mutable std::vector<std::int64_t> ids_;
  mutable std::size_t sorted_ = 0;  // so many of them stand in order
};

class FIDSet final : public ValueObject<FIDSet, IFIDSet, IFIDSetOperations, IPersistStream, IXMLSerialize> {
 public:
  FIDSet() = default;
  explicit FIDSet(SortedIds ids, ComPtr<IUnknown> selectedIn = nullptr)
      : ids_(std::move(ids)), selectedIn_(std::move(selectedIn)) {
    ids_.list();
  }
  bool equals(const FIDSet& other) const { return ids_.list() == other.ids_.list(); }
  const SortedIds& ids() const { return ids_; }
  // Stands for the table whose rows they are (replaceddata.h). Null where only the ids are known: they mean the rows of any
  // table.
  const ComPtr<IUnknown>& selectedIn() const { return selectedIn_; }

  HRESULT Add(std::int32_t id) override;
  HRESULT Remove(std::int32_t id) override;
  HRESULT Find(std::int32_t id, VARIANT_BOOL* found) override { return answerBool(ids_.contains(id), found); }
  HRESULT Count(std::int32_t* count) override { return answerValue(ids_.list().size(), count); }
  HRESULT IsEmpty(VARIANT_BOOL* empty) override { return answerBool(ids_.list().empty(), empty); }
  HRESULT SetEmpty() override;
  HRESULT Reset() override;
  HRESULT Next(std::int32_t* id) override;

  HRESULT Intersect(IFIDSet* other, IFIDSet** result) override;
  HRESULT Union(IFIDSet* other, IFIDSet** result) override;
  HRESULT Difference(IFIDSet* other, IFIDSet** result) override;

  HRESULT GetClassID(CLSID* classId) override { return answerValue(CLSID_FIDSet, classId); }
  HRESULT IsDirty() override { return S_FALSE; }
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, BOOL clearDirty) override;
  HRESULT GetSizeMax(ULARGE_INTEGER*) override { return E_NOTIMPL; }
  HRESULT Serialize(IXMLSerializeData* data) override;
  HRESULT Deserialize(IXMLSerializeData* data) override;

 private:
  HRESULT combine(IFIDSet* other, qiroSetOperation operation, IFIDSet** result);

  SortedIds ids_;
  ComPtr<IUnknown> selectedIn_;
  std::size_t next_ = 0;
};

// The ids of any set object, in ascending order. The set's own position is left at its start.
SortedIds idsOf(IFIDSet* set);
// The ids of a selection as a set of its own; null for no selection.
ComPtr<IFIDSet> idSetOf(ISelectionSet* selection);
// The other way round. Throws.
ComPtr<ISelectionSet> selectionIn(ITable& table, IFIDSet* ids);

class IdEnumeration final : public Object<IEnumIDs> {
 public:
  explicit IdEnumeration(std::vector<std::int64_t> ids) : ids_(std::move(ids)) {}
  HRESULT Next(std::int32_t* id) override;
  HRESULT Reset() override;

 private:
  std::vector<std::int64_t> ids_;
  std::size_t next_ = 0;
};

// A row's id for interfaces that have room for 32 bits; one that does not fit is refused.
std::int32_t objectIdOf(std::int64_t row);

}  // namespace qiro
