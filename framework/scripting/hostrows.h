// HostRows: the cursors that a script has open in its host. The script knows them by number; rows go over the
// pipe as one value a field. A script that only reads, and knows of it, gets ever more rows in one answer; it gives
// back those that it has not seen when it changes data.
#pragma once

#include <functional>
#include <map>
#include <optional>

#include "platform/gp/messages.h"
#include "qiro/scripting/openrows.h"
#include "qiro/scripting/pipechannel.h"

namespace qiro {

class HostRows {
 public:
  // Takes what nobody asks for: that rows were not kept, since the script had gone, or others have written them anew.
  using Tell = std::function<void(qiroGPMessageType type, const String& words)>;
  HostRows(PipeChannel& channel, ComPtr<IGPUtilities> utilities, Tell tell)
      : channel_(channel), utilities_(std::move(utilities)), tell_(std::move(tell)) {}
  // A script that ends by itself ends its cursors first. One that was killed has done half of its work: that is
  // undone, as it is without a host.
  ~HostRows();

  // Reads the rest of a request and answers it. False: the script is gone, or speaks another language.
  bool answer(PipeOperation operation);
  void noteChange() { ++changes_; }             // of data, by a tool
  HRESULT lastEnd() const { return lastEnd_; }  // of a cursor, as its script did not wait for an answer

 private:
  struct Cursor {
    std::unique_ptr<OpenedRows> rows;
    bool takesMany = false;
    std::optional<std::uint32_t> written = {};  // when it was last, by toolsBegun()
    std::uint32_t atOnce = 1;                   // how many rows the last answer could have
    std::uint64_t changes = 0;                  // when it was sent
    std::vector<OpenedRows::Row> sent = {};     // the rows in it
  };

  bool open(RowPurpose purpose);
  HRESULT readQuery(RowPurpose purpose, CursorQuery& query, ComPtr<IGPEnvironmentManager>& environments,
                    bool& takesMany);
  bool sendNext(Cursor& cursor);
  void tellWarnings(ScriptRows& rows);
  HRESULT takeValues(const ScriptRows& rows, RowValues& values);

  PipeChannel& channel_;
  ComPtr<IGPUtilities> utilities_;
  const Tell tell_;
  std::map<std::int32_t, Cursor> cursors_;
  std::uint64_t changes_ = 0;
  HRESULT lastEnd_ = S_OK;
};

}  // namespace qiro
