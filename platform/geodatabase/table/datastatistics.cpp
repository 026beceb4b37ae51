// Statistics and unique values of a field.
#include <algorithm>
#include <cmath>

#include "platform/com/createinstance.h"
#include "platform/com/valueobject.h"
#include "platform/geodatabase/store/valueorder.h"
#include "platform/geodatabase/table.h"

namespace qiro {
namespace {

// Running figures of the numbers handed to add(), one at a time. No value is kept, so a column of
// a million rows takes no more memory than one of ten.
class StatisticsResults final : public Object<IStatisticsResults> {
 public:
  void add(double value) {
    ++count_;
    // The first value replaces the zeros the members start with; otherwise 5 and 7 would have a
    // minimum of 0.
    minimum_ = count_ == 1 ? value : std::min(minimum_, value);
    maximum_ = count_ == 1 ? value : std::max(maximum_, value);
    sum_ += value;
    const double distance = value - mean_;  // Welford: stays exact where sums of squares would not
    mean_ += distance / count_;
    // One factor is the distance to the mean before this value, the other to the mean after it, so
    // mean_ has to change between the two lines. With 2 and then 4: distance 2, mean 3, squares 2
    // * (4 - 3) = 2, and a deviation of sqrt(2 / 2) = 1.
    squares_ += distance * (value - mean_);
  }
  HRESULT get_Count(std::int32_t* count) override { return answerValue(count_, count); }
  HRESULT get_Minimum(double* value) override { return answerValue(minimum_, value); }
  HRESULT get_Maximum(double* value) override { return answerValue(maximum_, value); }
  HRESULT get_Sum(double* value) override { return answerValue(sum_, value); }
  HRESULT get_Mean(double* value) override { return answerValue(mean_, value); }
  HRESULT get_StandardDeviation(double* value) override {
    // Divides by the count, not by one less: the rows are taken as the whole, not as a sample.
    // Without values it is 0 instead of a division by zero.
    return answerValue(count_ ? std::sqrt(squares_ / count_) : 0.0, value);
  }

 private:
  std::int32_t count_ = 0;
  double minimum_ = 0, maximum_ = 0, sum_ = 0, mean_ = 0, squares_ = 0;
};

class DataStatistics final : public Object<IDataStatistics> {
 public:
  HRESULT put_Field(const wchar_t* name) override {
    return answer([&] { field_ = name ? name : L""; });
  }
  HRESULT putref_Cursor(ICursor* cursor) override {
    cursor_ = cursor;
    // Without results, read() goes through the new cursor at the next question.
    results_.reset();
    return S_OK;
  }
  HRESULT get_Statistics(IStatisticsResults** results) override {
    return answer([&] {
      read();
      return results_.copyTo(results);
    });
  }
  HRESULT get_UniqueValues(VARIANT* values) override {
    if (!values) return E_POINTER;
    return answer([&] {
      read();
      // The elements are variants because the values may be texts as well as numbers.
      SAFEARRAY* array = SafeArrayCreateVector(VT_VARIANT, 0, static_cast<std::uint32_t>(unique_.size()));
      if (!array) throw std::bad_alloc();
      for (std::int32_t i = 0; i < static_cast<std::int32_t>(unique_.size()); ++i) {
        SafeArrayPutElement(array, &i, static_cast<const VARIANT*>(&unique_[static_cast<std::size_t>(i)]));
      }
      // What the caller's variant held is released only once the array exists, so a failure before
      // this leaves it as it was. From here on the array belongs to the caller.
      VariantClear(values);
      values->vt = VT_ARRAY | VT_VARIANT;
      values->parray = array;
    });
  }

 private:
  void read() {
    if (results_) return;
    if (!cursor_) throw Failure{E_UNEXPECTED, L"There are no rows to look at."};
    std::int32_t index = -1;
    check(cursor_->FindField(field_.c_str(), &index));
    if (index < 0) throw Failure{E_INVALIDARG, L"The rows have no field '" + field_ + L"'."};
    const auto results = make<StatisticsResults>();
    ComPtr<IRow> row;
    HRESULT result = S_OK;
    // The loop stops at whatever is not S_OK, be it the end of the rows or a failure; the check
    // behind it throws for the failure.
    while ((result = cursor_->NextRow(row.out())) == S_OK) {
      Variant value;
      check(row->get_Value(index, value.out()));
      if (value.isEmpty()) continue;
      // Texts count among the unique values only, so a field of texts has statistics with a count
      // of 0.
      if (!value.isText()) results->add(value.number());
      unique_.push_back(std::move(value));
    }
    check(result);
    // Sorting has to come first, as std::ranges::unique only compares neighbours.
    std::ranges::sort(unique_,
                      [](const Variant& a, const Variant& b) { return compareValues(a, b, true) < 0; });
    const auto repeated = std::ranges::unique(
        unique_, [](const Variant& a, const Variant& b) { return a == b && compareValues(a, b, true) == 0; });
    unique_.erase(repeated.begin(), repeated.end());
    results_ = results;
  }

  std::wstring field_;
  ComPtr<ICursor> cursor_;
  ComPtr<StatisticsResults> results_;
  std::vector<Variant> unique_;
};
const ClassRegistration statisticsRegistration =
    registerClass<DataStatistics>(CLSID_DataStatistics, L"qiro.DataStatistics");

}  // namespace
}  // namespace qiro
