/*
 * Carries lists of texts between plain values and array objects, looks through them without regard
 * to letter case, and splits texts at a separator.
 */
#include "platform/text/stringarray.h"

#include <algorithm>

#include "platform/com/createinstance.h"
#include "platform/text/bstring.h"

namespace qiro {

StringArray::StringArray(IStringArray* texts) {
  std::int32_t count = 0;
  if (texts) texts->get_Count(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    BString text;
    // A text that cannot be fetched is left out, and those behind it move up.
    if (SUCCEEDED(texts->get_Element(i, text.out()))) Add(text.view());
  }
}

int StringArray::FindNoCase(std::wstring_view text) const {
  const auto found =
      std::find_if(begin(), end(), [text](const String& own) { return equalNoCase(own.view(), text); });
  return found == end() ? -1 : static_cast<int>(found - begin());
}

HRESULT StringArray::copyTo(IStringArray** out) const {
  if (!out) return E_POINTER;
  *out = nullptr;
  const auto array = create<IStringArray>(CLSID_StrArray);
  if (!array) return E_FAIL;
  // When an Add fails, `out` stays null, so the caller gets no half-filled list.
  for (const String& text : texts_) RETURN_IF_FAILED(array->Add(text));
  return array.copyTo(out);
}

DelimitedList::DelimitedList(std::wstring_view text, wchar_t separator) {
  while (!text.empty()) {
    const std::size_t end = std::min(text.find(separator), text.size());
    if (end > 0) Add(text.substr(0, end));
    // The last part has no separator behind it, so end + 1 is cut to the size.
    text.remove_prefix(std::min(end + 1, text.size()));
  }
}

}  // namespace qiro
