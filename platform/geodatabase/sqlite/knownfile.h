// What was read about a GeoPackage file: its tables and views, which datasets they are, and what else is asked with every
// one of them. It holds until the schema changes; who changes one table alone takes back what is known of that one.
#pragma once

#include <algorithm>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <vector>

#include "platform/geodatabase/sqlite/owntables.h"
#include "platform/geodatabase/store/rowstore.h"
#include "platform/text/string.h"

namespace qiro::store {

struct TableSchema;

// Orders names as SQLite does: A to Z alone have another case.
struct LessLikeSqlite {
  bool operator()(const String& a, const String& b) const {
    const auto lower = [](wchar_t c) { return c >= L'A' && c <= L'Z' ? c + (L'a' - L'A') : c; };
    return std::ranges::lexicographical_compare(a.view(), b.view(), {}, lower, lower);
  }
};

class KnownFile {
 public:
  struct ListedTable {
    std::wstring name;
    bool isView = false;
    bool isSystem = false;  // is not opened: it holds no data of the user's
    bool isIndex = false;   // or a part of one: is not among the datasets
    std::wstring of = {};   // the table of an index of attributes, which goes with it
  };

  // All of it, in two statements.
  void read(Database& database);
  bool hasOwnTables(Database& database);
  // A column of our tables that came later, in a statement that calls its row so. Files that an earlier release has written
  // last get it with their next change: until then it is null.
  std::string laterColumn(Database& database, const std::string& row, const std::string& column);
  // Objects of a kind, or any for "". Most files have none, and are asked for them with every table.
  bool keeps(Database& database, std::wstring_view kind);
  // Whether triggers of a table keep its spatial index. Others may have taken them away, or put the table there anew.
  bool keepsIndex(Database& database, std::wstring_view table, std::wstring_view index);
  // Null where there is none. Good until the next change.
  const ListedTable* find(std::wstring_view name) const;

  // A table that was made, or has gone: what is known of the rest stays right.
  void add(const TableInfo& info, bool hasIndex);
  void remove(const TableInfo& info);
  // Others have written rows, and may have written titles, rules and systems.
  void rowsChanged() { objectsChanged(), noted.reset(), schemas.clear(), areListsOld = true; }
  void objectsChanged() { keptKinds.reset(), fillings_.reset(); }
  // Of a table, as it is marked: each row that changes asks for it. 0 for none.
  std::int64_t fillingOf(Database& database, std::wstring_view table);

  std::optional<OwnTables> ownTables;
  std::optional<std::vector<DatasetInfo>> datasets;
  bool areListsOld = false;         // what `datasets` says of shapes may be: which there are is right
  std::vector<ListedTable> tables;  // and views, all of them, as SQLite orders them
  std::optional<bool> hasRelationships;
  std::optional<std::set<std::wstring>> keptKinds;        // of objects that are kept
  std::optional<std::set<String, LessLikeSqlite>> noted;  // tables that have notes; missing: any may have
  std::set<String, LessNoCase> deleted;                   // by other programs, which have left their entries
  std::vector<std::wstring> others;  // what it holds and no dataset is, "the tiles 'streets'"
  std::map<String, std::vector<std::wstring>, LessLikeSqlite> rules;  // of tables, which no copy has
  bool hasTriggers = false;  // of others: who writes to one table may change another
  std::map<String, std::shared_ptr<const TableSchema>, LessLikeSqlite> schemas;

 private:
  void readSchema(Database& database);
  std::optional<std::set<std::string>> ownColumns_;  // of tables that this release has not made
  std::optional<std::map<std::wstring, std::int64_t, std::less<>>> fillings_;
  // What is done for a new row, by tables that have triggers for new and for changed ones.
  std::optional<std::map<String, String, LessLikeSqlite>> keepers_;
};

// What the spatial index of a table is called.
std::wstring indexNameOf(const TableInfo& info);

}  // namespace qiro::store
