// The call of a tool as a file: all that another process needs to repeat it.
//
//   PartitionJob job = jobForOthers({environments, L"Zones_sample", values}, utilities, folder);
//   check(job.save(stream));      // and in the other process: job.load(stream)
#pragma once

#include "platform/gp/environment.h"
#include "platform/text/string.h"

namespace qiro {

struct PartitionJob {
  ComPtr<IGPEnvironmentManager> environments;
  String tool;  // as it is called by name
  ComPtr<IArray> values;
  String run;  // over the partitions; empty in files that do not say it

  HRESULT save(IStream* stream) const;
  HRESULT load(IStream* stream);
};

// The same call with settings of its own, which stand alone. Layers that only this process knows become layer
// files in the folder; they take the places of those in the caller's values too. Throws.
PartitionJob jobForOthers(const PartitionJob& job, const String& folder);

// Why no other process can do this: data in memory, or edits that are not saved. Empty when it can.
String whyOnlyHere(IArray* values);

// The file of a running job, TOOL.zrm in the folder, for processes of other machines; and a copy under a name
// of its own, so that no worker gets the job of another run. Both go with the object: whoever has one open
// reads on.
class JobFile {
 public:
  JobFile(const PartitionJob& job, const String& folder);  // throws
  ~JobFile();
  JobFile(const JobFile&) = delete;
  JobFile& operator=(const JobFile&) = delete;
  const String& ownCopy() const { return ownCopy_; }
  void removeOwnCopy();  // once all workers have it open: a process that is killed leaves none

 private:
  String path_, ownCopy_;
};

}  // namespace qiro
