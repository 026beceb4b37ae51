// HostedRows: the rows of a cursor that the script's host has open. They travel as one value a field.
//
//   std::unique_ptr<ScriptRows> rows;
//   RETURN_IF_FAILED(HostedRows::open(script, RowPurpose::search, query, settings, rows));
#pragma once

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
  HRESULT update(const RowValues& changes) override { return send(PipeOperation::updateRow, changes); }
  HRESULT remove() override;
  HRESULT close() override;

 private:
  PipeChannel& ask(PipeOperation operation) const;
  HRESULT send(PipeOperation operation, const RowValues& values);

  const ComPtr<GpScriptBase> script_;  // has the pipe
  std::int32_t cursor_;                // 0: closed
  std::int32_t fieldCount_ = 0;
};

}  // namespace qiro
