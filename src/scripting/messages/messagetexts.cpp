/*
 * Turns message formats into finished text and reads a time back out of a message's description. A
 * format is scanned first, to learn whether each of the two possible text arguments has to become
 * a whole number, a real number or stay text. The converted arguments then go to one of two
 * formatters, chosen by whether the format holds "%1". Extracting a time works on its own: it
 * looks for a day name and cuts the stamp after it by fixed positions.
 */
#include "qiro/scripting/messagetexts.h"

#include <array>
#include <cwctype>
#include <vector>

#include "platform/text/format.h"

namespace qiro {
namespace {

enum class Wanted { text, whole, real };

Wanted wantedBy(wchar_t letter) {
  switch (std::towlower(static_cast<wint_t>(letter))) {
    case L'd':
    case L'i':
    case L'u':
      return Wanted::whole;
    case L'f':
    case L'g':
    case L'e':
      return Wanted::real;
    default:
      return Wanted::text;
  }
}

bool isNumbered(const String& format) { return format.Find(std::wstring_view(L"%1")) >= 0; }

// What each argument must be, by the directives that take them: "%d" in order, "%2!d!" by number.
std::array<Wanted, 2> wantedIn(const String& format) {
  // Both places start as text, so an argument that no directive takes is passed on unconverted.
  std::array<Wanted, 2> wanted{Wanted::text, Wanted::text};
  const bool numbered = isNumbered(format);
  std::size_t next = 0;
  const std::wstring_view text = format.view();
  for (std::size_t at = text.find(L'%'); at != text.npos && at + 1 < text.size();
       at = text.find(L'%', at + 1)) {
    const wchar_t first = text[at + 1];
    // Steps over the second sign of "%%", which would otherwise be taken for the start of a
    // directive.
    if (first == L'%') {
      ++at;
    } else if (numbered) {
      if ((first == L'1' || first == L'2') && at + 3 < text.size() && text[at + 2] == L'!')
        wanted[static_cast<std::size_t>(first - L'1')] = wantedBy(text[at + 3]);
    } else if (next < wanted.size()) {
      // Flags, width, precision and the size letters l and h are passed over to reach the deciding
      // letter: "%-5ld" stops at d and wants a whole number.
      const std::size_t letter = text.find_first_not_of(L"0123456789.+-# lh", at + 1);
      if (letter != text.npos) wanted[next++] = wantedBy(text[letter]);
    }
  }
  return wanted;
}

FormatArg argumentFor(Wanted wanted, const String& text) {
  if (wanted == Wanted::whole) return FormatArg(text.AsLong());
  return wanted == Wanted::real ? FormatArg(text.AsDouble()) : FormatArg(text);
}

// Directives without an argument of their own show 0.
HRESULT fill(const String& format, std::initializer_list<const wchar_t*> given, BSTR* message) {
  const auto wanted = wantedIn(format);
  const std::vector<String> texts(given.begin(), given.end());
  std::vector<FormatArg> arguments;
  for (std::size_t i = 0; i < texts.size(); ++i) arguments.push_back(argumentFor(wanted[i], texts[i]));
  arguments.insert(arguments.end(), 8, FormatArg(0));
  return answerText(
      isNumbered(format) ? formatMessageWith(format.view(), arguments) : formatWith(format.view(), arguments),
      message);
}

constexpr const wchar_t* kDays[] = {L"Mon", L"Tue", L"Wed", L"Thu", L"Fri", L"Sat", L"Sun"};
constexpr const wchar_t* kMonths[] = {L"Jan", L"Feb", L"Mar", L"Apr", L"May", L"Jun",
                                      L"Jul", L"Aug", L"Sep", L"Oct", L"Nov"};

}  // namespace

HRESULT GeoprocessingUtil::GenerateMessage1Args(const wchar_t* given, const wchar_t* argument,
                                                BSTR* message) {
  const String format(given);
  // The second argument is given as empty text here, so a "%2" in the format shows nothing rather
  // than 0.
  if (isNumbered(format)) return GenerateMessage2Args(given, argument, L"", message);
  if (!message) return E_POINTER;
  *message = nullptr;
  return format.IsEmpty() ? S_FALSE : fill(format, {argument}, message);
}

HRESULT GeoprocessingUtil::GenerateMessage2Args(const wchar_t* given, const wchar_t* first,
                                                const wchar_t* second, BSTR* message) {
  if (!message) return E_POINTER;
  *message = nullptr;
  const String format(given);
  return format.IsEmpty() ? S_FALSE : fill(format, {first, second}, message);
}

bool GeoprocessingUtil::ExtractMessageTime(IGPMessage* message, Variant& time, bool) {
  BString description;
  if (!message || FAILED(message->get_Description(description.out()))) return false;
  const String text(description.c_str());
  int start = -1;
  for (const wchar_t* day : kDays) {
    if (start < 0) start = text.FindNoCase(day);
  }
  if (start < 0) return false;
  // "Tue Mar 05 10:11:12 2013": every part has its place.
  const String stamp = text.Mid(start, 24);
  // December is not in kMonths: month keeps its starting 12 when none of the eleven names match.
  int month = 12;
  for (std::size_t i = 0; i < std::size(kMonths); ++i) {
    if (stamp.Mid(4, 3).CompareNoCase(kMonths[i]) == 0) month = static_cast<int>(i) + 1;
  }
  // The example stamp becomes "2013/3/05 10:11:12", which the conversion below turns into a date.
  // The caller's time is written only once that has succeeded.
  Variant date(String::formatted(L"%s/%d/%s %s", stamp.Mid(20, 4), month, stamp.Mid(8, 2), stamp.Mid(11, 8)));
  if (stamp.GetLength() < 24 || FAILED(date.ChangeType(VT_DATE))) return false;
  time = date;
  return true;
}

}  // namespace qiro
