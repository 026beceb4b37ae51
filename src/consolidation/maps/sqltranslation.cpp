/*
 * Rewrites an SQL text from the dialect of one workspace into that of another, in two passes.
 * translatedQuery asks both workspaces for their special characters and first exchanges the signs
 * around names and the wildcards of LIKE, a pass that is left out where the two agree. Then it
 * exchanges the names of functions. Both passes walk the text with a Scanner, whose state tells
 * names and quoted texts from the rest and has to be asked once for each character it stops at.
 */
#include "src/consolidation/maps/sqltranslation.h"

#include <algorithm>
#include <vector>

#include "platform/com/errorinfo.h"
#include "platform/geodatabase/sqlsyntax.h"
#include "platform/text/bstring.h"

namespace qiro::consolidation {
namespace {

// 0 for a sign that the database does not have.
struct Signs {
  wchar_t quote = 0, namePrefix = 0, nameSuffix = 0, escapePrefix = 0, escapeSuffix = 0, many = 0, single = 0;

  explicit Signs(ISQLSyntax* syntax) {
    const KeptError quiet;
    // A call that fails and an empty answer both give 0, which the comparisons further down take
    // as no sign.
    const auto sign = [&](qiroSQLSpecialCharacters which) {
      BString text;
      return SUCCEEDED(syntax->GetSpecialCharacter(which, text.out())) && !text.IsEmpty() ? text.view()[0]
                                                                                          : wchar_t(0);
    };
    quote = L'\'';
    namePrefix = sign(qiroSQLDelimitedIdentifierPrefix), nameSuffix = sign(qiroSQLDelimitedIdentifierSuffix);
    escapePrefix = sign(qiroSQLEscapeKeyPrefix), escapeSuffix = sign(qiroSQLEscapeKeySuffix);
    many = sign(qiroSQLWildcardManyMatch), single = sign(qiroSQLWildcardSingleMatch);
  }
  // The escape signs are not compared: a difference in them alone starts no rewriting.
  bool agreesWith(const Signs& other) const {
    return many == other.many && single == other.single && namePrefix == other.namePrefix &&
           nameSuffix == other.nameSuffix;
  }
};

// Goes over a query. What stands in texts and in names with signs around them is told apart from the rest.
class Scanner {
 public:
  Scanner(std::wstring_view query, const Signs& from) : query_(query), from_(from) {}
  enum class Place { outside, nameBegins, nameEnds, inside };

  bool atEnd() const { return at_ >= query_.size(); }
  wchar_t character() const { return query_[at_]; }
  std::size_t at() const { return at_; }
  std::wstring_view rest() const { return query_.substr(at_); }
  // Moves the state on while it answers: a second call at the quote that opens a text would close
  // it again. A doubled quote within a text closes and reopens it, so what follows is still
  // inside.
  Place place() {
    const wchar_t c = character();
    // The end is looked for before the beginning, since both can be the same sign, as in "NAME".
    // The test of c itself keeps a missing sign, 0, from matching.
    if (inName_) return c == from_.nameSuffix && c ? (inName_ = false, Place::nameEnds) : Place::inside;
    if (inText_) return inText_ = c != from_.quote, Place::inside;
    if (c == from_.namePrefix && c) return inName_ = true, Place::nameBegins;
    if (c == from_.quote && c) return inText_ = true, Place::inside;
    return Place::outside;
  }
  void skip(std::size_t count = 1) { at_ += count; }

 private:
  const std::wstring_view query_;
  const Signs& from_;
  std::size_t at_ = 0;
  bool inName_ = false, inText_ = false;
};

// Where the pattern behind LIKE begins, counted from the blank before the word; 0 for none.
std::size_t patternAfterLike(std::wstring_view text, wchar_t quote) {
  if (text.size() < 6 || !String(text.substr(0, 6)).StartsWithNoCase(L" like ")) return 0;
  const std::size_t start = text.find_first_not_of(L' ', 6);
  // In " LIKE 'A*'" the quote stands at 6, and the result is 7, the place of the A.
  return start != std::wstring_view::npos && text[start] == quote ? start + 1 : 0;
}

// The pattern up to its end, with the quote that closes it.
std::wstring translatedPattern(std::wstring_view pattern, const Signs& from, const Signs& to) {
  std::wstring result;
  bool escaped = false;
  for (const wchar_t c : pattern) {
    const bool isWildcard = c == from.many || c == from.single;
    const wchar_t other = c == from.many ? to.many : to.single;
    // Tested before the escape, so a quote ends the pattern even behind an escape sign.
    if (c == from.quote) return result + c;
    if (escaped) {
      // Without a suffix sign the escape covers a single character; with one it lasts until that
      // sign.
      escaped = from.escapeSuffix && c != from.escapeSuffix;
      result += c;
    } else if (c == from.escapePrefix) {
      escaped = true;
      result += c;
    } else if (isWildcard) {
      // A wildcard that the target has no counterpart for stays as it was.
      result += other ? other : c;
    } else if ((c == to.many || c == to.single) && to.escapePrefix) {
      result += to.escapePrefix;
      result += c;
      if (to.escapeSuffix) result += to.escapeSuffix;
    } else {
      result += c;
    }
  }
  return result;
}

std::wstring withSignsOf(const Signs& to, const Signs& from, std::wstring_view query) {
  std::wstring result;
  for (Scanner scan(query, from); !scan.atEnd(); scan.skip()) {
    const wchar_t c = scan.character();
    const auto place = scan.place();
    if (place == Scanner::Place::nameBegins && to.namePrefix) {
      result += to.namePrefix;
    } else if (place == Scanner::Place::nameEnds && to.nameSuffix) {
      result += to.nameSuffix;
    } else if (const std::size_t start =
                   place == Scanner::Place::outside ? patternAfterLike(scan.rest(), from.quote) : 0) {
      const std::wstring_view pattern = scan.rest().substr(start);
      result += std::wstring(scan.rest().substr(0, start)) + translatedPattern(pattern, from, to);
      // Stops on the closing quote, which the loop then steps over. In "[NAME] LIKE 'A*'" the
      // blank is at 6, start is 7 and the quote is 2 into the pattern: 6 + 9 = 15, the last
      // character. An unclosed pattern ends beyond the text, which atEnd allows for.
      scan.skip(start + std::min(pattern.find(from.quote), pattern.size()));
    } else {
      result += c;
    }
  }
  return result;
}

struct FunctionNames {
  std::wstring from, to;
};
std::vector<FunctionNames> functionsThatDiffer(ISQLSyntax* source, ISQLSyntax* target) {
  std::vector<FunctionNames> result;
  const auto nameIn = [](ISQLSyntax* syntax, qiroSQLFunctionName function) {
    BString name;
    syntax->GetFunctionName(function, name.out());
    return std::wstring(name.view());
  };
  for (const auto function : {qiroSQLUpper, qiroSQLLower}) {
    const FunctionNames names{nameIn(source, function), nameIn(target, function)};
    // A function that one side cannot name, or that both name alike, needs no exchange.
    if (!names.from.empty() && !names.to.empty() && names.from != names.to) result.push_back(names);
  }
  return result;
}

// A call begins the text, or stands behind a blank or a parenthesis.
std::wstring withFunctions(const std::vector<FunctionNames>& functions, const Signs& from,
                           std::wstring_view query) {
  std::wstring result;
  for (Scanner scan(query, from); !scan.atEnd(); scan.skip()) {
    const bool canBegin = scan.at() == 0 || query[scan.at() - 1] == L' ' || query[scan.at() - 1] == L'(';
    // Asked at each stop, also where no call can begin, or the scanner would lose track of the
    // quotes.
    const bool isOutside = scan.place() == Scanner::Place::outside;
    const auto isCalled = [&](const FunctionNames& names) {
      // Blanks may stand before the parenthesis: UPPER (NAME) is a call, while UPPERCASE(NAME) is
      // none of UPPER.
      const std::size_t next = scan.rest().find_first_not_of(L' ', names.from.size());
      return String(scan.rest()).StartsWithNoCase(names.from) && next != std::wstring_view::npos &&
             scan.rest()[next] == L'(';
    };
    const auto called = std::ranges::find_if(functions, isCalled);
    if (!canBegin || !isOutside || called == functions.end()) {
      result += scan.character();
    } else {
      result += called->to;
      // One less than the name, as the loop itself steps over the last letter.
      scan.skip(called->from.size() - 1);
    }
  }
  return result;
}

}  // namespace

String translatedQuery(const String& query, IWorkspace* source, IWorkspace* target, bool leaveIdentifiers) {
  if (query.IsEmpty() || isSameObject(source, target)) return query;
  const auto before = qiro::query<ISQLSyntax>(source), now = qiro::query<ISQLSyntax>(target);
  if (!before || !now) return query;  // as folders: nobody knows what would have to change
  const Signs own(before.get());
  Signs from = own, to(now.get());
  // Without these signs the first pass sees no names and copies their signs like other characters.
  // `own` still has them for the search for functions.
  if (leaveIdentifiers) from.namePrefix = from.nameSuffix = to.namePrefix = to.nameSuffix = 0;
  const std::wstring translated = from.agreesWith(to) ? query.str() : withSignsOf(to, from, query.view());
  return String(withFunctions(functionsThatDiffer(before.get(), now.get()), own, translated));
}

}  // namespace qiro::consolidation
