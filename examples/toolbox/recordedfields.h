// The attributes of an output row, taken from the rows that it was made of, as the field records say.
//
//   RecordedFields fields(records, outputRow);
//   fields.leaveOut(0, derived);                 // areas and lengths that no longer hold
//   fields.take(0, rowOfTheFirstInput);
//   fields.take(1, nullptr);                     // nothing from the second one: its fields stay empty
#pragma once

#include "platform/geodatabase/cursor.h"
#include "qiro/outputs/fieldmap.h"

namespace sample {

using namespace qiro;

class RecordedFields {
 public:
  // The records may go, the row is held.
  RecordedFields(const BaseArray<FieldMapObject*>& records, ComPtr<IRowBuffer> output);

  bool uses(std::int32_t input) const;  // whether any field comes from there
  void leaveOut(std::int32_t input, std::int32_t sourceField);
  HRESULT take(std::int32_t input, IRow* row);

 private:
  struct Source {
    std::vector<FieldPair> copied;     // as they are stored
    std::vector<FieldPair> converted;  // through their values
    bool divided = false;
    ComPtr<IRow> last;
    bool isEmpty = false;
  };
  void divide(Source& source, IRow* row) const;

  ComPtr<IRowBuffer> output_;
  ComPtr<IRowValueTransfer> copier_;
  std::vector<Source> sources_;  // by input
};

}  // namespace sample
