/*
 * Writes files of boxes, opens them as BinIndex2 and checks which ids a window finds. Files come
 * from BinIndexBuilder, or piece by piece from VFileWriter where a layout is needed that the
 * builder would not write. A file has to be finished before it is opened, and the tests of the
 * fixture use one path, so a later write replaces the earlier file. A damaged or missing file
 * counts as an empty index and not as an error, so the tests look at the number of ids found.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <set>

#include "platform/geodatabase/vfile.h"
#include "platform/geometry/geometry.h"
#include "platform/os/files.h"
#include "qiro/spatialindex/binindex2.h"
#include "src/spatialindex/binindexbuilder.h"
#include "tests/spatialindex/randomshapes.h"
#include "tests/support/environment.h"

namespace qiro {
namespace {

using Geometry_index::BinIndexBuilder;
using store::numberAt;
using store::RandomFile;

// A multiset keeps an id that is reported twice, which a set would hide. The callback always asks
// to go on, so Search has to return true, even for a file that could not be opened.
std::multiset<std::int32_t> idsIn(const BinIndex2& index, const WKSEnvelope& window) {
  std::multiset<std::int32_t> ids;
  EXPECT_TRUE(index.Search(window, [&](std::int32_t id) { return ids.insert(id), true; }));
  return ids;
}

class BinIndexTest : public testing::Test {
 protected:
  // The id of a box is its index in the vector; the tests use this to get from an id back to its
  // box.
  void write(const std::vector<WKSEnvelope>& boxes, const WKSEnvelope& extent) {
    BinIndexBuilder builder(std::make_shared<RandomFile>(path_, RandomFile::Mode::create), 7, extent);
    for (std::size_t i = 0; i < boxes.size(); ++i) builder.AddFeature(static_cast<std::int32_t>(i), boxes[i]);
    builder.Finish();
  }
  static std::vector<WKSEnvelope> randomBoxes(std::size_t count) {
    RandomShapes shapes({0, 0, 1000, 500}, 1, 1);
    std::vector<WKSEnvelope> boxes;
    for (std::size_t i = 0; i < count; ++i) {
      const WKSPoint at = shapes.place();
      // One box in fifty, beginning with the first, may be up to 300 wide and high, the others up
      // to 3.
      const double size = i % 50 ? 3 : 300;
      boxes.push_back({at.X, at.Y, at.X + shapes.between(0, size), at.Y + shapes.between(0, size)});
    }
    return boxes;
  }

  test::TemporaryFolder folder_;
  std::wstring path_ = folder_.file(L"boxes");
};

TEST_F(BinIndexTest, FindsWhatMeetsAWindowAndLittleElse) {
  for (const std::size_t count : {0U, 1U, 30U, 20000U}) {
    const std::vector<WKSEnvelope> boxes = randomBoxes(count);
    write(boxes, {0, 0, 1000, 500});
    const BinIndex2 index{FileSystemPath(path_)};
    for (const WKSEnvelope& window : randomBoxes(200)) {
      const auto ids = idsIn(index, window);
      WKSEnvelope around = window;
      // Boxes start within 1000 by 500 and reach up to 300 further, so together they span at most
      // 1300 by 800. The margin is three 255ths of that, about 15.3 by 9.4. A box that meets only
      // this margin may be found or not.
      around.Expand(3 * 1300 / 255.0, 3 * 800 / 255.0, false);
      for (std::size_t i = 0; i < boxes.size(); ++i) {
        const std::size_t found = ids.count(static_cast<std::int32_t>(i));
        if (!window.Disjoint(boxes[i])) {
          ASSERT_EQ(found, 1U);
        } else if (around.Disjoint(boxes[i])) {
          ASSERT_EQ(found, 0U);
        }
      }
    }
    EXPECT_EQ(idsIn(index, {-1e9, -1e9, 1e9, 1e9}).size(), count);
    EXPECT_TRUE(idsIn(index, {5000, 0, 5001, 1}).empty());
    EXPECT_TRUE(idsIn(index, WKSEnvelope()).empty());
  }
}

TEST_F(BinIndexTest, StopsWhenTheCallbackSaysSo) {
  write(randomBoxes(100), {});
  const BinIndex2 index{FileSystemPath(path_)};
  // A static needs no capture, so the lambda below can turn into a plain function pointer. It is
  // set to 0 separately, because a static keeps its value when the test is repeated in one
  // process.
  static int calls;
  calls = 0;
  const auto window = makeEnvelope({0, 0, 2000, 2000});
  EXPECT_FALSE(index.Search(window.get(), [](std::int32_t) { return ++calls < 3; }));
  EXPECT_EQ(calls, 3);
}

// Turns all numbers of a file round, as a machine with the other byte order writes them.
class TurnedFile {
 public:
  // Works from the end: the last 32 bytes are the foot, which tells the length of the header and
  // the count of records. The directory, a header and 16 bytes for each record, lies right before
  // it. Each number has to be read before it is turned, since `number` knows only the order in
  // which the file was written.
  explicit TurnedFile(std::string bytes) : bytes_(std::move(bytes)) {
    const std::size_t foot = bytes_.size() - 32;
    const auto number = [&](std::size_t at) { return numberAt<std::uint32_t>(bytes_, at, true); };
    const std::size_t header = number(foot + 16), records = number(foot + 20);
    const std::size_t directory = foot - header - 16 * records;
    for (std::size_t i = 0; i < records; ++i) {
      // An entry holds the place in 8 bytes, then the length and the checksum in 4 each.
      const std::size_t entry = directory + header + 16 * i, place = number(entry),
                        length = number(entry + 8);
      // The table of cells has numbers only, the others a box before each id.
      for (std::size_t at = i ? 4 : 0; at < length; at += i ? 8 : 4) turn(place + at, 4);
      // Taken over the turned bytes, as a reader sums what lies on the disk.
      const std::uint32_t sum = checksum(std::string_view(bytes_).substr(place, length));
      std::memcpy(&bytes_[entry + 12], &sum, 4);
      turn(entry, 8), turn(entry + 8, 4), turn(entry + 12, 4);
    }
    turn(directory, 4);
    for (std::size_t i = 0; i < 4; ++i) turn(directory + 4 + 8 * i, 8);
    // Turns five numbers, at 8, 12, 16, 20 and 24.
    for (std::size_t at = 8; at < 28; at += 4) turn(foot + at, 4);
    // Covers the directory and the first 28 bytes of the foot, so it can be made only when both
    // are turned.
    const std::uint32_t sum = checksum(std::string_view(bytes_).substr(directory, foot + 28 - directory));
    std::memcpy(&bytes_[foot + 28], &sum, 4);
    turn(foot + 28, 4);
  }
  const std::string& bytes() const { return bytes_; }

 private:
  static std::uint32_t checksum(std::string_view bytes) {
    std::uint32_t sum = 2166136261U;
    // FNV-1a. Without the cast a byte above 7F could be widened with its sign and change the upper
    // bits as well.
    for (const char byte : bytes) sum = (sum ^ static_cast<unsigned char>(byte)) * 16777619U;
    return sum;
  }
  void turn(std::size_t at, std::size_t size) {
    std::reverse(bytes_.begin() + static_cast<std::ptrdiff_t>(at),
                 bytes_.begin() + static_cast<std::ptrdiff_t>(at + size));
  }

  std::string bytes_;
};

TEST_F(BinIndexTest, ReadsTheOtherByteOrder) {
  write(randomBoxes(500), {});
  std::string bytes;
  ASSERT_TRUE(readFile(path_, bytes));
  // Searched after the file under its path has been replaced, so it must still answer from the old
  // content.
  const BinIndex2 native{FileSystemPath(path_)};
  ASSERT_TRUE(writeFileWhole(path_, TurnedFile(bytes).bytes()));
  const BinIndex2 turned{FileSystemPath(path_)};
  for (const WKSEnvelope& window : randomBoxes(50)) EXPECT_EQ(idsIn(turned, window), idsIn(native, window));
  EXPECT_EQ(idsIn(turned, {0, 0, 2000, 2000}).size(), 500U);
}

// Coordinates in single precision, a record that holds more than its cell says, half a pair in the table.
TEST_F(BinIndexTest, ReadsFilesOfOtherWriters) {
  store::VFileWriter file(std::make_shared<RandomFile>(path_, RandomFile::Mode::create));
  const auto bytesOf = [](auto... numbers) {
    std::string bytes;
    (store::appendNumber(bytes, numbers), ...);
    return bytes;
  };
  // Pairs of record and count, with records numbered from 1 and this table as the first. Record 2
  // is said to hold 3 but holds 4, (0, 0) is an empty cell, record 3 holds 1, and 99 is the half
  // pair.
  file.add(bytesOf(2, 3, 0, 0, 3, 1, 99));
  const std::uint32_t everywhere = 0xFFFF0000;
  file.add(bytesOf(everywhere, 1, everywhere, 2, everywhere, 3, everywhere, 4));
  // The single byte after the pair is too short for another entry and has to be passed over.
  file.add(bytesOf(everywhere, 5, std::uint8_t{1}));
  // Four floats make a header of 20 bytes, where doubles make 4 + 4 * 8 = 36.
  file.finish(0, bytesOf(0, 0.0F, 0.0F, 10.0F, 10.0F));
  const BinIndex2 index{FileSystemPath(path_)};
  EXPECT_EQ(idsIn(index, {1, 1, 2, 2}), (std::multiset<std::int32_t>{1, 2, 3, 4, 5}));
}

TEST_F(BinIndexTest, CountsDamagedFilesAsNotOpen) {
  write(randomBoxes(40), {});
  std::string bytes;
  ASSERT_TRUE(readFile(path_, bytes));
  const auto foundIn = [&](const std::string& content) {
    EXPECT_TRUE(writeFileWhole(path_, content));
    return idsIn(BinIndex2{FileSystemPath(path_)}, {-1e9, -1e9, 1e9, 1e9}).size();
  };
  // Without this the zeros below would prove nothing.
  ASSERT_EQ(foundIn(bytes), 40U);
  // A step of 7 shares no factor with 4 or 8, so in time the damage reaches each byte position
  // within a number. The exclusive or with a value other than 0 always changes the byte. The cut
  // at 0 tries an empty file.
  for (std::size_t i = 0; i < bytes.size(); i += 7) {
    std::string damaged = bytes;
    damaged[i] = static_cast<char>(damaged[i] ^ 0x41);
    ASSERT_EQ(foundIn(damaged), 0U) << "byte " << i;
    ASSERT_EQ(foundIn(bytes.substr(0, i)), 0U) << "cut at " << i;
  }
  // Cells that name records which are not there.
  struct Cell {
    std::int32_t record, count;
  };
  // The file has two records, this table and one pair. So 0, 3 and -5 name no record, 1 names the
  // table itself, and {2, 2} asks for two pairs where there is one.
  for (const Cell& cell : {Cell{0, 1}, {1, 1}, {3, 1}, {2, 2}, {-5, 9}}) {
    store::VFileWriter file(std::make_shared<RandomFile>(path_, RandomFile::Mode::create));
    file.add({reinterpret_cast<const char*>(&cell), 8});
    file.add(std::string(8, '\0'));
    file.finish(-1, std::string(36, '\0'));
    EXPECT_TRUE(idsIn(BinIndex2{FileSystemPath(path_)}, {0, 0, 0, 0}).empty()) << cell.record;
  }
  EXPECT_TRUE(BinIndex2::IndexExists(path_.c_str()));
  EXPECT_TRUE(BinIndex2::DeleteIndex(path_.c_str()));
  EXPECT_FALSE(BinIndex2::IndexExists(path_.c_str()));
  EXPECT_TRUE(idsIn(BinIndex2{FileSystemPath(path_)}, {0, 0, 0, 0}).empty());
}

}  // namespace
}  // namespace qiro
