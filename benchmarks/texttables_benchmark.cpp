// Opens a text table of a million rows, which finds out what its signs mean, and reads all of its values. Compares with
// the sqlite3 program, which brings the same file into a table of texts. Prints both times and their ratio; below 1 we are
// faster.
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <fstream>

#include "benchmarks/places.h"

using namespace qiro;

namespace {

// Towns with their people, as spreadsheets save them where commas stand before decimals.
void write(const std::filesystem::path& file, int rows) {
  std::ofstream text(file);
  text << "id;name;people;area;note\n";
  for (int i = 0; i < rows; ++i) {
    const int people = i * 7919 % 100'000;
    text << i << ";Town " << i << ';';
    if (people < 1000)
      text << people;
    else
      text << people / 1000 << '.' << std::to_string(1000 + people % 1000).substr(1);
    text << ';' << i % 977 << ',' << i % 89 + 10 << ";\"north; of the river\"\n";
  }
}

double sumOf(const std::filesystem::path& file) {
  ComPtr<IWorkspace> workspace;
  ComPtr<ITable> table;
  ComPtr<ICursor> rows;
  ComPtr<IRow> row;
  need(create<IWorkspaceFactory>(CLSID_TextFileWorkspaceFactory)
           ->OpenFromFile(file.parent_path().wstring().c_str(), 0, workspace.out()),
       "open folder");
  need(query<IFeatureWorkspace>(workspace)->OpenTable(file.filename().wstring().c_str(), table.out()),
       "open");
  need(table->Search(nullptr, VARIANT_TRUE, rows.out()), "search");
  double sum = 0;
  while (rows->NextRow(row.out()) == S_OK) {
    for (std::int32_t i = 1; i <= 5; ++i) {
      Variant value;
      row->get_Value(i, value.out());
      if (i == 3 || i == 4) sum += value.number();
    }
  }
  return sum;
}

}  // namespace

int main(int count, char** arguments) {
  const int rows = count > 1 ? std::atoi(arguments[1]) : sized(1'000'000, 1'000);
  const auto folder = std::filesystem::temp_directory_path() / ("texttables" + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  const std::filesystem::path file = folder / "towns.csv";
  write(file, rows);
  double sum = 0;
  const double ours = seconds([&] { sum = sumOf(file); });
  const std::string import =
      "sqlite3 :memory: '.mode csv' '.separator ;' '.import " + file.string() + " towns'";
  const double sqlite = seconds([&] { need(std::system(import.c_str()), "sqlite3"); });
  std::printf("read            %6.2f s, sum %.0f\nsqlite3 .import %6.2f s\n", ours, sum, sqlite);
  std::printf("race texttables ratio %.2f goal 1.00\n", ours / sqlite);
  std::filesystem::remove_all(folder);
}
