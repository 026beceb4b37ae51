// What a copy cannot take along, told once. Who copies opens a list; who leaves something behind says so,
// however deep below: nothing is handed down, the list belongs to the thread.
//
//   Losses losses(L"roads");                           // until the end of the copy
//   const Losses::Row at([&] { return idOf(row); });   // while rows are gone through
//   Losses::missing({L"the trigger 'noted'"});         // told at once
//   Losses::note(L"'kg' has texts");                   // too, as a message and no warning
//   Losses::count(L"name", L"cut to 254 bytes");       // told by done
//   losses.done();
//
//   roads: the copy does not have the trigger 'noted'.
//   roads: 12 values of 'name' were cut to 254 bytes: the first time in row 7.
//
// Without a list nobody copies, and nothing is told. A list within one of the same name adds to that.
//
// Who writes rows one by one, as a script's cursor, is refused what does not fit. What becomes of the rest he hears, too:
//
//   Tally tally;                                       // as long as the cursor
//   { const Losses::Counted here(tally); row->Store(); }
//   for (const Tally::Told& told : tally.take()) …     // "12 values of 'price' were rounded"
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

namespace qiro {

// How often something has become of the values of a field, or of whole rows.
class Tally {
 public:
  using Row = std::function<std::int64_t()>;  // its number; empty where nobody knows
  void add(const std::wstring& field, const std::wstring& what, const Row& row = {});

  struct Told {
    std::wstring field, clause;
  };
  std::vector<Told> take();

 private:
  struct Count {
    std::wstring field;  // empty: whole rows
    std::wstring what;
    std::int64_t times, firstRow;
  };
  std::vector<Count> counts_;
};

class Losses {
 public:
  using Teller = std::function<void(const std::wstring& sentence)>;

  // Hear of losses, and of what is good to know though nothing is lost, where a list has no teller of its own: set once,
  // by who knows the running tool.
  static void tellThrough(void (*losses)(const std::wstring& sentence),
                          void (*notes)(const std::wstring& sentence) = nullptr);

  // One with a teller of its own tells its notes only where it has one for them, too.
  explicit Losses(std::wstring dataset, Teller losses = {}, Teller notes = {});
  ~Losses();
  Losses(const Losses&) = delete;
  Losses& operator=(const Losses&) = delete;

  // Knows the number of the row at hand. It is asked only for the first value of a kind that is lost.
  class Row {
   public:
    explicit Row(Tally::Row number);
    ~Row();
    Row(const Row&) = delete;
    Row& operator=(const Row&) = delete;

   private:
    Losses* const list_;
    Tally::Row outer_;
  };

  // For a look at values that the copy may yet take as they are: until its end they are read as if nobody
  // copied.
  class Unheard {
   public:
    Unheard() : Unheard(nullptr) {}
    ~Unheard();
    Unheard(const Unheard&) = delete;
    Unheard& operator=(const Unheard&) = delete;

   protected:
    explicit Unheard(Tally* rows);

   private:
    Losses* const list_;
    Tally* const rows_;
  };

  // For rows that are written one by one.
  class Counted : public Unheard {
   public:
    explicit Counted(Tally& rows) : Unheard(&rows) {}
  };

  // Whose a field of the copy is, where its rows come from several datasets: what its values lose is told of that one.
  void belongs(const std::wstring& field, const std::wstring& dataset);

  void done();  // the copy is whole: now the counts are told. Those of a copy that failed never are

  static bool areHeard();    // whether somebody copies: who must look for losses, looks only then
  static bool areCounted();  // or writes rows one by one
  // Whether they are this table's, and not those of a join or of points that are made from it.
  static bool areOf(const std::wstring& dataset);
  static void tell(const std::wstring& clause);
  static void note(const std::wstring& clause);
  static void missing(const std::vector<std::wstring>& things);
  static void count(const std::wstring& field, const std::wstring& what);
  static void countRow(const std::wstring& what);

 private:
  enum class Kind : std::uint8_t { loss, note };
  void say(const std::wstring& clause, const std::wstring& dataset, Kind kind = Kind::loss);

  const std::wstring dataset_;
  const Teller teller_, noteTeller_;
  Losses* const outer_;
  Losses& list_;  // this one, or the one around it that is about the same data
  Tally::Row row_;
  Tally counts_;
  std::map<std::wstring, std::wstring> owners_;  // of fields; others are the dataset's
  std::set<std::wstring> told_;
};

}  // namespace qiro
