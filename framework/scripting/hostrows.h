// HostRows: the cursors that a script has open in its host. The script knows them by number; rows go over the
// pipe as one value a field.
#pragma once

#include <map>

#include "qiro/scripting/openrows.h"
#include "qiro/scripting/pipechannel.h"

namespace qiro {

class HostRows {
 public:
  HostRows(PipeChannel& channel, ComPtr<IGPUtilities> utilities)
      : channel_(channel), utilities_(std::move(utilities)) {}
  // Cursors that a script left open end here; what it wrote is kept.
  ~HostRows();

  // Reads the rest of a request and answers it. False: the script is gone, or speaks another language.
  bool answer(PipeOperation operation);

 private:
  struct Cursor {
    OpenedRows rows;
    std::int32_t fieldCount = 0;
    ComPtr<IRow> current;
  };

  bool open(RowPurpose purpose);
  HRESULT readQuery(RowPurpose purpose, RowQuery& query, ComPtr<IGPEnvironmentManager>& environments);
  bool sendNext(Cursor& cursor);
  HRESULT takeValues(const Cursor& cursor, IRowBuffer* row);
  HRESULT insert(Cursor& cursor);
  HRESULT update(Cursor& cursor);
  HRESULT remove(Cursor& cursor);

  PipeChannel& channel_;
  ComPtr<IGPUtilities> utilities_;
  std::map<std::int32_t, Cursor> cursors_;
  std::int32_t last_ = 0;
};

}  // namespace qiro
