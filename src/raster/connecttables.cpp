// The table that an operator has written becomes the output of its tool.
#include "platform/os/files.h"
#include "src/raster/producedtable.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;

namespace {

// Text files and others that no workspace writes.
bool isForeign(const GPCatalogPath& path) {
  const String extension = path.GetExtension(true);
  return !extension.IsEmpty() && extension.CompareNoCase(L".dbf") != 0;
}

}  // namespace

HRESULT GPRasterFuncBase::ConnectOutTableToDETable(ITable* produced, IDETable* output) {
  enum : std::int32_t { kNoTableFile = 882, kFileNotCopied = 10027 };
  constexpr GUID kFileErrors = "{3549C4F9-F9C2-11D3-9F64-00C04F8ED1D7}"_guid;
  const auto source = ComPtr<ITable>::attach(produced);
  const auto dataset = query<IDataset>(source);
  if (!source || !output) return E_POINTER;
  ProducedTable table(*this, dataset, query<IDataElement>(output));
  RETURN_IF_FAILED(table.locate());
  if (!table.isForFolder()) return table.connect();
  if (table.output().GetExtension(true).IsEmpty())
    return GSXErrorMgr::SetGpmMessageString2(GP_E_RASTER_OUTPUT, kNoTableFile, kOutputErrors, table.output(),
                                             L"");
  if (!isForeign(table.path()) || !isForeign(table.output()) || !FileExists(table.path().view()))
    return table.connect();

  // A file in a format of its own stays as it is.
  if (table.path().CompareNoCase(table.output()) == 0) return table.describe(*dataset);
  return table.replace([&] {
    if (!CopyFileW(table.path().view(), table.output().view(), false))
      return GSXErrorMgr::SetGpmMessageString2(GP_E_RASTER_OUTPUT, kFileNotCopied, kFileErrors, table.path(),
                                               table.output());
    const HRESULT described = table.describe(*dataset);
    DeleteFileW(table.path().view());
    return described;
  });
}

}  // namespace qiro
