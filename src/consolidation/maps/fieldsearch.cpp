/*
 * Leads from a field's name, as a source or a database writes it, to the field of a copy that it
 * means. withGeometryFields cuts a text at its quotes and takes the pieces outside through two
 * passes: first calls for area and length are replaced, then names with dots. nameAfterCopying
 * starts with this for names from databases, then shortens and cleans the table's part. findField
 * compares the outcome with the names that the copy has. Nothing is kept from one call to the
 * next.
 */
#include "src/consolidation/maps/fieldsearch.h"

#include <algorithm>
#include <utility>

#include "platform/base/characters.h"
#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/text/bstring.h"

namespace qiro::consolidation {
namespace {

// Signs that names of tables do not have, and those that do not begin them.
constexpr std::wstring_view kForbidden = L" `~@#$%^&*()-+=|\\,<>?/{}!'[]:;";
// Beyond kForbidden these are the digits and the dot. nameAfterCopying looks here after it has cut
// at the dots and put "_" for the other signs, so that a digit is what still meets this test.
constexpr std::wstring_view kForbiddenFirst = L" 0123456789`~@#$%^&*()-+=|\\,<>?/{}.!'[]:;";

bool isNameLetter(wchar_t c) { return isLetterOrDigit(c) || c == L'_'; }

// The start is held to the text's length, as substr throws beyond it. Near the end the piece is
// shorter than the word and so unequal.
bool standsAt(std::wstring_view text, std::size_t at, std::wstring_view word) {
  return equalNoCase(text.substr(std::min(at, text.size()), word.size()), word);
}

// "ST_Area(SHAPE)" becomes "SHAPE_Area". The first that stands somewhere counts.
struct GeometryCall {
  std::wstring_view name;
  bool isWord;  // and no end of a longer one
  std::wstring_view field;
};
constexpr GeometryCall kCalls[] = {
    {L"DB2GSE.ST_Area(", false, L"_Area"},
    {L"ST_Area(", true, L"_Area"},
    {L"DB2GSE.PldLength(", false, L"_Length"},
    {L"ST_Length(", true, L"_Length"},
    {L"ZEQ_Area(", true, L"_Area"},
    {L"ZEQ_Length(", true, L"_Length"},
};
constexpr std::pair<std::wstring_view, std::wstring_view> kMembers[] = {{L".STArea()", L"_Area"},
                                                                        {L".STLength()", L"_Length"}};

// One walk from left to right. What stands in a replaced call is copied as it is and not searched
// for further calls.
std::wstring withoutCalls(std::wstring_view text) {
  std::wstring result;
  std::size_t close = 0;  // of the parentheses that open here or later
  for (std::size_t at = 0; at < text.size();) {
    const auto* const call = std::ranges::find_if(kCalls, [&](const GeometryCall& each) {
      return standsAt(text, at, each.name) && !(each.isWord && at > 0 && isNameLetter(text[at - 1]));
    });
    const std::size_t begin = call != std::end(kCalls) ? at + call->name.size() : 0;
    // The first ")" behind the call ends it. Where none is left, close becomes the text's length:
    // it is not sought again, and the calls from here on stay as they are written.
    if (begin > 0 && close < begin) close = std::min(text.find(L')', begin), text.size());
    if (begin > 0 && close < text.size()) {
      result.append(text.substr(begin, close - begin)).append(call->field);
      at = close + 1;
      continue;
    }
    const auto* const member =
        std::ranges::find_if(kMembers, [&](const auto& each) { return standsAt(text, at, each.first); });
    if (member != std::end(kMembers))
      result.append(member->second), at += member->first.size();
    else
      result += text[at++];
  }
  return result;
}

// Where the last ".area", ".length" or ".len" begins in names with dots between them, and where it ends.
std::pair<std::size_t, std::size_t> measureIn(std::wstring_view names, wchar_t next) {
  // The search goes from right to left. A dot at the very start is no measure, which leaves 0 free
  // to say that none was found.
  for (std::size_t dot = names.rfind(L'.'); dot != names.npos && dot > 0; dot = names.rfind(L'.', dot - 1)) {
    const std::size_t end = std::min(names.find(L'.', dot + 1), names.size());
    const std::wstring_view word = names.substr(dot + 1, end - dot - 1);
    // Only the last word touches the sign behind the names: "SHAPE.AREA@" stays as it is, but in
    // "SHAPE.AREA.x" the measure counts whatever follows.
    const bool isCalled = end == names.size() && (next == L'@' || next == L'!' || next == L'(');
    const bool isMeasure =
        equalNoCase(word, L"area") || equalNoCase(word, L"length") || equalNoCase(word, L"len");
    if (isMeasure && !isCalled && names[dot - 1] != L'.') return {dot, end};
  }
  return {};
}

// SHAPE.AREA and SHAPE.LEN, unless that is a field of the user's own.
std::wstring withDottedFields(std::wstring_view text, const std::function<bool(const String&)>& isAttribute) {
  std::wstring result;
  for (std::size_t at = 0; at < text.size();) {
    std::size_t end = at;
    while (end < text.size() && (isNameLetter(text[end]) || text[end] == L'.')) ++end;
    // For "parcels.SHAPE.LEN > 5" measureIn gives 13 and 17; the result is "parcels.SHAPE_length >
    // 5", unless isAttribute knows "parcels.SHAPE.LEN".
    const std::wstring_view names = text.substr(at, end - at);
    const auto [dot, behind] = measureIn(names, end < text.size() ? text[end] : L' ');
    const bool isField = dot > 0 && !(isAttribute && isAttribute(String(names.substr(0, behind))));
    if (isField)
      result.append(names.substr(0, dot))
          .append(equalNoCase(names.substr(dot + 1, behind - dot - 1), L"area") ? L"_area" : L"_length")
          .append(names.substr(behind));
    else
      result += names;
    if (end < text.size()) result += text[end++];
    at = end;
  }
  return result;
}

String comparable(String name) {
  name.MakeLower();
  name.Replace(L' ', L'_');
  name.Replace(L'-', L'_');
  return name;
}

}  // namespace

String withGeometryFields(const String& text, const std::function<bool(const String& name)>& isAttribute) {
  std::wstring result;
  for (std::wstring_view rest = text.view(); !rest.empty();) {
    const std::size_t quote = std::min(rest.find(L'\''), rest.size());
    result += withDottedFields(withoutCalls(rest.substr(0, quote)), isAttribute);
    rest.remove_prefix(quote);
    // Both quotes go along with the text between them. A quote that is never closed takes all the
    // rest with it, unchanged.
    const std::size_t end = rest.empty() ? 0 : std::min(rest.find(L'\'', 1), rest.size() - 1) + 1;
    result += rest.substr(0, end);
    rest.remove_prefix(end);
  }
  return String(result);
}

String nameAfterCopying(const String& given, bool isFromDatabase) {
  String name = isFromDatabase ? withGeometryFields(given) : given;
  const int dot = name.ReverseFind(L'.');
  if (dot >= 0) {
    // "gis.DBO.2010 Lots.Name" has the table "2010 Lots" here, then "2010_Lots", and leaves as
    // "a2010_lots.name".
    String table = name.Left(dot);
    table = table.Mid(table.ReverseFind(L'.') + 1);
    for (const wchar_t c : kForbidden) table.Replace(c, L'_');
    const bool isBad = !table.IsEmpty() && kForbiddenFirst.find(table.view()[0]) != std::wstring_view::npos;
    name = (isBad ? L"a" : L"") + table + name.Mid(dot);
  }
  name.MakeLower();
  return name;
}

std::optional<String> findField(IFields& fields, const String& given, bool isFromDatabase) {
  const String name = comparable(nameAfterCopying(given, isFromDatabase));
  std::optional<String> found;
  // A full match ends the search at once. Otherwise "parcels.name" also finds a field "NAME",
  // which is remembered while a full match may still come.
  for (const ComPtr<IField>& field : elementsOf(&fields)) {
    BString own;
    check(field->get_Name(own.out()));
    const String each = comparable(own.c_str());
    if (each == name) return String(own.c_str());
    if ((!found || each.GetLength() > found->GetLength()) && name.view().ends_with((L"." + each).view()))
      found = own.c_str();
  }
  // "parcels.AREA" may be a field of the user's own, too.
  return !found && isFromDatabase ? findField(fields, given, false) : found;
}

}  // namespace qiro::consolidation
