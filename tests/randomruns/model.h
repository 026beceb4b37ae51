// The plain counterpart of a table with points: maps, and conditions that are written for a search and tried on a row.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <random>
#include <string>
#include <variant>
#include <vector>

namespace qiro::test {

struct Day {
  int number = 0;  // as dates count them
  friend auto operator<=>(const Day&, const Day&) = default;
};
using Value = std::variant<int, double, std::wstring, Day>;

struct ModelRow {
  std::map<std::wstring, Value> values;  // none for a field without a value
  double x = 0, y = 0;
  friend bool operator==(const ModelRow&, const ModelRow&) = default;
};
using ModelRows = std::map<int, ModelRow>;  // by NUM, which no two rows share

enum class FieldKind { whole, real, text, day };
using ModelFields = std::map<std::wstring, FieldKind>;

struct Condition {
  std::wstring text;
  std::function<bool(int number, const ModelRow& row)> holds;
};

class Chance {
 public:
  explicit Chance(unsigned seed) : random_(seed) {}
  int below(int limit) { return std::uniform_int_distribution(0, limit - 1)(random_); }
  bool once(int in) { return below(in) == 0; }
  template <class Map>
  auto any(const Map& map) {
    return std::next(map.begin(), below(static_cast<int>(map.size())));
  }

  std::optional<Value> value(FieldKind kind);  // none now and then
  ModelRow row(const ModelFields& fields);
  Condition condition(const ModelFields& fields, int greatest, int depth = 2);

 private:
  Condition simple(const ModelFields& fields, int greatest);
  std::mt19937 random_;
};

std::wstring describe(const ModelRow& row);

}  // namespace qiro::test
