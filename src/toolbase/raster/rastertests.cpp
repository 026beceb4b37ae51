// Tests of raster outputs by the rules of their formats, and small conversions for raster tools.
#include <bit>
#include <cmath>
#include <cstring>

#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/connection.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/workspace.h"
#include "platform/geometry/spatialreference.h"
#include "platform/gp/rastervalues.h"
#include "platform/gp/valuetext.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

enum Code : std::int32_t {
  kBadStart = 361,
  kTooLongWithBands = 392,
  kUnknownFormat = 445,
  kTooLong = 472,
  kNoAttributeTable = 687,
  kTooLongInDatabase = 731,
  kExtensionInMemory = 1167,
};

// Without dots, as isFormat compares them with the whole extension: tif matches in any case, tiff
// does not.
constexpr const wchar_t* kExtensions[] = {L"BMP", L"GIF", L"IMG", L"JPG", L"JP2", L"PNG", L"TIF",
                                          L"BIL", L"BSQ", L"BIP", L"DAT", L"MRF", L"CRF"};
constexpr int kLongestName = 13;          // in bytes, of a raster without an extension
constexpr int kLongestNameWithBands = 9;  // in characters
constexpr int kLongestNameInDatabase = 30;

// Returns -1 when the input is neither a raster dataset nor a raster layer. An input that is both
// takes the layer's count.
std::int32_t bandCountOf(IGPValue* input) {
  std::int32_t count = -1;
  if (const auto dataset = query<IDERasterDataset>(input)) dataset->get_BandCount(&count);
  if (const auto layer = query<IGPRasterLayer>(input)) layer->get_BandCount(&count);
  return count;
}

// Tries to open the path with the raster workspace factory; a path that it cannot open is not
// treated as a folder.
bool opensAsFolder(const String& path) {
  const auto factory = create<IWorkspaceFactory>(CLSID_RasterWorkspaceFactory);
  ComPtr<IWorkspace> folder;
  const KeptError quiet;
  return factory && SUCCEEDED(factory->OpenFromFile(path, 0, folder.out())) && folder;
}

bool isFormat(const String& extension) {
  return std::any_of(std::begin(kExtensions), std::end(kExtensions),
                     [&](const wchar_t* known) { return extension.CompareNoCase(known) == 0; });
}

// 0 for a name that its file can have.
std::int32_t faultOfFileName(const GPCatalogPath& name, std::int32_t bands) {
  // A dot anywhere in the name selects the extension rule, and the length is not tested then.
  if (name.Find(L'.') >= 0) return isFormat(name.GetExtension(false)) ? 0 : kUnknownFormat;
  // With 3 bands a name of 10 characters is too long, since 10 > 9, but with one band it passes if
  // it takes no more than 13 bytes. A band count that is still -1 falls under the rule for one
  // band.
  if (bands > 1) return name.GetLength() > kLongestNameWithBands ? kTooLongWithBands : 0;
  return name.GetByteLength() > kLongestName ? kTooLong : 0;
}

// An output of a coverage service is named after its input.
void nameAfterInput(const String& output, IGPValue* input, IGPValue* value, IArray* values,
                    std::int32_t index) {
  constexpr std::wstring_view marker = L"wcs_gdal>";
  String lower(output);
  lower.MakeLower();
  const int at = lower.Find(marker);
  if (at < 0) return;
  // The marker and what precedes it are treated apart: out\wcs_gdal>x with an input called dem
  // becomes out\wcs_demx. The position comes from the lowered copy but cuts the original, so the
  // rest keeps its case.
  const String name = output.Left(at) + L"wcs_" + FileSystemPath(textOf(input)).GetBaseName() +
                      output.Mid(at + static_cast<int>(marker.size()));
  value->SetAsText(name, nullptr);
  // Puts the renamed value back into the array, where the tool reads its parameters.
  GPFunctionBase::PackGPValue(value, values, index);
}

bool isOfRasterCatalog(IDatasetName* name) {
  qiroDatasetType type = qiroDTRasterDataset;
  return name && SUCCEEDED(name->get_Type(&type)) && type == qiroDTRasterCatalog;
}

// The name must not be null. If the workspace does not open or is no database connection, the kind
// stays 0.
DbmsKind databaseOf(IDatasetName* name) {
  ComPtr<IWorkspaceName> workspace;
  ComPtr<IUnknown> opened;
  std::int32_t kind = 0;
  if (SUCCEEDED(name->get_WorkspaceName(workspace.out())) && query<IName>(workspace))
    query<IName>(workspace)->Open(opened.out());
  if (const auto connection = query<IDatabaseConnectionInfo>(opened)) connection->get_DbmsKind(&kind);
  return static_cast<DbmsKind>(kind);
}

// Copies the bytes, so the target needs no alignment, and returns the position just after them so
// that the next value can follow.
template <class T>
unsigned char* store(T value, unsigned char* to) {
  std::memcpy(to, &value, sizeof value);
  return to + sizeof value;
}

}  // namespace

// Tests the name of an output raster by the rules of the place it goes to: a geodatabase, a folder
// or memory. Faults become messages on the output parameter; nothing is returned. Pass -1 for
// bands to have them counted from the input.
void GPFunctionBase::TestOutputRasterFileName(IArray* values, IGPMessages* messages, std::int32_t bands,
                                              std::int32_t input, std::int32_t output) {
  ComPtr<IGPValue> source, target;
  if (FAILED(UnpackGPValue(values, input, source.out())) ||
      FAILED(UnpackGPValue(values, output, target.out())))
    return;
  const GPCatalogPath path(textOf(target.get()));
  if (target) nameAfterInput(path, source.get(), target.get(), values, output);
  if (bands == -1) bands = bandCountOf(source.get());

  const GPCatalogPath name(path.GetFile());
  const String parent = path.GetPath();
  const bool inDatabase = parent.EndsWithNoCase(L".gdb");
  const auto refuse = [&](std::int32_t code) { SetBadParameter(code, output, messages, L""); };
  // A geodatabase is known by the ending of the parent path, and there only a leading digit is
  // refused. The rules for files, with extensions and lengths, are for folders and for names
  // without a parent.
  if (inDatabase) {
    if (!name.IsEmpty() && name.GetAt(0) >= L'0' && name.GetAt(0) <= L'9') refuse(kBadStart);
  } else if (parent.IsEmpty() || opensAsFolder(parent)) {
    if (const std::int32_t fault = faultOfFileName(name, bands)) refuse(fault);
  }
  // Stands outside the branches above, so it applies whichever of them was taken.
  if (parent.CompareNoCase(L"in_memory") == 0 && name.Find(L'.') >= 0) refuse(kExtensionInMemory);
}

// One kind of database takes short names only. An existing raster catalog is no fault: rasters go into it.
void GPFunctionBase::RCWarningAndRNameLen(IArray* values, IGPMessages* messages, std::int32_t index) {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ComPtr<IGPValue> value;
  ComPtr<IName> existing, made, parent;
  if (!utilities || !messages || FAILED(UnpackGPValue(values, index, value.out()))) return;
  const GPCatalogPath path(textOf(value.get()));
  utilities->GetNameForPath(path, existing.out());
  // Whatever exists at the path ends the test here; the length below concerns new names only.
  if (const auto dataset = query<IDatasetName>(existing)) {
    if (isOfRasterCatalog(dataset.get())) messages->Replace(index, nullptr);
    return;
  }
  utilities->MakeDatasetName(path, made.out());
  const auto dataset = query<IDatasetName>(made);
  utilities->GetNameForPath(path.GetPath(), parent.out());
  // A raster that goes into a catalog becomes a row, so the limit on table names does not touch
  // it.
  if (!dataset || isOfRasterCatalog(query<IDatasetName>(parent).get())) return;
  if (databaseOf(dataset.get()) != DbmsKind::db2) return;
  const String base = path.GetBaseName();
  // Only the part after the last dot counts, so ADMIN.SLOPE has 5 characters. Without a dot
  // ReverseFind gives -1, and adding 1 starts at the beginning of the name.
  if (base.Mid(base.ReverseFind(L'.') + 1).GetLength() > kLongestNameInDatabase)
    SetMessageArgs(qiroGPMessageTypeError, kTooLongInDatabase, index, messages, path, kLongestNameInDatabase);
}

// A value that cannot be unpacked, or is no coverage feature class, draws no message. A missing
// table is an error for a given value but only a warning for a derived one.
void GPFunctionBase::TestCoverFCHasFAT(IArray* values, std::int32_t index, IGPMessages* messages) {
  ComPtr<IGPValue> value;
  bool derived = false;
  VARIANT_BOOL has = VARIANT_TRUE;
  UnpackGPValue(values, index, value.out(), &derived);
  const auto coverage = query<IDECoverageFeatureClass>(value);
  if (!coverage || FAILED(coverage->get_HasFAT(&has)) || has) return;
  SetMessageArgs(derived ? qiroGPMessageTypeWarning : qiroGPMessageTypeError, kNoAttributeTable, index,
                 messages, textOf(value.get()));
}

// The power of two that fits into the value: 8 has a bit width of 4 and gives 3, and 9 gives 3 as
// well. Values below 2, negative ones included, give 0 and never reach the unsigned cast.
std::int32_t GPFunctionBase::ToPyramidLevel(std::int32_t value) {
  return value < 2 ? 0 : std::bit_width(static_cast<std::uint32_t>(value)) - 1;
}

// Writes the value in the width of the pixel type and returns the position after it. For other
// types it writes nothing and returns null, so check the result before going on from it. The
// buffer must have room for up to 4 bytes.
unsigned char* GPFunctionBase::StoreRasterValue(double value, rstPixelType type, unsigned char* to) {
  // Through 64 bits, so that no value is beyond what the conversion can hold.
  const double held = std::isnan(value) ? 0 : std::min(std::max(value, -9.0e18), 9.0e18);
  // Drops the fraction, and the narrower casts below then keep only the low bits: 300 is stored in
  // 8 bits as 300 - 256 = 44. As -1 becomes 255, the same bits as a signed -1, signed and unsigned
  // types can share a case.
  const auto whole = static_cast<std::int64_t>(held);
  switch (type) {
    case PixelU8:
    case PixelS8:
      return store(static_cast<std::uint8_t>(whole), to);
    case PixelU16:
    case PixelS16:
      return store(static_cast<std::uint16_t>(whole), to);
    case PixelU32:
    case PixelS32:
      return store(static_cast<std::uint32_t>(whole), to);
    case PixelF32:
      // Takes the value itself and not the held one, so fractions and NaN are kept.
      return store(static_cast<float>(value), to);
    default:
      return nullptr;
  }
}

// Answers the width of the reference's x domain: limits of -400 and 600 give 1000. The y limits
// are fetched only because the call hands out all four. Without a reference the answer is -1.
double GPFunctionBase::GetMaximumClusterTolerance(ISpatialReference* reference) {
  double xMin = 0, xMax = 0, yMin = 0, yMax = 0;
  if (!reference) return -1;
  reference->GetDomain(&xMin, &xMax, &yMin, &yMax);
  return xMax - xMin;
}

}  // namespace qiro
