// Copies a million points with six attributes from one geodatabase into another, through cursors and a
// row buffer, and compares with what SQLite needs for the same by itself: INSERT … SELECT of the rows,
// then of the spatial index. Prints both times and their ratio; below 1 we are faster.
#include <unistd.h>

#include <cstdio>
#include <filesystem>

#include "benchmarks/places.h"

using namespace qiro;

namespace {

// As a tool copies rows: value by value through a buffer.
void copyByCursors(ITable& source, ITable& target) {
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
  const int rows = count > 1 ? std::atoi(arguments[1]) : sized(1'000'000, 1'000);
  const auto folder = std::filesystem::temp_directory_path() / ("copyrows" + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  {
    const Place source(folder, L"source"), ours(folder, L"ours"), plain(folder, L"plain");
    const auto points = source.createClass(L"points", qiroGeometryPoint);
    std::printf("fill            %6.2f s\n", seconds([&] { fill(*points, rows, false); }));
    const auto copies = ours.createClass(L"points", qiroGeometryPoint);
    const double byCursors = seconds([&] { copyByCursors(*points, *copies); });
    const double sqlite = bySqlite(source, plain, L"points", qiroGeometryPoint);
    std::printf("cursors         %6.2f s\nINSERT … SELECT %6.2f s\n", byCursors, sqlite);
    std::printf("race copyrows ratio %.2f goal 1.00\n", byCursors / sqlite);
  }
  std::filesystem::remove_all(folder);
}
