// Secrets in the addresses of services: "https://host/roads?token=abc&f=json" lets in whoever reads it.
//
//   const String shown = withoutSecrets(text, [&](const String& address) { warn(address …); });
//   // "https://host/roads?f=json", also where it is a part of the text, as in a script
#pragma once

#include <functional>
#include <span>
#include <string_view>

#include "platform/text/string.h"

namespace qiro {

// The rest of the text and its addresses stays, and so does what a script fills in later ("token=%s").
// `onCut` gets each address that had some, without them.
String withoutSecrets(const String& text, const std::function<void(const String& address)>& onCut);

// Whether what has this name lets in who knows it: "PASSWORD", "access_token". A "pageToken" does not.
bool isSecretName(std::wstring_view name);
// By what names end with.
struct SecretNames {
  std::span<const std::wstring_view> secrets, others;  // "token", but for "pagetoken"
};
SecretNames secretNames();

}  // namespace qiro
