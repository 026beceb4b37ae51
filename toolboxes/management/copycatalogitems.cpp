// Copy Raster Catalog Items: the rows of a raster catalog with their rasters. The extent setting leaves out
// those that lie elsewhere.
#include "qiro/copying/copyfeatures.h"
#include "qiro/toolbase/newoutput.h"
#include "toolboxes/management/tools.h"

namespace management {
namespace {

class CopyRasterCatalogItems final : public Object<GPFunctionBase> {
 public:
  CopyRasterCatalogItems() : Object(L"CopyRasterCatalogItems", CLSID_ManagementToolbox) {}

  HRESULT get_ParameterInfo(IArray** out) override {
    return parameters({{L"in_raster_catalog", L"Input Raster Catalog", L"DERasterCatalog"},
                       {L"out_raster_catalog", L"Output Raster Catalog", L"DERasterCatalog", kOutput},
                       {L"config_keyword", L"Configuration Keyword", L"GPString", kOptional}},
                      out);
  }
  // The numbers 0 and 1 are the places of input and output in get_ParameterInfo. Execute counts
  // the same way, so a new parameter in front would shift them all.
  HRESULT UpdateMessages(IArray* values, IGPEnvironmentManager*, IGPMessages* messages) override {
    return CheckOutputIsNotInput(values, 0, 1, messages);
  }
  HRESULT Execute(IArray* values, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                  IGPMessages* messages) override {
    ComPtr<IGPValue> input, output;
    BString keyword;
    // The keyword is optional, so the result of this call is not checked, unlike that of the two
    // catalogs below.
    GetBSTRValue(values, 2, keyword.out());
    RETURN_IF_FAILED(UnpackGPValue(values, 0, input.out()));
    RETURN_IF_FAILED(UnpackGPValue(values, 1, output.out()));
    // The order matters: begin comes before the draft is used, the rows are copied into the draft,
    // and keep is reached only when the copying has succeeded. A failure on the way returns its
    // code without calling keep.
    NewOutput catalog(output.get(), DataKind::catalog, environments, messages);
    RETURN_IF_FAILED(catalog.begin());
    RETURN_IF_FAILED(GPCopyDeleteFeatures(create<IGPUtilities>(CLSID_GPUtilities).get(), input.get(),
                                          catalog.draft(), false, false, qiroCopyToRasterCatalog, keyword, -1,
                                          -1, -1, messages, environments, cancel));
    return catalog.keep();
  }
};

}  // namespace

ComPtr<IGPFunction> makeCopyRasterCatalogItems() { return make<CopyRasterCatalogItems>(); }

}  // namespace management
