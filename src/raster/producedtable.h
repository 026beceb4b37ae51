// Tables and feature classes that an operator has written, on their way to the place of an output.
#pragma once

#include <functional>

#include "platform/geodatabase/workspace.h"
#include "platform/text/catalogpath.h"
#include "qiro/raster/gprasterfuncbase.h"

namespace qiro {

//   ProducedTable table(*this, produced, output);
//   RETURN_IF_FAILED(table.locate());
//   return table.connect();
//
// Data that lies in the right workspace is renamed, any other copied. The output is whole before what was
// produced goes; after a failure that stays. An old output is replaced as everywhere (replacedoutputs.h).
class GPRasterFuncBase::ProducedTable {
 public:
  ProducedTable(GPRasterFuncBase& tool, ComPtr<IDataset> produced, ComPtr<IDataElement> output)
      : tool_(tool), produced_(std::move(produced)), element_(std::move(output)) {}

  HRESULT locate();   // a failure when nothing can lie where the output shall
  HRESULT connect();  // the element describes then what lies there

  bool isForFolder() const { return !inDatabase_; }
  const GPCatalogPath& path() const { return path_; }      // where it lies
  const GPCatalogPath& output() const { return output_; }  // where it shall lie
  HRESULT describe(IDataset& dataset) {
    return tool_.AssignDatasetProps(&dataset, element_.get(), VARIANT_FALSE);
  }
  // An old output gives way, and comes back when the new one cannot be put there.
  HRESULT replace(const std::function<HRESULT()>& put);

 private:
  bool isBesideOutput() const;
  HRESULT makeRoom();
  HRESULT rename();
  HRESULT move();

  GPRasterFuncBase& tool_;
  ComPtr<IDataset> produced_;
  ComPtr<IDataElement> element_;
  BOOL inDatabase_ = 0;
  GPCatalogPath path_, output_;
  ComPtr<IWorkspace> workspace_;       // of the output
  ComPtr<IFeatureDataset> container_;  // in it; null for none
};

namespace rastertools {

inline constexpr GUID kOutputErrors = "{B857257D-FA9C-11D3-9F65-00C04F8ED1D7}"_guid;

}  // namespace rastertools
}  // namespace qiro
