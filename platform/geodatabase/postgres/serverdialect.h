// Conditions as PostgreSQL takes them, with the meaning that they have in files: LIKE is blind to letter
// case, nothing fails for a division by zero, truths are numbers.
#pragma once

#include "platform/geodatabase/postgres/serverstore.h"
#include "platform/geodatabase/postgres/tableschema.h"
#include "platform/geodatabase/store/typedcondition.h"

namespace qiro::store::postgres {

// The name that statements give to the table whose rows are searched.
inline constexpr const char* kSearched = "searched";

class ServerDialect final : public Dialect {
 public:
  // Functions that callers cannot write: the number that a text has, or begins with; what is greater than
  // every number; the quotient of whole numbers; products and quotients that may be endless; numbers and
  // dates as files write them.
  static constexpr const wchar_t* kNumberIn = L"number in";
  static constexpr const wchar_t* kNumeral = L"numeral";  // nothing for a text that is no number
  static constexpr const wchar_t* kAsWholeAs =
      L"as whole as";  // a whole number, with a point where that has one
  static constexpr const wchar_t* kBeginning = L"number before";
  static constexpr const wchar_t* kWholeBeginning = L"whole number before";
  static constexpr const wchar_t* kBeyondNumbers = L"beyond numbers";
  static constexpr const wchar_t* kWholeQuotient = L"whole quotient";
  static constexpr const wchar_t* kProduct = L"product";
  static constexpr const wchar_t* kNumeralQuotient = L"numeral quotient";  // of what kBeginning answers
  static constexpr const wchar_t* kNumberOfTruth = L"number of truth";
  static constexpr const wchar_t* kQuotient = L"quotient";
  static constexpr const wchar_t* kTextOfReal = L"text of real";
  static constexpr const wchar_t* kTextOfNumeral = L"text of numeral";  // of what kBeginning answers
  static constexpr const wchar_t* kTextOfDay = L"text of day";
  static constexpr const wchar_t* kWithZone =
      L"with zone";  // a text that is a moment, whatever it stands beside

  ServerDialect(ServerStore& store, const ServerSchema& searched) : store_(store), searched_(searched) {}

  std::string column(const std::vector<std::wstring>& name, std::span<const TableUse> around) const override;
  Form formOf(const std::vector<std::wstring>& column, std::span<const TableUse> around) const;
  TableCalled tables() const;  // that queries read
  std::string table(const std::vector<std::wstring>& name) const override;
  std::string date(const std::wstring& moment) const override;
  std::string call(std::string_view function, const std::vector<std::string>& arguments) const override;
  std::string cast(const std::string& value, CastType type) const override;
  std::string operation(Operator operation, const std::vector<std::string>& operands) const override;
  std::string truth(const std::string& value) const override { return "(" + value + ") <> 0"; }

 private:
  struct Found {
    std::string written;
    Form form;
  };
  Found find(const std::vector<std::wstring>& name, std::span<const TableUse> around) const;
  std::shared_ptr<const ServerSchema> schemaOf(const std::vector<std::wstring>& table) const;

  ServerStore& store_;
  const ServerSchema& searched_;
};

}  // namespace qiro::store::postgres
