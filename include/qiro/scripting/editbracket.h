// An operation in the edit session that somebody may have open on a table's workspace; nothing where there is
// no session, or an operation is open already.
//
//   EditBracket edits(utilities, table);
//   … write …
//   return edits.close();        // without it, what was written in the operation is undone
#pragma once

#include "platform/com/createinstance.h"
#include "platform/geodatabase/workspace.h"
#include "platform/gp/utilities.h"

namespace qiro {

class EditBracket {
 public:
  EditBracket() = default;
  EditBracket(IGPUtilities* utilities, ITable* table) : utilities_(query<IGPUtilities2>(utilities)) {
    if (const auto dataset = query<IDataset>(table)) dataset->get_Workspace(workspace_.out());
    if (!utilities_ || !workspace_ || utilities_->StartEditOperation(workspace_.get()) != S_OK)
      workspace_.reset();
  }
  EditBracket(EditBracket&&) = default;
  EditBracket& operator=(EditBracket&& other) {
    end(VARIANT_TRUE);
    utilities_ = std::move(other.utilities_);
    workspace_ = std::move(other.workspace_);
    return *this;
  }
  ~EditBracket() { end(VARIANT_TRUE); }

  HRESULT close() { return end(VARIANT_FALSE); }

 private:
  HRESULT end(VARIANT_BOOL abort) {
    const auto workspace = std::exchange(workspace_, nullptr);
    return workspace ? utilities_->StopEditOperation(workspace.get(), abort) : S_OK;
  }

  ComPtr<IGPUtilities2> utilities_;
  ComPtr<IWorkspace> workspace_;
};

}  // namespace qiro
