// Many rows that change, and the spatial index behind them.
#include "benchmarks/growth/race.h"
#include "benchmarks/places.h"
#include "platform/geodatabase/filter.h"
#include "platform/gp/scriptobject.h"
#include "qiro/support/latebound.h"

using namespace qiro;

namespace {

// A class of places, and what the work on it takes.
double onPlaces(int rows, const std::function<void(const Place& place, ITable& table)>& work) {
  const auto folder = std::filesystem::temp_directory_path() / ("growth" + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  double time = 0;
  {
    const Place place(folder, L"rows");
    const auto table = place.createClass(L"places", qiroGeometryPoint);
    fill(*table, rows, false);
    time = seconds([&] { work(place, *table); });
  }
  std::filesystem::remove_all(folder);
  return time;
}

// Every other one, in more than one batch.
const GrowthRace deleted("rows_deleted", 200'000, [](int size) {
  return onPlaces(size, [](const Place& place, ITable& table) {
    LateBound gp(create<IDispatch>(CLSID_GeoprocessorObject));
    gp.put(L"workspace", place.path.c_str());
    Variant result;
    need(gp.call(L"DeleteFeatures_sample", {L"places", L"NUM % 2 = 0"}, result), "Delete Features");
    std::int32_t left = 0;
    need(table.RowCount(nullptr, &left), "count");
  });
});

const GrowthRace moved("rows_moved", 100'000, [](int size) {
  return onPlaces(size, [](const Place&, ITable& table) {
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    need(table.Update(nullptr, VARIANT_TRUE, cursor.out()), "update cursor");
    for (int i = 0; cursor->NextRow(row.out()) == S_OK; ++i) {
      const auto shape = makeGeometry(Shape::point(i % 317, i % 89));
      need(row->put_Value(1, Variant(static_cast<IUnknown*>(shape.get()))), "shape");
      need(cursor->UpdateRow(row.get()), "update");
    }
    need(cursor->Flush(), "flush");
  });
});

// Reads all rows of places with an index of KIND, which has them in another order than the file.
double readIndexed(int rows, const wchar_t* condition) {
  double time = 0;
  onPlaces(rows, [&](const Place&, ITable& table) {
    const auto indexed = create<IFieldsEdit>(CLSID_Fields);
    const auto index = create<IIndexEdit>(CLSID_Index);
    ComPtr<IFields> fields;
    ComPtr<IField> kind;
    need(table.get_Fields(fields.out()), "fields");
    need(fields->get_Field(3, kind.out()), "field");
    need(indexed->AddField(kind.get()), "field of the index");
    need(index->put_Name(L"by_kind"), "name");
    need(index->putref_Fields(query<IFields>(indexed).get()), "fields of the index");
    need(table.AddIndex(query<IIndex>(index).get()), "index");
    const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
    need(filter->put_WhereClause(condition), "condition");
    time = seconds([&] {
      ComPtr<ICursor> cursor;
      ComPtr<IRow> row;
      need(table.Search(filter.get(), VARIANT_TRUE, cursor.out()), "search");
      while (cursor->NextRow(row.out()) == S_OK) {
      }
    });
  });
  return time;
}

// One after the other, each row would come from another page: measured by SQLite's way through the whole table.
const GrowthRace found(
    "rows_found_by_index", 100'000, [](int size) { return readIndexed(size, L"KIND >= 0"); },
    [](int size) { return readIndexed(size, L""); }, 2);

}  // namespace
