// Results as their client wants them.
#include "platform/com/createinstance.h"
#include "platform/geometry/spatialreference.h"
#include "platform/gp/valueparts.h"
#include "platform/text/variantvalue.h"
#include "qiro/server/clientvalues.h"
#include "qiro/server/layerfiles.h"
#include "qiro/server/recordsets.h"
#include "qiro/server/toolvalues.h"
#include "src/server/layerformats.h"

namespace qiro::GPServerUtil {

// Sets the transport on each part of each value, as membersOf yields them, so members of a list
// are reached too. No values count as success; the first failure ends the loop and leaves the
// earlier values changed.
HRESULT ApplyTransportType(const wchar_t* jobId, IGPValues* values, qiroGDSTransportType transport,
                           String& virtualJobDir, String& jobDir, String& virtualOutputDir, String& outputDir,
                           qiroExecutionType execution) {
  std::int32_t count = 0;
  if (values) RETURN_IF_FAILED(values->get_Count(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IGPValue> value;
    RETURN_IF_FAILED(values->get_Element(i, value.out()));
    for (const ValuePart& part : membersOf(value.get()))
      RETURN_IF_FAILED(SetTransportType(jobId, part.value.get(), transport, virtualJobDir, jobDir,
                                        virtualOutputDir, outputDir, execution));
  }
  return S_OK;
}

// Works in a fixed order on the values that the result holds: first their format or their
// geometry, then the way they travel. Without options nothing is densified or projected and the
// transport is by URL.
HRESULT ApplyOptions(const wchar_t* jobId, IGPResult* result, IGPResultOptions2* options,
                     String& virtualJobDir, String& jobDir, String& virtualOutputDir, String& outputDir,
                     qiroExecutionType execution) {
  if (!result) return E_POINTER;
  ComPtr<IGPValues> values;
  ComPtr<ISpatialReference> reference;
  ComPtr<IPropertySet> properties;
  VARIANT_BOOL densify = VARIANT_FALSE;
  auto transport = qiroGDSTransportTypeUrl;
  BString format;
  RETURN_IF_FAILED(result->get_Values(values.out()));
  if (options) {
    RETURN_IF_FAILED(options->get_DensifyFeatures(&densify));
    RETURN_IF_FAILED(options->get_TransportType(&transport));
    RETURN_IF_FAILED(options->get_OutputSpatialReference(reference.out()));
    RETURN_IF_FAILED(options->get_Format(format.out()));
  }
  // A known layer format takes this branch alone; the densify flag and the spatial reference are
  // then not applied here.
  if (layerFormatNamed(format.c_str())) {
    RETURN_IF_FAILED(options->get_FormatProperties(properties.out()));
    // The client may name a format without properties, but the folders below need a set to travel
    // in.
    if (!properties) properties = create<IPropertySet>(CLSID_PropertySet);
    if (!properties) return E_FAIL;
    // ProcessFormat takes only the output folder as an argument, so the other three reach it as
    // properties under these names.
    RETURN_IF_FAILED(properties->SetProperty(L"VirtualJobDir", Variant(virtualJobDir)));
    RETURN_IF_FAILED(properties->SetProperty(L"JobDir", Variant(jobDir)));
    RETURN_IF_FAILED(properties->SetProperty(L"VirtualOutputDir", Variant(virtualOutputDir)));
    RETURN_IF_FAILED(ProcessFormat(values.get(), format, properties.get(), outputDir));
  } else if (densify || reference) {
    RETURN_IF_FAILED(ProcessRecordSets(values.get(), densify, reference.get()));
  }
  // Comes last, so that the transport is set on the values as the steps above have left them.
  return ApplyTransportType(jobId, values.get(), transport, virtualJobDir, jobDir, virtualOutputDir,
                            outputDir, execution);
}

}  // namespace qiro::GPServerUtil
