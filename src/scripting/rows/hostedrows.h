// HostedRows: the rows of a cursor that the script's host has open. They travel as one value a field; where they are
// only read, many at once. When the script changes data, those that it has not seen yet are read again.
//
//   std::unique_ptr<ScriptRows> rows;
//   RETURN_IF_FAILED(HostedRows::open(script, RowPurpose::search, query, settings, rows));
#pragma once

#include <deque>

#include "qiro/scripting/gpscriptbase.h"
#include "qiro/scripting/openrows.h"

namespace qiro {

class HostedRows final : public ScriptRows {
 public:
  // `settings` are all that hold for the script.
  static HRESULT open(ComPtr<GpScriptBase> script, RowPurpose purpose, const CursorQuery& query,
                      IGPEnvironmentManager* settings, std::unique_ptr<ScriptRows>& rows);
  // `cursor` is the number that the host has given it.
  HostedRows(ComPtr<GpScriptBase> script, std::int32_t cursor, RowsKind kind);

  HRESULT next(RowValues& values) override;
  HRESULT insert(const RowValues& values) override { return send(PipeOperation::insertRow, values); }
  HRESULT update(const RowValues& changes) override;
  HRESULT remove() override;
  HRESULT close() override;

 private:
  PipeChannel& channel() const { return *script_->GetOperationsChannel(); }
  PipeChannel& ask(PipeOperation operation) const;
  HRESULT send(PipeOperation operation, const RowValues& values);
  HRESULT fetch();

  const ComPtr<GpScriptBase> script_;  // has the pipe
  std::int32_t cursor_;                // 0: closed
  std::int32_t fieldCount_ = 0;
  std::deque<RowValues> ahead_;
  std::uint64_t changes_ = 0;  // of the script, when they came
};

}  // namespace qiro
