// The values of whoever calls a service: local data becomes what the service takes, and what it answers
// becomes local data again. An answer of S_OK and null means that the value can stay as it is.
#pragma once

#include "platform/carto/renderer.h"
#include "platform/gp/domain.h"
#include "platform/gp/environment.h"
#include "platform/gp/messages.h"
#include "platform/gp/servicevalues.h"
#include "platform/text/bstring.h"
#include "qiro/server/transport.h"

namespace qiro {

struct IRecordSet;

namespace GPServerUtil {

HRESULT ConvertInputValue(IGPDataType* dataType, IGPValue* value, ComPtr<IGPEnvironmentManager> environments,
                          BString& scratchFolder, IGPValue** result);
// The same, but service layers go on as their addresses.
HRESULT ConvertInputValue2(IGPDataType* dataType, IGPValue* value, ComPtr<IGPEnvironmentManager> environments,
                           BString& scratchFolder, IGPValue** result, BString& owningSystemUrl);
// The local type, and a value of it, for a parameter that a service describes.
HRESULT ConvertDataType(IGPParameterEdit* parameter, IGPValue* value, qiroGPParameterDirection direction,
                        bool nested, IGPValue** newValue, IGPDataType** newType);
// Writes the file of a result into the scratch folder.
HRESULT ConvertOutputValue(IGPValue* value, BString& scratchFolder, IGPValue** result,
                           ILayerDrawingDescription** drawing);

HRESULT GetDataType(IGPValue* value, BSTR* name);  // "GPMultiValue:GPString" for lists
HRESULT GetChoiceList(IArray* parameters, IGPParameter* parameter, IGPValue* value, IStringArray** choices,
                      IGPDomain** domain);
HRESULT IsDatasetType(IGPValue* value);  // S_FALSE for no
// The four folders are those of transport.h.
HRESULT SetTransportType(const wchar_t* jobId, IGPValue* value, qiroGDSTransportType transport,
                         String& virtualJobDir, String& jobDir, String& virtualOutputDir, String& outputDir,
                         qiroExecutionType execution);
HRESULT InitializeRecordSet(IGPRecordSet* recordSet, IGPValue* value,
                            bool withRows);  // S_FALSE without a table
HRESULT GetSRFromRecordSet(IRecordSet* recordSet, ISpatialReference** reference);
HRESULT ConvertMessages(IJobMessages* jobMessages, IGPMessages** messages);
// A free path in the folder; in the one for temporary files where it is none, or a geodatabase.
String CreateScratchWorkspacePath(BString& scratchFolder, String baseName, String extension);

}  // namespace GPServerUtil
}  // namespace qiro
