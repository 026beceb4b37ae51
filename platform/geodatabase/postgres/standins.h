// Names of tables that mean a draft to this process, as long as the run of a tool lasts: others go on with what
// lies there until the draft takes its place. What is called after the table, its attachments, is meant too.
//
// They hold for all threads, as tools write from threads of their own, and for all logins on the server.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace qiro::store::postgres {

// The draft lies beside the old table, and may still be to be made.
struct StandIn {
  std::string owner, name, draft;
};

class StandIns {
 public:
  // Those of this moment, by the server's identity.
  static StandIns on(const std::wstring& server);
  // It holds as long as the answer lives, before earlier ones for the same name. A draft that is called so itself
  // suspends these.
  static std::shared_ptr<void> begin(const std::wstring& server, StandIn next);

  bool areNone() const { return all_.empty(); }
  const std::vector<StandIn>& all() const { return all_; }
  // What the server calls the table that this process calls `name`, and the other way round; nothing where both
  // call it the same.
  std::optional<std::string> draftFor(std::string_view owner, std::string_view name) const;
  std::optional<std::string> nameFor(std::string_view owner, std::string_view draft) const;
  // Whether it is an old table, which nobody here finds. In other letters it may be a stranger's.
  bool hide(std::string_view owner, std::string_view table) const;
  std::vector<std::string> draftsFor(std::string_view name) const;  // of all owners
  // The first name in SQL by which the server finds another table than this process; empty for none.
  std::string nameIn(std::string_view sql) const;

 private:
  std::vector<StandIn> all_;
};

}  // namespace qiro::store::postgres
