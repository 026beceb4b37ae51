/*
 * Reads and writes a file of numbered records with its directory at the end: records, the user's
 * header, an entry of 16 bytes for each record, then a foot of 32 bytes. VFile starts at the foot,
 * finds the directory from it and keeps the entries, by which ReadRecord fetches single records.
 * VFileWriter appends records and remembers their entries; finish comes last, as it writes the
 * directory and foot that a reader needs.
 */
#include "platform/geodatabase/vfile.h"

#include <limits>

#include "platform/com/answer.h"

namespace qiro::store {
namespace {

constexpr std::string_view kMark = "QIROREC1";
constexpr std::size_t kFoot = 32, kEntry = 16;
constexpr std::size_t kLargest = std::numeric_limits<std::int32_t>::max();

constexpr std::uint32_t kFirstSum = 2166136261U;
// Given an earlier sum it goes on from there, so directory and foot are summed as if they were one
// text.
std::uint32_t checksum(std::string_view bytes, std::uint32_t sum = kFirstSum) {
  for (const char byte : bytes) sum = (sum ^ static_cast<unsigned char>(byte)) * 16777619U;
  return sum;
}

}  // namespace

VFile::VFile(std::shared_ptr<RandomFile> file) : file_(std::move(file)), window_(*file_) {
  const auto require = [&](bool sound) {
    if (!sound) throw Failure{E_FAIL, L"'" + file_->path() + L"' is no record file, or it is damaged."};
  };
  const std::uint64_t size = file_->size();
  require(size >= kFoot);
  const std::string foot(window_.read(size - kFoot, kFoot));
  // The 1 at offset 8 tells the byte order: if it is not 1 as this machine reads it, all numbers
  // are read the other way round, and it must be 1 then.
  native_ = numberAt<std::int32_t>(foot, 8, true) == 1;
  const auto number = [&](std::size_t offset) { return numberAt<std::int32_t>(foot, offset, native_); };
  userType_ = number(12);
  const std::int32_t headerLength = number(16), records = number(20);
  require(foot.starts_with(kMark) && number(8) == 1 && headerLength >= 0 && records >= 0);
  const std::uint64_t length =
      static_cast<std::uint64_t>(headerLength) + static_cast<std::uint64_t>(records) * kEntry;
  require(length <= size - kFoot);

  // Records end here: of 1000 bytes with a header of 10 and 3 records, at 1000 - 32 - 58 = 910.
  const std::uint64_t end = size - kFoot - length;
  const std::string directory(window_.read(end, length));
  require(checksum(std::string_view(foot).substr(0, kFoot - 4), checksum(directory)) ==
          numberAt<std::uint32_t>(foot, kFoot - 4, native_));
  userHeader_ = directory.substr(0, static_cast<std::size_t>(headerLength));
  records_.reserve(static_cast<std::size_t>(records));
  for (std::size_t at = userHeader_.size(); at < length; at += kEntry) {
    const VFileRecord record{numberAt<std::uint64_t>(directory, at, native_),
                             numberAt<std::uint32_t>(directory, at + 8, native_),
                             numberAt<std::uint32_t>(directory, at + 12, native_)};
    // Place is compared first, so that the subtraction cannot wrap; a sum of both could.
    require(record.place <= end && record.length <= end - record.place);
    records_.push_back(record);
  }
}

std::string_view VFile::ReadRecord(std::size_t number) {
  const VFileRecord& record = records_.at(number);
  const std::string_view bytes = window_.read(record.place, record.length);
  // Opening checks only directory and foot; a record's own bytes are checked at each reading.
  if (checksum(bytes) != record.checksum)
    throw Failure{E_FAIL, L"'" + file_->path() + L"' has a damaged record."};
  return bytes;
}

void VFileWriter::add(std::string_view record) {
  records_.emplace_back();
  replace(records_.size() - 1, record);
}

void VFileWriter::replace(std::size_t number, std::string_view record) {
  if (record.size() > kLargest || records_.size() > kLargest)
    throw Failure{E_FAIL, L"'" + file_->path() + L"' cannot hold so many records, or so long ones."};
  // The place counts what still waits to be written, so it must be taken before write() changes
  // either number. Bytes of a replaced record stay in the file, but no entry leads to them.
  records_.at(number) = {place_ + pending_.size(), static_cast<std::uint32_t>(record.size()),
                         checksum(record)};
  write(record);
}

void VFileWriter::finish(std::int32_t userType, std::string_view userHeader) {
  std::string directory(userHeader);
  for (const VFileRecord& record : records_) appendNumber(directory, record);
  std::string foot(kMark);
  for (const std::size_t number : {std::size_t{1}, static_cast<std::size_t>(userType), userHeader.size(),
                                   records_.size(), std::size_t{0}})
    appendNumber(foot, static_cast<std::int32_t>(number));
  // Stands at offset 28, behind the mark and five numbers, and covers all before it.
  appendNumber(foot, checksum(foot, checksum(directory)));
  write(directory);
  write(foot);
  flush();
}

// Many small records make one write.
void VFileWriter::write(std::string_view bytes) {
  constexpr std::size_t kPending = 1 << 18;
  pending_.append(bytes);
  if (pending_.size() >= kPending) flush();
}

void VFileWriter::flush() {
  file_->write(place_, pending_);
  place_ += pending_.size();
  pending_.clear();
}

}  // namespace qiro::store
