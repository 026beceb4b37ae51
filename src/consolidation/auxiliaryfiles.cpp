/*
 * Copies what the properties of an image service name beside its raster, and writes down in an XML
 * record where it went. copyAuxiliaryFiles sees to the two datasets first, then makes the folder
 * and sends both lists of setting files through one SettingFiles object. That object and the
 * function fill the same property set, which is turned into bytes last, so whatever is to be in
 * the record must be noted before. A dataset or a setting file that fails to copy costs a warning,
 * but a record or main folder that can't be made ends the call with an exception.
 */
#include "src/consolidation/auxiliaryfiles.h"

#include <map>

#include "platform/carto/datalayer.h"
#include "platform/carto/layer.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/filecopy.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/server/serverconnection.h"
#include "platform/text/bstring.h"
#include "platform/text/filesystempath.h"
#include "platform/text/stringarray.h"
#include "platform/text/told.h"
#include "platform/text/variantvalue.h"
#include "platform/xml/serializer.h"
#include "src/consolidation/copydata.h"
#include "src/consolidation/warnings.h"

namespace qiro::consolidation {
namespace {

// A property that is missing, is no string or holds only blanks gives an empty text, so callers
// need a single test for all three.
String textOf(IPropertySet& service, const wchar_t* name) {
  Variant value;
  if (FAILED(service.GetProperty(name, value.out())) || value.vt != VT_BSTR) return {};
  String text = value.text();
  text.Trim();
  return text;
}

// Each step is asked only if the one before it went well, and a failure at one of them counts as
// no. The file is then copied instead of being left to a registry that did not answer.
bool isKnownToServer(const String& folder) {
  const KeptError quiet;
  VARIANT_BOOL available = VARIANT_FALSE, registered = VARIANT_FALSE;
  BString client, server;
  const auto registry = create<IDataStoreRegistry>(CLSID_DataStoreRegistry);
  return registry && SUCCEEDED(registry->get_IsAvailable(&available)) && available &&
         SUCCEEDED(registry->LookUpFolder(folder, &registered, client.out(), server.out())) && registered;
}

// A layer of another image service has its data there: the file is all that is needed.
String copyLayerFile(const PackageRun& run, const String& file) {
  ComPtr<ILayer> layer;
  check(query<IGPUtilities2>(run.utilities)->OpenLayerFile(file, layer.out()));
  if (!query<IImageServiceName>(told(layer, &IDataLayer::get_DataSourceName)))
    throw Failure{E_INVALIDARG, L"'" + file.str() + L"' shows no image service."};
  // The server reads this folder itself, so the path can stay in the property as it is.
  if (isKnownToServer(FileSystemPath(file).GetPath())) return file;
  // The copy's name comes from freeFile and may differ from the original's, so callers have to use
  // the path that is returned.
  const String copy = freeFile(run.folders.release(), FileSystemPath(file).GetFile());
  copyFile(file.view(), copy.view());
  return copy;
}

// Whether the dataset that a property names was copied. The service can do without it, and a warning says why
// it has to.
bool copyNamedDataset(PackageRun& run, IPropertySet& service, const wchar_t* property) {
  const String path = textOf(service, property);
  // The address is looked for anywhere in the text, not just at its start. Such a value is no
  // path, and the property stays unchanged.
  const bool isElsewhere = path.FindNoCase(L"http://") >= 0 || path.FindNoCase(L"https://") >= 0;
  if (path.IsEmpty() || isElsewhere) return false;
  try {
    if (path.EndsWithNoCase(L".lyr")) {
      // The property is pointed at the layer file's copy, yet the answer is false: no dataset was
      // copied, and the record has to say so.
      check(service.SetProperty(property, Variant(copyLayerFile(run, path))));
      return false;
    }
    ComPtr<IUnknown> opened;
    check(run.utilities->OpenDatasetFromPath(path, opened.out()));
    const auto dataset = query<IDataset>(opened);
    if (!dataset) throw Failure{E_FAIL, L"It is no dataset."};
    const Packed packed = copyData(run, dataset);
    // A dataset that comes back unkept may still be the very one that was opened, so the objects
    // are compared, too. Only a different one is a copy.
    return packed.dataset && !packed.isKept && packed.dataset != dataset;
  } catch (...) {
    // Failures of the layer file's road end here as well. Answering false lets the rest of the
    // service go on.
    const HRESULT hr = answerException();
    RunningTracker::goOn();
    warnOfLoss(path, hr);
    return false;
  }
}

// Files that settings name, in folders called like their own.
class SettingFiles {
 public:
  SettingFiles(const String& folder, IPropertySet& record) : folder_(folder), record_(record) {}

  // Notes for each file where its copy lies; for those that stay, their own path.
  void copyAll(const String& list) {
    // Of "a.xml, ,b.xml" the piece in the middle is trimmed to nothing and passed over.
    for (String file : DelimitedList(list.str(), L',')) {
      file.Trim();
      if (file.IsEmpty()) continue;
      RunningTracker::goOn();
      const FileSystemPath path(canonicalPath(file.view()));
      // A file that does not exist is noted under its own path without a warning, and the server
      // is not asked about its folder.
      if (!path.Exists() || isKnownToServer(path.GetPath()))
        note(file, file);
      else
        copyOne(file, path);
    }
  }

 private:
  void copyOne(const String& file, const FileSystemPath& path) {
    try {
      const String folder = folderFor(path.GetPath()), name = path.GetFile();
      // The file is copied below the record's folder, but noted relative to it: "a.xml" from a
      // folder "types" becomes "types\a.xml", if that folder name is free.
      copyFile(path.view(), (folder_ + L"/" + folder + L"/" + name).view());
      // The note follows the copying, so a file that could not be copied gets no entry.
      note(file, folder + L"\\" + name);
    } catch (...) {
      const HRESULT hr = answerException();
      RunningTracker::goOn();
      warnOfLoss(file, hr);
    }
  }
  // Two folders of one name do not mix.
  String folderFor(const String& source) {
    // The first file from a folder makes the entry, and the next ones get the name stored there.
    const auto [known, isNew] = folders_.try_emplace(source);
    if (!isNew) return known->second;
    // A source without a last part, such as a root, would give no name for a folder, so "files"
    // stands in.
    const String name = FileSystemPath(source).GetFile();
    const String made = freeFile(folder_, name.IsEmpty() ? String(L"files") : name);
    if (!CreateDirectories(made.view()))
      throw Failure{lastErrorCode(), L"The folder '" + made.str() + L"' cannot be made."};
    // Just the last part is stored, since callers put it both behind folder_ and into the note.
    return known->second = FileSystemPath(made).GetFile();
  }
  // The property is named by the file as the list spells it, trimmed, so a file that stands in
  // both lists has one entry.
  void note(const String& file, const String& place) { check(record_.SetProperty(file, Variant(place))); }

  const String folder_;
  // Only a reference: the property set has to outlive this object.
  IPropertySet& record_;
  std::map<String, String> folders_;  // by the folders that files come from
};

}  // namespace

void copyAuxiliaryFiles(PackageRun& run, IPropertySet& service, bool isRasterInPackage) {
  const bool hasHeights = copyNamedDataset(run, service, L"DEM");
  const bool hasReferenceImage = copyNamedDataset(run, service, L"ReferenceImage");
  const String& package = run.folders.package();
  const String folder = package + L"/auxconfigfiles";
  const auto record = create<IPropertySet>(CLSID_PropertySet);
  if (!record) throw E_OUTOFMEMORY;
  if (!CreateDirectories(folder.view()))
    throw Failure{lastErrorCode(), L"The folder '" + folder.str() + L"' cannot be made."};
  // One object serves both lists, so raster types and functions from the same source folder share
  // one folder in the package.
  SettingFiles files(folder, *record);
  for (const wchar_t* const list : {L"RasterTypes", L"RasterFunctions"}) files.copyAll(textOf(service, list));

  // The values are stored as text, also "true" and "false", not as Booleans.
  const auto note = [&](const wchar_t* name, const wchar_t* value) {
    check(record->SetProperty(name, Variant(value)));
  };
  note(L"StagedLocation", package);
  note(L"SDHasSRC", isRasterInPackage ? L"true" : L"false");
  note(L"SDHasDEM", hasHeights ? L"true" : L"false");
  note(L"SDHasRefIMG", hasReferenceImage ? L"true" : L"false");
  std::string bytes;
  // From here on nothing more may be noted, as the bytes would lack it.
  check(objectToXmlBytes(record.get(), L"AuxFilesInfo", bytes));
  const String file = folder + L"/auxfilesinfo.xml";
  if (!writeFileWhole(file.view(), bytes))
    throw Failure{lastErrorCode(), L"'" + file.str() + L"' cannot be written: " + errorText(lastError())};
}

}  // namespace qiro::consolidation
