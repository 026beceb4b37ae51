// A table "lots" on the tests' server that belongs to an office, and one of its members who writes it anew: he is
// logged in where `lots` leads, while `ask` is the server's administrator.
#pragma once

#include "platform/geodatabase/dataset.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/table.h"
#include "platform/os/utf8.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {

class OfficeTable : public GeodatabaseOnServer {
 protected:
  void SetUp() override {
    GeodatabaseOnServer::SetUp();
    // Roles belong to the whole server and not to one database, so their names are built from the
    // database's name to keep tests that run side by side apart.
    office_ = onServer->name() + "_office", member_ = onServer->name() + "_member";
    // IN ROLE gives the member the office's rights, among them CREATE on the schema, which a new
    // table needs. The default privileges let everybody read tables that he creates later. A
    // statement that succeeds prints nothing, hence the comparison with "".
    ASSERT_EQ(
        ask("CREATE ROLE " + office_ + "; CREATE ROLE " + member_ + " LOGIN PASSWORD 'secret' IN ROLE " +
            office_ + "; GRANT CREATE, USAGE ON SCHEMA public TO " + office_ +
            "; ALTER DEFAULT PRIVILEGES FOR ROLE " + member_ + " GRANT SELECT ON TABLES TO PUBLIC"),
        "");
    lots_ = lotsFor(member_);
  }
  void TearDown() override {
    closeWorkspace();
    // PostgreSQL refuses to drop a role that still owns something or holds rights, so DROP OWNED
    // has to come first.
    ask("DROP OWNED BY " + member_ + ", " + office_ + " CASCADE; DROP ROLE " + member_ + ", " + office_);
  }

  // Can be called again within a test, since it drops what the last call made. It leaves the lots
  // old1 and old2 with 1 and 2 people, owned by the office. What `more` holds runs last and must
  // print nothing either; notices of the DROPs are silenced for the same reason.
  void makeTable(const std::string& more) {
    ASSERT_EQ(
        ask("SET client_min_messages = error; DROP SCHEMA IF EXISTS plan CASCADE; DROP TABLE IF EXISTS lots, signs CASCADE; CREATE SCHEMA plan; "
            "CREATE TABLE lots (id serial PRIMARY KEY, geom geometry(Polygon, 25832), name varchar(20), pop int); "
            "INSERT INTO lots (geom, name, pop) SELECT ST_MakeEnvelope(n, 0, n + 1, 1, 25832), 'old' || n, n FROM "
            "generate_series(1, 2) n; ALTER TABLE lots OWNER TO " +
            office_ + "; " + more),
        "");
  }
  // What the new data is like: a lot for each name, with 10, 20, … people.
  struct Lots {
    // Sets the number of rows. The lists of people and, unless it is empty, of ids must be at
    // least as long, because at() throws otherwise.
    std::vector<std::wstring> names = {L"a", L"b", L"c"};
    qiroFieldType nameType = qiroFieldTypeString;
    std::int32_t reference = 25832;
    const wchar_t* key = L"OBJECTID";
    std::vector<int> people = {10, 20, 30};  // below 0 for none
    std::vector<int> ids = {};               // in a field "id" of their own
    bool isLastEmpty = false;                // the shape
  };
  // Creates the feature class at the place and inserts all lots through one row buffer. Each round
  // sets every field that it uses, with NULL for missing people, so no value stays over from the
  // row before.
  static void fill(const Place& place, const Lots& lots) {
    const auto fields =
        makeFields({makeField(lots.key, qiroFieldTypeOID), shapeField(qiroGeometryPolygon, lots.reference),
                    makeField(L"name", lots.nameType, 40), makeField(L"pop", qiroFieldTypeInteger)});
    if (!lots.ids.empty()) query<IFieldsEdit>(fields)->AddField(makeField(L"id", qiroFieldTypeInteger).get());
    ComPtr<IFeatureClass> made;
    ComPtr<ICursor> rows;
    ComPtr<IRowBuffer> row;
    check(query<IFeatureWorkspace>(place.workspace())
              ->CreateFeatureClass(place.name(), fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape", L"",
                                   made.out()));
    const auto table = query<ITable>(made);
    check(table->CreateRowBuffer(row.out()));
    check(table->Insert(VARIANT_TRUE, rows.out()));
    for (std::size_t i = 0; i < lots.names.size(); ++i) {
      // The lots lie at x from 10 to 15, 20 to 25 and so on, clear of each other and of the old
      // ones, which end at 3.
      const double left = 10.0 * static_cast<double>(i + 1);
      const bool isEmpty = lots.isLastEmpty && i + 1 == lots.names.size();
      // The empty shape is a polygon without points, not NULL.
      const auto shape = isEmpty ? query<IGeometry>(create<IPolygon>(CLSID_Polygon))
                                 : makeGeometry(Shape::envelope({left, 0, left + 5, 5}), nullptr);
      check(setValue(row.get(), L"Shape", Variant(static_cast<IUnknown*>(shape.get()))));
      check(setValue(row.get(), L"name", Variant(lots.names[i].c_str())));
      check(
          setValue(row.get(), L"pop", lots.people.at(i) < 0 ? Variant::null() : Variant(lots.people.at(i))));
      if (!lots.ids.empty()) check(setValue(row.get(), L"id", Variant(lots.ids.at(i))));
      check(rows->InsertRow(row.get(), nullptr));
    }
    // A buffered cursor may hold rows back until now, so an error in writing them can first show
    // here.
    check(rows->Flush());
  }
  const Place& lots() const { return lots_; }
  // By the login of somebody whose password is "secret".
  Place lotsFor(const std::string& user) const {
    // Starts from the administrator's connection and replaces the login. The connection file bears
    // the user's name, so several users can have theirs in the same folder.
    const auto connection = onServer->connection();
    connection->SetProperty(L"USER", Variant(fromUtf8(user).c_str()));
    connection->SetProperty(L"PASSWORD", Variant(L"secret"));
    EXPECT_OK(factory->Create(folder.path().wstring().c_str(), fromUtf8(user).c_str(), connection.get(), 0,
                              nullptr));
    return Place::at(folder.file(fromUtf8(user) + L".pld/public.lots").c_str(), L"", DataKind::features);
  }
  std::string member() const { return member_; }
  std::string office() const { return office_; }

 private:
  std::string office_, member_;
  Place lots_;
};

}  // namespace qiro::test
