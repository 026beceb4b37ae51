// Names of fields and tables, as a workspace takes, qualifies and splits them, and new names in it.
//
//   DataNames names(utilities, environments);
//   String good;
//   names.validateField(L"a b", L"/data/city.gdb", good);       // "a_b"; names.problem() tells why
#pragma once

#include "platform/geodatabase/workspace.h"
#include "platform/gp/environment.h"
#include "platform/gp/utilities.h"
#include "platform/text/string.h"

namespace qiro {

class DataNames {
 public:
  DataNames(ComPtr<IGPUtilities> utilities, ComPtr<IGPEnvironmentManager> environments)
      : utilities_(std::move(utilities)), environments_(std::move(environments)) {}

  // An empty workspace is the current one. Where there is none, general rules hold; names cannot be
  // qualified then, which answers S_FALSE and the name itself.
  using Question = HRESULT (DataNames::*)(const String& name, const String& workspace, String& answer);
  HRESULT validateField(const String& name, const String& workspace, String& valid);
  HRESULT validateTable(const String& name, const String& workspace, String& valid);
  HRESULT qualifyField(const String& name, const String& workspace, String& qualified);
  HRESULT qualifyTable(const String& name, const String& workspace, String& qualified);
  HRESULT parseField(const String& name, const String& workspace,
                     String& parts);  // "database, owner, table, field"
  HRESULT parseTable(const String& name, const String& workspace, String& parts);
  HRESULT makeUnique(const String& name, const String& workspace, String& path);

  // What was wrong with the name; empty when nothing was.
  const String& problem() const { return problem_; }

 private:
  ComPtr<IWorkspace> find(const String& path) const;
  ComPtr<IWorkspace> findOrSubstitute(const String& path) const;

  ComPtr<IGPUtilities> utilities_;
  ComPtr<IGPEnvironmentManager> environments_;
  String problem_;
};

// The workspace that a path names or lies in; a folder is one of shapefiles. Null for none.
ComPtr<IWorkspace> workspaceAt(const String& path, IGPUtilities* utilities);

}  // namespace qiro
