// The service host's side of a tool: what clients send becomes its inputs, and what it made becomes values
// that clients can take.
//
//   const GPServerUtil::ClientFolders folders({jobFolder});      // whose files clients may name
//   RETURN_IF_FAILED(GPServerUtil::SetInputValues(process, sent));
//   … run the process …
//   RETURN_IF_FAILED(GPServerUtil::GetReturnValues(process, toolInfo, messages, options, 1000, map,
//   results.out())); RETURN_IF_FAILED(GPServerUtil::ApplyOptions(jobId, result, options, …));
#pragma once

#include <vector>

#include "platform/com/caller.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/domain.h"
#include "platform/gp/messages.h"
#include "platform/gp/result.h"
#include "platform/gp/servicevalues.h"
#include "qiro/server/transport.h"

namespace qiro {

struct ICompositeLayer;

namespace GPServerUtil {

// What is fetched for clients who send the address of a file. What only this machine or its own networks can see stays
// hidden from them, but for what this process has published itself.
struct ClientDownloads {
  std::vector<String> innerAddresses;    // "https://maps.office/results": may be fetched all the same
  std::uint64_t mostBytes = 1ull << 30;  // of a file, unpacked
  std::int32_t mostSeconds = 900;
};

// Clients name data of the server by paths below these folders and the scratch workspace, by the layers that
// the service knows, and by a parameter's default and choices; all else is refused. For the thread, while it
// stands.
class ClientFolders {
 public:
  explicit ClientFolders(std::vector<String> folders, ClientDownloads downloads = {});

 private:
  const OfCaller<const std::vector<String>>::Scope folders_;
  const OfCaller<const ClientDownloads>::Scope downloads_;
};

// One value for each input parameter, in their order. Files are written into the scratch workspace.
HRESULT SetInputValues(IMdProcess* process, IGPValues* values);
HRESULT GetInputValue(IGPValue* value, IGPParameter* parameter, IArray* parameters, IGPValue** result);
HRESULT StringToValue(IGPValue* value, IGPParameter* parameter, IArray* parameters, IGPValue** result);
HRESULT RasterDataToDataElement(IGPRasterData* value, IGPParameter* parameter, IDataElement** element);
HRESULT DataFileToDataElement(IGPDataFile* value, IGPParameter* parameter, IDataElement** element);
// Into the geodatabase "scratch.gdb" of the scratch workspace, which must be there.
HRESULT RecordSetToDataElement(IGPRecordSet* value, IGPParameter* parameter, IDataElement** element);

// The outputs of a process that has run, with their drawings. `messages` gets a warning for a cut record set.
HRESULT GetReturnValues(IMdProcess* process, IGPToolInfo* toolInfo, IGPMessages* messages,
                        IGPResultOptions2* options, std::int32_t maxRecords, ICompositeLayer* group,
                        IGPValues** values);
HRESULT GetReturnValue(IGPTool* tool, IGPParameter* parameter, IGPValue* value,
                       qiroGPParameterDirection direction, bool loadData, IGPResultOptions2* options,
                       std::int32_t maxRecords, ICompositeLayer* group, IGPValue** result);
HRESULT CheckRecordSet(IGPValue* value, IGPParameter* parameter, std::int32_t maxRecords,
                       IGPMessages* messages);
// The record set that the tool itself holds as the parameter's value; S_FALSE for none.
HRESULT GetDefaultRecordSet(IGPTool* tool, IGPParameter* parameter, IGPValue** value);

// A parameter as clients see it. An input of texts also gives its choices and their domain.
HRESULT GetParameterInfo(IGPTool* tool, IArray* parameters, IGPParameter* parameter, std::int32_t maxRecords,
                         ICompositeLayer* group, IGPParameterInfo** info, IGPDomain** domain, bool loadData);
// And back, on the side that calls the service.
HRESULT CreateParameter(IGPParameterInfo* info, IGPParameter** parameter);
HRESULT SetParameterDomain(IGPParameterEdit* parameter, IGPValue* value, IStringArray* choices);
HRESULT SetParameterValue(IGPParameterEdit* parameter, qiroGPParameterDirection direction, IGPValue* value,
                          IStringArray* choices);

// Projects, densifies or converts the results as the client wants them, and gives files their way to travel.
// The format properties get "VirtualJobDir", "JobDir" and "VirtualOutputDir".
HRESULT ApplyOptions(const wchar_t* jobId, IGPResult* result, IGPResultOptions2* options,
                     String& virtualJobDir, String& jobDir, String& virtualOutputDir, String& outputDir,
                     qiroExecutionType execution);
HRESULT ApplyTransportType(const wchar_t* jobId, IGPValues* values, qiroGDSTransportType transport,
                           String& virtualJobDir, String& jobDir, String& virtualOutputDir, String& outputDir,
                           qiroExecutionType execution);

}  // namespace GPServerUtil
}  // namespace qiro
