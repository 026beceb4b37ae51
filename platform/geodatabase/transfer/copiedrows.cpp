/*
 * Copies rows from one table into another that was made like it. copyRows opens a transaction and
 * the cursors and hands two steps to insertRows: how a row is filled, and what to do when the
 * target refuses it. RowFiller holds a single buffer that is filled anew for each row, so a row
 * must be inserted before the next is filled. A damaged shape can be given up and counted as a
 * loss if the caller allows it; other failures are thrown and undo the rows where the workspace
 * has transactions.
 */
#include "platform/geodatabase/transfer/copiedrows.h"

#include <algorithm>
#include <span>

#include "platform/com/answer.h"
#include "platform/com/losses.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/keptids.h"
#include "platform/geodatabase/rowinserts.h"
#include "platform/geodatabase/slowcaller.h"
#include "platform/geodatabase/store/keptpositions.h"
#include "platform/geodatabase/table/tableobject.h"
#include "platform/geodatabase/transaction.h"
#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

constexpr int kRowsBetweenQuestions = 1000;

// Fills the rows of a table that was made like theirs. Fields are paired by their places: their names may have
// been corrected. Values that fit go over as they are stored.
class RowFiller {
 public:
  // newBuffer also sets buffer_ and transfer_ while direct_ is being initialized. That works
  // because both are declared before direct_; moved behind it, they would be constructed
  // afterwards and lose what was set.
  RowFiller(ITable& target, IFields& corrected) : direct_(newBuffer(target)) {
    std::int32_t count = 0;
    BString targetId;
    check(corrected.get_FieldCount(&count));
    target.get_OIDFieldName(targetId.out());
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IField> field;
      BString name;
      qiroFieldType type = qiroFieldTypeString;
      FieldPair pair{i, -1};
      check(corrected.get_Field(i, field.out()));
      check(field->get_Name(name.out()));
      check(field->get_Type(&type));
      // The id field is looked up by the target's own name for it, which may differ from the
      // source's; -1 stays for a field without a counterpart.
      if (!name.IsEmpty()) check(target.FindField(type == qiroFieldTypeOID ? targetId : name, &pair.target));
      if (type == qiroFieldTypeGeometry) shape_ = pair.target = shapeFieldOf(target);
      // Names and lengths are added for fields without a counterpart too, as they are looked up by
      // the place in the source. A length of 0 means no limit.
      names_.emplace_back(name.view());
      lengths_.push_back(type == qiroFieldTypeString ? lengthOf(target, pair.target) : 0);
      if (pair.target >= 0) pairs_.push_back(pair);
    }
  }

  // For rows that get new ids.
  void leaveOutIds(ITable& target) {
    BString id;
    std::int32_t index = -1;
    if (FAILED(target.get_OIDFieldName(id.out())) || FAILED(target.FindField(id, &index))) return;
    // Must happen before the first row is filled: fitting_ is counted then and would be wrong if a
    // pair went away later.
    std::erase_if(pairs_, [&](const FieldPair& pair) { return pair.target == index; });
  }

  // The same row with nothing where its shape was.
  IRowBuffer* withoutShape() {
    // The other values stay in the buffer, so the same row can be inserted again at once.
    check(direct_->put_RawValue(shape_, Variant::null()));
    return buffer_.get();
  }
  bool hasShape() const { return shape_ >= 0; }

  // The first row decides for the whole copy which pairs can go over as stored. They are moved to
  // the front: of 10 pairs with 3 that do not fit, fitting_ becomes 7. Partitioning may mix up the
  // order, which is why each pair carries both of its places.
  IRowBuffer* filled(IRow& row) {
    if (!asked_) {
      const auto fits = [&](const FieldPair& pair) { return transfer_->CanTakeValue(&row, pair) == S_OK; };
      const auto others = std::ranges::partition(pairs_, fits);
      fitting_ = static_cast<std::int32_t>(pairs_.size() - others.size());
      asked_ = true;
    }
    fill(row, pairs_, fitting_);
    return buffer_.get();
  }

  // For a row whose shape has no place in the target.
  IRowBuffer* filledWithoutShape(IRow& row) {
    // Works on a copy, as later rows need the shape again. Call it only where hasShape() is true:
    // without a shape there is no pair to erase.
    std::vector<FieldPair> others = pairs_;
    const auto shape = std::ranges::find(others, shape_, &FieldPair::target);
    // The front part shrinks only if the shape was in it: with fitting_ 7, a shape at place 4
    // leaves 6, one at place 8 leaves 7.
    const std::int32_t fitting = fitting_ - (shape - others.begin() < fitting_ ? 1 : 0);
    others.erase(shape);
    fill(row, others, fitting);
    return withoutShape();
  }

 private:
  void fill(IRow& row, std::vector<FieldPair>& pairs, std::int32_t fitting) {
    // The pairs at the front go over in one call; the rest are read and written one by one below.
    check(transfer_->TakeValues(&row, fitting, pairs.data()));
    for (const FieldPair& pair : std::span(pairs).subspan(static_cast<std::size_t>(fitting))) {
      Variant value;
      check(row.get_Value(pair.source, value.out()));
      const auto longest = static_cast<std::size_t>(lengths_[static_cast<std::size_t>(pair.source)]);
      // Files hold shorter texts than databases.
      if (value.vt == VT_BSTR && longest > 0 && value.text().view().size() > longest) {
        // With a limit of 254, a text of 300 letters keeps its first 254, and the loss is counted
        // under the source's field name.
        Losses::count(names_[static_cast<std::size_t>(pair.source)],
                      L"cut to " + std::to_wstring(longest) + L" letters");
        value = Variant(value.text().view().substr(0, longest));
      }
      check(direct_->put_RawValue(pair.target, value));
    }
  }

  ComPtr<IRowBufferDirect> newBuffer(ITable& target) {
    check(target.CreateRowBuffer(buffer_.out()));
    transfer_ = query<IRowValueTransfer>(buffer_);
    auto direct = query<IRowBufferDirect>(buffer_);
    if (!transfer_ || !direct) throw Failure{E_NOINTERFACE, L"The table takes no rows of others."};
    return direct;
  }
  static std::int32_t lengthOf(ITable& table, std::int32_t index) {
    ComPtr<IFields> fields;
    ComPtr<IField> field;
    std::int32_t length = 0;
    check(table.get_Fields(fields.out()));
    if (index >= 0 && SUCCEEDED(fields->get_Field(index, field.out()))) check(field->get_Length(&length));
    return length;
  }
  static std::int32_t shapeFieldOf(ITable& table) {
    BString name;
    std::int32_t index = -1;
    if (const auto features = query<IFeatureClass>(&table)) {
      check(features->get_ShapeFieldName(name.out()));
      check(table.FindField(name, &index));
    }
    return index;
  }

  ComPtr<IRowBuffer> buffer_;
  ComPtr<IRowValueTransfer> transfer_;
  ComPtr<IRowBufferDirect> direct_;
  std::vector<FieldPair> pairs_;
  std::vector<std::wstring> names_;    // of the source's fields
  std::vector<std::int32_t> lengths_;  // that texts may have in the target, by the source's fields
  std::int32_t shape_ = -1;            // in the target
  std::int32_t fitting_ = 0;           // so many of the pairs at the beginning
  bool asked_ = false;
};

// Answers whether the row is in the table now.
bool insertRow(ICursor& inserts, IRow& row, IRowBuffer* filled, const RowInserts& steps, VARIANT* id) {
  // Ends by success, by a throw or by leaveOut. `again` tells the handler that its first remedy
  // did not help; one that kept answering tryAgain would keep the loop running.
  for (bool again = false;; again = true) {
    const HRESULT inserted = inserts.InsertRow(filled, id);
    if (SUCCEEDED(inserted)) return true;
    if (!steps.refused) throw inserted;
    if (steps.refused(row, inserted, again) == OnRefusal::leaveOut) return false;
  }
}

}  // namespace

void insertRows(ICursor& rows, ICursor& inserts, const RowInserts& steps) {
  const ReadsOn readsOn;
  ComPtr<IRow> row;
  Variant newId;
  const auto idOf = [](IRow& each) -> std::optional<std::int32_t> {
    std::int32_t id = 0;
    const KeptError quiet;  // views have none
    if (FAILED(each.get_OID(&id))) return {};
    return id;
  };
  // Looks at `row` when it is asked, so it names the row at hand; -1 stands for no row or one
  // without an id.
  const Losses::Row at([&] { return row ? idOf(*row).value_or(-1) : -1; });
  HRESULT next = S_OK;
  for (std::uint32_t i = 0; (next = rows.NextRow(row.out())) == S_OK; ++i) {
    // Asks at rows 0, 1000, 2000 and so on, unless the caller brings a step of his own.
    if (!steps.step && i % kRowsBetweenQuestions == 0) RunningTracker::goOn();
    // Null leaves the row out; the step below is still called for it.
    IRowBuffer* const filled = steps.fill(*row);
    if (filled && insertRow(inserts, *row, filled, steps, steps.inserted ? &newId : nullptr) &&
        steps.inserted && newId.vt != VT_EMPTY) {
      const auto id = idOf(*row);
      if (id && newId.vt == VT_I4)
        steps.inserted(*id, newId.lVal);
      else
        Losses::countRow(L"copied alone, as the id is too large for attachments and relationships");
    }
    if (steps.step) steps.step();
  }
  // A failed read ends the loop just as the last row does. Without this check a copy broken off
  // halfway would pass for complete.
  check(next);
}

// False also for tables that are no TableObject, as nothing is known of their ids here.
bool hasPassingIds(ITable& table) {
  auto* const own = dynamic_cast<TableObject*>(&table);
  const auto info = own ? own->info() : nullptr;
  return info && info->oid >= 0 && info->fields[static_cast<std::size_t>(info->oid)].computed;
}

namespace {

void keepPositions(ITable& table) {
  auto* const own = dynamic_cast<TableObject*>(&table);
  if (auto* const places = own ? dynamic_cast<store::KeptPositions*>(&own->store()) : nullptr)
    places->keepPositions();
}

}  // namespace

void copyRows(ITable& source, ITable& target, const CopiedRows& transfer) {
  ComPtr<IFields> own(transfer.fields);
  if (!own) check(source.get_Fields(own.out()));
  const KeptIds ids(target);
  inTransaction(workspaceOf(&target).get(), [&] {
    RowFiller filler(target, *own);
    ComPtr<ICursor> rows, inserts;
    // Computed ids are not carried over, even if the caller wants ids kept.
    if (hasPassingIds(source))
      filler.leaveOutIds(target);
    else if (transfer.keepRowIds)
      keepPositions(target);
    const auto filter = inOrderOfIds(ComPtr<IQueryFilter>(transfer.filter), source, target);
    check(source.Search(filter.get(), VARIANT_TRUE, rows.out()));
    check(target.Insert(VARIANT_TRUE, inserts.out()));
    const bool mayLoseShapes = transfer.mayLoseShapes && filler.hasShape();
    const auto countLoss = [] {
      Losses::countRow(L"copied without a shape, which is damaged or has no place in the copy");
    };
    RowInserts steps{.fill = [&](IRow& row) -> IRowBuffer* {
      if (transfer.wanted && !transfer.wanted(row)) return nullptr;
      if (!mayLoseShapes) return filler.filled(row);
      try {
        return filler.filled(row);
      } catch (...) {
        // The fallback may throw as well; then the shape was not the cause, no loss is counted and
        // the copy ends.
        answerException();
        IRowBuffer* const rest = filler.filledWithoutShape(row);  // or the shape was not to blame
        // The row has been saved, so the error information of the first attempt must not be left
        // for a later caller.
        SetErrorInfo(0, nullptr);
        countLoss();
        return rest;
      }
    }};
    if (mayLoseShapes) {
      steps.refused = [&](IRow&, HRESULT code, bool again) {
        // A second refusal comes without the shape, so something else is wrong with the row.
        if (again) throw code;
        // Changes the very buffer that insertRow holds, so its next attempt sends the row without
        // the shape.
        filler.withoutShape();
        countLoss();
        return OnRefusal::tryAgain;
      };
    }
    insertRows(*rows, *inserts, steps);
    // Inserts are buffered, so a failure may show up only here; inside the transaction it still
    // undoes the rows.
    check(inserts->Flush());
  });
}

}  // namespace qiro
