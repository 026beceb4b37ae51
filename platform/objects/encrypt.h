// Encrypt: passwords in stored connections, readable only by the user who stored them.
//
// The key lies in the user's settings folder, in the file "secret.key" that only the user can read;
// it is made when it is first needed. Whoever copies a stored password elsewhere needs that file too.
#pragma once

#include <string_view>

#include "platform/text/string.h"
#include "platform/text/variantvalue.h"

namespace qiro {

class Encrypt {
 public:
  // An array of bytes (VT_ARRAY | VT_UI1). With a `use` they can be read for that use alone.
  HRESULT EncryptString(std::wstring_view text, VARIANT* encrypted, std::string_view use = {});
  // A failure for bytes that were not encrypted with this user's key, for another use, or were changed.
  HRESULT DecryptString(const VARIANT& encrypted, BSTR* text, std::string_view use = {});

  // The bytes as a text for files and back.
  HRESULT ToString(const VARIANT& encrypted, String& text);
  HRESULT FromString(std::wstring_view text, VARIANT* encrypted);
};

}  // namespace qiro
