/*
 * Moves the mapped values of each input row into the row buffer. The constructor sorts the records
 * into targets, one for each output field, with the sources that are merged into it. The first row
 * then shows which targets can be copied in one call by the buffer's copier; the others go through
 * transfer, which reads, converts, merges and stores. Defaults that depend on the row's subtype
 * come last, when the buffer holds its code. State lives on between rows, such as whether a target
 * rejects nulls, so one object serves a single copy with its own buffer.
 */
#include "src/copying/fieldtransfer.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "platform/com/answer.h"
#include "platform/com/losses.h"
#include "platform/com/writtendate.h"
#include "platform/geodatabase/fieldvalue.h"
#include "qiro/copying/fieldrules.h"
#include "qiro/support/library.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/outputs/fieldlists.h"

namespace qiro {
namespace {

constexpr int kIsNullText = 5101;
constexpr double kAllDigits = 0x1p53;  // below it a double has those of each whole number

bool fitsDouble(std::int64_t number) {
  return static_cast<long double>(number) == static_cast<long double>(static_cast<double>(number));
}

std::int32_t idOf(IRow* row) {
  std::int32_t id = -1;
  row->get_OID(&id);
  return id;
}

// What a source value is changed to before values are merged; VT_EMPTY for no change.
VARTYPE kindOf(VARTYPE field) {
  // All numbers meet as doubles, so the mean of 1 and 2 is 1.5 even for an integer field and is
  // rounded only when stored. Types without a case are merged as they come.
  switch (field) {
    case VT_I2:
    case VT_I4:
    case VT_R4:
    case VT_R8:
      return VT_R8;
    case VT_DATE:
    case VT_BSTR:
      return field;
    default:
      return VT_EMPTY;
  }
}

// The table works such a field out by itself: what the input has there stays behind.
bool isComputedAt(std::int32_t position, IFields* fields) {
  ComPtr<IField> field;
  return fields && SUCCEEDED(fields->get_Field(position, field.out())) && isComputed(field.get());
}

bool comesFromLargeNumbers(IRow* row, std::int32_t position) {
  ComPtr<IFields> fields;
  ComPtr<IField> field;
  return SUCCEEDED(row->get_Fields(fields.out())) && SUCCEEDED(fields->get_Field(position, field.out())) &&
         holdsLargeNumbers(field.get());
}

// As a text a double of so many digits has an exponent, and a date no parts of seconds.
void prepareForText(Variant& value, const FieldMapObject& source, IRow* row) {
  constexpr double kWithExponent = 1e15;
  constexpr std::int64_t kSecond = 1000;
  if (value.vt == VT_R8 && std::fabs(value.dblVal) >= kWithExponent &&
      comesFromLargeNumbers(row, source.sourceFieldIndex))
    makeWhole(value);
  // The clock counts in thousandths of a second, so any remainder here is a part of a second that
  // the text will not show.
  if (value.vt == VT_DATE && clockAt(value.VARIANT::date) % kSecond != 0)
    Losses::count(source.sourceFieldName.str(), L"rounded to seconds");
}

// Beside 640 people, 1.250 are more than a thousand.
bool mayBeThousands(std::wstring_view text) {
  constexpr std::size_t group = 3;
  // "1.250" and "-12.500" pass. "0.250" fails for its leading zero, "1234.500" for four digits
  // before the point, and "1.25" for two after it.
  if (text.starts_with(L'-')) text.remove_prefix(1);
  const std::size_t point = text.find(L'.');
  return point != text.npos && point > 0 && point <= group && text.size() == point + 1 + group &&
         text[0] != L'0' && text.find_first_not_of(L"0123456789") == point &&
         text.find_first_not_of(L"0123456789", point + 1) == text.npos;
}

String nameOfCode(ICodedValueDomain& domain, const Variant& value) {
  std::int32_t count = 0;
  check(domain.get_CodeCount(&count));
  // Goes through all codes until one matches. An empty text means that the domain does not know
  // the value.
  for (std::int32_t i = 0; i < count; ++i) {
    Variant code;
    BString name;
    check(domain.get_Value(i, code.out()));
    if (code != value) continue;
    check(domain.get_Name(i, name.out()));
    return name.c_str();
  }
  return {};
}

}  // namespace

FieldTransfer::FieldTransfer(const BaseArray<FieldMapObject*>& records, ComPtr<IRowBuffer> buffer,
                             const Options& options)
    : buffer_(std::move(buffer)), copier_(query<IRowValueTransfer>(buffer_)), options_(options) {
  ComPtr<IFields> fields;
  VARIANT_BOOL hasSubtypes = VARIANT_FALSE;
  // Without limits_ nothing is checked after the block copy, which suits an output whose fields
  // were made for this copy.
  if (!options.isRoomy) limits_ = query<IFieldLimits>(buffer_);
  // Kept only if the output really has subtypes. An empty subtypes_ switches off all handling of
  // defaults by row.
  if (const auto subtypes = query<ISubtypes>(options.output);
      subtypes && SUCCEEDED(subtypes->get_HasSubtype(&hasSubtypes)) && hasSubtypes)
    subtypes_ = subtypes;
  buffer_->get_Fields(fields.out());
  if (subtypes_) findUnmapped(records, fields.get());
  // Records in here were taken up by an earlier one and must not become targets of their own, or
  // they would overwrite the merged value.
  std::vector<const FieldMapObject*> merged;  // into the field of an earlier record
  for (std::int32_t i = 0; i < records.GetCount(); ++i) {
    const FieldMapObject* const record = records[i];
    if (!record || record->outputFieldIndex < 0 || record->outputFieldIndex == options_.subtypeField ||
        isComputedAt(record->outputFieldIndex, fields.get()) ||
        std::ranges::find(merged, record) != merged.end())
      continue;
    if (record->sourceFieldIndex < 0) {
      // With subtypes the default may differ from row to row and is set again each time. Without
      // them the one put into the buffer now stays for all rows.
      if (subtypes_) sourceless_.push_back(targetOf(record, fields.get()));
      GPFunctionBase::SetDefaultValue(buffer_.get(), record->outputFieldIndex, false, false);
      continue;
    }
    Target target = targetOf(record, fields.get());
    // Records to fields 5, 5 and 6 give two targets: the first has both sources for field 5, the
    // second record is skipped when its turn comes, and the third stands alone.
    for (std::int32_t j = i + 1; j < records.GetCount(); ++j) {
      const FieldMapObject* const further = records[j];
      if (!further || further->outputFieldIndex != target.field || further->sourceFieldIndex < 0) continue;
      target.sources.push_back(further);
      merged.push_back(further);
    }
    targets_.push_back(std::move(target));
  }
}

FieldTransfer::Target FieldTransfer::targetOf(const FieldMapObject* first, IFields* fields) const {
  Target target{first, {first}, first->outputFieldIndex};
  ComPtr<IField> field;
  // If the field cannot be read, the target keeps its initial settings and is still usable by its
  // index.
  if (fields && SUCCEEDED(fields->get_Field(target.field, field.out())) && field) {
    VARIANT_BOOL editable = VARIANT_TRUE;
    field->get_Name(target.name.out());
    field->get_VarType(&target.type);
    field->get_Editable(&editable);
    target.editable = editable != VARIANT_FALSE;
    target.isWhole = target.type == VT_I2 || target.type == VT_I4 || holdsLargeNumbers(field.get());
    // Fields of dates and of truth values understand texts themselves, so those are handed over
    // unchanged.
    target.readsTexts = target.type == VT_DATE || holdsTruth(field.get());
  }
  return target;
}

bool FieldTransfer::isCopyable(const Target& target, IRow* row) const {
  const FieldMapObject& source = *target.first;
  // A large whole number that goes into a plain double may lose digits. It is kept from the block
  // copy so that store can count the loss.
  const bool mayRound =
      target.type == VT_R8 && !target.isWhole && comesFromLargeNumbers(row, source.sourceFieldIndex);
  // Merging, cutting, counting and descriptions all need the single values, which the copier does
  // not show. It must also agree to the pair of fields itself.
  return !mayRound && copier_ && target.sources.size() == 1 && source.startTextPosition == -1 &&
         source.mergeRule != qiroGPFieldMapMergeRuleCount && source.descriptionFieldIndex < 0 &&
         copier_->CanTakeValue(row, {source.sourceFieldIndex, target.field}) == S_OK;
}

void FieldTransfer::divide(IRow* row) {
  // The split is made with the first row and holds for all later ones, so CanTakeValue is not
  // asked again for each row.
  divided_ = true;
  std::erase_if(targets_, [&](const Target& target) {
    if (!isCopyable(target, row)) return false;
    // The two lists are filled together and must stay parallel: an index that the limits report
    // for copied_ is used in copiedTargets_.
    copied_.push_back({target.first->sourceFieldIndex, target.field});
    copiedTargets_.push_back(target);
    return true;
  });
}

std::int32_t FieldTransfer::nextBeyondLimits(std::int32_t from) const {
  if (!limits_) return -1;
  // The index goes in as the place to start from and comes back as the next value beyond its
  // limits; a negative one ends the search.
  const HRESULT found = limits_->FindBeyond(static_cast<std::int32_t>(copied_.size()), copied_.data(), &from);
  return SUCCEEDED(found) ? from : -1;
}

HRESULT FieldTransfer::TransferMappedFields(IRow* row, String& notes) {
  // The caller uses one string for all rows, and a note left from the row before would leave this
  // one out.
  notes.Empty();
  missing_.clear();
  if (!divided_) divide(row);
  if (!copied_.empty()) {
    RETURN_IF_FAILED(copier_->TakeValues(row, static_cast<std::int32_t>(copied_.size()), copied_.data()));
    // A value that is too large for its field has already been copied with the block. It is
    // transferred again on the long way, where it can be converted or refused, and the search goes
    // on behind it.
    for (std::int32_t i = nextBeyondLimits(0); i >= 0; i = nextBeyondLimits(i + 1))
      RETURN_IF_FAILED(transfer(copiedTargets_[static_cast<std::size_t>(i)], row, notes));
  }
  for (Target& target : targets_) RETURN_IF_FAILED(transfer(target, row, notes));
  // Only now are all mapped fields in the buffer, the subtype among them, and the defaults depend
  // on it. The pointers stay good because the target lists no longer change after divide.
  for (const Target* target : missing_) putOwnDefault(*target);
  for (const Target& target : sourceless_) putOwnDefault(target);
  for (const auto& [field, name] : unmapped_) {
    const Variant value = defaultOfSubtype(name);
    // A subtype without a default for this field gets a null, so that the value of the previous
    // row does not remain.
    if (SUCCEEDED(buffer_->put_Value(field, value.isEmpty() ? Variant::null() : value))) continue;
    // The default of another subtype does not stay.
    if (const auto direct = query<IRowBufferDirect>(buffer_)) direct->put_RawValue(field, Variant());
  }
  return S_OK;
}

HRESULT FieldTransfer::transfer(Target& target, IRow* row, String& notes) {
  const FieldMapObject& first = *target.first;
  // Done before the value itself, since the description is written to a field of its own and does
  // not depend on how the value is merged.
  if (first.descriptionFieldIndex >= 0) describe(first, row);
  // A single source is stored as it is under every rule but the count.
  const bool single = target.sources.size() == 1 && first.mergeRule != qiroGPFieldMapMergeRuleCount;
  Variant value;
  if (single) {
    RETURN_IF_FAILED(sourceValue(target, first, row, value));
    return store(target, value, row, notes);
  }
  MergedValue merged(first.mergeRule, first.joinDelimiter, target.type);
  for (const FieldMapObject* source : target.sources) {
    RETURN_IF_FAILED(sourceValue(target, *source, row, value));
    // A value that the rule cannot work with ends the transfer with a message about this very
    // value, not about the merged result.
    if (!merged.add(value)) return refuse(target, value, row);
  }
  const Variant result = merged.result();
  // Tried first, because storing the merged value as a plain date would lose what the source has
  // beyond it.
  return takeStoredDate(target, result, row) ? S_OK : store(target, result, row, notes);
}

// A merged date that is one of its sources goes over as it is stored, like a single one: with its zone.
bool FieldTransfer::takeStoredDate(Target& target, const Variant& date, IRow* row) {
  if (target.type != VT_DATE || date.isEmpty() || !copier_) return false;
  std::optional<FieldPair> stored;
  for (const FieldMapObject* const source : target.sources) {
    const FieldPair pair{source->sourceFieldIndex, target.field};
    Variant value;
    // Several sources may hold the same date. The first one found is kept, except under the rule
    // for the last, where each later match replaces it.
    const bool isMeant = !stored || target.first->mergeRule == qiroGPFieldMapMergeRuleLast;
    if (isMeant && source->startTextPosition == -1 && SUCCEEDED(row->get_Value(pair.source, value.out())) &&
        value.vt == VT_DATE && value.number() == date.number() && copier_->CanTakeValue(row, pair) == S_OK)
      stored = pair;
  }
  if (!stored || FAILED(copier_->TakeValues(row, 1, &*stored))) return false;
  // The buffer has a real value now, so the next missing one must set the default again.
  target.holdsDefault = false;
  return true;
}

// The value of one source, cut and changed to the kind of the output field.
HRESULT FieldTransfer::sourceValue(const Target& target, const FieldMapObject& source, IRow* row,
                                   Variant& value) const {
  RETURN_IF_FAILED(row->get_Value(source.sourceFieldIndex, value.out()));
  // Empty values skip all conversion; what a null means for the field is left to store.
  if (value.isEmpty()) return S_OK;
  if (target.type == VT_BSTR) prepareForText(value, source, row);
  if (source.startTextPosition != -1) {
    // Both positions are part of the text: from 2 to 4 are three characters. An end of -1 is
    // passed on as a count of -1.
    const int count =
        source.endTextPosition == -1 ? -1 : source.endTextPosition - source.startTextPosition + 1;
    value = Variant(ConvertVariantToString(value).Mid(source.startTextPosition, count));
  }
  // Who reads a file takes its "20240705" and "2024" for whole numbers. They are no days since 1899.
  if (target.type == VT_DATE && value.vt == VT_R8 && comesFromLargeNumbers(row, source.sourceFieldIndex))
    makeWhole(value);
  // A number put into a date would count as days, so 20240705 is made a text and then read as a
  // date.
  if (target.type == VT_DATE && (value.vt == VT_I2 || value.vt == VT_I4 || value.vt == VT_I8))
    value = Variant(value.text());
  const VARTYPE kind = kindOf(target.type);
  // A 64-bit integer is not changed to a double here, as that would cost digits above 2 to the
  // 53rd.
  if (kind == VT_EMPTY || value.vt == kind || (value.vt == VT_I8 && kind == VT_R8)) return S_OK;
  if (isReadByField(target, value)) return S_OK;
  Variant changed(value);
  if (FAILED(changed.ChangeType(kind))) return refuse(target, value, row);
  if (value.vt == VT_BSTR && kind == VT_R8 && mayBeThousands(value.text().view()))
    Losses::count(source.sourceFieldName.str(), L"read as decimals, and not as thousands");
  // A double would round whole numbers of so many digits.
  const bool isLargeNumber = value.vt == VT_BSTR && kind == VT_R8 && std::fabs(changed.dblVal) >= kAllDigits;
  // "9007199254740993" would become 9007199254740992 as a double. For a field of whole numbers the
  // text is therefore read as a 64-bit integer, and the double is used only if that fails.
  if (!isLargeNumber || !target.isWhole || FAILED(value.ChangeType(VT_I8))) value = changed;
  return S_OK;
}

// A date keeps its fraction and its zone on that way.
bool FieldTransfer::isReadByField(const Target& target, const Variant& value) {
  // With several sources the texts have to be converted first, because merging compares and
  // computes values of one kind.
  return target.readsTexts && target.sources.size() == 1 && value.vt == VT_BSTR;
}

HRESULT FieldTransfer::store(Target& target, const Variant& result, IRow* row, String& notes) {
  // The unchanged result is kept beside it, so that a refusal names the value as it came and not a
  // half converted one.
  Variant checked(result);
  const bool isLargeNumber = checked.vt == VT_I8 && target.type == VT_R8;
  if (!checked.isEmpty() && checked.vt != target.type && kindOf(target.type) != VT_EMPTY && !isLargeNumber &&
      !isReadByField(target, checked)) {
    if (FAILED(checked.ChangeType(target.type))) return refuse(target, result, row);
  }
  // 2.5 going into an integer field counts as a loss, while 3.0 does not. The change of type has
  // already succeeded at this point.
  if (target.isWhole && result.vt == VT_R8 && result.dblVal != std::nearbyint(result.dblVal))
    Losses::count(target.first->sourceFieldName.str(), L"rounded");
  if (isLargeNumber && !target.isWhole && !fitsDouble(result.llVal))
    Losses::count(target.first->sourceFieldName.str(), L"rounded to the digits of a double");
  const bool isNull = checked.isEmpty();
  // Learnt from an earlier row: the field is known to refuse nulls, so the attempt is spared.
  if (isNull && target.rejectsNull) {
    note(target, notes);
    return putDefault(target), S_OK;
  }
  const HRESULT stored = buffer_->put_Value(target.field, isNull ? Variant::null() : checked);
  if (SUCCEEDED(stored)) {
    target.holdsDefault = false;
    return S_OK;
  }
  // A value must not turn into a default unseen, except where the output keeps the field itself.
  if (!isNull && target.editable) return refuse(target, result, row);
  // Only a null, or a value for a field that the output does not let be edited, gets this far.
  // Other failures set the default without a note and are tried again with the next row.
  if (stored == GDB_E_FIELD_NOT_NULLABLE) {
    target.rejectsNull = true;
    note(target, notes);
  }
  return putDefault(target), S_OK;
}

void FieldTransfer::putDefault(Target& target) {
  // The subtype of this row may not be in the buffer yet, so the target is only remembered.
  // Without subtypes the default is the same for every row, and the flag saves setting it again
  // while it is still there.
  if (subtypes_)
    missing_.push_back(&target);
  else if (!std::exchange(target.holdsDefault, true))
    GPFunctionBase::SetDefaultValue(buffer_.get(), target.field, false, false);
}

// That of the row's subtype, or else the field's; empty where neither has one.
Variant FieldTransfer::defaultOfSubtype(const String& field) const {
  // The code is read from the buffer, not from the input row. subtypes_ is set whenever this is
  // called, as the three lists that lead here are filled only with it.
  const auto row = query<IRowSubtypes>(buffer_);
  std::int32_t code = 0;
  Variant value;
  if (row && SUCCEEDED(row->get_SubtypeCode(&code))) subtypes_->get_DefaultValue(code, field, value.out());
  return value;
}

// Those that have a default: the buffer has one from the beginning, but maybe that of another subtype.
void FieldTransfer::findUnmapped(const BaseArray<FieldMapObject*>& records, IFields* fields) {
  std::int32_t count = 0;
  if (fields) check(fields->get_FieldCount(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    const auto isHere = [&](const FieldMapObject* record) { return record && record->outputFieldIndex == i; };
    ComPtr<IField> field;
    ComPtr<IEnumSubtype> subtypes;
    // The subtype field is set by the run itself, and a field with any record is handled through
    // that record.
    if (i == options_.subtypeField || std::ranges::any_of(records, isHere)) continue;
    check(fields->get_Field(i, field.out()));
    check(subtypes_->get_Subtypes(subtypes.out()));
    const String name = outputs::nameOf(field);
    bool hasDefault = false;
    BString label;
    // One subtype with a default is enough, since the value is looked up again for every row. The
    // enumerator is fetched anew for each field because this loop uses it up.
    for (std::int32_t code = 0; !hasDefault && subtypes->Next(&code, label.out()) == S_OK;) {
      Variant value;
      hasDefault = SUCCEEDED(subtypes_->get_DefaultValue(code, name, value.out())) && !value.isEmpty();
    }
    if (hasDefault) unmapped_.emplace_back(i, name);
  }
}

void FieldTransfer::putOwnDefault(const Target& target) {
  const Variant value = defaultOfSubtype(target.name.c_str());
  // If the subtype has no default or the field does not take it, the default of the field itself
  // follows.
  if (!value.isEmpty() && SUCCEEDED(buffer_->put_Value(target.field, value))) return;
  GPFunctionBase::SetDefaultValue(buffer_.get(), target.field, false, false);
}

void FieldTransfer::note(const Target& target, String& notes) const {
  // Outside of an edit session the text stays empty, and an empty text lets the caller insert the
  // row with the default.
  if (!options_.editing) return;
  if (!notes.IsEmpty()) notes += L", ";
  notes += String::formatted(String(kIsNullText, resourceModule()), target.first->sourceFieldName);
}

HRESULT FieldTransfer::refuse(const Target& target, const Variant& value, IRow* row) const {
  // The message names the input row's id and the output field, and the failed code travels back
  // through every caller here.
  return VariantChangeTypeError(value, idOf(row), target.first->outputFieldName, options_.messages);
}

// The words behind a coded value, or the name of the row's subtype, for the field beside it.
void FieldTransfer::describe(const FieldMapObject& record, IRow* row) {
  // Null is what gets written if neither a subtype name nor a code name is found, so the words of
  // the previous row do not stay.
  Variant value, description = Variant::null();
  row->get_Value(record.sourceFieldIndex, value.out());
  ComPtr<IDomain> domain = record.descriptionDomain;
  VARIANT_BOOL hasSubtypes = VARIANT_FALSE;
  std::int32_t code = 0;
  const auto subtypes = record.descriptionSubtypes;
  const auto ofRow = query<IRowSubtypes>(row);
  if (subtypes && SUCCEEDED(subtypes->get_HasSubtype(&hasSubtypes)) && hasSubtypes && ofRow &&
      SUCCEEDED(ofRow->get_SubtypeCode(&code))) {
    ComPtr<IDomain> own;
    BString name;
    // Without a domain the field is described by the subtype's name. With one, a domain that the
    // row's subtype has for this field takes precedence over the record's.
    if (!domain) {
      if (SUCCEEDED(subtypes->get_SubtypeName(code, name.out()))) description = Variant(name);
    } else if (SUCCEEDED(subtypes->get_Domain(code, record.sourceFieldName, own.out())) && own) {
      domain = own;
    }
  }
  // A name found in the domain wins over anything set above; a value unknown to the domain leaves
  // the description as it was.
  if (const auto codes = query<ICodedValueDomain>(domain)) {
    const String name = nameOfCode(*codes, value);
    if (!name.IsEmpty()) description = Variant(name);
  }
  if (FAILED(buffer_->put_Value(record.descriptionFieldIndex, description)))
    GPFunctionBase::SetDefaultValue(buffer_.get(), record.descriptionFieldIndex, false, false);
}

}  // namespace qiro
