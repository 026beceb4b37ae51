#include "platform/geodatabase/store/conditioncost.h"

#include <algorithm>

#include "platform/com/answer.h"
#include "platform/geodatabase/store/conditionfunctions.h"

namespace qiro::store {
namespace {

using Kind = Expression::Kind;

constexpr int kMostParts = 2000;     // that are worked out for each row
constexpr int kMostSearched = 1000;  // letters that are looked for in others
constexpr double kMostFields = 64, kMostLetters = 1 << 20;

[[noreturn]] void refuse(const std::wstring& what) {
  throw Failure{E_ACCESSDENIED, L"A condition of a client " + what + L"."};
}

// The most that a value can be: so many times the longest field, and so many letters.
struct Length {
  double fields = 0, letters = 0;

  Length operator+(const Length& more) const { return {fields + more.fields, letters + more.letters}; }
  Length operator*(double times) const { return {fields * times, letters * times}; }
};
constexpr Length kNumber{0, 25};

class Cost {
 public:
  explicit Cost(bool isAllOfClient) : isAllOfClient_(isAllOfClient) {}

  // Fields belong to whoever has written what is done with them.
  Length of(const Expression& value, bool isAroundLimited = true) {
    const bool isConstant = value.kind >= Kind::null && value.kind <= Kind::now;
    const bool isLimited = value.kind == Kind::column ? isAroundLimited : isOfClient(value);
    if (!isConstant && isLimited && ++parts_ > kMostParts)
      refuse(L"has " + std::to_wstring(kMostParts) +
             L" parts at most that are worked out for each row; numbers and texts behind IN do not count");
    std::vector<Length> parts;
    for (const Expression& part : value.parts) parts.push_back(of(part, isLimited));
    const Length length = made(value, parts);
    if (isLimited && (length.fields > kMostFields || length.letters > kMostLetters))
      refuse(L"makes no values that are many times as long as those of the table");
    return length;
  }

 private:
  // Also the tool's own LIKE, with a text of his.
  bool isOfClient(const Expression& value) const {
    return isAllOfClient_ || value.isOfClient || std::ranges::any_of(value.parts, [](const Expression& part) {
             return part.kind == Kind::text && part.isOfClient;
           });
  }

  Length made(const Expression& value, const std::vector<Length>& parts) {
    Length all;
    for (const Length& part : parts) all = all + part;
    switch (value.kind) {
      case Kind::text:
        return {0, static_cast<double>(value.text.size())};
      case Kind::column:
        return {1, 0};
      case Kind::call:
        return called(value, parts, all);
      case Kind::operation:
        if (value.operation == Operator::like) search(value, behindStart(value.parts[1], parts[1]));
        if (value.operation == Operator::glob) search(value, parts[1]);
        return value.operation == Operator::joined || value.operation >= Operator::noCase ? all : kNumber;
      case Kind::cast:
      case Kind::choice:
      case Kind::match:
        return all + kNumber;
      default:
        return kNumber;
    }
  }

  Length called(const Expression& call, const std::vector<Length>& parts, const Length& all) {
    const ConditionFunction& function = functionOf(call);
    if (function.searches && parts.size() > 1) search(call, parts[1]);
    if (parts.size() == 3 && function.searches) {  // and puts the third in its place
      const double old = static_cast<double>(std::max<std::size_t>(call.parts[1].text.size(), 1));
      return parts[2].fields > 0 ? parts[0] * (2 * kMostFields)
                                 : parts[0] * std::max(parts[2].letters / old, 1.0);
    }
    return function.letters > 0 ? all * function.letters : kNumber;
  }

  // What stands before the first % of a LIKE is compared once. Of a field it compares no more than so many letters with
  // each: see sqlite/letterfunctions.cpp.
  static Length behindStart(const Expression& pattern, const Length& length) {
    constexpr double ofField = 100;
    if (pattern.kind != Kind::text) return {0, length.letters + ofField * length.fields};
    return {
        0, static_cast<double>(pattern.text.size() - std::min(pattern.text.find(L'%'), pattern.text.size()))};
  }

  // Each letter may be compared with all of these.
  void search(const Expression& searching, const Length& wanted) {
    if (!isOfClient(searching)) return;
    searched_ += wanted.letters;
    if (wanted.fields > 0 || searched_ > kMostSearched)
      refuse(L"looks for texts of its own in others, and for " + std::to_wstring(kMostSearched) +
             L" letters in all");
  }

  const bool isAllOfClient_;
  int parts_ = 0;
  double searched_ = 0;
};

}  // namespace

void refuseCostly(const Expression& condition) { Cost(true).of(condition); }
void refuseCostlyOfClient(const Expression& condition) { Cost(false).of(condition); }

}  // namespace qiro::store
