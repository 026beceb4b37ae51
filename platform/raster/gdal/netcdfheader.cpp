/*
 * Walks through the header of a NetCDF file, keeping none of it, to learn whether its lists fit
 * into the file. The mark comes first, since it sets how wide all later numbers are. Whatever is
 * read or skipped is first taken off the bytes that are left, and asking for more ends the walk.
 */
#include "platform/raster/gdal/netcdfheader.h"

#include <cstdint>
#include <fstream>
#include <iterator>

#include "platform/com/answer.h"

namespace qiro::raster {
namespace {

struct TooShort {};

class Header {
 public:
  explicit Header(const std::string& file) : file_(file, std::ios::binary | std::ios::ate) {
    // A file that cannot be opened has nothing left, and so no mark.
    left_ = file_ ? static_cast<std::uint64_t>(file_.tellg()) : 0;
    file_.seekg(0);
  }

  // The last letter of its mark tells how wide numbers are.
  bool readMark() {
    // Four bytes must be there beforehand: nobody catches TooShort around this call.
    if (left_ < 4 || number(3) != 0x434446) return false;  // "CDF"
    const std::uint64_t version = number(1);
    countWidth_ = version == 5 ? 8 : 4;
    offsetWidth_ = version == 1 ? 4 : 8;
    return version == 1 || version == 2 || version == 5;
  }

  void readLists() {
    skip(countWidth_);  // rows
    eachOfList([&] {    // dimensions
      skipName();
      skip(countWidth_);
    });
    skipAttributes();
    eachOfList([&] {  // variables
      skipName();
      skipAll(count(), countWidth_);
      skipAttributes();
      // Type, size and place of the cells: 12 bytes in version 1, 20 in version 5.
      skip(4 + countWidth_ + offsetWidth_);
    });
  }

 private:
  std::uint64_t number(int bytes) {
    take(static_cast<std::uint64_t>(bytes));
    std::uint64_t value = 0;
    for (; bytes > 0; --bytes) value = value << 8 | static_cast<std::uint8_t>(file_.get());
    return value;
  }
  std::uint64_t count() { return number(countWidth_); }
  void take(std::uint64_t bytes) {
    // Seeking beyond the end need not fail, so it is noticed here.
    if (bytes > left_) throw TooShort();
    left_ -= bytes;
  }
  void skip(std::uint64_t bytes) {
    take(bytes);
    file_.seekg(static_cast<std::streamoff>(bytes), std::ios::cur);
  }
  // Whole words of four bytes.
  void skipAll(std::uint64_t values, std::uint64_t size) {
    // Comes before the product, which could overflow otherwise.
    if (values > left_) throw TooShort();
    // A name of 5 letters fills 8 bytes.
    skip((values * size + 3) / 4 * 4);
  }
  void skipName() { skipAll(count(), 1); }
  void skipAttributes() {
    eachOfList([&] {
      constexpr std::uint8_t kSizes[] = {1, 1, 1, 2, 4, 4, 8, 1, 2, 4, 8, 8};
      skipName();
      const std::uint64_t type = number(4);
      skipAll(count(), type < std::size(kSizes) ? kSizes[type] : 1);
    });
  }
  template <class Step>
  void eachOfList(Step step) {
    skip(4);  // what it lists
    // Each step takes at least the four bytes of a name's length, so a false count runs out of
    // file.
    for (std::uint64_t left = count(); left > 0; --left) step();
  }

  std::ifstream file_;
  std::uint64_t left_ = 0;
  int countWidth_ = 4, offsetWidth_ = 4;
};

}  // namespace

bool hasOlderHeader(const std::string& file, const std::wstring& path) {
  Header header(file);
  if (!header.readMark()) return false;
  try {
    header.readLists();
  } catch (const TooShort&) {
    throw Failure{E_FAIL, L"'" + path + L"' is damaged: it announces more than it has."};
  }
  return true;
}

}  // namespace qiro::raster
