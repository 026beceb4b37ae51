// A name that means a draft to this process, as long as its run lasts: others go on with what lies there until
// the draft takes its place. What is called after the table, its attachments, is meant too.
#pragma once

#include <optional>
#include <string>

#include "platform/text/string.h"

namespace qiro::store {

struct StandIn {
  std::wstring name, draft;  // on a server both with the database and the owner

  std::optional<std::wstring> draftFor(std::wstring_view wanted) const { return moved(wanted, name, draft); }
  std::optional<std::wstring> nameFor(std::wstring_view wanted) const { return moved(wanted, draft, name); }

 private:
  static std::optional<std::wstring> moved(std::wstring_view wanted, const std::wstring& from,
                                           const std::wstring& to) {
    const std::wstring_view rest = wanted.substr(std::min(from.size(), wanted.size()));
    if (!equalNoCase(wanted.substr(0, from.size()), from) || !(rest.empty() || rest.starts_with(L"__ATTACH")))
      return {};
    return to + std::wstring(rest);
  }
};

}  // namespace qiro::store
