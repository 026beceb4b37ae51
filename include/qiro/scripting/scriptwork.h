// ScriptWork: what scripts ask about data, names and settings, a function for each question. A script without a
// host calls it in its own process; a host calls the same one for its script.
//
//   ScriptWork work(utilities, geoprocessor);
//   return work.exists(value);
//
// `kFunction` has the function of each request that is answered like this.
#pragma once

#include "platform/geodatabase/dataelement.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/utilities.h"
#include "qiro/scripting/datanames.h"
#include "qiro/scripting/pipecalls.h"

namespace qiro {

class ScriptWork {
 public:
  ScriptWork(ComPtr<IGPUtilities> utilities, ComPtr<IGeoProcessorImpl> geoprocessor)
      : utilities_(std::move(utilities)), geoprocessor_(std::move(geoprocessor)) {}

  // Data
  HRESULT exists(IGPValue* value);  // S_FALSE: no
  HRESULT refreshCatalog(IDataElement* element);
  // Lists in a row read the catalogue once: the workspace stays open until `forgetListed`.
  HRESULT list(const wchar_t* path, const wchar_t* kind, const wchar_t* wildCard, const wchar_t* type,
               const VARIANT& scriptVersion, StringArray& names);
  void forgetListed() { listed_.reset(); }

  // Values; `current` is the one that the new one replaces, and may be null
  HRESULT createValue(IGPValue* current, const wchar_t* text, IGPParameter* parameter, IGPValue** value);
  HRESULT createParameterValue(const wchar_t* text, const wchar_t* dataType, IGPValue** value);
  HRESULT makeDataElement(const wchar_t* path, IDataElement** element);
  HRESULT valueOfName(IUnknown* name, IGPValue** value);

  // Changes a setting in `settings`, and answers them. Names without a folder are looked for in their workspace.
  // `isTold`: the settings have the value already, and nobody has set it just now.
  HRESULT putSetting(const wchar_t* name, const VARIANT& value, IGPEnvironmentManager* settings,
                     const VARIANT& isTold, IGPEnvironmentManager** changed);

  // Names, and what is to say of them
  template <DataNames::Question kQuestion>
  HRESULT nameFor(const wchar_t* name, const wchar_t* workspace, IGPEnvironmentManager* settings,
                  String& answer, String& problem) {
    DataNames names(utilities_, ComPtr<IGPEnvironmentManager>(settings));
    const HRESULT hr = (names.*kQuestion)(name, workspace, answer);
    return problem = names.problem(), hr;
  }
  HRESULT createScratchName(const wchar_t* prefix, const wchar_t* suffix, const wchar_t* dataType,
                            const wchar_t* workspace, IGPEnvironmentManager* settings, String& path);

  // Of the tool that is being validated. No tool is validated by scripts of a host.
  HRESULT setSymbologyLayer(const wchar_t*, const wchar_t*) { return E_FAIL; }
  HRESULT getSymbologyLayer(const wchar_t*, String&) { return E_FAIL; }

  // Any of the functions that `kFunction` has.
  template <class... P>
  HRESULT call(HRESULT (ScriptWork::*function)(P...), std::type_identity_t<P>... arguments) {
    return (this->*function)(arguments...);
  }
  template <class... P>
  HRESULT call(HRESULT (IGPUtilities::*function)(P...), std::type_identity_t<P>... arguments) {
    return (utilities_.get()->*function)(arguments...);
  }

 private:
  ComPtr<IGPUtilities> utilities_;
  ComPtr<IGeoProcessorImpl> geoprocessor_;
  ComPtr<IWorkspace> listed_;
};

template <PipeOperation>
inline constexpr auto kFunction = nullptr;
#define ANSWERED_BY(operation, function) \
  template <>                            \
  inline constexpr auto kFunction<PipeOperation::operation> = function
ANSWERED_BY(createValue, &ScriptWork::createValue);
ANSWERED_BY(makeDataElement, &ScriptWork::makeDataElement);
ANSWERED_BY(createParameterValue, &ScriptWork::createParameterValue);
ANSWERED_BY(openDataset, &IGPUtilities::OpenDatasetFromPath);
ANSWERED_BY(nameOfLocation, &IGPUtilities::GetNameForPath);
ANSWERED_BY(putEnvironment, &ScriptWork::putSetting);
ANSWERED_BY(valueOfObject, &ScriptWork::valueOfName);
ANSWERED_BY(exists, &ScriptWork::exists);
ANSWERED_BY(validateFieldName, &ScriptWork::nameFor<&DataNames::validateField>);
ANSWERED_BY(validateTableName, &ScriptWork::nameFor<&DataNames::validateTable>);
ANSWERED_BY(qualifyFieldName, &ScriptWork::nameFor<&DataNames::qualifyField>);
ANSWERED_BY(qualifyTableName, &ScriptWork::nameFor<&DataNames::qualifyTable>);
ANSWERED_BY(parseFieldName, &ScriptWork::nameFor<&DataNames::parseField>);
ANSWERED_BY(parseTableName, &ScriptWork::nameFor<&DataNames::parseTable>);
ANSWERED_BY(decodeTable, &IGPUtilities::DecodeDETable);
ANSWERED_BY(listData, &ScriptWork::list);
ANSWERED_BY(refreshCatalog, &ScriptWork::refreshCatalog);
ANSWERED_BY(createScratchName, &ScriptWork::createScratchName);
ANSWERED_BY(createUniqueName, &ScriptWork::nameFor<&DataNames::makeUnique>);
ANSWERED_BY(open, &IGPUtilities::OpenDataset);
ANSWERED_BY(openLocation, &IGPUtilities::OpenDatasetFromPath);
ANSWERED_BY(setSymbologyLayer, &ScriptWork::setSymbologyLayer);
ANSWERED_BY(getSymbologyLayer, &ScriptWork::getSymbologyLayer);
#undef ANSWERED_BY

}  // namespace qiro
