// One environment setting with its value.
#pragma once

#include "framework/environment/settings.h"
#include "platform/gp/environment.h"
#include "platform/objects/persistent.h"
#include "platform/text/bstring.h"

namespace qiro {

// Name, display name and data type come from the description or the stream; the value can be
// replaced at any time. Objects are shared by reference count, so a setting that needs its own
// value must be copied.
class GPEnvironment final : public Object<IGPEnvironment, IGPEnvironmentSetFlag, IGPEnvironmentLink,
                                          PersistentValue<GPEnvironment, CLSID_GPEnvironment>> {
 public:
  GPEnvironment() = default;
  explicit GPEnvironment(const SettingInfo& info);
  GPEnvironment(const GPEnvironment& other);  // with a value of its own, and no link
  GPEnvironment& operator=(const GPEnvironment& other);

  HRESULT get_Name(BSTR* name) override { return answerText(name_.view(), name); }
  HRESULT get_DisplayName(BSTR* name) override { return answerText(displayName_.view(), name); }
  HRESULT get_Value(IGPValue** value) override { return value_.copyTo(value); }
  HRESULT putref_Value(IGPValue* value) override;
  HRESULT get_DataType(IGPDataType** type) override;
  // Settings have no domain; null with S_OK says so without a failure.
  HRESULT get_Domain(IGPDomain** domain) override { return domain ? (*domain = nullptr, S_OK) : E_POINTER; }

  // Changes the flag alone; the value stays.
  HRESULT put_IsSet(VARIANT_BOOL set) override { return isSet_ = set, S_OK; }
  HRESULT get_IsSet(VARIANT_BOOL* set) override { return set ? (*set = isSet_, S_OK) : E_POINTER; }

  HRESULT get_Link(IUnknown** owner) override { return ComPtr<IUnknown>(owner_).copyTo(owner); }
  // Passing null ends the link.
  void linkTo(const ComPtr<IUnknown>& owner) { owner_ = owner; }

  HRESULT saveState(IStream* stream);
  HRESULT loadState(IStream* stream);
  bool hasSameState(const GPEnvironment& other) const;

 private:
  String name_;
  String displayName_;
  String dataType_;
  ComPtr<IGPValue> value_;
  // Tells a value that was put from the initial one; putref_Value turns it on.
  VARIANT_BOOL isSet_ = VARIANT_FALSE;
  // A counted reference, so the owner lives at least as long as the link. It is not saved.
  ComPtr<IUnknown> owner_;
};

}  // namespace qiro
