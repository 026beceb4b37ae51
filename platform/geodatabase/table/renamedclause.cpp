#include "platform/geodatabase/renamedclause.h"

#include "platform/com/answer.h"
#include "platform/geodatabase/store/condition.h"
#include "platform/os/utf8.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

class Renaming final : public store::Dialect {
 public:
  explicit Renaming(const NewFieldName& newName) : newName_(newName) {}
  std::string column(const std::vector<std::wstring>& name,
                     std::span<const store::TableUse> around) const override {
    // Inside of a query fields may be those of its own tables.
    std::wstring whole;
    for (const std::wstring& part : name) whole += (whole.empty() ? L"" : L".") + part;
    const std::vector<std::wstring> renamed = around.empty() ? newName_(whole) : std::vector<std::wstring>();
    if (renamed.empty()) return Dialect::column(name, around);
    std::wstring now;
    for (const std::wstring& part : renamed) now += (now.empty() ? L"" : L".") + part;
    isChanged = isChanged || !equalNoCase(whole, now);
    return Dialect::column(renamed, around);
  }
  mutable bool isChanged = false;

 private:
  const NewFieldName& newName_;
};

}  // namespace

HRESULT renameFieldsInClause(const wchar_t* clause, const NewFieldName& newName, BSTR* renamed) {
  if (!renamed) return E_POINTER;
  *renamed = nullptr;
  return answer([&] {
    const Renaming dialect(newName);
    const std::string written = sqlOf(store::parsedCondition(clause ? clause : L""), dialect);
    return answerText(dialect.isChanged ? fromUtf8(written) : std::wstring(clause ? clause : L""), renamed);
  });
}

}  // namespace qiro
