#include "platform/geodatabase/postgres/takeplace.h"

#include <algorithm>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/postgres/attachments.h"
#include "platform/geodatabase/postgres/exchangerows.h"
#include "platform/geodatabase/postgres/owntables.h"
#include "platform/geodatabase/postgres/tablecomments.h"

namespace qiro::store::postgres {

// Keys of other tables lead to rows that go, tables that inherit from it keep it from going, and those that
// it inherits from or is a part of would lose its rows. Attachments go with it.
void PlaceTaking::refuseReferred(const TableName& table) const {
  std::vector<std::string> own = {std::to_string(table.id)};
  for (const std::uint32_t each : attachmentsOf(connection_, table.id)) own.push_back(std::to_string(each));
  const Answer found = connection_.ask(
      "SELECT conrelid::regclass FROM pg_constraint WHERE contype = 'f' AND confrelid = $1 AND conrelid <> "
      "ALL ($2::oid[]) UNION ALL SELECT inhrelid::regclass FROM pg_inherits WHERE inhparent = $1 UNION ALL SELECT "
      "inhparent::regclass FROM pg_inherits WHERE inhrelid = $1 LIMIT 1",
      {table.id, arrayText(own)});
  if (found.empty()) return;
  throw Failure{E_ACCESSDENIED, L"'" + fromUtf8(table.table) + L"' cannot be replaced: '" + found[0].text(0) +
                                    L"' refers to its rows."};
}

// What would be refused at the end of the work.
void PlaceTaking::refuseReplacing(const TableName& table) const {
  const std::wstring refusal = L"'" + names_.full(table.owner, table.table) + L"' cannot be overwritten: ";
  const Answer found = connection_.ask(
      "SELECT pg_has_role(relowner, 'USAGE'), pg_get_userbyid(relowner), row_security_active(oid) FROM pg_class WHERE "
      "oid = $1",
      {table.id});
  if (found.empty()) return;
  if (!found[0].truth(0))
    throw Failure{E_ACCESSDENIED, refusal + L"it belongs to '" + found[0].text(1) + L"'."};
  if (found[0].truth(2))
    throw Failure{E_ACCESSDENIED, refusal + L"its row security may hide some of its rows from you."};
  refuseReferred(table);
}

std::shared_ptr<const ServerSchema> PlaceTaking::test(std::wstring_view name) const {
  const auto tableNow = [&] { return names_.find(connection_, name); };
  for (auto table = tableNow(); table && table->kind == "TABLE";) {
    refuseReplacing(*table);
    try {
      return std::make_shared<const ServerSchema>(schemaOf(*table));
    } catch (const Failure&) {  // perhaps a colleague has just replaced it: then it is his that is replaced
      const auto next = tableNow();
      if (next && next->id == table->id) throw;
      table = next;
    }
  }
  return nullptr;
}

std::optional<TableName> PlaceTaking::take(const TableName& made, std::wstring_view name,
                                           std::wstring_view aside) const {
  auto place = aside.empty() ? exchangeRows(made, name) : std::nullopt;
  if (!place) takeName(made, name, aside);
  return place;
}

ServerSchema PlaceTaking::schemaOf(const TableName& table) const {
  return readTableSchema(session_, names_, references_, table);
}

// Whoever else is about to replace the table comes first: then it is his that is replaced.
TableName PlaceTaking::hold(std::wstring_view name, const char* mode) const {
  for (TableName table = names_.table(connection_, name);;) {
    tables_.free(table, name);
    if (table.kind == "TABLE") lockInTries(session_, table, mode);
    const TableName now = names_.table(connection_, name);
    if (now.id == table.id) return now;
    table = now;
  }
}

namespace {

bool isOfTiles(const ServerSchema& schema) {
  return std::ranges::any_of(schema.columns, [](const auto& each) { return each.type.ends_with(".raster"); });
}

// Without waiting for those who read it.
bool takeAlone(Session& session, const TableName& table) {
  try {
    session.together([&] {
      session.connection().run("LOCK TABLE " + table.quoted() + " IN ACCESS EXCLUSIVE MODE NOWAIT");
    });
    return true;
  } catch (const Failure&) {
    if (session.connection().isLost()) throw;
    return false;
  }
}

// The office's own comments stay; where it has none, those of the new data come along.
void takeComments(Connection& connection, const ServerSchema& old, const ServerSchema& made,
                  const RowExchange& exchange) {
  std::map<std::wstring, std::string> texts;
  const auto read = [&](const ServerSchema& schema, auto take) {
    for (
        const AnswerRow row : connection.ask(
            "SELECT objsubid, text FROM pg_description, regexp_replace(regexp_replace(description, $2, ''), $3, '') "
            "text WHERE objoid = $1 AND classoid = 'pg_class'::regclass AND text <> ''",
            {schema.name.id, kOwnLine, kKnownLine})) {
      const auto column = std::ranges::find(schema.columns, row.integer(0), &ServerColumn::number);
      const bool isField = row.integer(0) > 0 && column != schema.columns.end();
      if (isField || row.integer(0) == 0)
        take(isField ? static_cast<std::size_t>(column - schema.columns.begin()) : schema.columns.size(),
             row.utf8(1));
    }
  };
  read(made, [&](std::size_t field, const std::string& text) {
    const bool isOfTable = field == made.columns.size();
    if (const std::wstring name = isOfTable ? L"" : exchange.fieldFor(field); isOfTable || !name.empty())
      texts[name] = text;
  });
  read(old, [&](std::size_t field, const std::string&) {
    texts.erase(field == old.columns.size() ? L"" : old.info.fields[field].name);
  });
  std::string comments;
  for (const auto& [field, text] : texts)
    comments += "COMMENT ON " +
                (field.empty() ? "TABLE " + old.name.quoted()
                               : "COLUMN " + old.name.quoted() + "." + identifier(field)) +
                " IS " + literal(text) + "; ";
  if (!comments.empty()) connection.run(comments);
}

// What the new table's comments say of it and its fields goes over, in place of what was said of the old one.
void takeKnown(Connection& connection, const ServerSchema& old, const ServerSchema& made,
               const RowExchange& exchange) {
  const KnownOfTable known = readKnown(connection, made.name.id);
  const auto about = [&](int column) {
    const auto found = known.find(column);
    return found == known.end() ? nullptr : found->second;
  };
  KnownToWrite written{{L"", about(0)}};
  for (const AnswerRow row : connection.ask(
           "SELECT attname FROM pg_attribute WHERE attrelid = $1 AND attnum > 0 AND NOT attisdropped",
           {old.name.id}))
    written[row.text(0)] = nullptr;
  for (std::size_t i = 0; i < made.columns.size(); ++i)
    if (const std::wstring field = exchange.fieldFor(i); !field.empty())
      written[field] = about(made.columns[i].number);
  if (!written[L""]) written[L""] = create<IJSONObject>(CLSID_JSONObject);
  check(written[L""]->AddText(kExchanged, std::to_wstring(made.name.id).c_str()));
  takeComments(connection, old, made, exchange);
  writeKnown(connection, old.name, written);
}

}  // namespace

// Nothing where the new table may have the name: nobody would lose anything by that, or wait for it.
std::optional<TableName> PlaceTaking::exchangeRows(const TableName& next, std::wstring_view name) const {
  constexpr int ownTransaction = 2;  // that of the new data, and the one of this change
  const ServerSchema made = schemaOf(next);
  const TableName there = names_.table(connection_, name);
  if (isOfTiles(made) || there.kind != "TABLE") return {};
  refuseReplacing(there);
  tables_.stopReaders(there);
  try {
    session_.together([&] {
      if (RowExchange(session_, schemaOf(there), made).changesFields()) awaitReaders(session_, there);
      for (const std::uint32_t each : attachmentsOf(connection_, there.id))
        awaitReaders(session_, tableNumbered(connection_, each));
    });
  } catch (const Failure& failure) {  // perhaps a colleague has just replaced it: then his is held
    if (connection_.isLost() || failure.code == HRESULT_FROM_WIN32(33)) throw;
  }
  const TableName place = hold(name, "EXCLUSIVE");
  refuseReplacing(place);
  const ServerSchema old = schemaOf(place);
  RowExchange exchange(session_, old, made);
  if (!exchange.isNeeded() && session_.depth() <= ownTransaction && takeAlone(session_, place)) return {};
  tables_.dropAttachments(place);
  exchange.run();
  takeKnown(connection_, old, made, exchange);
  if (hasOwnTables(connection_)) takeBelongings(connection_, old, made);
  tables_.drop(next, name);
  return place;
}

}  // namespace qiro::store::postgres
