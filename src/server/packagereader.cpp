/*
 * Tells what kind of content a zip package holds and unpacks packages into a folder. GetKind
 * judges by the names in the archive alone, while Unpack writes the files; neither needs the other
 * to be called first, and the reader keeps no state between calls. The registration at the end
 * lets others create the class by its CLSID.
 */
#include "platform/gp/packagereader.h"

#include <algorithm>

#include "platform/com/createinstance.h"
#include "platform/os/files.h"
#include "platform/os/newfolder.h"
#include "platform/os/unzip.h"
#include "platform/text/bstring.h"
#include "platform/text/filesystempath.h"

namespace qiro {
namespace {

// A map brings layer files along, and so may a toolbox: the first that fits.
constexpr std::pair<const wchar_t*, qiroPackageKind> kKinds[] = {
    {L".mxd", qiroPackageMaps}, {L".tbx", qiroPackageToolboxes}, {L".lyr", qiroPackageLayers}};

class PackageReader final : public Object<IPackageReader> {
 public:
  HRESULT GetKind(const wchar_t* package, std::int32_t* kind) override {
    if (!package || !kind) return E_POINTER;
    return answer([&] {
      const std::vector<std::string> files = filesInZip(package);
      const auto holds = [&](const wchar_t* ending) {
        return std::ranges::any_of(files, [&](const std::string& name) {
          // At most one folder deep: "plan.mxd" and "v10/plan.mxd" count, "v10/data/plan.mxd" does
          // not.
          return std::ranges::count(name, '/') < 2 && String(fromUtf8(name)).EndsWithNoCase(ending);
        });
      };
      // Scripts of a toolbox may have maps as templates. A map's package has toolboxes, but no stored result.
      if (holds(L".tbx") && holds(L".rlt")) {
        *kind = qiroPackageToolboxes;
        return;
      }
      for (const auto& [ending, meant] : kKinds) {
        if (!holds(ending)) continue;
        *kind = meant;
        return;
      }
      throw Failure{E_FAIL, L"'" + std::wstring(package) + L"' holds no layers, maps or toolboxes."};
    });
  }

  HRESULT Unpack(const wchar_t* package, const wchar_t* target, IUnknown*, std::int32_t*, BSTR* folder,
                 std::int32_t* files) override {
    if (!package || !folder) return E_POINTER;
    return answer([&] {
      const std::wstring place = target ? target : newTemporaryFolder();
      try {
        unpackZip(package, place);
      } catch (...) {
        // Only a folder made here goes away again. One that the caller named stays, as it may hold
        // other files.
        if (!target) removeTree(place);
        throw;
      }
      // Counted from the archive's list, not in the folder, which may have held files before.
      if (files) *files = static_cast<std::int32_t>(filesInZip(package).size());
      return answerText(place, folder);
    });
  }
};

const ClassRegistration registration =
    registerClass<PackageReader>(CLSID_PackageReader, L"qiro.PackageReader");

}  // namespace
}  // namespace qiro
