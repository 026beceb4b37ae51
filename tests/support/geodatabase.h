// What tests with a geodatabase share: a new geodatabase in a folder of its own, and short ways to
// make fields, read values and run the plain sqlite3 program.
#pragma once

#include <gtest/gtest.h>

#include <memory>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/domain.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/workspace.h"
#include "platform/geometry/spatialreference.h"
#include "platform/text/variantvalue.h"
#include "tests/support/environment.h"
#include "tests/support/serverdatabase.h"

namespace qiro::test {

#define ASSERT_OK(call) ASSERT_EQ(call, S_OK) << ::qiro::test::pendingError()
#define EXPECT_OK(call) EXPECT_EQ(call, S_OK) << ::qiro::test::pendingError()

std::string pendingError();  // takes it
std::string narrow(std::wstring_view text);

ComPtr<IField> makeField(const wchar_t* name, qiroFieldType type, std::int32_t length = 0,
                         bool nullable = true);
ComPtr<IField> shapeField(qiroGeometryType type, std::int32_t referenceCode = 4326,
                          const wchar_t* name = L"Shape");
ComPtr<IFields> makeFields(std::initializer_list<ComPtr<IField>> fields);

Variant valueOf(IRowBuffer* row, const wchar_t* field);
HRESULT setValue(IRowBuffer* row, const wchar_t* field, const Variant& value);
Variant pointAt(double x, double y);

ComPtr<IQueryFilter> where(const wchar_t* clause);
std::int32_t count(ITable* table, IQueryFilter* filter = nullptr);
// The values of a field, joined by blanks: in the order that the filter asks for, else in that of the ids.
std::string valuesOf(ITable* table, const wchar_t* field, IQueryFilter* filter = nullptr);

// What the sqlite3 (or spatialite) program prints for a statement, without the last line end.
std::string askSqlite(const std::string& file, const std::string& sql, const char* program = "sqlite3");

enum class Kind { file, server };

// A new geodatabase: in a folder, or on the tests' server.
class Geodatabase : public ::testing::Test {
 protected:
  void SetUp() override;
  virtual Kind kind() const { return Kind::file; }
  // The path of the workspace, and of what is in it.
  const std::wstring& path() const { return path_; }
  std::wstring path(const std::wstring& name) const { return path_ + L"/" + name; }
  std::string file() const { return (folder.path() / "city.gdb" / "geodatabase.gpkg").string(); }
  // What another program reads there: a line for each row.
  std::string ask(const std::string& sql) const;
  void closeWorkspace();
  void openWorkspace();
  ComPtr<ITable> createTable(const wchar_t* name, ComPtr<IFields> fields);
  // Points (0,0), (1,1), … with a number and a name each.
  ComPtr<ITable> createPoints(const wchar_t* name, int count);

  TemporaryFolder folder;
  std::unique_ptr<ServerDatabase> onServer;  // null for files
  ComPtr<IWorkspaceFactory> factory;
  ComPtr<IWorkspace> workspace;
  ComPtr<IFeatureWorkspace> features;

 private:
  std::wstring path_;
};

class GeodatabaseOnServer : public Geodatabase {
 protected:
  Kind kind() const override { return Kind::server; }
};

// For tests that hold for all kinds of geodatabases:
//   class Search : public OfEveryKind<Geodatabase> {};
//   INSTANTIATE_FOR_KINDS(Search);
//   TEST_P(Search, FindsRows) { … }
template <class Fixture>
class OfEveryKind : public Fixture, public ::testing::WithParamInterface<Kind> {
 protected:
  Kind kind() const override { return GetParam(); }
};
#define INSTANTIATE_FOR_KINDS(Suite)                                                         \
  INSTANTIATE_TEST_SUITE_P(                                                                  \
      Kinds, Suite, ::testing::Values(::qiro::test::Kind::file, ::qiro::test::Kind::server), \
      [](const auto& kind) { return kind.param == ::qiro::test::Kind::file ? "InAFile" : "OnServer"; })

}  // namespace qiro::test
