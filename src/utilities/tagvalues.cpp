/*
 * Finds entries of the form "tag = value" in a text. FindTag compares exactly, so its callers here
 * lower both text and tag and then cut the value from the text itself at the same positions;
 * lowering must therefore keep the length. FindTagValue ends a value at a space or semicolon,
 * while FindTagValues lets it run to the next of the wanted tags, so it can hold spaces.
 */
#include "qiro/utilities/tagvalues.h"

#include <map>

namespace qiro::GeoprocessingUtil {
namespace {

String lowered(String text) {
  text.MakeLower();
  return text;
}

// Keeps "size" from being found inside "cellsize=5".
bool startsEntry(const String& text, int at) {
  return at == 0 || text.GetAt(at - 1) == L';' || text.GetAt(at - 1) == L' ';
}

}  // namespace

void FindTag(const String& text, const String& tag, int& tagPos, int& valuePos) {
  valuePos = -1;
  if (tag.IsEmpty()) {
    tagPos = -1;
    return;
  }
  // An occurrence without "=" after it is passed over; when none is left, tagPos ends at -1.
  for (tagPos = text.Find(tag.view(), tagPos); tagPos >= 0; tagPos = text.Find(tag.view(), tagPos + 1)) {
    if (!startsEntry(text, tagPos)) continue;
    bool assigned = false;
    int at = tagPos + tag.GetLength();
    for (; at < text.GetLength() && (text.GetAt(at) == L' ' || text.GetAt(at) == L'='); ++at) {
      assigned = assigned || text.GetAt(at) == L'=';
    }
    if (assigned) {
      valuePos = at;
      return;
    }
  }
}

void FindTagValue(int& pos, const String& text, const String& tag, String& value) {
  value.Empty();
  int at = pos, start = -1;
  FindTag(lowered(text), lowered(tag), at, start);
  if (at < 0) return;
  const std::size_t end = text.view().find_first_of(L" ;", static_cast<std::size_t>(start));
  // The next search can go on from here: "a=1;b=2" gives "1" for a and a position of 3. It is -1
  // when the value ends the text, and unchanged when the tag is absent.
  pos = end == std::wstring_view::npos ? -1 : static_cast<int>(end);
  value = text.Mid(start, pos < 0 ? -1 : pos - start);
}

void FindTagValues(const String& text, const std::vector<String>& tags, std::vector<String>& values) {
  struct Found {
    std::size_t tag;
    int valueStart;
  };
  std::map<int, Found> found;  // in the order of the text
  const String searched = lowered(text);
  for (std::size_t i = 0; i < tags.size(); ++i) {
    int at = 0, start = -1;
    FindTag(searched, lowered(tags[i]), at, start);
    if (at >= 0) found[at] = {i, start};
  }
  values.resize(tags.size());
  for (auto each = found.begin(); each != found.end(); ++each) {
    const auto next = std::next(each);
    const int start = each->second.valueStart;
    // In "a= b=2" the value of a begins where b stands, so its length is 0.
    String value = text.Mid(start, next == found.end() ? -1 : std::max(next->first - start, 0));
    value.TrimRight();
    values[each->second.tag] = value;
  }
}

}  // namespace qiro::GeoprocessingUtil
