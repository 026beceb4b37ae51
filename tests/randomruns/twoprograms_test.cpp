// Random work of two programs on one table, and the same on a plain map. Between any two steps of this one the other may
// change, delete and add rows.
//
//   randomruns_tests --gtest_filter=TwoPrograms.* SECONDS SEED
#include <chrono>
#include <map>
#include <set>

#include "platform/geodatabase/foundrows.h"
#include "platform/geodatabase/idset.h"
#include "tests/randomruns/model.h"
#include "tests/support/arguments.h"
#include "tests/support/sharedjobs.h"

namespace qiro::test {
namespace {

using Model = std::map<int, int>;  // VAL by NUM
constexpr int kValues = 3;

std::wstring isValue(int value) { return L"VAL = " + std::to_wstring(value); }

// What the other program does, as its number says: sets a value, deletes, or adds twelve rows.
struct Change {
  // The order of the draws below belongs to the change: a draw that is added or moved gives other
  // changes for the same numbers, and old seeds repeat other runs.
  enum class Kind { set, erase, add } kind;
  int first, last, value;

  // All of a change follows from its number. So doIt() at the other program and doItTo() on the
  // model come to the same change though they share no more than that number.
  explicit Change(int number) {
    Chance chance(static_cast<unsigned>(number));
    kind = chance.once(6) ? Kind::add : chance.once(4) ? Kind::erase : Kind::set;
    value = chance.below(kValues);
    // Each added block has numbers of its own: with twelve jobs change 1 adds 24 to 35 and change
    // 2 adds 36 to 47. The other kinds start below (number + 1) * kJobs, which takes in whatever
    // earlier changes can have added.
    first = kind == Kind::add ? (number + 1) * kJobs : chance.below((number + 1) * kJobs);
    last = first + chance.below(number * kJobs / 2 + 2);
  }
  // Both ends belong to the range, as in the loop of doItTo().
  std::wstring rows() const {
    return L"NUM BETWEEN " + std::to_wstring(first) + L" AND " + std::to_wstring(last);
  }
  static void doIt(Jobs& jobs, int number) {
    const Change change(number);
    if (change.kind == Kind::add) return jobs.add(change.first);
    if (change.kind == Kind::set) return jobs.set(L"VAL", change.value, change.rows());
    EXPECT_OK(jobs.table()->DeleteSearchedRows(where(change.rows().c_str()).get()));
  }
  // A row counts as touched even where it gets the value that it had.
  void doItTo(Model& model, std::set<int>& touched) const {
    if (kind == Kind::add)
      for (int number = first; number < first + kJobs; ++number) model[number] = 0, touched.insert(number);
    // After an addition the kind keeps this loop from running. erase() hands back the next row,
    // since the iterator of the erased one is no longer good.
    for (auto row = model.lower_bound(first);
         kind != Kind::add && row != model.end() && row->first <= last;) {
      touched.insert(row->first);
      if (kind == Kind::set) row->second = value;
      row = kind == Kind::set ? std::next(row) : model.erase(row);
    }
  }
};

class RandomWork {
 public:
  // The model starts as the table is taken to start: NUM from 0 to kJobs - 1, VAL 0 throughout.
  RandomWork(Place place, unsigned seed) : place_(place), chance_(seed), jobs_(place) {
    for (int number = 0; number < kJobs; ++number) model_[number] = 0;
  }

  void step() {
    touched_.clear();
    const int value = chance_.below(kValues);
    // Two of the four numbers lead to an update, one each to a search and a removal.
    switch (chance_.below(4)) {
      case 0:
        return search(value);
      case 1:
        return remove(value);
      default:
        return update(value);
    }
  }
  void compare() {
    Model found;
    ComPtr<IRow> row;
    const auto rows = jobs_.search(L"");
    while (rows->NextRow(row.out()) == S_OK) found[numberOf(*row)] = valueOf(row.get(), L"VAL").integer();
    EXPECT_EQ(found, model_);
  }

 private:
  static int numberOf(IRow& row) { return valueOf(&row, L"NUM").integer(); }

  void other() {
    if (!chance_.once(3)) return;
    // The number goes up first, and the model then gets the change of that same number, after the
    // table has it.
    jobs_.elsewhere(Change::doIt, ++changes_);
    Change(changes_).doItTo(model_, touched_);
  }
  std::set<int> fitting(int value) const {
    std::set<int> rows;
    for (const auto& [number, is] : model_)
      if (is == value) rows.insert(number);
    return rows;
  }

  // All rows of one moment come, where readers keep one; elsewhere those at least that nobody has touched.
  void search(int value) {
    const auto rows = jobs_.search(isValue(value).c_str(), chance_.once(2) ? L"ORDER BY NUM DESC" : L"");
    // Taken right after the search was opened and before the other program may act.
    std::set<int> wanted = fitting(value), met;
    other();
    // On the server the moment of the search counts. Elsewhere it is that of the first row, so a
    // change before it belongs to what is wanted.
    if (place_ != onServer) wanted = fitting(value);
    touched_.clear();
    ComPtr<IRow> row;
    while (rows->NextRow(row.out()) == S_OK) {
      EXPECT_TRUE(met.insert(numberOf(*row)).second);
      other();
    }
    // These places must give exactly the wanted rows, whatever other() does between two of them.
    if (place_ != shapefile) {
      EXPECT_EQ(met, wanted);
      return;
    }
    for (const int number : wanted) EXPECT_TRUE(met.contains(number) || touched_.contains(number)) << number;
  }

  // Who writes hears of each row that is not what was asked for any more.
  void update(int value) {
    const auto rows = jobs_.update(isValue(value).c_str());
    std::set<int> wanted = fitting(value), met;
    other();
    ComPtr<IRow> row;
    while (rows->NextRow(row.out()) == S_OK) {
      const int number = numberOf(*row), next = chance_.below(kValues);
      EXPECT_TRUE(met.insert(number).second) << number;
      EXPECT_TRUE(wanted.contains(number) || touched_.contains(number)) << number;
      // Here a row can change between its reading and its writing.
      other();
      if (chance_.once(3)) continue;
      const auto now = model_.find(number);
      // Looked up after other(), so it tells whether the row is still there with the value asked
      // for.
      const bool isMeant = now != model_.end() && now->second == value;
      const bool deletes = chance_.once(5);
      EXPECT_OK(setValue(row.get(), L"VAL", Variant(next)));
      const bool isDone = SUCCEEDED(deletes ? rows->DeleteRow() : rows->UpdateRow(row.get()));
      // Say VAL = 1 was asked for. If the other program has set the row to 2, both calls must
      // fail; if it has deleted the row, UpdateRow() must fail and DeleteRow() succeed.
      EXPECT_EQ(isDone, isMeant || (deletes && now == model_.end())) << number << ": " << pendingError();
      if (isMeant && deletes) model_.erase(now);
      if (isMeant && !deletes) now->second = next;
      EXPECT_OK(rows->Flush());  // or the other one waits
    }
    EXPECT_OK(rows->Flush());
    for (const int number : wanted) EXPECT_TRUE(met.contains(number) || touched_.contains(number)) << number;
  }

  void remove(int value) {
    const auto condition = where(isValue(value).c_str());
    const FoundRows found(jobs_.table(), condition.get());
    ComPtr<ISelectionSet> rows;
    EXPECT_OK(jobs_.table()->Select(condition.get(), qiroSelectionTypeIDSet, qiroSelectionOptionNormal,
                                    nullptr, rows.out()));
    // Selected before other() acts. Of these rows those go that still have the value; one that
    // gets it later stays.
    const std::set<int> selected = fitting(value);
    other();
    jobs_.remove(found, *rows);
    for (const int number : selected)
      if (const auto row = model_.find(number); row != model_.end() && row->second == value)
        model_.erase(row);
  }

  const Place place_;
  Chance chance_;
  Jobs jobs_;
  Model model_;
  std::set<int> touched_;  // by the other one, since the step began
  int changes_ = 0;
};

class TwoPrograms : public ::testing::TestWithParam<Place> {};

TEST_P(TwoPrograms, HoldWhatAMapWouldHold) {
  // A quarter of the seconds for each of the four places: 12 make 3.
  const auto end = std::chrono::steady_clock::now() + std::chrono::duration<double>(argument(0, 12) / 4);
  // The clock is asked between seeds, so a run that has begun does its 30 steps unless it fails.
  for (auto seed = static_cast<unsigned>(argument(1, 1)); std::chrono::steady_clock::now() < end; ++seed) {
    RandomWork run(GetParam(), seed);
    for (int step = 0; step < 30; ++step) {
      SCOPED_TRACE("seed " + std::to_string(seed) + ", step " + std::to_string(step));
      run.step();
      run.compare();
      // Once table and model differ, later steps would tell of the same difference again.
      if (HasFailure()) return;
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Places, TwoPrograms, ::testing::Values(geodatabase, withLog, shapefile, onServer),
                         nameOfPlace);

}  // namespace
}  // namespace qiro::test
