// What tests of partitioned runs share: a grid of partitions, the machine's settings, and the tool Tally with
// what it has written down.
#pragma once

#include <map>
#include <optional>
#include <set>

#include "platform/gp/scriptobject.h"
#include "qiro/support/latebound.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {

class Partitions : public Geodatabase {
 protected:
  struct Tallied {
    int begun = 0, done = 0, outOfMemory = 0;
  };

  void SetUp() override;
  void setting(const wchar_t* name, std::int32_t value);
  void setting(const wchar_t* name, const std::wstring& value);
  void shareWith(int processes);

  // Squares side by side, numbered from 1, row by row.
  ComPtr<IFeatureClass> createGrid(int side);
  void addPartition(IFeatureClass* partitions, Shape shape, std::optional<std::int32_t> id = {});

  // Troubles are of one partition, or of all when it is -1. Those of "gate" are not done before openGate(), nor are
  // those of "death" where nobody dies.
  HRESULT tally(int milliseconds, const wchar_t* trouble = L"", int partition = 0);
  void openGate();
  std::size_t processes();  // that have begun a partition
  std::string messages();
  std::string statuses() { return askSqlite(file(), "SELECT group_concat(STATUS, '') FROM parts"); }
  std::map<int, Tallied> tallied(std::set<int>* processes = nullptr);
  // Pairs of neighbours in the grid that were in work at the same time.
  int metNeighbours(int side);

  LateBound gp{create<IDispatch>(CLSID_GeoprocessorObject)};
  std::wstring log = folder.file(L"tally.txt");
};

}  // namespace qiro::test
