/*
 * Rewrites the names of fields and tables in a condition by parsing it and writing it out through
 * a Dialect that puts new names in. Names outside of nested queries go straight to newName; those
 * inside are looked up in the tables around them, whose renamings are asked for once and kept. If
 * no name came out different, the caller gets his own text back, with its spelling and spaces.
 */
#include "platform/geodatabase/renamedclause.h"

#include <algorithm>
#include <map>

#include "platform/com/answer.h"
#include "platform/geodatabase/condition.h"
#include "platform/os/utf8.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

using Parts = std::vector<std::wstring>;

using store::dotted;

// "dbo.lots" and "lots" name the same table, and an alias hides both.
bool isCalled(const store::TableUse& table, const Parts& name) {
  // An alias has to match alone: with "lots l", "l" fits, but "lots" and "dbo.l" do not.
  if (!table.alias.empty()) return name.size() == 1 && equalNoCase(table.alias, name.front());
  // Compared from the end over the shorter of both: "dbo.lots" and "lots" agree in one part,
  // "dbo.lots" and "old.lots" are compared in two and differ.
  const std::size_t common = std::min(table.name.size(), name.size());
  return std::equal(name.end() - static_cast<std::ptrdiff_t>(common), name.end(),
                    table.name.end() - static_cast<std::ptrdiff_t>(common),
                    [](const std::wstring& a, const std::wstring& b) { return equalNoCase(a, b); });
}

class Renaming final : public store::Dialect {
 public:
  Renaming(const NewFieldName& newName, const NewTableName& newTable)
      : newName_(newName), newTable_(newTable) {}

  std::string column(const Parts& name, std::span<const store::TableUse> around) const override {
    // Without newTable nothing is known of the tables in a query, and the empty result leaves the
    // name as it is.
    const Parts now = around.empty() ? newName_(dotted(name))
                      : newTable_    ? nameInQuery(name, around)
                                     : Parts();
    return Dialect::column(taken(name, now), around);
  }
  std::string table(const Parts& name) const override {
    return Dialect::table(taken(name, newTable_ ? tableCalled(name).name : Parts()));
  }
  mutable bool isChanged = false;

 private:
  const Parts& taken(const Parts& before, const Parts& now) const {
    if (now.empty()) return before;
    // A difference in case alone is no change. The flag is mutable because the methods of a
    // Dialect that set it are const.
    isChanged = isChanged || !equalNoCase(dotted(before), dotted(now));
    return now;
  }
  const RenamedTable& tableCalled(const Parts& name) const {
    const std::wstring whole = dotted(name);
    const auto known = tables_.find(whole);
    // The reference stays good while further tables are added, since a std::map does not move its
    // entries.
    return known != tables_.end() ? known->second : tables_.emplace(whole, newTable_(whole)).first->second;
  }

  // Inside of a query a field belongs to the first table around it that has it, else to the condition's own.
  Parts nameInQuery(const Parts& name, std::span<const store::TableUse> around) const {
    const Parts before(name.begin(), name.end() - 1);
    for (const store::TableUse& use : around) {
      // A name with a table before it skips the tables that it does not mean.
      if (!before.empty() && !isCalled(use, before)) continue;
      const RenamedTable& table = tableCalled(use.name);
      if (!table.field) return {};
      const std::wstring field = table.field(name.back());
      // A bare name that this table does not have may belong to the next one around; one that
      // names this table is left as it is.
      if (field.empty() && before.empty()) continue;
      if (field.empty()) return {};
      // If lots becomes parcels and area becomes size, "lots.area" turns into "parcels.size", but
      // "l.area" with the alias l into "l.size".
      Parts now = use.alias.empty() && !table.name.empty() && !before.empty() ? table.name : before;
      now.push_back(field);
      return now;
    }
    Parts now = newName_(dotted(name));
    // Either there is no new name, or it has its table before it already.
    if (now.size() != 1) return now;
    // Without its table's name it could be taken for a field that the query's own tables have now.
    const bool isHidden = std::ranges::any_of(around, [&](const store::TableUse& use) {
      const RenamedTable& table = tableCalled(use.name);
      return table.has && table.has(now.front());
    });
    // The empty name asks for the condition's own table.
    const Parts& own = tableCalled({}).name;
    if (isHidden || !before.empty()) now.insert(now.begin(), own.begin(), own.end());
    return now;
  }

  const NewFieldName& newName_;
  const NewTableName& newTable_;
  mutable std::map<std::wstring, RenamedTable> tables_;
};

}  // namespace

HRESULT renameFieldsInClause(const wchar_t* clause, const NewFieldName& newName, BSTR* renamed,
                             const NewTableName& newTable) {
  if (!renamed) return E_POINTER;
  *renamed = nullptr;
  return answer([&] {
    const Renaming dialect(newName, newTable);
    const std::string written = sqlOf(store::parsedCondition(clause ? clause : L""), dialect);
    return answerText(dialect.isChanged ? fromUtf8(written) : std::wstring(clause ? clause : L""), renamed);
  });
}

}  // namespace qiro
