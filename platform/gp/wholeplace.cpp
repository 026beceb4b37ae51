/*
 * Completes relative paths through Place, while empty texts, absolute paths, connections, and
 * texts with a leading percent sign or "://" come back unchanged.
 */
#include "platform/gp/wholeplace.h"

#include "platform/geodatabase/connectiontext.h"
#include "platform/geodatabase/place.h"
#include "platform/text/filesystempath.h"

namespace qiro {

String wholePlace(const String& text) {
  const bool isPath = !text.IsEmpty() && !text.StartsWith(L"%") && text.Find(L"://") < 0;
  if (!isPath || !FileSystemPath(text).IsRelative() || connectionOf(text.view())) return text;
  return Place::at(text, L"").path();
}

}  // namespace qiro
