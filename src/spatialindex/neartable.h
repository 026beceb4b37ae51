// NearTable: the rows that tell what lies near to what, for the indexes of lines and of points.
//
//   NearTable rows(NearTable::Columns::withZ);
//   rows.open({table, L"roads", 0, 3, 1000});         // the 3 nearest of each input
//   rows.begin();                                     // for each input: the matches in any order, …
//   rows.offer(inputId, {distance, nearId, nearPlace, inputPlace});
//   rows.finish(inputId);
//   rows.close();
//
// Columns are found by their names (IN_FID, NEAR_DIST, …); those that the table lacks are left out. Rows go
// through one cursor and one transaction. The first failure is kept: the next call that writes, or close(),
// throws it as a result code whose words are pending. The destructor closes and throws nothing.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "platform/com/answer.h"
#include "platform/com/comptr.h"
#include "platform/geodatabase/table.h"
#include "platform/geometry/geometry.h"
#include "platform/text/bstring.h"
#include "qiro/copying/transactions.h"
#include "qiro/spatialindex/rownumbers.h"

namespace qiro::Geometry_index {

// Runs the steps of a public call: whatever fails leaves it as a result code.
template <class Steps>
auto indexCall(Steps steps) {
  try {
    return steps();
  } catch (...) {
    throw answerException();
  }
}

struct NearMatch {
  double distance = 0;
  std::int32_t id = 0;
  WKSPoint place = {};
  std::optional<WKSPoint> from = {};  // on the input; none for what lies inside
  double zDistance = 0;
  double z = 0;
};

class NearTable {
 public:
  enum class Columns { plain, withZ };
  struct Output {
    ITable* table;
    const wchar_t* nearClass;     // for NEAR_FC
    double angleFrom;             // matches at this distance or nearer get the angle 0
    std::int32_t perInput;        // 0: all
    std::int32_t commitInterval;  // rows
  };

  explicit NearTable(Columns columns) : columns_(columns) {}
  ~NearTable();
  NearTable(const NearTable&) = delete;
  NearTable& operator=(const NearTable&) = delete;

  // Closes another table first. One that is open already stays as it is.
  void open(const Output& output);
  void close();
  bool isOpen() const { return table_ != nullptr; }
  bool isOpenOn(ITable* table) const { return isSameObject(table, table_.get()); }
  std::int32_t rowsWritten() const { return rows_; }

  // What features were numbered by, in place of their ids; null for ids.
  void setIds(const RowNumbers* inputs, const RowNumbers* features) {
    inputs_ = inputs, features_ = features;
  }

  void begin();
  // Whether as many are kept as are wanted of each input. All are, where they are written at once.
  bool isFull() const { return perInput_ <= 0 || kept_.size() == static_cast<std::size_t>(perInput_); }
  bool keepsNearest() const { return perInput_ > 0; }
  double farthestKept() const;  // 0 for none
  // Written at once, or kept while it is one of the nearest: by distance, then z distance, then id.
  void offer(std::int32_t inputId, const NearMatch& match);
  void finish(std::int32_t inputId);

  static std::optional<WKSPoint> coordinatesOf(IPoint* point);  // none for null
  void write(std::int32_t inputId, const NearMatch& match);
  void write(std::int32_t inputId, const NearMatch& match, double angle);

 private:
  enum Field { inFid, nearFid, nearDist, nearZDist, nearX, nearY, nearZ, nearAngle, nearFc, kFields };

  void attach(const Output& output);
  double angleOf(const NearMatch& match) const;  // in degrees
  void insert(std::int32_t inputId, const NearMatch& match, double angle);
  // Runs steps that write, and keeps their failure unless there is one already.
  template <class Steps>
  void tried(Steps steps);
  void throwFailure();  // once

  Columns columns_;
  const RowNumbers *inputs_ = nullptr, *features_ = nullptr;
  ComPtr<ITable> table_;
  ComPtr<ICursor> cursor_;
  ComPtr<IRowBuffer> row_;
  ComPtr<ITransactionsObject> transaction_;
  std::array<std::int32_t, kFields> fields_{};
  BString nearClass_;
  double angleFrom_ = 0;
  std::int32_t perInput_ = 0;
  std::int32_t rows_ = 0;
  std::vector<NearMatch> kept_;
  HRESULT failure_ = S_OK;
  ComPtr<IErrorInfo> failureWords_;
};

}  // namespace qiro::Geometry_index
