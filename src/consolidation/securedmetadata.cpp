#include "src/consolidation/securedmetadata.h"

#include "platform/com/answer.h"
#include "platform/os/files.h"
#include "platform/os/newfolder.h"
#include "qiro/server/securedmetadata.h"
#include "src/consolidation/warnings.h"

namespace qiro::consolidation {

std::wstring withoutPlaces(const std::wstring& document) {
  const std::wstring folder = newTemporaryFolder(), original = folder + L"/original.xml",
                     cleaned = folder + L"/clean.xml";
  std::string bytes;
  const bool isClean =
      writeFileWhole(original, toUtf8(document)) &&
      SUCCEEDED(GPServerUtil::TransformToSecuredMetadata(original.c_str(), false, cleaned.c_str())) &&
      readFile(cleaned, bytes);
  removeTree(folder);
  if (!isClean) warnOfLoss(L"A metadata document", E_FAIL);
  return isClean ? fromUtf8(bytes) : std::wstring();
}

}  // namespace qiro::consolidation
