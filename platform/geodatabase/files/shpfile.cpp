/*
 * Keeps a pair of files in step: one holds the records, the other an 8-byte entry for each record
 * with its offset and length, both counted in 16-bit words. Reading goes from a number to its
 * entry and from there to the bytes. Writing goes the other way, bytes first and entry last, and
 * the headers follow in `flush`. The count of records comes from the length in the index header,
 * so an added record stays unseen by others until that header is written. `refresh` takes count,
 * end and extent from the headers again.
 */
#include "platform/geodatabase/files/shpfile.h"

#include <array>
#include <fstream>

#include "platform/geodatabase/files/bytes.h"
#include "platform/geodatabase/files/shapefileparts.h"
#include "platform/os/files.h"

namespace qiro::store {
namespace {

constexpr std::int32_t kFileCode = 9994;
constexpr std::size_t kHeader = 100;
// Twice 0x7FFFFFFF, the greatest number of words that a signed 32-bit length can hold.
constexpr std::uint64_t kLargest = 0xFFFFFFFEull;  // what every program reads

// Bytes that mean nothing to others. They say that shapes with z have measures too, and that no record has
// a shape yet: the extent of such a file reads like that of a point at (0, 0).
constexpr std::string_view kMeasures = "qim", kNoShapes = "qin";
constexpr std::size_t kMeasuresAt = 4, kNoShapesAt = 8;

// Both files begin with these 100 bytes: big-endian up to the length at 24, little-endian from 28
// on, with the code at 32, the box at 36, z at 68 and measures at 84. The readers below rely on
// these places.
std::string header(std::uint64_t fileSize, std::int32_t code, const Extent& extent, bool measures) {
  std::string bytes;
  appendBig(bytes, kFileCode);
  bytes.resize(24, '\0');
  if (measures) bytes.replace(kMeasuresAt, kMeasures.size(), kMeasures);
  // An empty box is written as four zeros, so this mark alone lets `extentIn` tell it from a point
  // at (0, 0).
  if (extent.box.IsEmpty()) bytes.replace(kNoShapesAt, kNoShapes.size(), kNoShapes);
  appendBig(bytes, static_cast<std::int32_t>(static_cast<std::uint32_t>(fileSize / 2)));
  appendLittle(bytes, std::int32_t{1000});
  appendLittle(bytes, code);
  const Box box = extent.box.IsEmpty() ? Box{0, 0, 0, 0} : extent.box;
  for (const double value : {box.XMin, box.YMin, box.XMax, box.YMax}) appendLittle(bytes, value);
  for (const Range& range : {extent.z, extent.m}) {
    appendLittle(bytes, range.isEmpty() ? 0.0 : range.low);
    appendLittle(bytes, range.isEmpty() ? 0.0 : range.high);
  }
  return bytes;
}

// Three answers: an empty extent where there are no shapes, nothing where four zeros without the
// mark leave it open, and otherwise what the header says.
std::optional<Extent> extentIn(std::string_view head, std::uint32_t count) {
  if (count == 0 || head.substr(kNoShapesAt, kNoShapes.size()) == kNoShapes) return Extent{};
  const auto at = [&](std::size_t place) { return littleAt<double>(head, place); };
  const std::array sides{at(36), at(44), at(52), at(60)};
  if (sides == std::array{0.0, 0.0, 0.0, 0.0}) return {};
  return Extent{boxOfSides(sides[0], sides[1], sides[2], sides[3]), {at(68), at(76)}, {at(84), at(92)}};
}

// Files of others have a range of measures where there are any.
bool measuresIn(std::string_view head, std::int32_t code) {
  // Shapefiles write values below -1e38 for "no measure". A range of 0 to 0 in a file with z
  // counts as none too, since that is how an empty range is written.
  const auto low = littleAt<double>(head, 84), high = littleAt<double>(head, 92);
  return hasM(code) || head.substr(kMeasuresAt, kMeasures.size()) == kMeasures ||
         (hasZ(code) && low > -1e38 && high >= low && (low != 0 || high != 0));
}

std::uint64_t lengthIn(std::string_view head) {
  // Widened before it is doubled: 0x80000000 words would become 0 in 32 bits.
  return static_cast<std::uint64_t>(static_cast<std::uint32_t>(bigAt(head, 24))) * 2;
}

// Entries have a fixed size, so number 3 lies at 100 + 3 * 8 = 124.
std::uint64_t entryOf(std::uint32_t number) { return kHeader + std::uint64_t{number} * 8; }

}  // namespace

std::uint64_t ShpRecords::place(std::uint32_t number) {
  return std::uint64_t{static_cast<std::uint32_t>(bigAt(index_.read(entryOf(number), 8), 0))} * 2;
}

// The 8 bytes are the record's own header, which its length leaves out. An offset of 50 words and
// a length of 10 give (50 + 10) * 2 + 8 = 128.
std::uint64_t ShpRecords::end(std::uint32_t number) {
  const std::string_view entry = index_.read(entryOf(number), 8);
  return (std::uint64_t{static_cast<std::uint32_t>(bigAt(entry, 0))} +
          static_cast<std::uint32_t>(bigAt(entry, 4))) *
             2 +
         8;
}

// Gives the content behind the record's 8-byte header. The length is taken from the index, not
// from that header.
std::string_view ShpRecords::record(std::uint32_t number) {
  const std::string_view entry = index_.read(entryOf(number), 8);
  const auto offset = std::uint64_t{static_cast<std::uint32_t>(bigAt(entry, 0))} * 2;
  const auto bytes = std::uint64_t{static_cast<std::uint32_t>(bigAt(entry, 4))} * 2;
  constexpr std::uint64_t kCommon = 1 << 16;  // for longer ones it pays to ask whether they can be there
  if (offset < kHeader || (bytes > kCommon && offset + 8 + bytes > file_.size()))
    throw Failure{E_FAIL, L"'" + file_.path() + L"' is damaged: a shape lies outside of the file."};
  constexpr std::uint64_t kLittle = 64 << 20;  // who reads no more need not ask
  // The check goes through the whole index, so it runs once and late. When it throws, `haveRoom_`
  // stays false and the next read checks again.
  if ((read_ += bytes) > kLittle && !haveRoom_) requireRoomForAll(), haveRoom_ = true;
  return shapes_.read(offset + 8, bytes);
}

// Where all records lead to one place, a small file has shapes without end. Twice its length is more than files
// have whose records share a few places.
void ShpRecords::requireRoomForAll() const {
  FileWindow index(places_);
  std::uint64_t all = 0;
  const std::uint64_t end = places_.size();
  // Goes by the size of the index file, not by the count in its header. A piece of an entry at the
  // end is passed over.
  for (std::uint64_t at = kHeader; at + 8 <= end; at += 8)
    all += std::uint64_t{static_cast<std::uint32_t>(bigAt(index.read(at, 8), 4))} * 2;
  if (all > 2 * file_.size())
    throw Failure{E_FAIL, L"'" + file_.path() + L"' is damaged: many of its shapes lie in one place."};
}

// The room must be checked anew as well, because the files may have changed since.
void ShpRecords::forget() {
  shapes_.forget();
  index_.forget();
  read_ = 0, haveRoom_ = false;
}

ShpFile::ShpFile(const std::wstring& base, RandomFile::Mode mode)
    : shapes_(partOf(base, L".shp"), mode), index_(partOf(base, L".shx"), mode), records_(shapes_, index_) {
  // A copy, because the window it is read from ends with this line. Code and measures are read
  // here once; `refresh` leaves them as they are.
  const std::string head(FileWindow(shapes_).read(0, kHeader));
  code_ = littleAt<std::int32_t>(head, 32);
  measures_ = measuresIn(head, code_);
  refresh();
}

void ShpFile::refresh() {
  records_.forget();
  const std::string head(FileWindow(shapes_).read(0, kHeader));
  const std::string indexHead(FileWindow(index_).read(0, kHeader));
  if (bigAt(head, 0) != kFileCode || bigAt(indexHead, 0) != kFileCode)
    throw Failure{E_FAIL, L"'" + shapes_.path() + L"' is no shapefile."};
  end_ = lengthIn(head);
  const std::uint64_t indexEnd = lengthIn(indexHead);
  // A file may be longer than its header says, as after a writer that stopped before `flush`; what
  // lies behind is not counted. A shorter one has lost records.
  if (end_ < kHeader || end_ > shapes_.size() || indexEnd < kHeader || indexEnd > index_.size()) {
    throw Failure{E_FAIL, L"'" + shapes_.path() + L"' is incomplete: it is shorter than it says of itself."};
  }
  count_ = static_cast<std::uint32_t>((indexEnd - kHeader) / 8);
  extent_ = extentIn(head, count_);
}

void ShpFile::create(const std::wstring& base, std::int32_t code, bool measures) {
  for (const wchar_t* ending : {L".shp", L".shx"})
    RandomFile(base + ending, RandomFile::Mode::create).write(0, header(kHeader, code, {}, measures));
}

// The first 36 bytes are enough, as the code takes up bytes 32 to 35.
std::int32_t ShpFile::codeIn(const std::wstring& file) {
  if (fileSize(file) < static_cast<std::int64_t>(kHeader)) return 0;  // nor is it a pipe, which would wait
  std::ifstream stream(toSystemPath(file), std::ios::binary);
  char head[36] = {};
  if (!stream.read(head, sizeof head)) return 0;
  const std::string_view bytes(head, sizeof head);
  return bigAt(bytes, 0) == kFileCode ? littleAt<std::int32_t>(bytes, 32) : 0;
}

// `number` is at most `count_`. The count goes up after the write, so that `writeRecord` does not
// take a new record for a moved one.
void ShpFile::put(std::uint32_t number, std::string_view bytes) {
  if (number == count_) {
    writeRecord(number, end_, bytes);
    ++count_;
    return;
  }
  // The system writes a page whole or not at all.
  constexpr std::uint64_t kPage = 4096;
  const std::size_t before = records_.record(number).size();
  const std::uint64_t offset = records_.place(number);
  // From the first byte of the record's header to the last of its content. At offset 4000, 80
  // bytes end at 4087 in the same page, while 100 end at 4107 in the next, so that record moves.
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
  // An existing record that is written at the end leaves its old place unused, which `hasGaps`
  // looks for later.
  const bool moved = number < count_ && offset == end_;
  hasMoved_ = hasMoved_ || moved;
  end_ = std::max(end_, offset + bytes.size());
  // The extent grows but never shrinks here: the shape that was replaced still counts in it.
  extent_ = joined(extent_.value_or(Extent{}), extentOfRecord(record));
  changed_ = true;
  // Before the index leads there, the file must say that it reaches so far: the next writer goes on behind.
  if (moved) writeHeader();
  std::string entry;
  appendBig(entry, static_cast<std::int32_t>(static_cast<std::uint32_t>(offset / 2)));
  appendBig(entry, static_cast<std::int32_t>(record.size() / 2));
  // Last of all, since until now the old entry leads to the old bytes, which are still whole.
  index_.write(entryOf(number), entry);
}

// A file from its first byte to its last, in pieces that are worth a call each.
class ShpFile::NewFile {
 public:
  explicit NewFile(const std::wstring& path) : file_(path, RandomFile::Mode::create) {}

  std::uint64_t size() const { return written_ + piece_.size(); }
  // Serves both files: a record's header is its number and length, an index entry its offset and
  // length.
  void add(std::int32_t first, std::int32_t second, std::string_view rest = {}) {
    constexpr std::size_t kPiece = 1 << 20;
    appendBig(piece_, first), appendBig(piece_, second);
    piece_.append(rest);
    if (piece_.size() >= kPiece) write();
  }
  // Length and extent are known at the end, so the header is written last into the 100 bytes left
  // free for it.
  void finish(std::int32_t code, const Extent& extent, bool measures) {
    write();
    file_.write(0, header(written_, code, extent, measures));
  }

 private:
  void write() {
    file_.write(written_, piece_);
    written_ += piece_.size();
    piece_.clear();
  }

  RandomFile file_;
  std::uint64_t written_ = kHeader;
  std::string piece_;
};

void ShpFile::copyTo(const std::wstring& base, const std::function<bool(std::uint32_t)>& stays) const {
  NewFile shapes(base + L".shp"), index(base + L".shx");
  ShpRecords all = records();
  Extent extent;
  std::int32_t kept = 0;
  for (std::uint32_t number = 0; number < count_; ++number) {
    if (!stays(number)) continue;
    const std::string_view record = all.record(number);
    const auto words = static_cast<std::int32_t>(record.size() / 2);
    // Must come before the record is added, while the size of the new file is still the place
    // where the record will begin.
    index.add(static_cast<std::int32_t>(static_cast<std::uint32_t>(shapes.size() / 2)), words);
    shapes.add(++kept, words, record);
    extent = joined(extent, extentOfRecord(record));
  }
  shapes.finish(code_, extent, measures_);
  index.finish(code_, extent, measures_);
}

void ShpFile::writeHeader() { shapes_.write(0, header(end_, code_, extent_.value_or(Extent{}), measures_)); }

void ShpFile::writeIndexHeader() {
  index_.write(0, header(entryOf(count_), code_, extent_.value_or(Extent{}), measures_));
}

// The index header comes second: it makes the new records count, and by then the other header
// reaches behind them.
void ShpFile::flush(std::uint32_t count) {
  if (!changed_) return;
  if (count < count_) return cutBack(count);
  writeHeader();
  writeIndexHeader();
  changed_ = false;
}

void ShpFile::cutBack(std::uint32_t count) {
  // Records that were changed have moved behind newer ones.
  end_ = kHeader;
  // The last number need not lie last, so the ends of all that stay are compared.
  for (std::uint32_t number = 0; number < count; ++number) end_ = std::max(end_, records_.end(number));
  count_ = count;
  changed_ = false;
  // The index header goes first, so that the count drops before the records do. Both files are cut
  // after their headers, or a reader would find them shorter than they say and refuse them.
  writeIndexHeader();
  writeHeader();
  index_.cut(entryOf(count));
  shapes_.cut(end_);
}

bool ShpFile::hasGaps() const {
  if (!hasMoved_) return false;
  FileWindow index(index_);
  std::uint64_t used = 0;
  for (std::uint32_t number = 0; number < count_; ++number)
    used += std::uint64_t{static_cast<std::uint32_t>(bigAt(index.read(entryOf(number), 8), 4))} * 2 + 8;
  // With 300 bytes behind the header and 200 in use, 600 >= 600 holds: a third is unused.
  return 2 * (end_ - kHeader) >= 3 * used;
}

std::vector<std::string> ShpFile::sample(std::uint32_t number) const {
  constexpr std::size_t kBytes = 200;  // its box and its first places
  try {
    return {std::string(records().record(number).substr(0, kBytes))};
  } catch (const Failure&) {
    return {};
  }
}

}  // namespace qiro::store
