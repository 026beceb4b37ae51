// Layers and tables that are kept in a file beside their data find it again wherever both have gone.
#pragma once

#include <string>
#include <utility>

#include "platform/com/caller.h"
#include "platform/com/comptr.h"

namespace qiro {

// Points each source that lay beside the file's old folder to what lies the same way beside `file` now. Where
// nothing does, the data stayed behind and the source is left alone.
void repointSources(IUnknown* layerOrTable, const std::wstring& file);

// Until its end, what leads into a folder from such files leads into the folder's copy.
class SourcesInCopy {
 public:
  SourcesInCopy(const std::wstring& folder, const std::wstring& copy);

 private:
  const OfCaller<const std::pair<std::wstring, std::wstring>>::Scope scope_;
};

}  // namespace qiro
