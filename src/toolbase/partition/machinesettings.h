// How this machine shares out partitions: values of the registry, machine-wide, key Software\QIRO\ZRM.
#pragma once

#include "platform/text/string.h"

namespace qiro {

struct MachineSettings {
  bool useService = false;  // "UseService" = 1: worker processes, a job file and result logs
  bool actLikeService =
      false;  // "ActLikeService" = 1: this process takes part in a run that another one began
  bool onlyWorkers =
      false;  // "DoNotProcessWhenShared" = 1: the process that begins a run leaves it to workers
  bool showWorkers = false;  // "ShowJobWindow" other than 0: workers write their messages to standard output
  std::int32_t processes = 1;  // "JobCount", this one included
  String jobFolder;            // "JobDir", with a separator at its end; may be empty

  static MachineSettings read();
};

// Workers are this program, beside the library.
String workerProgram();
bool isWorker();

// A text as part of a file's name: what may not stand there becomes "_".
String asFileName(String text);
// 20260131235959, in local time.
String timeStamp(std::int64_t secondsSince1970);

}  // namespace qiro
