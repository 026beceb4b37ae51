#include "platform/geodatabase/files/shpfile.h"

#include "platform/geodatabase/files/bytes.h"

namespace qiro::store {
namespace {

constexpr std::int32_t kFileCode = 9994;
constexpr std::size_t kHeader = 100;
constexpr std::uint64_t kLargest = 0xFFFFFFFEull;  // what every program reads

// Bytes that mean nothing to others: they say that shapes with z have measures too.
constexpr std::string_view kMeasures = "qim";

std::string header(std::uint64_t fileSize, std::int32_t code, const Box& extent, bool measures) {
  std::string bytes;
  appendBig(bytes, kFileCode);
  if (measures) bytes += kMeasures;
  bytes.resize(24, '\0');
  appendBig(bytes, static_cast<std::int32_t>(static_cast<std::uint32_t>(fileSize / 2)));
  appendLittle(bytes, std::int32_t{1000});
  appendLittle(bytes, code);
  const Box box = extent.empty() ? Box{0, 0, 0, 0} : extent;
  for (const double value : {box.minX, box.minY, box.maxX, box.maxY, 0.0, 0.0, 0.0, 0.0})
    appendLittle(bytes, value);
  return bytes;
}

// Files of others have a range of measures where there are any.
bool measuresIn(std::string_view head, std::int32_t code) {
  const auto low = littleAt<double>(head, 84), high = littleAt<double>(head, 92);
  return hasM(code) || head.substr(4, kMeasures.size()) == kMeasures ||
         (hasZ(code) && low > -1e38 && high >= low && (low != 0 || high != 0));
}

std::uint64_t lengthIn(std::string_view head) {
  return static_cast<std::uint64_t>(static_cast<std::uint32_t>(bigAt(head, 24))) * 2;
}

}  // namespace

ShpFile::ShpFile(const std::wstring& base, RandomFile::Mode mode)
    : shapes_(base + L".shp", mode), index_(base + L".shx", mode) {
  refresh();
}

void ShpFile::refresh() {
  shapes_.forget();
  index_.forget();
  const std::string head(shapes_.read(0, kHeader));
  const std::string indexHead(index_.read(0, kHeader));
  if (bigAt(head, 0) != kFileCode || bigAt(indexHead, 0) != kFileCode)
    throw Failure{E_FAIL, L"'" + shapes_.path() + L"' is no shapefile."};
  code_ = littleAt<std::int32_t>(head, 32);
  measures_ = measuresIn(head, code_);
  end_ = lengthIn(head);
  const std::uint64_t indexEnd = lengthIn(indexHead);
  if (end_ < kHeader || end_ > shapes_.size() || indexEnd < kHeader || indexEnd > index_.size()) {
    throw Failure{E_FAIL, L"'" + shapes_.path() + L"' is incomplete: it is shorter than it says of itself."};
  }
  count_ = static_cast<std::uint32_t>((indexEnd - kHeader) / 8);
  extent_ = {};
  if (count_ > 0) {
    extent_ = {littleAt<double>(head, 36), littleAt<double>(head, 44), littleAt<double>(head, 52),
               littleAt<double>(head, 60)};
  }
}

void ShpFile::create(const std::wstring& base, std::int32_t code, bool measures) {
  for (const wchar_t* ending : {L".shp", L".shx"})
    RandomFile(base + ending, RandomFile::Mode::create).write(0, header(kHeader, code, {}, measures));
}

std::string_view ShpFile::record(std::uint32_t number) {
  const std::string_view entry = index_.read(kHeader + std::uint64_t{number} * 8, 8);
  const auto offset = std::uint64_t{static_cast<std::uint32_t>(bigAt(entry, 0))} * 2;
  const auto bytes = std::uint64_t{static_cast<std::uint32_t>(bigAt(entry, 4))} * 2;
  if (offset < kHeader || offset + 8 + bytes > shapes_.size())
    throw Failure{E_FAIL, L"'" + shapes_.path() + L"' is damaged: a shape lies outside of the file."};
  return shapes_.read(offset + 8, bytes);
}

void ShpFile::put(std::uint32_t number, std::string_view bytes) {
  if (number == count_) {
    writeRecord(number, end_, bytes);
    ++count_;
    return;
  }
  // The system writes a page whole or not at all.
  constexpr std::uint64_t kPage = 4096;
  const std::size_t before = record(number).size();
  const auto offset = std::uint64_t{static_cast<std::uint32_t>(
                          bigAt(index_.read(kHeader + std::uint64_t{number} * 8, 8), 0))} *
                      2;
  const bool atOneGo = offset / kPage == (offset + 8 + bytes.size() - 1) / kPage;
  writeRecord(number, before == bytes.size() && atOneGo ? offset : end_, bytes);
}

void ShpFile::writeRecord(std::uint32_t number, std::uint64_t offset, std::string_view record) {
  if (offset + record.size() + 8 > kLargest)
    throw Failure{E_FAIL, L"'" + shapes_.path() + L"' is full: shapefiles hold no more than 4 GB."};
  std::string bytes;
  appendBig(bytes, static_cast<std::int32_t>(number + 1));
  appendBig(bytes, static_cast<std::int32_t>(record.size() / 2));
  bytes.append(record);
  shapes_.write(offset, bytes);
  const bool moved = number < count_ && offset == end_;
  end_ = std::max(end_, offset + bytes.size());
  extent_ = joined(extent_, boxOfRecord(record));
  changed_ = true;
  // Before the index leads there, the file must say that it reaches so far: the next writer goes on behind.
  if (moved) writeHeader();
  std::string entry;
  appendBig(entry, static_cast<std::int32_t>(static_cast<std::uint32_t>(offset / 2)));
  appendBig(entry, static_cast<std::int32_t>(record.size() / 2));
  index_.write(kHeader + std::uint64_t{number} * 8, entry);
}

void ShpFile::writeHeader() { shapes_.write(0, header(end_, code_, extent_, measures_)); }

void ShpFile::flush(std::uint32_t count) {
  if (!changed_) return;
  count_ = count;
  writeHeader();
  index_.write(0, header(kHeader + std::uint64_t{count_} * 8, code_, extent_, measures_));
  changed_ = false;
}

}  // namespace qiro::store
