// A selection: a table and the ids of some of its rows. It ends when the table is replaced.
#pragma once

#include "platform/geodatabase/idset.h"
#include "platform/geodatabase/table/owndeletions.h"

namespace qiro {

class SelectionSet final : public Object<ISelectionSet, ISelectionSetUpdate> {
 public:
  // `selectedIn`: a table that is no more, in place of this one.
  SelectionSet(ComPtr<TableObject> table, SortedIds ids, ComPtr<IUnknown> selectedIn = nullptr)
      : table_(std::move(table)), ids_(std::move(ids)), selectedIn_(std::move(selectedIn)) {
    ids_.list();
    if (!ids_.foundAt && !selectedIn_) ids_.foundAt = momentOf(*table_);
  }
  const SortedIds& ids() const { return ids_; }
  ComPtr<IUnknown> selectedIn() const { return selectedIn_ ? selectedIn_ : query<IUnknown>(table_); }

  HRESULT get_Count(std::int32_t* count) override { return answerValue(ids_.list().size(), count); }
  HRESULT get_Target(ITable** table) override { return table_.copyTo(table); }
  HRESULT get_IDs(IEnumIDs** ids) override;
  HRESULT Add(std::int32_t id) override;
  HRESULT AddList(std::int32_t count, const std::int32_t* ids) override;
  HRESULT RemoveList(std::int32_t count, const std::int32_t* ids) override;
  HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) override;
  HRESULT Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) override;
  HRESULT Select(IQueryFilter* filter, qiroSelectionType type, qiroSelectionOption option,
                 IUnknown* container, ISelectionSet** result) override;
  HRESULT Combine(ISelectionSet* other, qiroSetOperation operation, ISelectionSet** result) override;
  HRESULT Refresh() override;

 private:
  void refuseReplaced() const;  // the ids would mean other rows, or none
  HRESULT open(IQueryFilter* filter, bool recycling, bool updating, ICursor** cursor);

  ComPtr<TableObject> table_;
  SortedIds ids_;
  ComPtr<IUnknown> selectedIn_;
};

// The ids of any selection.
SortedIds idsOf(ISelectionSet* selection);

}  // namespace qiro
