// The table or feature class that an operator has written becomes the output of its tool: it stays where it
// lies, gets the output's name, or is copied to its place. It goes when the copy is whole.
#include <functional>

#include "platform/com/answer.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/connection.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/sqlsyntax.h"
#include "platform/os/files.h"
#include "platform/raster/analysisutil.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "qiro/toolbase/replacedoutputs.h"
#include "src/raster/values.h"
#include "src/toolbase/placeofvalue.h"

namespace qiro {

using namespace rastertools;

namespace {

constexpr GUID kOutputErrors = "{B857257D-FA9C-11D3-9F65-00C04F8ED1D7}"_guid;
constexpr GUID kFileErrors = "{3549C4F9-F9C2-11D3-9F64-00C04F8ED1D7}"_guid;
enum : std::int32_t {
  kNoShapefile = 880,
  kNoTableFile = 882,
  kNotCopied = 10026,
  kFileNotCopied = 10027,
  kNotRenamed = 10233
};

HRESULT refuse(std::int32_t code, const String& one, const String& other = {},
               const GUID& source = kOutputErrors) {
  return GSXErrorMgr::SetGpmMessageString2(GP_E_RASTER_OUTPUT, code, source, one, other);
}

// Text files and others that no workspace writes.
bool isForeign(const Place& place) {
  return place.isInFolder() &&
         !isOneOf(GPCatalogPath(place.path()).GetExtension(true), {L"", L".dbf", L".shp"});
}

// Where a server's table stays when it is renamed; empty for others.
BString schemaOf(const Place& place) {
  BString database, schema, table;
  const auto workspace = place.workspace();
  if (const auto syntax = query<ISQLSyntax>(workspace))
    syntax->ParseTableName(place.name(), database.out(), schema.out(), table.out());
  if (const auto connection = query<IDatabaseConnectionInfo>(workspace); connection && schema.IsEmpty())
    connection->get_ConnectedUser(schema.out());
  return schema;
}

// The rows go to the place of the output; what was produced stays until they are there, and an input for good.
class Put {
 public:
  Put(IDataset& produced, const Place& from, const Place& to, bool isInput)
      : produced_(produced), from_(from), to_(to), isInput_(isInput) {}

  // `describe` is asked about the data of the output.
  HRESULT operator()(const std::function<HRESULT(IDataset&)>& describe) {
    if (isForeign(from_) && isForeign(to_) && FileExists(from_.path().view())) return copyFile(describe);
    if (!isInput_ && from_.holder() == to_.holder() && from_.factory() == to_.factory() &&
        schemaOf(from_).CompareNoCase(schemaOf(to_)) == 0)
      return rename(describe);
    return copyDataset(describe);
  }

 private:
  using Describe = std::function<HRESULT(IDataset&)>;

  // A file in a format of its own stays as it is.
  HRESULT copyFile(const Describe& describe) {
    if (!CopyFileW(from_.path().view(), to_.path().view(), false))
      return refuse(kFileNotCopied, from_.path(), to_.path(), kFileErrors);
    const HRESULT described = describe(produced_);
    if (!isInput_) DeleteFileW(from_.path().view());
    return described;
  }
  HRESULT rename(const Describe& describe) {
    if (FAILED(produced_.Rename(to_.name()))) return refuse(kNotRenamed, from_.name(), to_.path());
    return describe(produced_);
  }
  HRESULT copyDataset(const Describe& describe) {
    ComPtr<IDataset> copy;
    const HRESULT hr = answer([&] {
      const auto table = query<ITable>(&produced_);
      const auto workspace = to_.workspace();
      if (!table || !workspace) throw Failure{E_INVALIDARG, L"It is no table, or has no place to go to."};
      const auto container =
          to_.container().IsEmpty() ? nullptr : query<IFeatureDataset>(to_.holder().open());
      copy = query<IDataset>(copyTable(*table, to_.name().view(), *workspace, {.dataset = container.get()}));
    });
    if (FAILED(hr)) return refuse(kNotCopied, from_.path(), to_.path());
    const HRESULT described = describe(*copy);
    if (!isInput_) produced_.Delete();
    return described;
  }

  IDataset& produced_;
  const Place &from_, &to_;
  const bool isInput_;
};

// A geodatabase has each name once: what is to lie in another feature dataset leaves it to its copy there.
HRESULT stepAside(IDataset& produced, const Place& place) {
  std::int32_t number = 1;
  const auto free = [&] { return place.called(place.name() + L"_" + std::to_wstring(number).c_str()); };
  return answer([&] {
    while (!free().takeIfFree()) ++number;
    return produced.Rename(free().name());
  });
}

}  // namespace

HRESULT GPRasterFuncBase::putInPlace(IDataset& produced, const Place& to, IDataElement& output) {
  Place from = Place::of(&produced);
  const auto describe = [&](IDataset& made) { return AssignDatasetProps(&made, &output, VARIANT_FALSE); };
  if (from == to) {
    if (from.holder() == to.holder()) return describe(produced);
    RETURN_IF_FAILED(stepAside(produced, from));
    from = Place::of(&produced);
  }
  // An operator that finds nothing to do may hand back what it was given.
  bool isInput = false;
  for (const auto& input : elementsOf<IGPValue>(m_inputTypeData))
    isInput = isInput || (input && placeOfInput(*m_utilities, input.get()) == from);
  ReplacedOutputs replaced;
  HRESULT hr = GPFunctionBase::DeleteOutput(&output, GPFunctionBase::GetOverwriteOutputs(m_envManager.get()),
                                            m_utilities.get(), m_messages);
  if (SUCCEEDED(hr)) hr = Put(produced, from, to, isInput)(describe);
  return replaced.finish(hr, m_messages);
}

HRESULT GPRasterFuncBase::ConnectOutFCToDEFC(IGeoDataset* produced, IDEFeatureClass* output,
                                             IGPEnvironmentManager*) {
  const auto features = ComPtr<IGeoDataset>::attach(produced);
  const auto element = query<IDataElement>(output);
  if (!features || !element) return E_POINTER;
  const Place place = placeOfElement(*element, *m_utilities);
  if (place.isInFolder() && !place.path().EndsWithNoCase(L".shp")) return refuse(kNoShapefile, place.path());
  return putInPlace(*query<IDataset>(features), place, *element);
}

HRESULT GPRasterFuncBase::ConnectOutTableToDETable(ITable* produced, IDETable* output) {
  const auto table = ComPtr<ITable>::attach(produced);
  const auto element = query<IDataElement>(output);
  if (!table || !element) return E_POINTER;
  const Place place = placeOfElement(*element, *m_utilities);
  if (place.isInFolder() && GPCatalogPath(place.path()).GetExtension(true).IsEmpty())
    return refuse(kNoTableFile, place.path());
  return putInPlace(*query<IDataset>(table), place, *element);
}

}  // namespace qiro
