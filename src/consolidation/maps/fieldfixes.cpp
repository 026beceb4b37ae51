/*
 * Carries settings that name fields from a layer or table to its packed copy, with the new names
 * put in. The fix functions read a text from the source, change it and write it to the copy; a
 * FieldFinder answers each name. Conditions are parsed by renameFieldsInClause, while texts that
 * it cannot read have only the names in brackets changed. Field infos and legends are matched by
 * field name and by position, so the copy has to have its data before these run.
 */
#include "src/consolidation/maps/fieldfixes.h"

#include "platform/carto/layer.h"
#include "platform/carto/layerrows.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/renamedclause.h"
#include "platform/text/bstring.h"
#include "src/consolidation/maps/sqltranslation.h"

namespace qiro::consolidation {
namespace {

// [NAME] and [lots.NAME], or !NAME! as calculations in Python have it, apart from texts in quotes.
String withNewNamesInBrackets(const String& text, const FieldFinder& find) {
  // With OWNER NAME now OWNER_NAME, "[OWNER NAME] + '[x]'" becomes "[OWNER_NAME] + '[x]'": the
  // second bracket stands in quotes and is passed letter by letter.
  std::wstring result;
  wchar_t quote = 0;
  for (std::size_t i = 0; i < text.view().size(); ++i) {
    const wchar_t c = text.view()[i];
    const bool isOpen = !quote && (c == L'[' || c == L'!');
    const std::size_t end =
        isOpen ? text.view().find(c == L'[' ? L']' : L'!', i + 1) : std::wstring_view::npos;
    // Only the mark that opened a text closes it, so an apostrophe within double quotes is a
    // letter like others.
    if (c == quote)
      quote = 0;
    else if (!quote && (c == L'"' || c == L'\''))
      quote = c;
    if (end == std::wstring_view::npos) {
      result += c;
      continue;
    }
    const String name(text.view().substr(i + 1, end - i - 1));
    const auto now = find(name);
    result += c;
    // In "a != b and c != d" the name would be "= b and c ". As no field is called that, the mark
    // alone is copied and the search goes on right behind it.
    if (c == L'!' && !now) continue;  // "a != b"
    result += (now ? now->whole() : name).str() + text.view()[end];
    // Jumps behind the closing mark, also for an unknown name in square brackets: an apostrophe in
    // the name then opens no text.
    i = end;
  }
  return String(result);
}

// A text that an object has under the same questions as its source.
template <class Facet, class Change>
void fixText(const ComPtr<Facet>& source, const ComPtr<Facet>& copy, HRESULT (Facet::*get)(BSTR*),
             HRESULT (Facet::*put)(const wchar_t*), const Change& change) {
  BString text;
  // With nothing to read on the source, the copy keeps what it has.
  if (!source || !copy || FAILED((source.get()->*get)(text.out())) || text.IsEmpty()) return;
  check((copy.get()->*put)(change(String(text.c_str()))));
}

// How a condition changes: it is written for the new database, and names the fields there.
auto conditionFor(const Databases& databases, const FieldFinder& find) {
  // Holds both arguments by reference, so the result is good only while they live: use it within
  // the call that it is made for.
  return [&](const String& text) {
    // Translated first, with the old names still in it, and renamed after that.
    return textWithNewNames(translatedQuery(text, databases.before.get(), databases.now.get(), false), find);
  };
}

String nameNow(const String& name, const FieldFinder& find) {
  const auto now = find(name);
  return now ? now->whole() : name;
}

std::vector<String> namesIn(IFields* fields) {
  std::vector<String> names;
  for (const ComPtr<IField>& field : elementsOf(fields)) {
    BString name;
    check(field->get_Name(name.out()));
    names.emplace_back(name.c_str());
  }
  return names;
}

}  // namespace

// Tries to parse the text by renaming nothing in it. The result is dropped and only success
// counts; a failure is an ordinary answer, so its words are kept from the caller.
bool isCondition(const String& text) {
  const KeptError quiet;
  BString same;
  return SUCCEEDED(renameFieldsInClause(
      text, [](const auto&) { return std::vector<std::wstring>(); }, same.out()));
}

String textWithNewNames(const String& text, const FieldFinder& find) {
  BString renamed;
  if (!isCondition(text)) return withNewNamesInBrackets(text, find);
  // The parts go from the table to the field: {"lots", "OWNER_NAME"} in a join, {"OWNER_NAME"}
  // alone otherwise. An empty list leaves the name as it was.
  const auto newName = [&](const std::wstring& name) {
    const auto now = find(name.c_str());
    std::vector<std::wstring> parts;
    if (now && !now->table.IsEmpty()) parts.push_back(now->table.str());
    if (now) parts.push_back(now->field.str());
    return parts;
  };
  // What fails now is a table that could not be packed.
  const auto newTable = [&](const std::wstring& name) { return find.table(name.c_str()); };
  check(renameFieldsInClause(text, newName, renamed.out(), find.table ? NewTableName(newTable) : nullptr));
  return String(renamed.view());
}

String expressionWithNewNames(const String& text, const FieldFinder& find) {
  // Brackets go first, as in "[AREA] / 100". Only when that changes nothing is the text tried as a
  // condition, which finds the bare name in "AREA / 100".
  const String now = withNewNamesInBrackets(text, find);
  return now == text ? textWithNewNames(text, find) : now;
}

void fixConditions(IUnknown* source, IUnknown* copy, const Databases& databases, const FieldFinder& find) {
  fixText(query<ITableDefinition>(source), query<ITableDefinition>(copy),
          &ITableDefinition::get_DefinitionExpression, &ITableDefinition::put_DefinitionExpression,
          conditionFor(databases, find));
}

void fixLabels(IUnknown* source, IUnknown* copy, const Databases& databases, const FieldFinder& find) {
  // This is a single name and no clause, so it is looked up as it stands.
  fixText(query<ILabelField>(source), query<ILabelField>(copy), &ILabelField::get_LabelField,
          &ILabelField::put_LabelField, [&](const String& name) { return nameNow(name, find); });
  const auto labels = query<ILabelClassCollection>(source), others = query<ILabelClassCollection>(copy);
  std::int32_t count = 0;
  // Stays 0 unless both have label classes, and then the loop does nothing.
  if (labels && others) check(labels->get_Count(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<ILabelClass> label, other;
    // Classes are paired by their position. One that either side cannot give is passed over, and
    // the others still get theirs.
    if (FAILED(labels->get_LabelClass(i, label.out())) || FAILED(others->get_LabelClass(i, other.out())))
      continue;
    fixText(label, other, &ILabelClass::get_WhereClause, &ILabelClass::put_WhereClause,
            conditionFor(databases, find));
    // Brackets mean fields in the language of labels: they stay.
    fixText(query<ILabelExpression>(label), query<ILabelExpression>(other), &ILabelExpression::get_Expression,
            &ILabelExpression::put_Expression, [&](const String& text) {
              const String own = translatedQuery(text, databases.before.get(), databases.now.get(), true);
              return withNewNamesInBrackets(own, find);
            });
  }
}

// Builds a new set instead of changing the copy's own: first the source's infos under their new
// names, then the copy's for fields not yet named. In offline mode each name asked for here counts
// as used, since CopiedFields::find marks it.
void fixFieldInfo(IUnknown* source, IUnknown* copy, const CopiedFields& fields) {
  const auto from = query<IFieldInfoSetHolder>(source), to = query<IFieldInfoSetHolder>(copy);
  const auto made = create<IFieldInfoSet>(CLSID_FieldInfoSet);
  ComPtr<IFieldInfoSet> settings, own;
  std::int32_t count = 0;
  if (!from || !to || !made || !fields.fieldsNow()) return;
  check(from->get_FieldInfoSet(settings.out()));
  check(to->get_FieldInfoSet(own.out()));
  check(settings->get_Count(&count));
  std::vector<String> said;
  // Two old fields may lead to one new name, or to names that differ in case: the first keeps the
  // place, and the second is dropped.
  const auto isSaid = [&](const String& name) {
    return std::ranges::any_of(said, [&](const String& each) { return each.CompareNoCase(name) == 0; });
  };
  for (std::int32_t i = 0; i < count; ++i) {
    BString name;
    ComPtr<IUnknown> info;
    check(settings->get_Name(i, name.out()));
    check(settings->get_Info(i, info.out()));
    const auto now = fields.find(name.c_str());
    if (!now || isSaid(now->whole())) continue;
    check(made->Add(now->whole(), info.get()));
    said.push_back(now->whole());
  }
  // Fields that only the copy has keep what it says of them.
  for (const String& name : namesIn(fields.fieldsNow().get())) {
    ComPtr<IUnknown> info;
    if (isSaid(name)) continue;
    check(own->Find(name, info.out()));
    check(made->Add(name, info.get()));
  }
  // Put in as the last step, so that a failure before it leaves the copy with the set it had.
  check(to->putref_FieldInfoSet(made.get()));
}

// Takes over whether a group is shown and editable, and its heading, for groups at the same
// position. A group that one side lacks is skipped, and the classes within the groups are not
// touched.
void takeOverLegend(IUnknown* source, IUnknown* copy) {
  const auto from = query<ILegendInfo>(source), to = query<ILegendInfo>(copy);
  std::int32_t count = 0;
  if (from && to) check(from->get_LegendGroupCount(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<ILegendGroup> group, other;
    std::int32_t visible = 0, editable = 0;
    BString heading;
    if (FAILED(from->get_LegendGroup(i, group.out())) || FAILED(to->get_LegendGroup(i, other.out())))
      continue;
    check(group->get_Visible(&visible));
    check(other->put_Visible(visible));
    check(group->get_Editable(&editable));
    check(other->put_Editable(editable));
    check(group->get_Heading(heading.out()));
    check(other->put_Heading(heading));
  }
}

}  // namespace qiro::consolidation
