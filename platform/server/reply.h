// What a server's answer says: the JSON that was asked for, or why there is none.
#pragma once

#include "platform/json/json.h"
#include "platform/server/http.h"

namespace qiro {

// Throws the Failure for an answer that is longer than any that is of use.
[[noreturn]] void refuseLength(const http::Address& address);

// Throws a Failure with the address for an answer that reports an error, by its status or in its text.
void refuseError(const http::Address& address, const http::Answer& answer, const std::string& text);

// The same for one that is no JSON. The flags are those of requests.
ComPtr<IJSONObject> readReply(const http::Address& address, const http::Answer& answer, std::string text,
                              std::int32_t flags);

// The words of a reply's "error": its message with the details; empty when there is none.
std::wstring errorIn(IJSONObject* reply);

}  // namespace qiro
