/*
 * Lets a tool write to a draft that takes its final place only when the work is done. begin finds
 * the place and prepares the draft, the tool fills it, and keep puts it there. Both run their
 * steps through sayWhyNot, which turns a refusal into a message.
 */
#include "qiro/toolbase/newoutput.h"

#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/newdata.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/toolbase/outputrules.h"

namespace qiro {

NewOutput::NewOutput(IGPValue* output, DataKind kind, IGPEnvironmentManager* environments,
                     IGPMessages* messages)
    : output_(output), kind_(kind), environments_(environments), messages_(messages) {}

NewOutput::~NewOutput() = default;

HRESULT NewOutput::begin() {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  const auto element = query<IDataElement>(output_);
  BString path;
  // sayWhyNot uses the data element untested, so it has to be known here that there is one.
  if (!element || !utilities) return E_POINTER;
  RETURN_IF_FAILED(element->get_CatalogPath(path.out()));
  place_ = Place::at(path.c_str(), GPFunctionBase::GetCurrentWorkspace(environments_), kind_);
  const bool overwrite = GPFunctionBase::GetOverwriteOutputs(environments_) != VARIANT_FALSE;
  return answer([&] {
    sayWhyNot([&](const OutputRules& rules) {
      // The rules get to see the old dataset through this callback and can refuse it.
      data_ = std::make_unique<NewData>(place_, kind_, overwrite,
                                        [&](IDataset& old) { check(rules.testOld(&old)); });
    });
    draft_ = output_;
    // A draft at the final path is the output itself. Otherwise a clone takes the draft's path, so
    // the caller's output keeps its own.
    if (data_->draft().path() == place_.path()) return;
    draft_ = cloneOf(output_);
    check(query<IDataElement>(draft_)->put_CatalogPath(data_->draft().path()));
  });
}

HRESULT NewOutput::keep() {
  // Also the answer to a second call, as the data are let go after the first, whether it succeeded
  // or not.
  if (!data_) return E_UNEXPECTED;
  const HRESULT kept = answer([&] { sayWhyNot([&](const OutputRules&) { data_->keep(); }); });
  data_.reset();
  return kept;
}

// Others may have been quicker, also while the tool worked.
template <class Step>
void NewOutput::sayWhyNot(Step step) {
  BString path;
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  query<IDataElement>(output_)->get_CatalogPath(path.out());
  const OutputRules rules(*utilities, messages_, path.c_str());
  try {
    step(rules);
  } catch (const Refused& refused) {
    // Throws again with the code from tell, for the answer around it to return.
    check(rules.tell(refused.fault));
  }
}

}  // namespace qiro
