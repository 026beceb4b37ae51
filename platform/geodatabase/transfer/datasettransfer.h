// Copies datasets into a workspace or a feature dataset, with all that belongs to them: everything arrives,
// or nothing. Of several those are left out, and told, that cannot be read. The running tool can be cancelled
// on the way, and its bar moves.
#pragma once

#include <functional>
#include <map>
#include <set>
#include <vector>

#include "platform/com/answer.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/transfer/namemapping.h"

namespace qiro {

// Where copies go: the workspace itself when `dataset` is null.
struct TransferPlace {
  ComPtr<IWorkspace> workspace;
  ComPtr<IFeatureDataset> dataset;
  ComPtr<IWorkspace> rasters;  // of a folder, which keeps them apart; null for other places
};
TransferPlace openTarget(IName& target);  // of a workspace or a feature dataset

class DatasetTransfer {
 public:
  struct Options {
    bool schemaOnly = false;
    ISpatialReference* reference = nullptr;  // of the copies; null for the sources' own
    // Says for each table which rows are copied; null for all.
    std::function<void(IDatasetName& source, CopyOptions& options)> chooseRows = nullptr;
  };

  DatasetTransfer(IName* target, Options options);
  bool copy(IEnumNameMapping& mappings);  // whether none was left out

 private:
  using Place = TransferPlace;

  void prepare(IEnumNameMapping& mappings, TargetNames& names);
  void copyIntoFolder(IEnumNameMapping& mappings);
  void copyEverything(IEnumNameMapping& mappings, const Place& place);
  void copyAll(IEnumNameMapping& mappings, const Place& place);
  // Leaves out a dataset that cannot be read; all other failures end the copy.
  void copyOrLeaveOut(IDatasetName& source, const std::wstring& name, const Place& place);
  void leaveOut(IDatasetName& source, HRESULT why);
  void copyOne(IDatasetName& source, const std::wstring& name, const Place& place);
  void copyWhole(const ComPtr<IUnknown>& object, const std::wstring& source, const std::wstring& name,
                 IWorkspace& workspace, bool schemaOnly);
  void copyContainer(INameMapping& mapping, IDatasetName& source, const Place& place);
  void copyRelationship(INameMapping& mapping, const Place& place);

  Place target_;
  bool ofFiles_ = false;
  Options options_;
  std::int32_t count_ = 0;
  // By the places of their sources: names are not enough, for they may come from several workspaces, and those of
  // servers may differ in letter case alone.
  struct Copied {
    ComPtr<ITable> table;
    NamesInCopy fields;
  };
  std::map<std::wstring, Copied> copied_;
  std::set<std::wstring> attachments_;  // tables that go with the rows they belong to
  std::set<std::wstring> leftOut_;
  Failure firstFailure_;                             // that has left out something
  std::vector<ComPtr<INameMapping>> relationships_;  // made last, between the copies
  std::vector<ComPtr<IDataset>> others_;             // copies that no transaction takes back
  RunningSteps* steps_ = nullptr;
};

}  // namespace qiro
