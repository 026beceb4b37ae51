/*
 * Gives the bands of a raster names that cannot be confused, and leads a name back to the index of
 * its band. The constructor gathers what the file calls its bands in called_ and settles the shown
 * names in names_. find tries the numbered form first and then called_, so it also knows names
 * that were not fit to be shown.
 */
#include "platform/raster/bandnames.h"

#include <algorithm>
#include <optional>

#include "platform/base/characters.h"
#include "platform/com/answer.h"
#include "platform/os/utf8.h"

namespace qiro {
namespace {

constexpr std::wstring_view kNumbered = L"Band_";

std::wstring numbered(std::int32_t index) { return std::wstring(kNumbered) + std::to_wstring(index + 1); }

// The index of "Band_2"; nothing for other names. More than any raster has stays that.
std::optional<std::int32_t> indexIn(std::wstring_view name) {
  // Nine digits fit into 32 bits, so stoi cannot overflow on a longer number.
  constexpr std::size_t kMostDigits = 9;
  if (!equalNoCase(name.substr(0, kNumbered.size()), kNumbered)) return std::nullopt;
  name.remove_prefix(kNumbered.size());
  // "Band_0" and "Band_02" are no numbers here, so the index is not negative and each band has one
  // such name.
  const bool isNumber = !name.empty() && name.front() != L'0' &&
                        std::ranges::all_of(name, [](wchar_t c) { return c >= L'0' && c <= L'9'; });
  if (!isNumber) return std::nullopt;
  return std::stoi(std::wstring(name.substr(0, kMostDigits))) - 1;
}

}  // namespace

BandNames::BandNames(const raster::Extras& extras, std::int32_t count) {
  std::vector<std::wstring> own(static_cast<std::size_t>(count));
  for (std::size_t band = 0; band < std::min(own.size(), extras.bands.size()); ++band) {
    own[band] = fromUtf8(extras.bands[band].name);
    if (!own[band].empty()) called_[own[band]].push_back(static_cast<std::int32_t>(band));
  }
  // A second loop, because a name counts as unique only when all bands are in called_.
  for (std::int32_t band = 0; band < count; ++band) {
    const std::wstring& name = own[static_cast<std::size_t>(band)];
    const bool isItsOwn =
        !name.empty() && called_[name].size() == 1 && !indexIn(name) && name.find(L'/') == name.npos;
    names_.push_back(isItsOwn ? name : numbered(band));
  }
}

std::int32_t BandNames::find(std::wstring_view name) const {
  const auto fail = [&] {
    throw Failure{STG_E_FILENOTFOUND, L"The raster has no band '" + std::wstring(name) + L"'."};
  };
  if (const auto index = indexIn(name)) {
    if (*index >= static_cast<std::int32_t>(names_.size())) fail();
    return *index;
  }
  const auto found = called_.find(String(name));
  if (found == called_.end()) fail();
  if (found->second.size() == 1) return found->second.front();
  std::wstring all;
  // For the first and third band this lists "Band_1, Band_3", which find takes without doubt.
  for (const std::int32_t band : found->second) all += (all.empty() ? L"" : L", ") + numbered(band);
  throw Failure{kSeveralBands, L"The raster has several bands '" + std::wstring(name) +
                                   L"'. Name one of them: " + all + L"."};
}

}  // namespace qiro
