#include "qiro/toolbase/newoutput.h"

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
  if (!element || !utilities) return E_POINTER;
  RETURN_IF_FAILED(element->get_CatalogPath(path.out()));
  const String workspace = GPFunctionBase::GetCurrentWorkspace(environments_);
  const bool overwrite = GPFunctionBase::GetOverwriteOutputs(environments_) != VARIANT_FALSE;
  const OutputRules rules(*utilities, messages_, path.c_str());
  return answer([&] {
    try {
      data_ = std::make_unique<NewData>(Place::at(path.c_str(), workspace, kind_), kind_, overwrite,
                                        [&](IDataset& old) { check(rules.testOld(&old)); });
      draft_ = output_;
    } catch (const Refused& refused) {
      check(rules.tell(refused.fault));
    }
  });
}

HRESULT NewOutput::keep() {
  if (!data_) return E_UNEXPECTED;
  return answer([&] { std::exchange(data_, nullptr)->keep(); });
}

}  // namespace qiro
