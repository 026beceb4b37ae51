/*
 * Keeps the records of runs as named properties in the workspace, where other processes can find
 * them. A record is stored as two number arrays of equal order, partitions and deaths, which keep
 * writes and find joins again by position. The other lookups build on ids, which lists the names
 * kept for one table. In a workspace without such properties, lookups find nothing and changes do
 * nothing. Apart from that, the id of this process's own run is held in memory.
 */
#include "src/toolbase/partition/runrecord.h"

#include <algorithm>

#include "platform/com/array.h"
#include "platform/com/createinstance.h"
#include "platform/com/propertyset.h"
#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

constexpr const wchar_t* kKind = L"partition run";
constexpr const wchar_t* kPartitions = L"Partitions";
constexpr const wchar_t* kDeaths = L"Deaths";

std::vector<std::int32_t> numbersOf(IPropertySet& properties, const wchar_t* name) {
  Variant value;
  void* data = nullptr;
  check(properties.GetProperty(name, value.out()));
  // Has to be tested before parray is used, which is valid only for an array.
  if (value.vt != (VT_ARRAY | VT_I4)) throw Failure{E_FAIL, L"The record of a partitioned run is damaged."};
  std::int32_t last = -1;
  check(SafeArrayGetUBound(value.parray, 1, &last));
  check(SafeArrayAccessData(value.parray, &data));
  const auto* const first = static_cast<const std::int32_t*>(data);
  // The upper bound is inclusive: 2 means three numbers, and -1 an empty array.
  std::vector<std::int32_t> numbers(first, first + last + 1);
  SafeArrayUnaccessData(value.parray);
  return numbers;
}

void put(IPropertySet& properties, const wchar_t* name, const std::vector<std::int32_t>& numbers) {
  check(properties.SetProperty(name,
                               Variant::array(numbers.data(), static_cast<std::int32_t>(numbers.size()))));
}

String& ownRun() {
  static String id;
  return id;
}

}  // namespace

// One common partition is enough, whatever the counts of deaths.
bool RunRecord::meets(const RunRecord& other) const {
  return std::ranges::any_of(deaths, [&](const auto& each) { return other.deaths.contains(each.first); });
}

RunRecords::RunRecords(IWorkspace* workspace, const String& table)
    : kept_(query<IWorkspaceKeptProperties>(workspace)), table_(table) {}

std::vector<String> RunRecords::ids() const {
  std::vector<String> ids;
  ComPtr<IStringArray> names;
  std::int32_t count = 0;
  if (!kept_) return ids;
  check(kept_->GetNames(kKind, table_, names.out()));
  check(names->get_Count(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    BString id;
    check(names->get_Element(i, id.out()));
    ids.emplace_back(id.c_str());
  }
  return ids;
}

// A record that is removed after its id was listed is left out, because find then answers nothing.
std::vector<RunRecord> RunRecords::all() const {
  std::vector<RunRecord> records;
  for (const String& id : ids())
    if (auto record = find(id)) records.push_back(std::move(*record));
  return records;
}

bool RunRecords::contains(const String& id) const { return std::ranges::count(ids(), id) > 0; }

std::optional<RunRecord> RunRecords::find(const String& id) const {
  ComPtr<IPropertySet> properties;
  if (!kept_) return {};
  const HRESULT found = kept_->GetProperties(kKind, id, properties.out(), nullptr);
  // A missing record is an ordinary answer, so the error information is cleared lest it turn up
  // with a later failure.
  if (found == STG_E_FILENOTFOUND) return SetErrorInfo(0, nullptr), std::nullopt;
  check(found);
  RunRecord record{id, {}};
  const auto partitions = numbersOf(*properties, kPartitions), deaths = numbersOf(*properties, kDeaths);
  for (std::size_t i = 0; i < std::min(partitions.size(), deaths.size()); ++i)
    record.deaths[partitions[i]] = deaths[i];
  return record;
}

void RunRecords::keep(const RunRecord& record) {
  if (!kept_) return;
  std::vector<std::int32_t> partitions, deaths;
  // Deaths of 0 for partition 4 and 1 for partition 9 become the arrays 4, 9 and 0, 1.
  for (const auto& [partition, count] : record.deaths) {
    partitions.push_back(partition);
    deaths.push_back(count);
  }
  const auto properties = create<IPropertySet>(CLSID_PropertySet);
  put(*properties, kPartitions, partitions);
  put(*properties, kDeaths, deaths);
  check(kept_->PutProperties(kKind, record.id, table_, properties.get()));
}

void RunRecords::remove(const String& id) {
  // Null in place of the properties removes the entry.
  if (kept_) check(kept_->PutProperties(kKind, id, table_, nullptr));
}

String newRunId() {
  GUID id;
  // The text of a GUID has 38 characters with its braces, and one more ends it.
  wchar_t text[39] = {};
  check(CoCreateGuid(&id));
  StringFromGUID2(id, text, static_cast<int>(std::size(text)));
  return text;
}

const String& runOfThisProcess() { return ownRun(); }
void setRunOfThisProcess(const String& id) { ownRun() = id; }

}  // namespace qiro
