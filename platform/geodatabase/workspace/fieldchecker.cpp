// Names of fields and tables, checked against the rules of a workspace and corrected.
#include <algorithm>
#include <set>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/schema/fieldobject.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/os/utf8.h"

namespace qiro {
namespace {

// Words that SQL would read as its own.
constexpr std::wstring_view reservedWords[] = {
    L"ADD",      L"ALL",     L"ALTER",  L"AND",    L"AS",         L"BETWEEN", L"BY",      L"CASE",
    L"CHECK",    L"COLLATE", L"COLUMN", L"COMMIT", L"CONSTRAINT", L"CREATE",  L"DEFAULT", L"DELETE",
    L"DISTINCT", L"DROP",    L"ELSE",   L"ESCAPE", L"EXISTS",     L"FOREIGN", L"FROM",    L"GROUP",
    L"HAVING",   L"IN",      L"INDEX",  L"INSERT", L"INTERSECT",  L"INTO",    L"IS",      L"JOIN",
    L"LIMIT",    L"NOT",     L"NULL",   L"ON",     L"OR",         L"ORDER",   L"PRIMARY", L"REFERENCES",
    L"SELECT",   L"SET",     L"TABLE",  L"THEN",   L"TO",         L"UNION",   L"UNIQUE",  L"UPDATE",
    L"USING",    L"VALUES",  L"WHEN",   L"WHERE"};

// One field whose name had to change: the reason, and its position in the fields that were given
// to Validate, counted from 0.
class FieldError final : public Object<IFieldError> {
 public:
  FieldError(qiroFieldNameErrorType error, std::int32_t index) : error_(error), index_(index) {}
  HRESULT get_FieldError(qiroFieldNameErrorType* error) override { return answerValue(error_, error); }
  HRESULT get_FieldIndex(std::int32_t* index) override { return answerValue(index_, index); }

 private:
  qiroFieldNameErrorType error_;
  std::int32_t index_;
};

// A name after correction. The error stays qiroNoFieldError only if the name was left as it was;
// both validating methods rely on this to tell whether there is anything to report.
struct Correction {
  std::wstring name;
  qiroFieldNameErrorType error = qiroNoFieldError;
};

// How long a name may be: in letters, and in bytes where files count them.
struct Limits {
  std::size_t letters;
  std::size_t bytes = std::wstring::npos;
  // Leaves room for an ending. One number is taken from both limits, so the ending must have one
  // byte per letter, as "_12" does, and be no longer than either limit. A limit of 10 letters
  // becomes 7 for it.
  Limits less(std::size_t ending) const { return {letters - ending, bytes - ending}; }
};
// Cuts by letters first and then by bytes. The qualified call is needed because this function
// hides the one of the same name in qiro.
std::wstring_view beginningOf(std::wstring_view name, const Limits& limits) {
  return qiro::beginningOf(name.substr(0, limits.letters), limits.bytes);
}

// Applies the rules in a fixed order: characters, beginning, reserved words, length. Each step
// that changes the name notes its error.
Correction corrected(std::wstring name, const store::NameRules& rules, const Limits& longest) {
  Correction result{std::move(name)};
  std::wstring& text = result.name;
  // The first error is the one reported; later steps still correct the name.
  const auto note = [&](qiroFieldNameErrorType error) {
    if (result.error == qiroNoFieldError) result.error = error;
  };
  const bool reserved =
      std::ranges::any_of(reservedWords, [&](std::wstring_view word) { return equalNoCase(word, text); });
  // Each bad character is replaced by one underscore, so the length stays the same. If spaces are
  // invalid, "a b" becomes "a_b".
  for (wchar_t& c : text) {
    if (c < L' ' || rules.invalidCharacters.find(c) != std::wstring::npos)
      c = L'_', note(qiroInvalidCharacter);
  }
  // Comes after the replacement, which may itself have put an underscore in front. An empty name
  // becomes "F" and, where digits may not come first, "2020" becomes "F2020".
  const bool badStart =
      text.empty() || (!rules.digitFirst && ((text[0] >= L'0' && text[0] <= L'9') || text[0] == L'_'));
  if (badStart) text.insert(0, L"F"), note(qiroInvalidCharacter);
  if (rules.reservedWords && reserved) text += L"_", note(qiroSQLReservedWord);
  // The length comes last because the steps above may add letters. With a limit of 10,
  // "1234567890" grows to "F1234567890" and is cut to "F123456789".
  const std::size_t length = beginningOf(text, longest).size();
  if (text.size() > length) text.resize(length), note(qiroInvalidFieldNameLength);
  return result;
}

class FieldChecker final : public Object<IFieldChecker> {
 public:
  HRESULT putref_ValidateWorkspace(IWorkspace* workspace) override {
    const auto* own = dynamic_cast<WorkspaceObject*>(workspace);
    // Null, or a workspace of another implementation, brings back the default rules. The rules are
    // kept by value, so the workspace need not outlive this call.
    rules_ = own ? const_cast<WorkspaceObject*>(own)->store().nameRules() : store::NameRules{};
    return S_OK;
  }

  // Both outputs are optional. Corrected names do not make the call fail: it succeeds, and the
  // errors stay null if every name may stand.
  HRESULT Validate(IFields* fields, IEnumFieldError** errors, IFields** fixed) override {
    if (!fields) return E_POINTER;
    if (errors) *errors = nullptr;
    if (fixed) *fixed = nullptr;
    return answer([&] {
      std::vector<store::FieldInfo> infos = infosOf(fields);
      std::vector<Correction> corrections;
      for (const store::FieldInfo& info : infos)
        corrections.push_back(corrected(info.name, rules_, fieldLimits()));
      std::set<String, LessNoCase> taken;
      const bool hasShapes =
          std::ranges::any_of(infos, [](const auto& info) { return info.type == qiroFieldTypeGeometry; });
      const std::vector<std::wstring>& own = hasShapes ? rules_.featureFields : rules_.rowFields;
      // Names that the store uses for its own fields are closed to attributes, while the object id
      // and the geometry may bear them.
      const auto isOfStore = [&](std::size_t i, const std::wstring& name) {
        const bool isAttribute = infos[i].type != qiroFieldTypeOID && infos[i].type != qiroFieldTypeGeometry;
        return isAttribute &&
               std::ranges::any_of(own, [&](const auto& each) { return equalNoCase(each, name); });
      };
      // Names that may stay come first: no other field gets one of them.
      std::vector<std::size_t> renamed;
      // The insertion stands last in the condition, so a name that was corrected or belongs to the
      // store does not claim its place yet. With "a b" and "a_b", where spaces are invalid, the
      // second keeps "a_b" and the first becomes "a_b_1".
      for (std::size_t i = 0; i < infos.size(); ++i) {
        const auto& [name, error] = corrections[i];
        if (error != qiroNoFieldError || isOfStore(i, name) || !taken.insert(String(name)).second)
          renamed.push_back(i);
      }
      for (const std::size_t i : renamed) {
        Correction& correction = corrections[i];
        const auto isTaken = [&](const std::wstring& name) {
          return taken.contains(String(name)) || isOfStore(i, name);
        };
        // "Name", "NAME" and "name" differ in case alone, so they end as "Name", "NAME_1" and
        // "name_2". An error noted earlier is kept in preference to that of a duplicate.
        if (isTaken(correction.name)) {
          correction.name = freeName(correction.name, isTaken);
          if (correction.error == qiroNoFieldError) correction.error = qiroDuplicatedFieldName;
        }
        // Claimed at once, so that the fields still to be renamed avoid it.
        taken.insert(String(correction.name));
      }
      std::vector<ComPtr<IFieldError>> found;
      for (std::size_t i = 0; i < infos.size(); ++i) {
        const auto& [name, error] = corrections[i];
        if (error == qiroNoFieldError) continue;
        found.emplace_back(make<FieldError>(error, static_cast<std::int32_t>(i)));
        if (infos[i].alias.empty()) infos[i].alias = infos[i].name;  // the old name is still shown
        infos[i].name = name;
      }
      if (errors && !found.empty()) check(enumerate<IEnumFieldError>(std::move(found)).copyTo(errors));
      if (fixed) check(make<Fields>(infos).copyTo(fixed));
    });
  }

  HRESULT ValidateTableName(const wchar_t* name, BSTR* fixed, std::int32_t* error) override {
    if (!fixed) return E_POINTER;
    *fixed = nullptr;
    return answer([&] {
      // A null name is treated as empty and comes back as "F". Only the letters are limited here;
      // the bytes keep their default of no limit.
      Correction correction = corrected(name ? name : L"", rules_, {rules_.tableLength});
      // A name the rules count as the system's gets a prefix, and this error replaces any noted
      // before.
      if (rules_.isOfSystem(correction.name)) correction = {L"T_" + correction.name, qiroInvalidCharacter};
      if (error) *error = correction.error;
      // Empty text tells the caller that the name can be used as it is.
      return answerText(correction.error == qiroNoFieldError ? std::wstring() : correction.name, fixed);
    });
  }

 private:
  Limits fieldLimits() const { return {rules_.fieldLength, rules_.fieldBytes}; }

  // Tries "_1", "_2" and so on until a name is free, cutting the beginning so that the ending
  // fits. With a limit of 10 letters "Population" becomes "Populati_1"; from "_10" on, one letter
  // more is cut.
  template <class IsTaken>
  std::wstring freeName(const std::wstring& name, IsTaken isTaken) const {
    for (int number = 1;; ++number) {
      const std::wstring ending = L"_" + std::to_wstring(number);
      const std::wstring candidate =
          std::wstring(beginningOf(name, fieldLimits().less(ending.size()))) + ending;
      if (!isTaken(candidate)) return candidate;
    }
  }

  // Default rules apply until a workspace is set.
  store::NameRules rules_;
};
const ClassRegistration registration = registerClass<FieldChecker>(CLSID_FieldChecker, L"qiro.FieldChecker");

}  // namespace
}  // namespace qiro
