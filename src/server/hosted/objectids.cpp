#include "src/server/hosted/objectids.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "platform/com/answer.h"
#include "platform/json/events.h"
#include "platform/json/jsonobjects.h"
#include "platform/os/utf8.h"

namespace qiro {
namespace {

[[noreturn]] void refuse(const std::wstring& id) {
  throw Failure{E_INVALIDARG, L"The service has a row with the id '" + id + L"', which is no whole number."};
}

// A layer may have millions of ids: no object is made of any.
class IdReader final : public JsonEvents {
 public:
  explicit IdReader(std::size_t most) : most_(most) {}
  std::vector<std::int64_t> ids;

  bool onInteger(std::int64_t value) override { return ids.push_back(value), ids.size() <= most_; }
  bool onReal(double value) override {
    constexpr double kExact = 9007199254740992;  // from here on whole numbers are left out
    if (value != std::floor(value) || std::fabs(value) > kExact) refuse(fromUtf8(std::to_string(value)));
    return onInteger(static_cast<std::int64_t>(value));
  }
  bool onText(std::string& value) override {
    std::int64_t number = 0;
    const char* const end = value.data() + value.size();
    const auto [behind, error] = std::from_chars(value.data(), end, number);
    if (error != std::errc() || behind != end) refuse(fromUtf8(value));
    return onInteger(number);
  }
  bool onNull() override { refuse(L"null"); }
  bool onBoolean(bool value) override { refuse(value ? L"true" : L"false"); }
  bool beginObject() override { refuse(L"{}"); }
  bool onName(std::string&) override { return true; }
  bool endObject() override { return true; }
  bool beginArray() override {
    if (std::exchange(isInList_, true)) refuse(L"[]");
    return true;
  }
  bool endArray() override { return true; }

 private:
  const std::size_t most_;
  bool isInList_ = false;
};

}  // namespace

std::vector<std::int64_t> objectIdsIn(IJSONArray& ids, std::size_t most) {
  IdReader reader(most);
  std::string written;
  readJson(json::arrayText(ids, written), reader);
  return std::move(reader.ids);
}

std::vector<std::int64_t> withoutRepeats(std::vector<std::int64_t> ids) {
  std::vector<std::int64_t> sorted(ids);
  std::ranges::sort(sorted);
  if (std::ranges::adjacent_find(sorted) == sorted.end()) return ids;
  std::unordered_set<std::int64_t> seen;
  std::erase_if(ids, [&](std::int64_t id) { return !seen.insert(id).second; });
  return ids;
}

AwaitedRows::AwaitedRows(std::vector<std::int64_t> ids) : ids_(std::move(ids)) { std::ranges::sort(ids_); }

std::wstring AwaitedRows::text() const {
  std::wstring text;
  for (const std::int64_t id : ids_) text += (text.empty() ? L"" : L",") + std::to_wstring(id);
  return text;
}

bool AwaitedRows::take(std::int64_t id) {
  const bool isAwaited = std::ranges::binary_search(ids_, id);
  if (isAwaited) came_.insert(id);
  return isAwaited;
}

bool AwaitedRows::settle() {
  if (came_.empty()) return false;
  std::erase_if(ids_, [&](std::int64_t id) { return came_.contains(id); });
  came_.clear();
  return true;
}

}  // namespace qiro
