// Existence and opening by catalog path.
#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/rastersupport.h"
#include "platform/gp/utilities.h"
#include "platform/raster/raster.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

// Answers by path whether data exists, and opens the data of an element, both through one
// utilities object that lives as long as this one.
class DatasetAccess final : public Object<IDatasetAccess> {
 public:
  // The kind narrows the question. Without one, any name found for the path will do; with one, the
  // element found must be of the same class.
  HRESULT Exists(const wchar_t* path, IDataElement* kind, VARIANT_BOOL* exists) override {
    if (!exists) return E_POINTER;
    *exists = VARIANT_FALSE;
    // Bands take a way of their own, which looks inside the raster that holds them.
    if (query<IDERasterBand>(kind)) return answerBool(isBand(GPCatalogPath(path)), exists);
    ComPtr<IName> name;
    RETURN_IF_FAILED(utilities_->GetNameForPath(path, name.out()));
    if (!name || !kind) return answerBool(name != nullptr, exists);
    ComPtr<IDataElement> found;
    CLSID wanted = CLSID_NULL, own = CLSID_NULL;
    RETURN_IF_FAILED(utilities_->MakeDataElementFromName(name.get(), found.out()));
    const auto persisted = query<IPersistStream>(kind), other = query<IPersistStream>(found);
    // Classes are compared by the ids that the elements persist under. If either has none, the
    // answer stays at the false set above.
    if (!persisted || !other) return S_OK;
    persisted->GetClassID(&wanted), other->GetClassID(&own);
    return answerBool(wanted == own, exists);
  }

  HRESULT GetDataset(IDataElement* element, IUnknown** dataset) override {
    // An element that is no value is refused in the same way as null.
    const auto value = query<IGPValue>(element);
    return value ? utilities_->OpenDataset(value.get(), dataset) : E_POINTER;
  }

 private:
  // The last part of the path is the band, the rest its raster: for "grid.tif\Band_1" the raster
  // grid.tif is opened and asked for Band_1.
  bool isBand(const GPCatalogPath& path) {
    ComPtr<IName> name;
    ComPtr<IUnknown> opened;
    ComPtr<IRasterBand> band;
    if (FAILED(utilities_->GetNameForPath(path.GetPath(), name.out())) || !name) return false;
    // A raster that does not open just means that there is no such band, so the error information
    // left on the thread is cleared.
    if (FAILED(name->Open(opened.out()))) return SetErrorInfo(0, nullptr), false;
    const auto bands = query<IRasterBandCollection>(opened);
    return bands && SUCCEEDED(bands->FindBand(path.GetFile(), band.out())) && band;
  }

  ComPtr<IGPUtilities> utilities_ = create<IGPUtilities>(CLSID_GPUtilities);
};

// Without a server there is no store for rasters.
class RasterStoreHelper final : public Object<IRasterStoreHelper> {
 public:
  HRESULT GetStorePath(const wchar_t*, BSTR* path) override { return answerText({}, path); }
};

const ClassRegistration access = registerClass<DatasetAccess>(CLSID_DatasetAccess, L"qiro.DatasetAccess");
const ClassRegistration store =
    registerClass<RasterStoreHelper>(CLSID_RasterStoreHelper, L"qiro.RasterStoreHelper");

}  // namespace
}  // namespace qiro
