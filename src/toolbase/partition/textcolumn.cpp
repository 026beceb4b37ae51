/*
 * Pads the lines of a text column to a common width and sets columns side by side, row by row.
 * Columns of unequal height add nothing to the output.
 */
#include "qiro/toolbase/textcolumn.h"

#include <algorithm>

namespace qiro {

unsigned TextColumn::Width() const {
  int width = 0;
  for (const String& line : lines_) width = std::max(width, line.GetLength());
  return static_cast<unsigned>(width);
}

void TextColumn::GetLines(std::vector<String>& output) const {
  // The extra blank keeps neighbouring columns apart.
  const std::size_t width = Width() + 1;
  for (const String& line : lines_) {
    const std::size_t fill = width - line.view().size();
    // With a longest line of 5, a line of 3 gets 3 blanks; centred, that is 1 before and 2 after.
    const std::size_t before = alignment_ == kLeft ? 0 : alignment_ == kRight ? fill : fill / 2;
    output.emplace_back(std::wstring(before, L' ') + line.str() + std::wstring(fill - before, L' '));
  }
}

void TextColumn::GetLines(const std::vector<TextColumn>& columns, std::vector<String>& output) {
  const auto isAsHigh = [&](const TextColumn& column) {
    return column.lines_.size() == columns.front().lines_.size();
  };
  if (!std::ranges::all_of(columns, isAsHigh)) return;
  for (const TextColumn& column : columns) {
    // The first column makes the rows when there are none yet; later ones are appended to them.
    if (output.empty()) {
      column.GetLines(output);
      continue;
    }
    std::vector<String> lines;
    column.GetLines(lines);
    for (std::size_t i = 0; i < std::min(lines.size(), output.size()); ++i) output[i] += lines[i];
  }
}

}  // namespace qiro
