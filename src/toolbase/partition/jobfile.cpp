/*
 * Turns a tool call into bytes that another process can load and repeat, and tells when data ties
 * the call to this process. jobForOthers gives the call its own settings and puts layer files in
 * the place of layers, PartitionJob::save and load carry it through a stream, and JobFile puts
 * that stream on disk under two names. save and load must keep the same order of fields, because
 * load knows a field by its position alone.
 */
#include "src/toolbase/partition/jobfile.h"

#include "platform/carto/layerrows.h"
#include "platform/carto/map.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/workspace.h"
#include "platform/geometry/spatialreference.h"
#include "platform/gp/layerobjects.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/valueparts.h"
#include "platform/gp/valuetext.h"
#include "platform/os/files.h"
#include "platform/os/process.h"
#include "platform/text/objectstream.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/toolbase/partition/layerfiles.h"
#include "src/toolbase/partition/machinesettings.h"

namespace qiro {
namespace {

constexpr std::int16_t kVersion = 0;

// `complete` gets the setting's value and answers the one to take instead, or an empty one.
template <class Complete>
void completeSetting(IGPEnvironmentManager* environments, const wchar_t* name, Complete complete) {
  ComPtr<IGPEnvironment> setting;
  ComPtr<IGPValue> value;
  // A setting that cannot be found is passed over without an error.
  if (FAILED(environments->FindEnvironment(name, setting.out())) || !setting) return;
  setting->get_Value(value.out());
  const Variant better = complete(value.get());
  if (!better.isEmpty()) check(environments->SetEnvironmentValue(setting.get(), better));
}

// What the map of this process gives to settings that nobody made.
void completeFromMap(IGPEnvironmentManager* environments) {
  ComPtr<IMap> map;
  const auto utilities = create<IGPUtilitiesMap>(CLSID_GPUtilities);
  if (!utilities || FAILED(utilities->get_Map(map.out())) || !map) return;
  completeSetting(environments, GPEnvConstants::c_referenceScale, [&](IGPValue* value) {
    double scale = 0;
    map->get_ReferenceScale(&scale);
    // The scale of the map counts when the setting has none: with 25000 on the map an unset value
    // becomes 25000, while a scale of 0 or below changes nothing.
    return isFilled(value) || scale <= 0 ? Variant() : Variant(scale);
  });
  completeSetting(environments, GPEnvConstants::c_cartographicCoordinateSystem, [&](IGPValue* value) {
    ComPtr<ISpatialReference> reference;
    BString text;
    if (const auto place = query<IGeoDataset>(map)) place->get_SpatialReference(reference.out());
    // The text stays empty when the setting is filled already or the map has no reference, and
    // empty text leaves the setting alone.
    if (!isFilled(value) && reference) reference->ExportToText(text.out());
    return text.IsEmpty() ? Variant() : Variant(text);
  });
}

// A layer file would lose which rows are selected, and others would work on all.
bool hasRowsOfPassingIds(ILayer* layer) {
  const auto table = query<ITable>(layer ? dataOf(layer) : nullptr);
  return table && hasPassingIds(*table) && rowsOf(layer).ids;
}

// Goes down through values with members to the single ones, then asks in turn about selected rows,
// the workspace and its edits. The first reason found is the answer. Data that cannot be opened
// gives no reason, so an output that does not exist yet holds nothing up here.
String whyOnlyHere(IGPValue* value, bool isWritten) {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ComPtr<IUnknown> opened;
  ComPtr<IWorkspace> workspace;
  BString name, path;
  VARIANT_BOOL editing = VARIANT_FALSE;
  if (!isFilled(value) || !utilities) return {};
  String why;
  // This is a visit, not a change: the null answer leaves the member as it is. Once a reason is
  // known, later members are not examined.
  const bool hasMembers = changeMembers(value, [&](const ValuePart& part) -> ComPtr<IGPValue> {
    if (why.IsEmpty()) why = whyOnlyHere(part.value.get(), isWritten);
    return nullptr;
  });
  if (hasMembers) return why;
  value->GetAsText(name.out());
  if (hasRowsOfPassingIds(layerMeantBy<ILayer>(value).get()))
    return String::formatted(L"rows of '%s' are selected, and it has no ids by which others could find them",
                             name);
  const bool isData = query<IDataElement>(value) || query<IGPLayer>(value) || query<IGPTableView>(value);
  if (!isData || FAILED(utilities->OpenDataset(value, opened.out()))) return {};
  if (const auto dataset = query<IDataset>(opened)) dataset->get_Workspace(workspace.out());
  if (!workspace) return {};
  workspace->get_PathName(path.out());
  if (path.CompareNoCase(L"in_memory") == 0)
    return String::formatted(L"'%s' lies in the memory of this process", name);
  // Inputs pass this test whatever their workspace; an output needs one that offers transactions,
  // since several processes would write to it.
  if (isWritten && !query<IWorkspaceTransaction>(workspace))
    return String::formatted(L"only one process at a time can write '%s'", name);
  if (const auto edit = query<IWorkspaceEdit>(workspace)) edit->IsBeingEdited(&editing);
  return editing ? String::formatted(L"'%s' has edits that are not saved", name) : String();
}

}  // namespace

// Writes version, settings, tool, number of values, the values themselves, then run. For two
// values the stream holds a 2 followed by two objects, and load reads just as many. Settings that
// cannot be persisted end it before anything is written.
HRESULT PartitionJob::save(IStream* stream) const {
  const auto settings = query<IPersistStream>(environments);
  const std::int32_t count = countOf(values.get());
  if (!settings) return E_FAIL;
  RETURN_IF_FAILED(KelStreamWrite(stream, kVersion));
  RETURN_IF_FAILED(settings->Save(stream, false));
  RETURN_IF_FAILED(tool.Write(stream));
  RETURN_IF_FAILED(KelStreamWrite(stream, count));
  for (const auto& value : elementsOf<IUnknown>(values)) RETURN_IF_FAILED(SaveObject(value.get(), stream, 0));
  return run.Write(stream);
}

// Puts new, empty objects in environments and values before it reads, so nothing from an earlier
// content mixes in. After a failure the job may be half filled and must not be used.
HRESULT PartitionJob::load(IStream* stream) {
  std::int16_t version = -1;
  std::int32_t count = 0;
  environments = create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager);
  values = create<IArray>(CLSID_Array);
  if (!environments || !values) return E_FAIL;
  RETURN_IF_FAILED(KelStreamRead(stream, &version));
  // Checked before the rest is read, because the layout of what follows belongs to this version.
  if (version != kVersion) return reportError(E_FAIL, L"This is no job file, or one of a newer release.");
  RETURN_IF_FAILED(query<IPersistStream>(environments)->Load(stream));
  RETURN_IF_FAILED(tool.Read(stream));
  RETURN_IF_FAILED(KelStreamRead(stream, &count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IUnknown> value;
    RETURN_IF_FAILED(LoadObject(value, stream));
    RETURN_IF_FAILED(values->Add(value.get()));
  }
  // run stands last so that a file which ends before it still loads; its absence is no failure and
  // leaves run empty.
  if (FAILED(run.Read(stream))) run = L"";
  return S_OK;
}

// The settings are cloned, so completing them leaves the caller's alone. The values are not: the
// job that comes back holds the same array as the one passed in, and layer files are packed
// straight into it.
PartitionJob jobForOthers(const PartitionJob& job, const String& folder) {
  const auto environments = query<IGPEnvironmentManager>(cloneOf(job.environments));
  if (!environments) throw Failure{E_FAIL, L"The environment settings cannot be copied."};
  if (const auto parents = query<IGPEnvironmentManagerPrepare>(environments)) check(parents->Prepare());
  completeFromMap(environments.get());
  completeSetting(environments.get(), GPEnvConstants::c_cartographicPartitions, [&](IGPValue* value) {
    const auto file = withLayerFiles(value, folder);
    return file ? Variant(file.get()) : Variant();
  });
  for (std::int32_t i = 0; i < countOf(job.values.get()); ++i) {
    ComPtr<IGPValue> value;
    check(GPFunctionBase::UnpackGPValue(job.values.get(), i, value.out()));
    if (const auto file = withLayerFiles(value.get(), folder))
      check(GPFunctionBase::PackGPValue(file.get(), job.values.get(), i));
  }
  return {environments, job.tool, job.values, job.run};
}

String whyOnlyHere(IArray* values) {
  for (std::int32_t i = 0; i < countOf(values); ++i) {
    ComPtr<IGPValue> value;
    qiroGPParameterDirection direction = qiroGPParameterDirectionInput;
    // An element that is no parameter, or does not tell its direction, counts as an input and so
    // escapes the test for shared writing.
    if (const auto parameter = elementAt<IGPParameter>(values, i)) parameter->get_Direction(&direction);
    if (FAILED(GPFunctionBase::UnpackGPValue(values, i, value.out()))) continue;
    if (String why = whyOnlyHere(value.get(), direction == qiroGPParameterDirectionOutput); !why.IsEmpty())
      return why;
  }
  return {};
}

// The folder is joined as it stands and must end with a separator. For the tool Zones_sample in
// process 4120 the names are Zones_sample.zrm and Zones_sample_4120.zrm. The job goes to memory
// first, so a value that cannot be saved throws before any file is touched.
JobFile::JobFile(const PartitionJob& job, const String& folder)
    : path_(folder + asFileName(job.tool) + L".zrm"),
      ownCopy_(folder + asFileName(job.tool) + String::formatted(L"_%d.zrm", GetCurrentProcessId())) {
  ComPtr<IStream> stream;
  void* data = nullptr;
  ULONG size = 0;
  check(CreateMemoryStream(stream.out()));
  check(job.save(stream.get()));
  check(query<IMemoryBlob>(stream)->ExportToMemory(&data, &size));
  for (const String& path : {path_, ownCopy_}) {
    if (!writeFileWhole(path.view(), {static_cast<const char*>(data), size})) {
      throw Failure{lastErrorCode(),
                    L"The job file '" + path.str() + L"' cannot be written: " + errorText(lastError())};
    }
  }
}

// The own copy may be gone by now through removeOwnCopy; results of the deletions are ignored, so
// deleting it twice does no harm.
JobFile::~JobFile() {
  DeleteFileW(path_.view());
  removeOwnCopy();
}
void JobFile::removeOwnCopy() { DeleteFileW(ownCopy_.view()); }

}  // namespace qiro
