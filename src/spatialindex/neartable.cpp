/*
 * Turns near matches into table rows through an insert cursor and a transaction. For each input,
 * offered matches are either inserted at once or held until finish() inserts them, depending on
 * whether a number per input is set. The steps that write run inside tried(), which stores a
 * failure instead of throwing it. So offer() and finish() return normally after a failed insert,
 * and begin(), write() or close() reports it.
 */
#include "src/spatialindex/neartable.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <tuple>

#include "platform/text/variantvalue.h"
#include "qiro/outputs/tablefacts.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro::Geometry_index {
namespace {

// The order must match enum Field, because attach() looks up both by the same index.
constexpr const wchar_t* kNames[] = {L"IN_FID", L"NEAR_FID", L"NEAR_DIST",  L"NEAR_ZDIST", L"NEAR_X",
                                     L"NEAR_Y", L"NEAR_Z",   L"NEAR_ANGLE", L"NEAR_FC"};

bool isNearer(const NearMatch& a, const NearMatch& b) {
  return std::tie(a.distance, a.zDistance, a.id) < std::tie(b.distance, b.zDistance, b.id);
}

// Without row numbers the number is the id itself. An id that differs from its number goes out as
// a 64-bit VT_I8 value.
Variant idOf(const RowNumbers* numbers, std::int32_t number) {
  const std::int64_t id = numbers ? numbers->keyOf(RowNumber(number)) : number;
  if (id == number) return number;
  Variant large;
  large.vt = VT_I8, large.llVal = id;
  return large;
}

}  // namespace

// close() may throw the kept failure, and an exception that leaves a destructor would end the
// program.
NearTable::~NearTable() {
  const KeptError words;
  try {
    close();
  } catch (const HRESULT) {
    // Whoever wants to know closes the table himself.
  }
}

template <class Steps>
void NearTable::tried(Steps steps) {
  const HRESULT result = answer(steps);
  if (SUCCEEDED(result) || FAILED(failure_)) return;
  failure_ = result;
  // GetErrorInfo takes the words away from the thread, so they are fetched at once, before another
  // COM call can replace them.
  GetErrorInfo(0, failureWords_.out());
}

void NearTable::throwFailure() {
  // Code and words are cleared before the throw, so the same failure is not reported a second
  // time.
  const HRESULT failure = std::exchange(failure_, S_OK);
  const ComPtr<IErrorInfo> words = std::exchange(failureWords_, nullptr);
  if (SUCCEEDED(failure)) return;
  SetErrorInfo(0, words.get());
  throw failure;
}

void NearTable::open(const Output& output) {
  // For the table that is already open the rest of the output is ignored: a new count per input
  // takes effect only after close().
  if (isOpenOn(output.table)) return;
  close();
  if (!output.table) return;
  try {
    attach(output);
  } catch (...) {
    // With the table released, isOpen() answers false and a later close() has nothing to do.
    const HRESULT failure = answerException();
    const KeptError words;
    transaction_.reset();
    cursor_.reset();
    table_.reset();
    throw failure;
  }
}

void NearTable::attach(const Output& output) {
  table_ = output.table;
  for (int field = 0; field < kFields; ++field) {
    const bool isLeftOut = columns_ == Columns::plain && (field == nearZDist || field == nearZ);
    // Stays -1 for a column that is left out, and insert() then skips it.
    fields_[field] = -1;
    if (!isLeftOut) check(table_->FindField(kNames[field], &fields_[field]));
  }
  if (const auto loading = query<ITableLoadMode>(table_)) loading->put_LoadOnlyMode(VARIANT_TRUE);
  transaction_ = ComPtr<ITransactionsObject>::attach(
      new TransactionsObject(query<IDataset>(table_).get(), output.commitInterval));
  check(table_->Insert(VARIANT_TRUE, cursor_.out()));
  check(table_->CreateRowBuffer(row_.out()));
  InfoTableNoNullValues(table_.get(), row_.get());
  nearClass_ = BString(output.nearClass);
  angleFrom_ = output.angleFrom;
  perInput_ = output.perInput;
  // Counted anew for each table, but kept by close(), so rowsWritten() can still be asked
  // afterwards.
  rows_ = 0;
}

// What the cursor still holds belongs to the transaction.
void NearTable::close() {
  if (!table_) return;
  // Flush comes before commit, so that buffered rows are part of it. Each step is tried by itself,
  // and the failure is thrown last, when everything has been released.
  tried([&] { return cursor_->Flush(); });
  tried([&] { return transaction_->Commit(); });
  cursor_.reset();
  row_.reset();
  transaction_.reset();
  if (const auto loading = query<ITableLoadMode>(table_)) loading->put_LoadOnlyMode(VARIANT_FALSE);
  table_.reset();
  throwFailure();
}

void NearTable::begin() {
  throwFailure();
  kept_.clear();
}

// With 3 wanted and distances 1, 2 and 5 kept, an offer at 4 replaces the 5, and one at 6 is
// dropped.
void NearTable::offer(std::int32_t inputId, const NearMatch& match) {
  if (!table_) return;
  if (perInput_ <= 0) {
    tried([&] { insert(inputId, match, angleOf(match)); });
  } else if (kept_.size() < static_cast<std::size_t>(perInput_)) {
    kept_.push_back(match);
  } else if (const auto farthest = std::max_element(kept_.begin(), kept_.end(), isNearer);
             isNearer(match, *farthest)) {
    *farthest = match;
  }
}

double NearTable::farthestKept() const {
  const auto farthest = std::max_element(kept_.begin(), kept_.end(), isNearer);
  return farthest == kept_.end() ? 0 : farthest->distance;
}

void NearTable::finish(std::int32_t inputId) {
  if (table_) {
    tried([&] {
      // Rows come out in the order they were kept, not by distance. The first failing insert ends
      // the loop, and the remaining matches are dropped.
      for (const NearMatch& match : kept_) insert(inputId, match, angleOf(match));
    });
  }
  kept_.clear();
}

std::optional<WKSPoint> NearTable::coordinatesOf(IPoint* point) {
  if (!point) return std::nullopt;
  WKSPoint place;
  check(point->QueryCoords(&place.X, &place.Y));
  return place;
}

void NearTable::write(std::int32_t inputId, const NearMatch& match) { write(inputId, match, angleOf(match)); }

// Throws a failure left by earlier calls; its own waits for the next call that throws.
void NearTable::write(std::int32_t inputId, const NearMatch& match, double angle) {
  if (!table_) return;
  throwFailure();
  tried([&] { insert(inputId, match, angle); });
}

// Counted counterclockwise from the x axis, from the input to the near place: straight up gives
// 90, straight left 180.
double NearTable::angleOf(const NearMatch& match) const {
  if (!match.from || !(match.distance > angleFrom_)) return 0;
  const WKSPoint way = match.place - *match.from;
  return std::atan2(way.Y, way.X) * 180 / std::numbers::pi;
}

void NearTable::insert(std::int32_t inputId, const NearMatch& match, double angle) {
  constexpr std::int32_t kFlush = 1000;  // rows
  // One row buffer serves all rows, so each column present must be set every time, or it would
  // keep the value of the row before.
  const auto put = [&](Field field, const VARIANT& value) {
    if (fields_[field] >= 0) check(row_->put_Value(fields_[field], value));
  };
  // Points without one get null, or the default where the field allows no null.
  const auto putHeight = [&](Field field, double height) {
    if (fields_[field] < 0 || !std::isnan(height)) return put(field, Variant(height));
    GPFunctionBase::SetDefaultValue(row_.get(), fields_[field], true, true);
  };
  put(inFid, idOf(inputs_, inputId));
  put(nearFid, idOf(features_, match.id));
  put(nearDist, Variant(match.distance));
  putHeight(nearZDist, match.zDistance);
  put(nearX, Variant(match.place.X));
  put(nearY, Variant(match.place.Y));
  putHeight(nearZ, match.z);
  put(nearAngle, Variant(angle));
  put(nearFc, Variant(nearClass_));
  Variant id;
  check(cursor_->InsertRow(row_.get(), id.out()));
  if (++rows_ % kFlush == 0) check(cursor_->Flush());
}

}  // namespace qiro::Geometry_index
