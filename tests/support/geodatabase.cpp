/*
 * Builds fields, tables and points for tests, reads them back as plain text and gives a test a new
 * geodatabase to work in. SetUp makes the server's database if one is needed, then the factory,
 * then the workspace; createTable and createPoints work through the features pointer that
 * openWorkspace sets. A call that fails under EXPECT_OK or ASSERT_OK is reported with the text
 * that pendingError takes from the thread.
 */
#include "tests/support/geodatabase.h"

#include <algorithm>
#include <cstdio>

#include "platform/com/errorinfo.h"

namespace qiro::test {

std::string narrow(std::wstring_view text) {
  std::string result;
  for (const wchar_t c : text) result += c < 0x80 ? static_cast<char>(c) : '?';
  return result;
}

// GetErrorInfo hands the error object over and clears it, so a second call right after gives an
// empty text. The macros call this just when their comparison has failed.
std::string pendingError() {
  ComPtr<IErrorInfo> error;
  BString text;
  if (GetErrorInfo(0, error.out()) == S_OK) error->GetDescription(text.out());
  return narrow(text.view());
}

ComPtr<IField> makeField(const wchar_t* name, qiroFieldType type, std::int32_t length, bool nullable) {
  const auto field = create<IFieldEdit>(CLSID_Field);
  field->put_Name(name);
  field->put_Type(type);
  field->put_Length(length);
  field->put_IsNullable(nullable ? VARIANT_TRUE : VARIANT_FALSE);
  return query<IField>(field);
}

ComPtr<IField> shapeField(qiroGeometryType type, std::int32_t referenceCode, const wchar_t* name) {
  const auto definition = create<IGeometryDefEdit>(CLSID_GeometryDef);
  definition->put_GeometryType(type);
  definition->putref_SpatialReference(spatialReferenceOf(referenceCode).get());
  auto field = makeField(name, qiroFieldTypeGeometry);
  query<IFieldEdit>(field)->putref_GeometryDef(query<IGeometryDef>(definition).get());
  return field;
}

ComPtr<IFields> makeFields(std::initializer_list<ComPtr<IField>> fields) {
  const auto list = create<IFieldsEdit>(CLSID_Fields);
  for (const ComPtr<IField>& field : fields) list->AddField(field.get());
  return query<IFields>(list);
}

Variant valueOf(IRowBuffer* row, const wchar_t* field) {
  ComPtr<IFields> fields;
  std::int32_t index = -1;
  Variant value;
  row->get_Fields(fields.out());
  fields->FindField(field, &index);
  EXPECT_OK(row->get_Value(index, value.out()));
  return value;
}

// Hands back the result of put_Value instead of expecting S_OK, so a test can also check that a
// value is refused.
HRESULT setValue(IRowBuffer* row, const wchar_t* field, const Variant& value) {
  ComPtr<IFields> fields;
  std::int32_t index = -1;
  row->get_Fields(fields.out());
  fields->FindField(field, &index);
  return row->put_Value(index, value);
}

Variant pointAt(double x, double y) {
  return Variant(static_cast<IUnknown*>(makeGeometry(Shape::point(x, y), nullptr).get()));
}

ComPtr<IQueryFilter> where(const wchar_t* clause) {
  auto filter = create<IQueryFilter>(CLSID_QueryFilter);
  filter->put_WhereClause(clause);
  return filter;
}

std::int32_t count(ITable* table, IQueryFilter* filter) {
  // Starts at -1, so a count that fails is not taken for an empty table.
  std::int32_t result = -1;
  EXPECT_OK(table->RowCount(filter, &result));
  return result;
}

// Gathers the rows as pairs of id and text, sorts them by id unless the filter has an order of its
// own, and joins the texts. Rows with the ids 3, 1, 2 and the texts c, a, b give "a b c".
std::string valuesOf(ITable* table, const wchar_t* field, IQueryFilter* filter) {
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  BString order;
  bool hasIds = true;  // that have room here
  std::vector<std::pair<std::int32_t, std::string>> values;
  EXPECT_OK(table->Search(filter, VARIANT_TRUE, cursor.out()));
  // Without a cursor the loop does not run and this value stays, so the check for S_FALSE below
  // fails instead of passing on no rows.
  HRESULT more = E_FAIL;
  while (cursor && (more = cursor->NextRow(row.out())) == S_OK) {
    const Variant value = valueOf(row.get(), field);
    // The text is copied out at once, since a recycling cursor may fill the same row object again.
    // The id starts as 0 and is written through the reference below.
    auto& [id, text] = values.emplace_back(0, value.isEmpty() ? "-" : narrow(value.text().view()));
    hasIds = hasIds && SUCCEEDED(row->get_OID(&id));
  }
  // S_FALSE is the regular end of a cursor; another code means that it broke off midway.
  EXPECT_EQ(more, S_FALSE) << pendingError();
  if (filter) filter->get_PostfixClause(order.out());
  if (hasIds && order.IsEmpty())
    std::ranges::stable_sort(values, {}, [](const auto& each) { return each.first; });
  std::string result;
  for (const auto& [id, text] : values) result += (result.empty() ? "" : " ") + text;
  return result;
}

std::string askSqlite(const std::string& file, const std::string& sql, const char* program) {
  std::string quotedSql;
  // Inside single quotes the shell knows no escapes, so a quote in the statement closes them, adds
  // an escaped quote and opens them again: 'a' becomes '\''a'\''.
  for (const char c : sql) quotedSql += c == '\'' ? std::string("'\\''") : std::string(1, c);
  const std::string command =
      std::string(program) + " -cmd '.timeout 60000' '" + file + "' '" + quotedSql + "' 2>&1";
  std::string output;
  std::FILE* pipe = popen(command.c_str(), "r");
  for (int c; pipe && (c = std::fgetc(pipe)) != EOF;) output += static_cast<char>(c);
  if (pipe) pclose(pipe);
  while (output.ends_with('\n')) output.pop_back();
  return output;
}

void Geodatabase::SetUp() {
  SetErrorInfo(0, nullptr);  // what earlier tests have made fail
  // onServer decides the factory, the connection and the ending of the path below, so it has to be
  // set first.
  if (kind() == Kind::server) onServer = std::make_unique<ServerDatabase>();
  factory =
      create<IWorkspaceFactory>(onServer ? CLSID_PldWorkspaceFactory : CLSID_FileGeodatabaseWorkspaceFactory);
  ASSERT_TRUE(factory);
  ASSERT_OK(factory->Create(folder.path().wstring().c_str(), L"city",
                            onServer ? onServer->connection().get() : nullptr, 0, nullptr));
  path_ = folder.file(onServer ? L"city.pld" : L"city.gdb");
  openWorkspace();
}

void Geodatabase::closeWorkspace() { features.reset(), workspace.reset(); }
void Geodatabase::openWorkspace() {
  ASSERT_OK(factory->OpenFromFile(path_.c_str(), 0, workspace.out()));
  features = query<IFeatureWorkspace>(workspace);
  ASSERT_TRUE(features);
}

std::string Geodatabase::ask(const std::string& sql) const {
  return onServer ? onServer->ask(sql) : askSqlite(file(), sql);
}

ComPtr<ITable> Geodatabase::createTable(const wchar_t* name, ComPtr<IFields> fields) {
  ComPtr<ITable> table;
  EXPECT_OK(features->CreateTable(name, fields.get(), nullptr, nullptr, L"", table.out()));
  return table;
}

// The column numbers follow the list of fields: 0 is OBJECTID, 1 the shape, 2 NUM and 3 NAME. With
// 3 rows the last point is (2,2) with the number 2 and the name p2.
ComPtr<ITable> Geodatabase::createPoints(const wchar_t* name, int rows) {
  ComPtr<IFeatureClass> points;
  const auto fields =
      makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPoint),
                  makeField(L"NUM", qiroFieldTypeInteger), makeField(L"NAME", qiroFieldTypeString, 40)});
  EXPECT_OK(features->CreateFeatureClass(name, fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape", L"",
                                         points.out()));
  auto table = query<ITable>(points);
  ComPtr<ICursor> cursor;
  ComPtr<IRowBuffer> buffer;
  EXPECT_OK(table->CreateRowBuffer(buffer.out()));
  EXPECT_OK(table->Insert(VARIANT_TRUE, cursor.out()));
  for (int i = 0; i < rows; ++i) {
    EXPECT_OK(buffer->put_Value(1, pointAt(i, i)));
    EXPECT_OK(buffer->put_Value(2, Variant(i)));
    EXPECT_OK(buffer->put_Value(3, Variant((L"p" + std::to_wstring(i)).c_str())));
    EXPECT_OK(cursor->InsertRow(buffer.get(), nullptr));
  }
  // Inserts may be buffered, so an error in writing them can come up as late as here.
  EXPECT_OK(cursor->Flush());
  return table;
}

}  // namespace qiro::test
