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
  // `tellLost` hears of rows that were written and could not be kept.
  HostRows(PipeChannel& channel, ComPtr<IGPUtilities> utilities,
           std::function<void(const String& words)> tellLost)
      : channel_(channel), utilities_(std::move(utilities)), tellLost_(std::move(tellLost)) {}
  // Cursors that a script left open end here; what it wrote is kept.
  ~HostRows();

  // Reads the rest of a request and answers it. False: the script is gone, or speaks another language.
  bool answer(PipeOperation operation);

 private:
  struct Cursor {
    OpenedRows rows;
    std::int32_t fieldCount = 0;
    bool writes = false;  // while it reads
    ComPtr<IRow> current;
  };

  bool open(RowPurpose purpose);
  void close(Cursor& cursor);
  HRESULT readQuery(RowPurpose purpose, RowQuery& query, ComPtr<IGPEnvironmentManager>& environments);
  bool sendNext(Cursor& cursor);
  HRESULT takeValues(const Cursor& cursor, IRowBuffer* row);
  HRESULT insert(Cursor& cursor);
  HRESULT update(Cursor& cursor);
  HRESULT remove(Cursor& cursor);

  PipeChannel& channel_;
  ComPtr<IGPUtilities> utilities_;
  std::function<void(const String& words)> tellLost_;
  std::map<std::int32_t, Cursor> cursors_;
  std::int32_t last_ = 0;
};

}  // namespace qiro
