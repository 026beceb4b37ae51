// What is declared and not built yet. Who builds a function takes its line away; who calls one before is
// told.
#include "src/consolidation/notbuilt.h"

#include "platform/com/answer.h"
#include "src/consolidation/auxiliaryfiles.h"
#include "src/consolidation/foldercopies.h"
#include "src/consolidation/offlinepackage.h"
#include "src/consolidation/rastercopies.h"
#include "src/consolidation/specialcopies.h"
#include "src/consolidation/toolcopies.h"

namespace qiro::consolidation {
namespace {

[[noreturn]] void notBuilt(const wchar_t* things) {
  throw Failure{E_NOTIMPL, std::wstring(things) + L" cannot be packaged yet."};
}

}  // namespace

void packFolder(Session&, const String&) { notBuilt(L"Folders"); }
ComPtr<IDataElement> copyWorkspace(Session&, IDataElement&) { notBuilt(L"Workspaces"); }
void copyGeodatabase(Session&, IWorkspaceName&) { notBuilt(L"Workspaces"); }
ComPtr<IDataElement> copyFileData(Session&, IDataElement&, bool) { notBuilt(L"Files"); }
void copyFolderToFolder(Session&, const String&, const String&, bool) { notBuilt(L"Folders"); }

ComPtr<IDataset> copyRaster(Session&, const Source&, Target&, const String&, bool) { notBuilt(L"Rasters"); }
bool findRasterProduct(IDataset*, RasterProduct&) { return false; }
void copyImagesOfCatalog(Session&, ITable&, ITable&) { notBuilt(L"Catalogs of images"); }

ComPtr<IDataset> copyTextTable(Session&, const Source&, Target&) { notBuilt(L"Text tables"); }
ComPtr<IDataset> copyEventSource(Session&, const Source&) { notBuilt(L"Points of tables"); }
ComPtr<IDataset> copyShapefile(Session&, const Source&, Target&, const String&) { notBuilt(L"Shapefiles"); }

void copyAuxiliaryFiles(Session&, IPropertySet&, bool) { notBuilt(L"Files of image services"); }

void finishOfflinePackage(Session&, const std::vector<FieldUse>&, bool) {
  notBuilt(L"Maps that work offline");
}

void needToolboxes() { notBuilt(L"Toolboxes, results and tasks"); }
void copyToolbox(Session&, IGPToolbox&) { needToolboxes(); }
PackedTasks copyTaskToolbox(Session&, IGPToolbox&, bool) { return needToolboxes(), PackedTasks(); }
void swizzleTaskToolbox(Session&, IGPToolbox&) { needToolboxes(); }

}  // namespace qiro::consolidation
