// Copies a million points with six attributes from one geodatabase into another, through cursors and a
// row buffer, and compares with what SQLite needs for the same by itself: INSERT … SELECT of the rows,
// then of the spatial index. Prints both times and their ratio; below 1 we are faster.
#include <cstdio>
#include <filesystem>

#include "benchmarks/measure.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/workspace.h"
#include "platform/text/variantvalue.h"

using namespace qiro;

namespace {

ComPtr<IFields> pointFields() {
  const struct {
    const wchar_t* name;
    qiroFieldType type;
  } columns[] = {{L"OBJECTID", qiroFieldTypeOID},  {L"Shape", qiroFieldTypeGeometry},
                 {L"COUNT", qiroFieldTypeInteger}, {L"KIND", qiroFieldTypeSmallInteger},
                 {L"HEIGHT", qiroFieldTypeDouble}, {L"NAME", qiroFieldTypeString},
                 {L"CODE", qiroFieldTypeString},   {L"SEEN", qiroFieldTypeDate}};
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  for (const auto& column : columns) {
    const auto field = create<IFieldEdit>(CLSID_Field);
    field->put_Name(column.name);
    field->put_Type(column.type);
    if (column.type == qiroFieldTypeGeometry) {
      const auto definition = create<IGeometryDefEdit>(CLSID_GeometryDef);
      definition->put_GeometryType(qiroGeometryPoint);
      definition->putref_SpatialReference(spatialReferenceOf(4326).get());
      field->putref_GeometryDef(query<IGeometryDef>(definition).get());
    }
    fields->AddField(query<IField>(field).get());
  }
  return query<IFields>(fields);
}

struct Target {
  ComPtr<IWorkspace> workspace;
  ComPtr<ITable> table;
};

Target newTarget(const std::filesystem::path& folder, const wchar_t* name) {
  const auto factory = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
  Target target;
  ComPtr<IFeatureClass> points;
  need(factory->Create(folder.wstring().c_str(), name, nullptr, 0, nullptr), "create");
  need(factory->OpenFromFile((folder.wstring() + L"/" + name + L".gdb").c_str(), 0, target.workspace.out()),
       "open");
  need(query<IFeatureWorkspace>(target.workspace)
           ->CreateFeatureClass(L"points", pointFields().get(), nullptr, nullptr, qiroFTSimple, L"Shape", L"",
                                points.out()),
       "create class");
  target.table = query<ITable>(points);
  return target;
}

void fill(ITable& table, int rows) {
  ComPtr<ICursor> cursor;
  ComPtr<IRowBuffer> buffer;
  need(table.Insert(VARIANT_TRUE, cursor.out()), "insert cursor");
  need(table.CreateRowBuffer(buffer.out()), "buffer");
  std::srand(1);
  for (int i = 0; i < rows; ++i) {
    const double x = 360.0 * std::rand() / RAND_MAX - 180, y = 180.0 * std::rand() / RAND_MAX - 90;
    const ComPtr<IGeometry> point = makeGeometry(Shape::point(x, y));
    buffer->put_Value(1, Variant(static_cast<IUnknown*>(point.get())));
    buffer->put_Value(2, Variant(i));
    buffer->put_Value(3, Variant(i % 100));
    buffer->put_Value(4, Variant(x * y));
    buffer->put_Value(5, Variant((L"place number " + std::to_wstring(i)).c_str()));
    buffer->put_Value(6, Variant(L"DE"));
    buffer->put_Value(7, Variant::date(45000 + i % 1000));
    need(cursor->InsertRow(buffer.get(), nullptr), "insert");
  }
  need(cursor->Flush(), "flush");
}

// As a tool copies rows: value by value through a buffer.
void copyRows(ITable& source, ITable& target) {
  ComPtr<ICursor> rows, inserts;
  ComPtr<IRow> row;
  ComPtr<IRowBuffer> buffer;
  need(source.Search(nullptr, VARIANT_TRUE, rows.out()), "search");
  need(target.Insert(VARIANT_TRUE, inserts.out()), "insert cursor");
  need(target.CreateRowBuffer(buffer.out()), "buffer");
  while (rows->NextRow(row.out()) == S_OK) {
    for (std::int32_t i = 1; i <= 7; ++i) {
      Variant value;
      row->get_Value(i, value.out());
      buffer->put_Value(i, value);
    }
    need(inserts->InsertRow(buffer.get(), nullptr), "insert");
  }
  need(inserts->Flush(), "flush");
}

}  // namespace

int main(int count, char** arguments) {
  const int rows = count > 1 ? std::atoi(arguments[1]) : 1'000'000;
  const auto folder = std::filesystem::temp_directory_path() / ("copyrows" + std::to_string(std::rand()));
  std::filesystem::create_directory(folder);
  {
    const Target source = newTarget(folder, L"source");
    std::printf("fill            %6.2f s\n", seconds([&] { fill(*source.table, rows); }));

    const Target ours = newTarget(folder, L"ours");
    const double byCursors = seconds([&] { copyRows(*source.table, *ours.table); });

    const Target plain = newTarget(folder, L"plain");
    const std::wstring attach = L"ATTACH '" + folder.wstring() + L"/source.gdb/geodatabase.gpkg' AS source";
    need(plain.workspace->ExecuteSQL(attach.c_str()), "attach");
    for (const wchar_t* trigger : {L"insert", L"update1", L"update2", L"update3", L"update4", L"delete"}) {
      need(plain.workspace->ExecuteSQL((std::wstring(L"DROP TRIGGER rtree_points_Shape_") + trigger).c_str()),
           "drop");
    }
    const double bySqlite = seconds([&] {
      need(plain.workspace->ExecuteSQL(L"BEGIN; INSERT INTO points SELECT * FROM source.points; "
                                       L"INSERT INTO rtree_points_Shape SELECT OBJECTID, ST_MinX(Shape), "
                                       L"ST_MaxX(Shape), ST_MinY(Shape), ST_MaxY(Shape) FROM points; COMMIT"),
           "insert select");
    });
    std::printf("cursors         %6.2f s\nINSERT … SELECT %6.2f s\nratio           %6.2f\n", byCursors,
                bySqlite, byCursors / bySqlite);
  }
  std::filesystem::remove_all(folder);
}
