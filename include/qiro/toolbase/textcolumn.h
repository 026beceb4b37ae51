// TextColumn: lines of text that stand side by side with others.
//
//   std::vector<String> lines;
//   TextColumn::GetLines({{TextColumn::kLeft, {L"x", L"y"}}, {TextColumn::kRight, {L"10", L"200"}}}, lines);
//   // "x   10"
//   // "y  200"
#pragma once

#include <vector>

#include "platform/text/string.h"

namespace qiro {

class TextColumn {
 public:
  enum Alignment : std::int32_t { kRight = 0, kLeft = 1, kCentred = 2 };

  TextColumn(Alignment alignment, std::vector<String> lines)
      : alignment_(alignment), lines_(std::move(lines)) {}

  // Joins the columns into `output`, which is empty or has as many lines as they. Columns of different
  // heights change nothing.
  static void GetLines(const std::vector<TextColumn>& columns, std::vector<String>& output);

 private:
  unsigned Width() const;
  // Each one character longer than the longest.
  void GetLines(std::vector<String>& output) const;

  Alignment alignment_;
  std::vector<String> lines_;
};

}  // namespace qiro
