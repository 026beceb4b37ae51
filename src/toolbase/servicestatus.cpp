/*
 * Finds the listener that is told about the progress of a run. The server's configuration is asked
 * first, and the environment setting only when that led to no listener. With neither, listener_ is
 * left without one and construction still succeeds.
 */
#include "qiro/toolbase/servicestatus.h"

#include "platform/com/createinstance.h"
#include "platform/com/propertyset.h"
#include "platform/gp/utilities.h"
#include "platform/text/variantvalue.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

constexpr const wchar_t* kSetting = L"ProgressListener";

// Null when the listener does not take the text.
ComPtr<IProgressListener> listenerFor(const String& address) {
  const auto listener = create<IProgressListener>(CLSID_ProgressListener);
  // Only S_OK will do: another success code, such as S_FALSE, also means that there is no
  // listener.
  return listener && listener->Initialise(address) == S_OK ? listener : nullptr;
}

// The server answers for its configuration.
Variant serverSetting() {
  Variant value;
  if (const auto configuration = create<IPropertySet>(CLSID_ServerEnvironment))
    configuration->GetProperty(kSetting, value.out());
  return value;
}

}  // namespace

ServiceStatus::ServiceStatus(IGPEnvironmentManager* environments) {
  if (const Variant address = serverSetting(); address.isText()) listener_ = listenerFor(address.text());
  ComPtr<IGPEnvironment> setting;
  ComPtr<IGPValue> value;
  BString text;
  // The environments get their turn also when the server had a text that the listener refused.
  if (listener_ || !environments || FAILED(environments->FindEnvironment(kSetting, setting.out())) ||
      !setting)
    return;
  GPFunctionBase::UnpackGPValue(setting.get(), value.out());
  if (value && SUCCEEDED(value->GetAsText(text.out()))) listener_ = listenerFor(text.c_str());
}

}  // namespace qiro
