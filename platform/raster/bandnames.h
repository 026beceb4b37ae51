// What the bands of a raster are called. "Band_2" always means the second one. One that its file calls otherwise goes by
// that name, unless other bands have it too, or no path could hold it.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "platform/base/hresult.h"
#include "platform/raster/rasterengine.h"
#include "platform/text/string.h"

namespace qiro {

inline constexpr HRESULT kSeveralBands = static_cast<HRESULT>(0x8002802C);  // an ambiguous name

class BandNames {
 public:
  BandNames(const raster::Extras& extras, std::int32_t count);

  const std::wstring& operator[](std::int32_t index) const { return names_[static_cast<std::size_t>(index)]; }
  // The index of the one that is meant. Throws when there is none, or several have the name (kSeveralBands).
  std::int32_t find(std::wstring_view name) const;

 private:
  std::vector<std::wstring> names_;
  std::map<String, std::vector<std::int32_t>, LessNoCase> called_;  // by the file, and which bands are
};

}  // namespace qiro
