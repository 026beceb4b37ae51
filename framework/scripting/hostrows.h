// HostRows: the cursors that a script has open in its host. The script knows them by number; rows go over the
// pipe as one value a field.
#pragma once

#include <functional>
#include <map>

#include "qiro/scripting/openrows.h"
#include "qiro/scripting/pipechannel.h"

namespace qiro {

class HostRows {
 public:
  // `tellLost` hears of rows that could not be kept when the script had gone.
  HostRows(PipeChannel& channel, ComPtr<IGPUtilities> utilities,
           std::function<void(const String& words)> tellLost)
      : channel_(channel), utilities_(std::move(utilities)), tellLost_(std::move(tellLost)) {}
  // Cursors that a script left open end here; what it wrote is kept.
  ~HostRows();

  // Reads the rest of a request and answers it. False: the script is gone, or speaks another language.
  bool answer(PipeOperation operation);

 private:
  bool open(RowPurpose purpose);
  HRESULT readQuery(RowPurpose purpose, RowQuery& query, ComPtr<IGPEnvironmentManager>& environments);
  bool sendNext(ScriptRows& rows);
  HRESULT takeValues(const ScriptRows& rows, RowValues& values);

  PipeChannel& channel_;
  ComPtr<IGPUtilities> utilities_;
  std::function<void(const String& words)> tellLost_;
  std::map<std::int32_t, std::unique_ptr<ScriptRows>> cursors_;
};

}  // namespace qiro
