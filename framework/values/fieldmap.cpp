/*
 * Holds one output field together with the input fields that feed it, and turns such a map into a
 * text record and back. A map owns a private copy of its output field, a merge rule, a delimiter
 * and a list of inputs, each with its table, field name and range of characters. Writing goes
 * through the interface and so works for other implementations too, while reading builds a new map
 * through the same setters that callers use. Setting a map from text fills a second map first and
 * then assigns it, so a bad record changes nothing.
 */
#include "framework/values/fieldmap.h"

#include <iterator>

#include "framework/values/fieldtext.h"
#include "framework/values/membervalue.h"
#include "framework/values/pieces.h"
#include "framework/values/textvalue.h"
#include "framework/values/valueregistration.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/place.h"
#include "platform/text/told.h"

namespace qiro {
namespace {

constexpr CLSID CLSID_GPFieldMapInput = "{EBFC29FC-745D-4D27-91BC-9DC2177FB32C}"_guid;
// Path, field name, first and last character: the step by which fieldMapFromText() walks the
// inputs. It must match what textOfFieldMap() appends for each.
constexpr std::size_t kInputTexts = 4;

// By the numbers of the rules.
constexpr const wchar_t* kRules[] = {L"NONE", L"MIN",   L"MAX",  L"STDDEV", L"MEAN",  L"MEDIAN", L"SUM",
                                     L"JOIN", L"FIRST", L"LAST", L"MODE",   L"COUNT", L"RANGE"};

// One field of one input. Only field maps see it.
class FieldMapInput final : public Object<MemberValue> {
 public:
  FieldMapInput() : Object(CLSID_GPFieldMapInput, L"GPFieldMapInput") {}
  HRESULT IsEmpty(VARIANT_BOOL* empty) override {
    return answerValue(name.IsEmpty() ? VARIANT_TRUE : VARIANT_FALSE, empty);
  }
  HRESULT GetAsText(BSTR* text) override { return answerText(name.view(), text); }
  HRESULT SetAsText(const wchar_t* text, IGPMessage**) override { return put(name, text); }

  ComPtr<IGPValue> table;
  String name;
  // Both ends are -1 until put_TextRange() sets them.
  std::int32_t start = -1;
  std::int32_t end = -1;

 protected:
  void list(Members& members) override {
    members.emplace_back(L"Table", table);
    members.emplace_back(L"FieldName", name, Member::name);
    members.emplace_back(L"Start", start);
    members.emplace_back(L"End", end);
  }
};

class FieldMap final : public Object<MemberValue, IGPFieldMap> {
 public:
  FieldMap() : Object(CLSID_GPFieldMap, L"GPFieldMap") {}

  HRESULT IsEmpty(VARIANT_BOOL* empty) override {
    // Only the output field counts: a map with inputs but no output field is still empty.
    return answerValue(field_ ? VARIANT_FALSE : VARIANT_TRUE, empty);
  }
  HRESULT GetAsText(BSTR* text) override { return answerText(textOfFieldMap(this).view(), text); }
  HRESULT SetAsText(const wchar_t* text, IGPMessage** message) override {
    if (message) *message = nullptr;
    if (!text || !*text) return Empty();
    // Null for an unreadable text; this map is then left as it was.
    const auto map = query<IClone>(fieldMapFromText(text));
    return map ? Assign(map.get()) : answerWrongValue(message);
  }

  // What a damaged stream or document holds is refused, and never looked at again.
  HRESULT Load(IStream* stream) override {
    // The members have to be read first, since refuseDamage() judges what was loaded.
    RETURN_IF_FAILED(MemberValue::Load(stream));
    return refuseDamage();
  }
  HRESULT Deserialize(IXMLSerializeData* data) override {
    RETURN_IF_FAILED(MemberValue::Deserialize(data));
    return refuseDamage();
  }

  // Callers get a copy, so editing it does not change the map; they have to put it back, as
  // widen() in fieldmapping.cpp does.
  HRESULT get_OutputField(IField** field) override { return cloneOf(field_).copyTo(field); }
  String outputName() const { return nameOfField(field_.get()); }
  HRESULT putref_OutputField(IField* field) override { return put(field_, cloneOf(field)); }
  HRESULT get_MergeRule(qiroGPFieldMapMergeRule* rule) override { return answerValue(rule_, rule); }
  HRESULT put_MergeRule(qiroGPFieldMapMergeRule rule) override {
    // Keeps rule_ a valid index into kRules, and makes fieldMapFromText() fail for a rule name it
    // does not know.
    return isRule(rule) ? put(rule_, rule) : E_INVALIDARG;
  }
  HRESULT get_JoinDelimiter(BSTR* delimiter) override { return answerText(delimiter_.view(), delimiter); }
  HRESULT put_JoinDelimiter(const wchar_t* delimiter) override { return put(delimiter_, delimiter); }

  HRESULT get_InputFieldCount(std::int32_t* count) override {
    return answerValue(countOf(inputs_.get()), count);
  }
  HRESULT get_InputFieldName(std::int32_t index, BSTR* name) override {
    const auto* const found = input(index);
    return found ? answerText(found->name.view(), name) : E_INVALIDARG;
  }
  HRESULT put_InputFieldName(std::int32_t index, const wchar_t* name) override {
    auto* const found = input(index);
    return found ? put(found->name, name) : E_INVALIDARG;
  }
  HRESULT get_InputTable(std::int32_t index, IGPValue** table) override {
    const auto* const found = input(index);
    if (!found && table) *table = nullptr;
    return found ? found->table.copyTo(table) : E_INVALIDARG;
  }
  HRESULT get_TextRange(std::int32_t index, std::int32_t* start, std::int32_t* end) override {
    const auto* const found = input(index);
    if (!found) return E_INVALIDARG;
    RETURN_IF_FAILED(answerValue(found->start, start));
    return answerValue(found->end, end);
  }
  HRESULT put_TextRange(std::int32_t index, std::int32_t start, std::int32_t end) override {
    auto* const found = input(index);
    if (!found) return E_INVALIDARG;
    found->end = end;
    return put(found->start, start);
  }
  HRESULT AddInputField(const wchar_t* catalogPath, const wchar_t* name) override {
    const auto added = make<FieldMapInput>();
    added->table = create<IGPValue>(CLSID_DETable);
    if (!inputs_) inputs_ = create<IArray>(CLSID_Array);
    if (!added->table || !inputs_) return E_FAIL;
    // The path is set before the input joins the list, so a path that is refused leaves no
    // half-made input there.
    RETURN_IF_FAILED(added->table->SetAsText(catalogPath, nullptr));
    added->name = name;
    SetModified();
    return inputs_->Add(added->unknown());
  }
  HRESULT RemoveInputField(std::int32_t index) override {
    if (!input(index)) return E_INVALIDARG;
    SetModified();
    RETURN_IF_FAILED(inputs_->Remove(index));
    // Back to null, the state of a map that never had inputs.
    if (countOf(inputs_.get()) == 0) inputs_.reset();
    return S_OK;
  }
  HRESULT FindInputField(const wchar_t* catalogPath, const wchar_t* name, std::int32_t* index) override {
    if (!index) return E_POINTER;
    const String wanted(catalogPath);
    // The caller's index is the loop counter. It runs from the end, so the last match wins, and it
    // is left at -1 when nothing matches; the result is S_OK either way.
    for (*index = countOf(inputs_.get()) - 1; *index >= 0; --*index) {
      const auto* const found = input(*index);
      BString path;
      // `found` needs no check here: AddInputField() adds only FieldMapInput objects, and
      // refuseDamage() turns away loaded lists that hold anything else.
      if (found->table) found->table->GetAsText(path.out());
      if (found->name.CompareNoCase(name) == 0 && isSamePlace(path.c_str(), wanted)) break;
    }
    return S_OK;
  }

 protected:
  void list(Members& members) override {
    members.emplace_back(L"OutputField", field_);
    members.emplace_back(L"MergeRule", rule_);
    members.emplace_back(L"JoinDelimiter", delimiter_);
    members.emplace_back(L"Inputs", inputs_);
  }

 private:
  static bool isRule(std::int32_t rule) {
    // kRules has 13 names, so 0 to 12 are valid and 13 is not.
    return rule >= 0 && static_cast<std::size_t>(rule) < std::size(kRules);
  }
  HRESULT refuseDamage() {
    bool whole = isRule(rule_);
    // An element that is no FieldMapInput makes input() answer null.
    for (std::int32_t i = 0; whole && i < countOf(inputs_.get()); ++i) whole = input(i) != nullptr;
    // The rule and the inputs are reset before the failure is reported, so that a caller who goes
    // on using the map meets no bad index or element.
    return whole ? S_OK : (rule_ = 0, inputs_.reset(), E_FAIL);
  }
  // The list keeps it alive.
  FieldMapInput* input(std::int32_t index) const {
    // Null for an index outside the list as well as for an element of another class.
    return dynamic_cast<FieldMapInput*>(elementAt<IGPValue>(inputs_.get(), index).get());
  }

  ComPtr<IField> field_;
  std::int32_t rule_ = qiroGPFieldMapMergeRuleNone;
  String delimiter_;
  ComPtr<IArray> inputs_;  // of FieldMapInput; null for none
};

const ValueRegistration<FieldMapInput> inputClass(CLSID_GPFieldMapInput, L"GPFieldMapInput");
const ValueRegistration<FieldMap> mapClass(CLSID_GPFieldMap, L"GPFieldMap");

}  // namespace

String outputNameOf(IGPFieldMap* map) {
  // Our own maps are asked directly; other implementations answer through get_OutputField.
  if (const auto* const own = dynamic_cast<const FieldMap*>(map)) return own->outputName();
  return nameOfField(told(map, &IGPFieldMap::get_OutputField).get());
}

String textOfFieldMap(IGPFieldMap* map) {
  ComPtr<IField> field;
  // Without an output field there is nothing to describe, and the text is empty.
  if (!map || FAILED(map->get_OutputField(field.out())) || !field) return {};
  qiroGPFieldMapMergeRule rule = qiroGPFieldMapMergeRuleNone;
  BString delimiter;
  std::int32_t count = 0;
  map->get_MergeRule(&rule);
  map->get_JoinDelimiter(delimiter.out());
  map->get_InputFieldCount(&count);

  std::vector<String> texts = textsOfField(field.get());
  texts.emplace_back(kRules[rule]);
  texts.emplace_back(delimiter.view());
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IGPValue> table;
    BString path, name;
    std::int32_t start = -1, end = -1;
    map->get_InputTable(i, table.out());
    if (table) table->GetAsText(path.out());
    map->get_InputFieldName(i, name.out());
    map->get_TextRange(i, &start, &end);
    texts.insert(texts.end(), {path.view(), name.view(), std::to_wstring(start), std::to_wstring(end)});
  }
  return recordOf(texts);
}

ComPtr<IGPFieldMap> fieldMapFromText(const String& record) {
  const std::vector<String> texts = textsIn(record);
  const auto field = fieldFromTexts(texts);
  constexpr std::size_t kFirstInput = kFieldTexts + 2;
  // What follows the field, rule and delimiter must be whole groups of four. The example in
  // fieldmap.h has 16 texts, 8 of them before the inputs: (16 - 8) / 4 makes two inputs.
  if (!field || texts.size() < kFirstInput || (texts.size() - kFirstInput) % kInputTexts != 0) return nullptr;

  const auto map = make<FieldMap>();
  map->putref_OutputField(field.get());
  map->put_JoinDelimiter(texts[kFieldTexts + 1]);
  // Searches from the last name down: FIRST stops at 8, and an unknown name runs to -1, which
  // put_MergeRule() refuses.
  std::int32_t rule = static_cast<std::int32_t>(std::size(kRules)) - 1;
  while (rule >= 0 && texts[kFieldTexts].CompareNoCase(kRules[rule]) != 0) --rule;
  if (FAILED(map->put_MergeRule(static_cast<qiroGPFieldMapMergeRule>(rule)))) return nullptr;
  for (std::size_t at = kFirstInput; at < texts.size(); at += kInputTexts) {
    if (FAILED(map->AddInputField(texts[at], texts[at + 1]))) return nullptr;
    // AddInputField() appends, so this is the input just added: with the first input at text 8,
    // text 12 starts input 1.
    const auto index = static_cast<std::int32_t>((at - kFirstInput) / kInputTexts);
    map->put_TextRange(index, texts[at + 2].AsLong(), texts[at + 3].AsLong());
  }
  return map;
}

}  // namespace qiro
