/*
 * Fills one output row with attributes from the rows of several inputs. The constructor sorts the
 * field records by input; the first row taken from an input then settles which of its fields are
 * transferred in one go and which pass through a Variant. Calls to leaveOut belong before that
 * first take, since they search only the fields that are not yet divided.
 */
#include "recordedfields.h"

#include "qiro/toolbase/gpfunctionbase.h"

namespace sample {

RecordedFields::RecordedFields(const BaseArray<FieldMapObject*>& records, ComPtr<IRowBuffer> output)
    : output_(std::move(output)), copier_(query<IRowValueTransfer>(output_)) {
  for (const FieldMapObject* record : records) {
    if (record->inputIndex < 0 || record->sourceFieldIndex < 0 || record->outputFieldIndex < 0) continue;
    const auto input = static_cast<std::size_t>(record->inputIndex);
    // Inputs may have gaps: records for 0 and 2 make three entries, and the empty one in the
    // middle answers false in uses().
    if (sources_.size() <= input) sources_.resize(input + 1);
    sources_[input].converted.push_back({record->sourceFieldIndex, record->outputFieldIndex});
  }
}

bool RecordedFields::uses(std::int32_t input) const {
  if (static_cast<std::size_t>(input) >= sources_.size()) return false;
  const Source& source = sources_[static_cast<std::size_t>(input)];
  return !source.copied.empty() || !source.converted.empty();
}

void RecordedFields::leaveOut(std::int32_t input, std::int32_t sourceField) {
  if (static_cast<std::size_t>(input) >= sources_.size()) return;
  std::erase_if(sources_[static_cast<std::size_t>(input)].converted,
                [&](const FieldPair& fields) { return fields.source == sourceField; });
}

// One answer holds for all rows of an input.
void RecordedFields::divide(Source& source, IRow* row) const {
  source.divided = true;
  std::erase_if(source.converted, [&](const FieldPair& fields) {
    // Anything but a plain S_OK, S_FALSE included, leaves the field to be converted; so does a row
    // without IRowValueTransfer.
    if (!copier_ || copier_->CanTakeValue(row, fields) != S_OK) return false;
    source.copied.push_back(fields);
    return true;
  });
}

HRESULT RecordedFields::take(std::int32_t input, IRow* row) {
  if (static_cast<std::size_t>(input) >= sources_.size()) return S_OK;
  Source& source = sources_[static_cast<std::size_t>(input)];
  // Pieces of one feature follow each other.
  if (row ? source.last.get() == row : source.isEmpty) return S_OK;
  source.last = row;
  source.isEmpty = !row;
  if (!row) {
    for (const auto* fields : {&source.copied, &source.converted}) {
      for (const FieldPair& pair : *fields)
        GPFunctionBase::SetDefaultValue(output_.get(), pair.target, true, true);
    }
    return S_OK;
  }
  if (!source.divided) divide(source, row);
  if (!source.copied.empty()) {
    RETURN_IF_FAILED(
        copier_->TakeValues(row, static_cast<std::int32_t>(source.copied.size()), source.copied.data()));
  }
  for (const FieldPair& fields : source.converted) {
    Variant value;
    RETURN_IF_FAILED(row->get_Value(fields.source, value.out()));
    RETURN_IF_FAILED(output_->put_Value(fields.target, value));
  }
  return S_OK;
}

}  // namespace sample
