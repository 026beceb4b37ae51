#include "platform/geodatabase/sqlite/condition.h"

#include <cwctype>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/schema/fieldobject.h"
#include "platform/geodatabase/sqlite/database.h"
#include "platform/geodatabase/sqlsyntax.h"
#include "platform/geodatabase/store/celldate.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

[[noreturn]] void refuse(std::wstring_view clause, const wchar_t* reason) {
  throw Failure{E_INVALIDARG, L"The expression '" + std::wstring(clause) + L"' is not valid: " + reason};
}

bool isNameCharacter(wchar_t c) { return std::iswalnum(static_cast<wint_t>(c)) || c == L'_' || c == L'$'; }

// Goes over an expression token by token, and copies it.
class ExpressionScanner {
 public:
  explicit ExpressionScanner(std::wstring_view clause, bool ownRowsOnly = false)
      : clause_(clause), ownRowsOnly_(ownRowsOnly) {}

  std::wstring scan() {
    while (at_ < clause_.size()) takeToken();
    if (!lists_.empty()) refuse(clause_, L"a parenthesis is not closed.");
    return std::move(result_);
  }

 private:
  void takeToken() {
    const wchar_t c = clause_[at_];
    const wchar_t next = at_ + 1 < clause_.size() ? clause_[at_ + 1] : L'\0';
    if (c == L'\'' || c == L'"' || c == L'`') {
      result_ += quotedPart(c);
    } else if (c == L'[') {
      result_ += quotedPart(L']');
    } else if (std::iswalpha(static_cast<wint_t>(c)) || c == L'_') {
      takeWord();
    } else {
      if (c == L';') refuse(clause_, L"it is more than one expression.");
      if ((c == L'-' && next == L'-') || (c == L'/' && next == L'*')) refuse(clause_, L"it has a comment.");
      if (c == L'?' || c == L':' || c == L'@' || c == L'$' || c == L'\0')
        refuse(clause_, L"it has a parameter.");
      if (c == L'(') lists_.push_back(equalNoCase(lastWord_, L"IN"));
      if (c == L')') {
        if (lists_.empty()) refuse(clause_, L"a parenthesis closes that was not opened.");
        lists_.pop_back();
      }
      if (!std::iswspace(static_cast<wint_t>(c))) lastWord_ = {};
      result_ += c;
      ++at_;
    }
  }

  // From the opening quote to behind the closing one; a doubled quote stands for itself.
  std::wstring_view quotedPart(wchar_t quote) {
    const std::size_t start = at_++;
    for (; at_ < clause_.size(); ++at_) {
      if (clause_[at_] != quote) continue;
      const bool doubled = quote != L']' && at_ + 1 < clause_.size() && clause_[at_ + 1] == quote;
      if (!doubled) return clause_.substr(start, ++at_ - start);
      ++at_;
    }
    refuse(clause_, L"a quote is not closed.");
  }

  void takeWord() {
    const std::size_t start = at_;
    while (at_ < clause_.size() && isNameCharacter(clause_[at_])) ++at_;
    const std::wstring_view word = lastWord_ = clause_.substr(start, at_ - start);
    if (ownRowsOnly_ && equalNoCase(word, L"SELECT")) refuse(clause_, L"it has a query of its own.");
    std::size_t next = at_;
    while (next < clause_.size() && std::iswspace(static_cast<wint_t>(clause_[next]))) ++next;
    const bool beforeText = next < clause_.size() && clause_[next] == L'\'';
    if (beforeText && (equalNoCase(word, L"date") || equalNoCase(word, L"timestamp"))) {
      at_ = next;
      const std::wstring_view text = quotedPart(L'\'');
      const auto date = parseDate(toUtf8(text.substr(1, text.size() - 2)));
      if (!date) refuse(clause_, L"a date is not written as yyyy-mm-dd hh:mm:ss.");
      addDate(formatDate(*date));
    } else {
      result_ += word;
    }
  }

  // The members of a list are compared as texts, whatever order they ask for: there a date stands in all
  // the forms that it may be stored in.
  void addDate(const std::string& date) {
    const auto quoted = [](std::string_view text) { return L'\'' + fromUtf8(text) + L'\''; };
    result_ += quoted(date);
    if (lists_.empty() || !lists_.back()) {
      result_ += L" COLLATE qiro_date";
      return;
    }
    if (date.ends_with(".000Z")) result_ += L", " + quoted(date.substr(0, 19) + "Z");
    if (date.ends_with("T00:00:00.000Z")) result_ += L", " + quoted(date.substr(0, 10));
  }

  std::wstring_view clause_;
  bool ownRowsOnly_;
  std::wstring result_;
  std::size_t at_ = 0;
  std::vector<bool> lists_;  // the open parentheses: whether IN stands before them
  std::wstring_view lastWord_;
};

bool isBlank(std::wstring_view text) { return text.find_first_not_of(L" \t\r\n") == std::wstring_view::npos; }

}  // namespace

std::string checkedCondition(std::wstring_view clause, bool ownRowsOnly) {
  return isBlank(clause) ? std::string() : toUtf8(ExpressionScanner(clause, ownRowsOnly).scan());
}

std::string checkedOrder(std::wstring_view clause) {
  if (isBlank(clause)) return {};
  const std::wstring scanned = ExpressionScanner(clause).scan();
  const std::wstring_view trimmed = std::wstring_view(scanned).substr(scanned.find_first_not_of(L" \t\r\n"));
  if (!equalNoCase(trimmed.substr(0, 9), L"ORDER BY "))
    refuse(clause, L"only ORDER BY can follow a condition.");
  return toUtf8(trimmed);
}

}  // namespace qiro::store

namespace qiro {

HRESULT parseWhereClause(const wchar_t* clause, IFields* fields, BSTR* parsed) {
  if (!parsed) return E_POINTER;
  *parsed = nullptr;
  return answer([&] {
    const std::string condition = store::checkedCondition(clause ? clause : L"", true);
    if (condition.empty()) return answerText(L"", parsed);
    // An empty table with the same columns finds out whether the condition is one, and over them alone.
    store::Database scratch(L"", store::Database::Mode::memory);
    std::string columns;
    for (const store::FieldInfo& field : infosOf(fields)) {
      columns += (columns.empty() ? "" : ", ") + store::identifier(field.name);
    }
    scratch.run("CREATE TABLE rows (" + columns + ")");
    scratch.prepareReading("SELECT 1 FROM rows WHERE (" + condition + ")");
    return answerText(fromUtf8(condition), parsed);
  });
}

}  // namespace qiro
