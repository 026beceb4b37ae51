// What tests with a geodatabase share: a new geodatabase in a folder of its own, and short ways to
// make fields, read values and run the plain sqlite3 program.
#pragma once

#include <gtest/gtest.h>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/domain.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/workspace.h"
#include "platform/geometry/spatialreference.h"
#include "platform/text/variantvalue.h"
#include "tests/support/environment.h"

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
// The values of a field in the order of the rows, joined by blanks.
std::string valuesOf(ITable* table, const wchar_t* field, IQueryFilter* filter = nullptr);

// What the sqlite3 (or spatialite) program prints for a statement, without the last line end.
std::string askSqlite(const std::string& file, const std::string& sql, const char* program = "sqlite3");

class Geodatabase : public ::testing::Test {
 protected:
  void SetUp() override;
  std::string file() const { return (folder.path() / "city.gdb" / "geodatabase.gpkg").string(); }
  ComPtr<ITable> createTable(const wchar_t* name, ComPtr<IFields> fields);
  // Points (0,0), (1,1), … with a number and a name each.
  ComPtr<ITable> createPoints(const wchar_t* name, int count);

  TemporaryFolder folder;
  ComPtr<IWorkspaceFactory> factory;
  ComPtr<IWorkspace> workspace;
  ComPtr<IFeatureWorkspace> features;
};

}  // namespace qiro::test
