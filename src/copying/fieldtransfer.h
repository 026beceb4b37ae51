// The fields of an output row, filled from an input row by the field-map records.
//
// What the records say is worked out once: values that can stay as they are stored go over in one call,
// the others are read, cut, converted, merged and put. One object serves all rows of a copy.
//
//   FieldTransfer transfer(records, buffer, options);
//   while (…) RETURN_IF_FAILED(transfer.TransferMappedFields(row, notes));
#pragma once

#include <vector>

#include "platform/geodatabase/domain.h"
#include "platform/geodatabase/fieldlimits.h"
#include "platform/geodatabase/table.h"
#include "platform/gp/messages.h"
#include "qiro/outputs/fieldmap.h"
#include "src/copying/mergedvalue.h"

namespace qiro {

class FieldTransfer {
 public:
  struct Options {
    std::int32_t subtypeField = -1;  // a field of the output that is left alone
    bool editing = false;            // nulls that a field refuses are noted
    bool isRoomy = false;            // the output was made for this copy, and holds what its input holds
    ITable* output = nullptr;        // whose subtypes have defaults of their own; may be null
    IGPMessages* messages = nullptr;
  };

  // `buffer` is filled for every row anew; a field without a source gets its default once.
  FieldTransfer(const BaseArray<FieldMapObject*>& records, ComPtr<IRowBuffer> buffer, const Options& options);

  // E_FAIL, with a message, for a value that does not fit. `notes` names the fields that refused null.
  HRESULT TransferMappedFields(IRow* row, String& notes);

 private:
  struct Target {
    const FieldMapObject* first;
    std::vector<const FieldMapObject*> sources;
    std::int32_t field;
    BString name{};  // of the output's field
    VARTYPE type = VT_EMPTY;
    bool editable = true;
    bool isWhole = false;       // it rounds numbers
    bool readsTexts = false;    // as dates or truths
    bool rejectsNull = false;   // an earlier row has shown it
    bool holdsDefault = false;  // the buffer has the field's default from an earlier row
  };

  Target targetOf(const FieldMapObject* first, IFields* fields) const;
  std::int32_t nextBeyondLimits(std::int32_t from) const;
  bool isCopyable(const Target& target, IRow* row) const;
  void divide(IRow* row);
  HRESULT transfer(Target& target, IRow* row, String& notes);
  bool takeStoredDate(Target& target, const Variant& date, IRow* row);
  HRESULT sourceValue(const Target& target, const FieldMapObject& source, IRow* row, Variant& value) const;
  static bool isReadByField(const Target& target, const Variant& value);
  HRESULT store(Target& target, const Variant& result, IRow* row, String& notes);
  void putDefault(Target& target);
  void putOwnDefault(const Target& target);
  Variant defaultOfSubtype(const String& field) const;
  void findUnmapped(const BaseArray<FieldMapObject*>& records, IFields* fields);
  void note(const Target& target, String& notes) const;
  HRESULT refuse(const Target& target, const Variant& value, IRow* row) const;
  void describe(const FieldMapObject& record, IRow* row);

  ComPtr<IRowBuffer> buffer_;
  ComPtr<IRowValueTransfer> copier_;
  ComPtr<IFieldLimits> limits_;  // null for a roomy output
  ComPtr<ISubtypes> subtypes_;   // null where there are none
  Options options_;
  bool divided_ = false;
  std::vector<FieldPair> copied_;      // as they are
  std::vector<Target> copiedTargets_;  // the same ones, for values that their fields cannot hold
  std::vector<Target> targets_;        // all others
  std::vector<Target> sourceless_;     // where every row has defaults of its own
  std::vector<std::pair<std::int32_t, String>> unmapped_;  // fields that no record names, likewise
  std::vector<const Target*> missing_;  // of the row: they get defaults when its subtype is known
};

}  // namespace qiro
