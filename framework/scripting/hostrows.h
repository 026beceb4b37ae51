// HostRows: the cursors that a script has open in its host. The script knows them by number; rows go over the
// pipe as one value a field. A script that only reads, and knows of it, gets ever more rows in one answer; it gives
// back those that it has not seen when it changes data.
#pragma once

#include <functional>
#include <map>
#include <optional>

#include "qiro/scripting/openrows.h"
#include "qiro/scripting/pipechannel.h"

namespace qiro {

class HostRows {
 public:
  // `tellLost` hears of rows that were not kept, since the script had gone.
  HostRows(PipeChannel& channel, ComPtr<IGPUtilities> utilities,
           std::function<void(const String& words)> tellLost)
      : channel_(channel), utilities_(std::move(utilities)), tellLost_(std::move(tellLost)) {}
  // A script that ends by itself ends its cursors first. One that was killed has done half of its work: that is
  // undone, as it is without a host.
  ~HostRows();

  // Reads the rest of a request and answers it. False: the script is gone, or speaks another language.
  bool answer(PipeOperation operation);
  void noteChange() { ++changes_; }  // of data, by a tool

 private:
  struct Cursor {
    std::unique_ptr<OpenedRows> rows;
    bool takesMany = false;
    std::optional<std::uint32_t> written = {};  // when it was last, by toolsBegun()
    std::uint32_t atOnce = 1;                   // how many rows the last answer could have
    std::uint64_t changes = 0;                  // when it was sent
    std::vector<std::int32_t> sent = {};        // the ids in it
  };

  bool open(RowPurpose purpose);
  HRESULT readQuery(RowPurpose purpose, CursorQuery& query, ComPtr<IGPEnvironmentManager>& environments,
                    bool& takesMany);
  bool sendNext(Cursor& cursor);
  HRESULT takeValues(const ScriptRows& rows, RowValues& values);

  PipeChannel& channel_;
  ComPtr<IGPUtilities> utilities_;
  std::function<void(const String& words)> tellLost_;
  std::map<std::int32_t, Cursor> cursors_;
  std::uint64_t changes_ = 0;
};

}  // namespace qiro
