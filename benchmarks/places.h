// Places with a shape and six attributes, in geodatabases: what the benchmarks of copies copy.
#pragma once

#include <cmath>
#include <filesystem>

#include "benchmarks/measure.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/workspace.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/environment.h"
#include "platform/gp/geoprocessor.h"
#include "platform/text/variantvalue.h"
#include "qiro/copying/copyfeatures.h"

namespace qiro {

// Supplies data for timing copies of feature classes and two ways to copy them. A Place holds an
// open geodatabase, its createClass makes a class with the fields from this function, and fill
// writes rows to it by index, so the order of the fields here and the indexes there must change
// together. bySqlite copies with plain SQL between two Places and returns its time; copyByEngine
// copies by path through GPCopyDeleteFeatures and leaves the timing to its caller.
inline ComPtr<IFields> fieldsWith(qiroGeometryType shape) {
  struct Wanted {
    const wchar_t* name;
    qiroFieldType type;
    std::int32_t length;
  };
  // The position here is the index in a row, from OBJECTID at 0 to SINCE at 7. A length of 0 means
  // that none is set.
  constexpr Wanted wanted[] = {{L"OBJECTID", qiroFieldTypeOID, 0},   {L"Shape", qiroFieldTypeGeometry, 0},
                               {L"NUM", qiroFieldTypeInteger, 0},    {L"KIND", qiroFieldTypeSmallInteger, 0},
                               {L"SIZE", qiroFieldTypeDouble, 0},    {L"NAME", qiroFieldTypeString, 60},
                               {L"COUNTRY", qiroFieldTypeString, 2}, {L"SINCE", qiroFieldTypeDate, 0}};
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  for (const auto& [name, type, length] : wanted) {
    const auto field = create<IFieldEdit>(CLSID_Field);
    field->put_Name(name);
    field->put_Type(type);
    if (length) field->put_Length(length);
    if (type == qiroFieldTypeGeometry) {
      const auto definition = create<IGeometryDefEdit>(CLSID_GeometryDef);
      definition->put_GeometryType(shape);
      definition->putref_SpatialReference(spatialReferenceOf(4326).get());
      field->putref_GeometryDef(query<IGeometryDef>(definition).get());
    }
    fields->AddField(query<IField>(field).get());
  }
  return query<IFields>(fields);
}

// Makes a circle of radius 0.01 as a polygon of one part. The angle falls from 0, so the ring runs
// clockwise.
inline Shape ringAround(double x, double y) {
  constexpr int vertices = 50;
  Shape ring;
  ring.type = qiroGeometryPolygon;
  ring.parts.push_back({});
  for (int i = 0; i < vertices; ++i) {
    // The remainder takes vertex 49 back to angle 0, so it repeats vertex 0 exactly and closes the
    // ring, which leaves 49 different corners. Going on to a full turn instead could miss the
    // start by a rounding error.
    const double angle = -2 * M_PI * (i % (vertices - 1)) / (vertices - 1);
    ring.xy.push_back({x + 0.01 * std::cos(angle), y + 0.01 * std::sin(angle)});
  }
  return ring;
}

// A geodatabase of its own.
struct Place {
  // The path is kept beside the open workspace because bySqlite needs it to attach the file inside
  // the geodatabase.
  explicit Place(const std::filesystem::path& folder, const wchar_t* name)
      : path(folder.wstring() + L"/" + name + L".gdb") {
    const auto factory = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
    need(factory->Create(folder.wstring().c_str(), name, nullptr, 0, nullptr), "create");
    need(factory->OpenFromFile(path.c_str(), 0, workspace.out()), "open");
  }
  ComPtr<ITable> createClass(const wchar_t* name, qiroGeometryType shape) const {
    ComPtr<IFeatureClass> made;
    need(query<IFeatureWorkspace>(workspace)->CreateFeatureClass(
             name, fieldsWith(shape).get(), nullptr, nullptr, qiroFTSimple, L"Shape", L"", made.out()),
         "create class");
    return query<ITable>(made);
  }
  std::wstring path;
  ComPtr<IWorkspace> workspace;
};

// As many rows as asked for, with random places.
inline void fill(ITable& table, int rows, bool polygons) {
  ComPtr<ICursor> cursor;
  ComPtr<IRowBuffer> buffer;
  need(table.Insert(VARIANT_TRUE, cursor.out()), "insert cursor");
  need(table.CreateRowBuffer(buffer.out()), "buffer");
  // Seeded in each call, so two classes filled with the same number of rows and the same kind of
  // shape get the same places.
  std::srand(1);
  for (int i = 0; i < rows; ++i) {
    // x stays within -179 and 179 and y within -80 and 80, so a ring of radius 0.01 around them
    // also keeps to valid degrees.
    const double x = 358.0 * std::rand() / RAND_MAX - 179, y = 160.0 * std::rand() / RAND_MAX - 80;
    const auto shape = makeGeometry(polygons ? ringAround(x, y) : Shape::point(x, y));
    // Index 0, the OBJECTID, is not set. NUM and NAME differ in each row, while KIND repeats after
    // 100 rows and SINCE after 1,000.
    buffer->put_Value(1, Variant(static_cast<IUnknown*>(shape.get())));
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

// What SQLite needs by itself for the rows of a class and its spatial index.
inline double bySqlite(const Place& source, const Place& target, const std::wstring& name,
                       qiroGeometryType shape) {
  // The class must not be in the target yet, and its columns must match those of the source in
  // number and order, as the rows are copied with SELECT *.
  target.createClass(name.c_str(), shape);
  const auto run = [&](const std::wstring& sql) { need(target.workspace->ExecuteSQL(sql.c_str()), "sql"); };
  // Attaching lets the one connection of the target read from the source, so the rows go over
  // within SQLite.
  run(L"ATTACH '" + source.path + L"/geodatabase.gpkg' AS source");
  // These triggers would update the spatial index row by row. Without them it is filled by one
  // statement after the rows. They are not made again, so later changes to this class do not reach
  // its index.
  for (const wchar_t* trigger : {L"insert", L"update1", L"update2", L"update3", L"update4", L"delete"})
    run(L"DROP TRIGGER rtree_" + name + L"_Shape_" + trigger);
  // Both inserts share one transaction, so there is one commit for rows and index together. The
  // index comes second, since it reads its boxes from the rows just copied.
  const double time = seconds([&] {
    run(L"BEGIN; INSERT INTO " + name + L" SELECT * FROM source." + name + L"; INSERT INTO rtree_" + name +
        L"_Shape SELECT OBJECTID, ST_MinX(Shape), ST_MaxX(Shape), ST_MinY(Shape), ST_MaxY(Shape) FROM " +
        name + L"; COMMIT");
  });
  // Frees the name source, so that another call on the same target can attach again.
  run(L"DETACH source");
  return time;
}

// Wraps a path as a value of the type DEFeatureClass, the form in which copyByEngine passes its
// source and target.
inline ComPtr<IGPValue> valueOf(const std::wstring& path) {
  ComPtr<IGPValue> value;
  need(dataTypeByName(L"DEFeatureClass")->CreateValue(path.c_str(), value.out()), "value");
  return value;
}

// The helper objects are made anew in each call, so their cost is part of a time taken around it.
// The environments come from the caller, who can thereby set how the copy is made.
inline void copyByEngine(const std::wstring& from, const std::wstring& to,
                         IGPEnvironmentManager* environments) {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  const auto cancel = create<ITrackCancel>(CLSID_TrackCancel);
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  need(GPCopyDeleteFeatures(utilities.get(), valueOf(from).get(), valueOf(to).get(), false, false,
                            qiroCopyToFeatureClass, L"", -1, -1, -1, messages.get(), environments,
                            cancel.get()),
       "copy");
}

}  // namespace qiro
