// Rows that a script reads, beside the same rows through the plain cursor, and over the pipe of a host.
#include <filesystem>
#include <thread>

#include "benchmarks/measure.h"
#include "framework/scripting/scripthost.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/workspace.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/scripting.h"
#include "platform/os/files.h"
#include "platform/os/pipe.h"
#include "platform/os/process.h"
#include "platform/text/variantvalue.h"
#include "qiro/scripting/gpscriptbase.h"

using namespace qiro;

namespace {

const std::int32_t kRows = sized(1000000, 1000);
const std::int32_t kPipedRows = sized(50000, 100);

// The order of the fields fixes the numbers used further on: OBJECTID is 0, NUM is 1, NAME is 2.
// The table comes back open, for the plain cursor to read.
ComPtr<ITable> makeTable(const std::filesystem::path& folder) {
  const auto factory = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
  ComPtr<IWorkspace> workspace;
  ComPtr<ITable> table;
  ComPtr<ICursor> cursor;
  ComPtr<IRowBuffer> row;
  need(factory->Create(folder.wstring().c_str(), L"rows", nullptr, 0, nullptr), "making a geodatabase");
  need(factory->OpenFromFile((folder / "rows.gdb").wstring().c_str(), 0, workspace.out()), "opening it");
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  for (const auto& [name, type] : {std::pair{L"OBJECTID", qiroFieldTypeOID},
                                   {L"NUM", qiroFieldTypeInteger},
                                   {L"NAME", qiroFieldTypeString}}) {
    const auto field = create<IFieldEdit>(CLSID_Field);
    field->put_Name(name), field->put_Type(type), field->put_Length(20);
    need(fields->AddField(query<IField>(field).get()), "adding a field");
  }
  need(query<IFeatureWorkspace>(workspace)->CreateTable(L"rows", query<IFields>(fields).get(), nullptr,
                                                        nullptr, L"", table.out()),
       "making a table");
  // One buffer serves all the insertions: each turn sets both values again, so nothing of the row
  // before is left. OBJECTID is not set here.
  need(table->CreateRowBuffer(row.out()), "making a row");
  need(table->Insert(VARIANT_TRUE, cursor.out()), "opening an insert cursor");
  for (std::int32_t i = 0; i < kRows; ++i) {
    row->put_Value(1, Variant(i)), row->put_Value(2, Variant(L"somewhere"));
    need(cursor->InsertRow(row.get(), nullptr), "inserting");
  }
  // The cursor was opened with buffering, so rows may be held back until this call; its result
  // also tells whether they were written.
  need(cursor->Flush(), "writing");
  return table;
}

// As many points as go over the pipe.
void makePoints(const std::filesystem::path& folder) {
  // Opens the geodatabase that makeTable created, so that has to run first.
  ComPtr<IWorkspace> workspace;
  ComPtr<IFeatureClass> points;
  ComPtr<ICursor> cursor;
  ComPtr<IRowBuffer> row;
  need(create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory)
           ->OpenFromFile((folder / "rows.gdb").wstring().c_str(), 0, workspace.out()),
       "opening the geodatabase");
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  // The geometry field below takes this definition, so type and spatial reference are set before
  // the loop over the fields.
  const auto definition = create<IGeometryDefEdit>(CLSID_GeometryDef);
  definition->put_GeometryType(qiroGeometryPoint);
  definition->putref_SpatialReference(spatialReferenceOf(3857).get());
  for (const auto& [name, type] : {std::pair{L"OBJECTID", qiroFieldTypeOID},
                                   {L"Shape", qiroFieldTypeGeometry},
                                   {L"NUM", qiroFieldTypeInteger},
                                   {L"NAME", qiroFieldTypeString}}) {
    const auto field = create<IFieldEdit>(CLSID_Field);
    field->put_Name(name), field->put_Type(type);
    if (type == qiroFieldTypeGeometry) field->putref_GeometryDef(query<IGeometryDef>(definition).get());
    need(fields->AddField(query<IField>(field).get()), "adding a field");
  }
  need(query<IFeatureWorkspace>(workspace)->CreateFeatureClass(L"points", query<IFields>(fields).get(),
                                                               nullptr, nullptr, qiroFTSimple, L"Shape", L"",
                                                               points.out()),
       "making a class");
  const auto table = query<ITable>(points);
  need(table->CreateRowBuffer(row.out()), "making a row");
  need(table->Insert(VARIANT_TRUE, cursor.out()), "opening an insert cursor");
  for (std::int32_t i = 0; i < kPipedRows; ++i) {
    // Each point has a place of its own on a diagonal: row 2 lies at (2, -2).
    const auto point = makeGeometry(Shape::point(i, -i));
    // Shape is field 1 here, which moves NUM to 2. NAME gets no value, though readAsScript asks
    // for it as well.
    row->put_Value(1, Variant(static_cast<IUnknown*>(point.get()))), row->put_Value(2, Variant(i));
    need(cursor->InsertRow(row.get(), nullptr), "inserting");
  }
  need(cursor->Flush(), "writing");
}

// Fetches the same two fields as readAsScript, so that the two times differ by the way of reading
// and not by the values read. The cursor is a recycling one, which may hand out the same row
// object again; nothing of a row is kept beyond its turn.
void readPlainly(ITable* table) {
  ComPtr<ICursor> cursor;
  need(table->Search(nullptr, VARIANT_TRUE, cursor.out()), "searching");
  for (ComPtr<IRow> row; cursor->NextRow(row.out()) == S_OK;) {
    Variant number, name;
    row->get_Value(1, number.out()), row->get_Value(2, name.out());
  }
}

DISPID idOf(IDispatch* object, const wchar_t* name) {
  // GetIDsOfNames takes pointers to writable text, hence the copy of the name.
  std::wstring text(name);
  LPOLESTR names[] = {text.data()};
  DISPID id = DISPID_UNKNOWN;
  need(object->GetIDsOfNames(GUID_NULL, names, 1, 0, &id), "finding a name");
  return id;
}

// As an engine does that remembers the numbers of names.
std::int32_t readAsScript(const std::filesystem::path& folder, std::int32_t most,
                          const char* table = "rows") {
  const auto script = GpScriptBase::GetGpScriptBase();
  Variant path((folder / "rows.gdb" / table).wstring().c_str());
  ComPtr<IGpEnumObject> rows;
  need(script->SearchCursor(&path, nullptr, nullptr, nullptr, nullptr, nullptr, rows.out()),
       "opening a cursor");
  // Neither Next nor reading a property takes arguments, so one empty set serves all the calls.
  DISPPARAMS none{};
  DISPID next = idOf(rows.get(), L"Next"), number = 0, name = 0;
  std::int32_t count = 0;
  // Ends at the given number of rows or at the end of the table, whichever comes first, and counts
  // only rows that were really read.
  for (; count < most; ++count) {
    Variant row, value;
    need(rows->Invoke(next, GUID_NULL, 0, DISPATCH_METHOD, &none, row.out(), nullptr, nullptr),
         "reading a row");
    // After the last row the result holds no object; the loop breaks before count grows.
    if (!row.isObject()) break;
    // The first row is asked for both numbers and the later rows are called with them, which
    // relies on all rows of one cursor numbering their fields alike.
    if (count == 0) number = idOf(row.pdispVal, L"NUM"), name = idOf(row.pdispVal, L"NAME");
    for (const DISPID field : {number, name})
      row.pdispVal->Invoke(field, GUID_NULL, 0, DISPATCH_PROPERTYGET, &none, value.out(), nullptr, nullptr);
  }
  return count;
}

// Sorted rows store themselves one by one, but not to the disk.
void renameAsScript(const std::filesystem::path& folder, const wchar_t* order) {
  const auto script = GpScriptBase::GetGpScriptBase();
  // Takes the rows with NUM from 0 to 19999, which is all of them when the table has just 1,000.
  Variant path((folder / "rows.gdb" / "rows").wstring().c_str()), where(L"NUM < 20000"), sort(order);
  Variant renamed(L"elsewhere");
  ComPtr<IGpEnumObject> rows;
  need(script->UpdateCursor(&path, &where, nullptr, nullptr, &sort, nullptr, rows.out()), "opening a cursor");
  const DISPID update = idOf(rows.get(), L"UpdateRow");
  // In a property put the new value is an argument named DISPID_PROPERTYPUT. So the value goes
  // with one named argument, while the row given to UpdateRow goes with none.
  DISPID name = 0, put = DISPID_PROPERTYPUT;
  // Stops on a result other than S_OK and also on an empty row, so that the body never calls
  // through a null pointer.
  for (ComPtr<IDispatch> row; rows->Next(row.out()) == S_OK && row;) {
    // Zero stands for not looked up yet; the number found at the first row is used for the rest.
    if (!name) name = idOf(row.get(), L"NAME");
    DISPPARAMS value{&renamed, &put, 1, 1};
    Variant changed(row.get());
    DISPPARAMS argument{&changed, nullptr, 1, 0};
    need(row->Invoke(name, GUID_NULL, 0, DISPATCH_PROPERTYPUT, &value, nullptr, nullptr, nullptr),
         "renaming");
    need(rows->Invoke(update, GUID_NULL, 0, DISPATCH_METHOD, &argument, nullptr, nullptr, nullptr),
         "updating");
  }
}

// Appends to the table rows and so makes it longer; it comes after the timed readings of that
// table. Only NAME is set in the new rows.
void writeAsScript(const std::filesystem::path& folder, std::int32_t count) {
  const auto script = GpScriptBase::GetGpScriptBase();
  Variant path((folder / "rows.gdb" / "rows").wstring().c_str()), named(L"elsewhere");
  ComPtr<IGpEnumObject> rows;
  need(script->InsertCursor(&path, nullptr, rows.out()), "opening an insert cursor");
  const DISPID insert = idOf(rows.get(), L"InsertRow");
  DISPID name = 0, put = DISPID_PROPERTYPUT;
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IDispatch> row;
    // Unlike the one buffer in makeTable, a new row object is asked for at each turn, so over the
    // pipe a row costs several calls: making, naming and inserting it.
    need(rows->NewRow(row.out()), "making a row");
    if (!name) name = idOf(row.get(), L"NAME");
    DISPPARAMS value{&named, &put, 1, 1};
    need(row->Invoke(name, GUID_NULL, 0, DISPATCH_PROPERTYPUT, &value, nullptr, nullptr, nullptr), "naming");
    Variant added(row.get());
    DISPPARAMS argument{&added, nullptr, 1, 0};
    need(rows->Invoke(insert, GUID_NULL, 0, DISPATCH_METHOD, &argument, nullptr, nullptr, nullptr),
         "inserting");
  }
}

}  // namespace

int main() {
  const auto folder =
      std::filesystem::temp_directory_path() / ("scriptrows" + std::to_string(GetCurrentProcessId()));
  std::filesystem::create_directories(folder);
  const auto table = makeTable(folder);
  const double plain = seconds([&] { readPlainly(table.get()); });
  // Asks for one row more than there are. The count equals kRows only if the reader finds the end
  // exactly there: a missing row gives less, a surplus one gives more.
  const double scripted =
      seconds([&] { need(readAsScript(folder, kRows + 1) == kRows ? S_OK : E_FAIL, "all rows"); });

  const double unsorted = seconds([&] { renameAsScript(folder, L""); });
  // D sorts downwards, against the order of insertion. Both runs touch the same rows and write the
  // same text, so their ratio shows the cost of sorting.
  const double sorted = seconds([&] { renameAsScript(folder, L"NUM D"); });
  std::printf("race scriptrows_sortedupdate ratio %.2f goal 20.00\n", sorted / unsorted);

  makePoints(folder);
  // The pipe is made before the thread that accepts on it and before the script that is to
  // connect.
  PipeServer server((folder / "pipe").wstring());
  // Accepts a single connection and serves it until serve() returns, which ends the thread.
  std::thread host([&] { ScriptHost(server.accept(), nullptr).serve(); });
  // Set only now, so that the runs above go without the pipe; and before the next GetGpScriptBase,
  // which is to find them.
  setenv("GP_PIPE_NAME", (folder / "pipe").c_str(), 1);
  setenv("GP_PROXY_OPS", "TRUE", 1);
  auto script = GpScriptBase::GetGpScriptBase();  // one for both
  const double piped = seconds([&] { readAsScript(folder, kPipedRows); });
  const double points = seconds([&] { readAsScript(folder, kPipedRows, "points"); });
  const double written = seconds([&] { writeAsScript(folder, kPipedRows); });
  // Given up before the join: the thread ends only when serve() returns, and with the script still
  // held here the join could wait for ever.
  script = {};
  host.join();
  std::filesystem::remove_all(folder);
  std::printf(
      "a million rows: plain cursor %.2f s, script %.2f s (%.1f times); over the pipe %.0f rows and "
      "%.0f points a second read, %.0f rows written\n",
      plain, scripted, scripted / plain, kPipedRows / piped, kPipedRows / points, kPipedRows / written);
  // Scales the direct reading down to the number of piped rows: 2 s for 1,000,000 rows count as
  // 0.1 s for 50,000.
  const double alone = scripted / kRows * kPipedRows;
  std::printf("race scriptrows_piped ratio %.2f goal 4.00\n", piped / alone);
  // The seconds that 50,000 points would take, held against one second. If 100 points took 0.004
  // s, the ratio would be 50000 * 0.004 / 100 = 2.00. The line for written rows reckons in the
  // same way.
  std::printf("race scriptrows_points ratio %.2f goal 1.00\n", 50000 * points / kPipedRows);
  std::printf("race scriptrows_written ratio %.2f goal 1.00\n", 50000 * written / kPipedRows);
}
