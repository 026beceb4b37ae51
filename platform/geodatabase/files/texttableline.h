// The lines of a text table, cut into their values, one after the other:
//
//   TextTableLine line(';');
//   for (std::size_t length; (length = line.cut(text, true)) > 0; text.remove_prefix(length))
//     for (const TextTableLine::Value& value : line.values()) …
//
// Quotes stand around a whole value, "Mainz; Rhein", with separators and line ends of its own: elsewhere they are
// letters, as in 5" pipe, and so is one that nothing closes. Blanks around a value are the separators'. CR ends a line
// as well as LF.
#pragma once

#include <deque>
#include <string>
#include <string_view>
#include <vector>

namespace qiro::store {

class TextTableLine {
 public:
  struct Value {
    std::string_view text;
    bool isQuoted = false;
  };

  explicit TextTableLine(char separator);  // 0: all of a line is one value

  // How long the first line of the text is, with its end. 0: there is none, or more of it may come behind a text that is
  // not the last one.
  std::size_t cut(std::string_view text, bool isLast);
  // None in an empty line. Good until the next cut, as long as the text is there. No table has more than kMost + 1.
  const std::vector<Value>& values() const { return values_; }

 private:
  const char* addPlain(const char* at, const char* end);
  const char* addQuoted(const char* at, const char* end, bool isLast);
  void add(Value value);
  bool isStop(char c) const { return stops_[static_cast<unsigned char>(c)]; }

  const char separator_;
  bool stops_[256] = {};  // what ends a value
  std::vector<Value> values_;
  std::deque<std::string> written_;  // those that do not stand in the text as they are
};

}  // namespace qiro::store
