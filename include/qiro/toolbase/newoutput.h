// The output of a tool on its way to its place: for tools that write it from one thread.
//
//   NewOutput roads(output.get(), DataKind::features, environments, messages);
//   RETURN_IF_FAILED(roads.begin());                       // or it is told why nothing may lie there
//   RETURN_IF_FAILED(copy(input.get(), roads.draft()));
//   return roads.keep();
//
// It counts when the run has succeeded, and what lay there goes then (platform/geodatabase/newdata.h). Tools
// that write from several threads or processes call GPFunctionBase::DeleteOutput and write to the output
// itself. Outputs that are begun together are kept together, empty ones too, and so are rows that are edited
// meanwhile: a tool that drops an output fails where they lie in one geodatabase.
#pragma once

#include <memory>

#include "platform/geodatabase/place.h"
#include "platform/gp/utilities.h"

namespace qiro {

class NewData;

class NewOutput {
 public:
  NewOutput(IGPValue* output, DataKind kind, IGPEnvironmentManager* environments, IGPMessages* messages);
  ~NewOutput();  // without `keep` nothing stays

  HRESULT begin();
  IGPValue* draft() const { return draft_.get(); }  // what the tool writes to
  HRESULT keep();

 private:
  template <class Step>
  void sayWhyNot(Step step);

  ComPtr<IGPValue> output_, draft_;
  DataKind kind_;
  IGPEnvironmentManager* environments_;
  IGPMessages* messages_;
  Place place_;
  std::unique_ptr<NewData> data_;
};

}  // namespace qiro
