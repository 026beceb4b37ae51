// Brings a million points with six attributes into a database on a server and back into a file, as transfers
// do, and compares with ogr2ogr, which does the same with COPY; spatial indexes included. Prints the times
// and their ratios; below 1 we are faster.
#include <unistd.h>

#include <cstdio>

#include "benchmarks/places.h"
#include "benchmarks/server.h"
#include "platform/geodatabase/store/servergeodatabase.h"
#include "platform/geodatabase/transaction.h"
#include "platform/geodatabase/transfer/copiedrows.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/os/utf8.h"

using namespace qiro;

namespace {

// A new class with the rows of another, in one transaction.
void copyClass(ITable& source, const ComPtr<IWorkspace>& target) {
  inTransaction(target.get(), [&] {
    ComPtr<IFields> fields;
    ComPtr<IFeatureClass> copy;
    need(source.get_Fields(fields.out()), "fields");
    need(query<IFeatureWorkspace>(target)->CreateFeatureClass(L"points", fields.get(), nullptr, nullptr,
                                                              qiroFTSimple, L"Shape", L"", copy.out()),
         "create class");
    copyRows(source, *query<ITable>(copy), {});
  });
}

void race(const char* name, double goal, double ours, double theirs) {
  std::printf("%-5s ours %6.2f s, ogr2ogr %6.2f s\nrace server_%s ratio %.2f goal %.2f\n", name, ours, theirs,
              name, ours / theirs, goal);
}

}  // namespace

int main(int count, char** arguments) {
  const int rows = count > 1 ? std::atoi(arguments[1]) : sized(1'000'000, 1'000);
  const auto folder = std::filesystem::temp_directory_path() / ("server" + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  {
    const Server server(folder);
    const Place source(folder, L"source"), back(folder, L"back");
    const auto points = source.createClass(L"points", qiroGeometryPoint);
    fill(*points, rows, false);
    const std::string file = toUtf8(source.path) + "/geodatabase.gpkg";

    const auto workspace = server.open();
    const double in = seconds([&] { copyClass(*points, workspace); });
    const double theirsIn = seconds([&] {
      run("ogr2ogr -f PostgreSQL " + server.forGdal() + " " + file +
          " points -nln theirs --config PG_USE_COPY YES");
    });
    race("in", 0.6, in, theirsIn);

    ComPtr<ITable> onServer;
    need(query<IFeatureWorkspace>(workspace)->OpenTable(L"points", onServer.out()), "open");
    const double out = seconds([&] { copyClass(*onServer, back.workspace); });
    const double theirsOut = seconds([&] {
      run("ogr2ogr -f GPKG " + (folder / "theirs.gpkg").string() + " " + server.forGdal() + " theirs");
    });
    race("out", 0.3, out, theirsOut);
  }
  std::filesystem::remove_all(folder);
}
