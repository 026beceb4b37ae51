// The stored result of a toolbox that a server will run: its layers are pointed at the server's own data.
#include "platform/com/answer.h"
#include "platform/os/files.h"
#include "platform/text/filesystempath.h"
#include "src/consolidation/documentcopies.h"
#include "src/consolidation/taskservices.h"
#include "src/consolidation/toolcopies.h"
#include "src/server/resultfile.h"

namespace qiro::consolidation {

// Changes the result in place: the objects are read from the old file, pointed at the server's
// data in memory, and written back to the same path.
void swizzleResult(PackageRun& run, const String& path, const String& toolbox) {
  if (!FileExists(path.view()))
    throw Failure{E_POINTER, L"The toolbox names the server's data now, but there is no stored result '" +
                                 path.str() + L"' to be changed with it."};
  const ResultFile old(path);
  // Each set is fetched once, and the same object goes to the writer below, so that changes to the
  // layers in it are written.
  const auto inputs = old.properties(L"InputLayers"), outputs = old.properties(L"OutputLayers");
  for (const auto& layer : elementsOf<ILayer>(old.layers))
    if (layer) swizzleLayer(run, *layer);
  for (const auto& table : elementsOf<IDataLayer>(old.tables))
    if (table) swizzleDataLayer(run, *table);
  // Two levels lie above the layers: task, then parameter. Objects that are no layers go back as
  // they came.
  for (const auto& tasks : {inputs, outputs})
    for (const auto& [task, parameters] : objectsIn(tasks.get()))
      for (const auto& [parameter, object] : objectsIn(query<IPropertySet>(parameters).get()))
        if (const auto layer = query<ILayer>(object)) swizzleLayer(run, *layer);
  // Only the toolbox's file name is kept, without its folder: "/jobs/a/tasks.tbx" gives
  // "tasks.tbx".
  writeResultFile(path, {.layers = old.layers,
                         .tables = old.tables,
                         .toolbox = FileSystemPath(toolbox).GetFile(),
                         .inputLayers = inputs,
                         .outputLayers = outputs});
}

}  // namespace qiro::consolidation
