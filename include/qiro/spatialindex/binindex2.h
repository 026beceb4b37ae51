// BinIndex2: which of many boxes meet a window, from a bin index file.
//
//   const BinIndex2 index(path);
//   index.Search(window, [](std::int32_t id) { …; return true; });    // false ends the search
//
// Boxes are kept on a grid of 255 steps across the extent of the index: some that only come near the window
// are found too. A file that is missing or damaged counts as not open, and nothing is found in it. The file
// is read once; its entries then lie in a scratch file. Objects may be copied, and searched by several
// threads at once.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "platform/geometry/wks.h"
#include "platform/text/filesystempath.h"

namespace qiro {

struct IEnvelope;
namespace store {
class RandomFile;
}

class BinIndex2 {
 public:
  explicit BinIndex2(const FileSystemPath& path);
  // Of an open file; throws a Failure when it is damaged.
  explicit BinIndex2(std::shared_ptr<store::RandomFile> file);

  static bool IndexExists(const FileSystemPath& path);
  static bool DeleteIndex(const FileSystemPath& path);

  // False when the callback ended the search.
  bool Search(IEnvelope* query, bool (*callback)(std::int32_t id)) const;
  bool Search(const WKSEnvelope& query, const std::function<bool(std::int32_t id)>& callback) const;

 private:
  class Cells;
  std::shared_ptr<const Cells> cells_;  // null when not open
};

}  // namespace qiro
