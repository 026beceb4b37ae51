/*
 * Tells whether a file still holds the records it held before, by a few samples. learn takes them
 * together with the state of the file, and areIn reads them again only when that state has
 * changed. Up to half of the pieces of a record, and up to half of the records, may differ.
 */
#include "platform/geodatabase/store/knownrecords.h"

#include <algorithm>

namespace qiro::store {

// Sets the step, not a limit: 100 records give step 14 and 8 samples, 13 records give step 1 and
// 13 samples.
constexpr std::uint32_t kRecords = 7;  // spread over the file

bool isStillLike(const std::vector<std::string>& before, const std::vector<std::string>& now) {
  if (before.size() != now.size()) return false;
  std::size_t same = 0;
  for (std::size_t i = 0; i < now.size(); ++i) same += before[i] == now[i];
  return 2 * same >= now.size();
}

bool KnownRecords::areIn(const RecordFile& file) const {
  // Without records there is nothing to compare, and the answer is yes.
  if (records_.empty() || file.state() == state_) return true;
  const auto changed = std::ranges::count_if(records_, [&](const Record& record) {
    return !isStillLike(record.sample, file.sample(record.number));
  });
  return 2 * static_cast<std::size_t>(changed) <= records_.size();
}

bool KnownRecords::learn(const RecordFile& file) {
  const RecordFile::State now = file.state();
  if (!records_.empty() && now == state_) return false;
  state_ = now;
  records_.clear();
  const std::uint32_t step = std::max(file.count() / kRecords, 1U);
  for (std::uint32_t number = 0; number < file.count(); number += step)
    records_.push_back({number, file.sample(number)});
  return true;
}

// FNV-1a: the same in every process.
std::uint64_t KnownRecords::checksum() const {
  std::uint64_t sum = 14695981039346656037ULL;
  for (const Record& record : records_)
    for (const std::string& piece : record.sample)
      for (const char c : piece) sum = (sum ^ static_cast<unsigned char>(c)) * 1099511628211ULL;
  return sum;
}

// The record at end stays. When none are left, learn takes new ones even in the same state.
void KnownRecords::forget(std::uint32_t first, std::uint32_t end) {
  std::erase_if(records_,
                [&](const Record& record) { return record.number >= first && record.number < end; });
}

}  // namespace qiro::store
