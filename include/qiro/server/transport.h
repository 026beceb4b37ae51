// How files travel between a geoprocessing service and its clients: embedded in a value, or by an address
// that the service publishes for a folder.
//
//   // The tool wrote /jobs/j12/scratch/plan.pdf, and /jobs is published as https://host/jobs.
//   GPServerUtil::SetUrl(jobId, data, L"https://host/jobs", L"https://host/output", L"/output",
//   kJobExecution);
//   // data now says https://host/jobs/j12/scratch/plan.pdf
//
// Four folders go together through these functions, in this order: the address of the job folder, the job
// folder, the address of the output folder, the output folder. Each of them may be empty.
#pragma once

#include "platform/com/propertyset.h"
#include "platform/gp/servicevalues.h"
#include "platform/server/message.h"
#include "platform/text/bstring.h"
#include "platform/text/filesystempath.h"

namespace qiro {

// How the host runs a request. Only this one matters here: files of a job are published from its own folder.
enum qiroExecutionType : std::int32_t { qiroExecutionJob = 1 };

namespace GPServerUtil {

qiroGDSTransportType XmlStringToGDSTransportType(const BString& text);  // an address for all unknown texts
BString GDSTransportTypeToXmlString(qiroGDSTransportType type);

// The failure that a response tells, with its words.
HRESULT CheckResponseResult(IMessage* response);
HRESULT GetObjectFromResponse(IMessage* response, const BString& typeName, IUnknown** object);

// Writes the embedded file. An old one is replaced when all is written.
HRESULT SaveGDSData(IGDSData* data, FileSystemPath& target);
HRESULT LoadGDSData(FileSystemPath& file, qiroGDSTransportType type, IGDSData** data);
// A path in the folder that is free at the moment, with a number where needed; empty without the folder.
String CreateScratchPath(String directory, String baseName, String extension);
HRESULT GenerateJobID(BSTR* id);  // "j" and 32 digits

// The file behind an address of the service, embedded. Addresses that lead out of the folders are refused.
HRESULT EmbedData(IGDSData* source, String& virtualJobDir, String& jobDir, String& virtualOutputDir,
                  String& outputDir, IGDSData** embedded);
// Gives a file the address under which clients fetch it. One that lies outside of the published folders is
// copied into the output folder first, under its name: a service whose clients do not know each other has such a folder
// for each job. Addresses of others stay.
HRESULT SetUrl(const wchar_t* jobId, IGDSData* data, String& virtualJobDir, String& virtualOutputDir,
               String& outputDir, qiroExecutionType execution);
// Raster data by an address of the service becomes raster data by its path. Properties: see 'ApplyOptions'.
HRESULT VirtualToLocalPath(IGPValue* value, IPropertySet* formatProperties, String& outputDir);

}  // namespace GPServerUtil
}  // namespace qiro
