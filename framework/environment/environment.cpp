/*
 * Keeps one environment setting: creates its first value from the description, completes places
 * when a value is put, and stores the result. The description is looked up again by name through
 * findSetting, so the name decides how putref_Value and saveState treat the value. A setting
 * marked secret is saved without its value, and loadState then fills the gap from the data type.
 */
#include "framework/environment/environment.h"

#include "framework/environment/settingmeaning.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/valuetext.h"
#include "platform/gp/wholeplace.h"
#include "qiro/values/clonecompare.h"

namespace qiro {

GPEnvironment::GPEnvironment(const SettingInfo& info)
    : name_(info.name), displayName_(info.displayName), dataType_(info.dataType) {
  // The initial value does not count as set. If the type is unknown, the value stays null.
  if (const auto type = dataTypeByName(info.dataType)) type->CreateValue(info.initial, value_.out());
}

GPEnvironment::GPEnvironment(const GPEnvironment& other) : Object() { *this = other; }

GPEnvironment& GPEnvironment::operator=(const GPEnvironment& other) {
  if (this == &other) return *this;
  name_ = other.name_, displayName_ = other.displayName_, dataType_ = other.dataType_;
  value_ = cloneOf(other.value_);
  isSet_ = other.isSet_;
  owner_.reset();
  return *this;
}

namespace {

// The caller's value stays as it is.
ComPtr<IGPValue> inFull(IGPValue* value) {
  // The text of a variable is taken as whole already, so the variable comes back untouched.
  const String path = textOf(value), whole = query<IGPVariable>(value) ? path : wholePlace(path);
  if (whole == path) return value;
  const auto own = cloneOf(ComPtr<IGPValue>(value));
  const auto element = query<IDataElement>(own);
  // A data element takes its place through the catalog path, other values through their text. If
  // that fails, the caller's value is used as given.
  const HRESULT hr = element ? element->put_CatalogPath(whole)
                     : own   ? own->SetAsText(whole, nullptr)
                             : E_FAIL;
  return SUCCEEDED(hr) ? own : value;
}

}  // namespace

HRESULT GPEnvironment::putref_Value(IGPValue* value) {
  const SettingInfo* const info = findSetting(name_);
  value_ = info && namesPlace(*info) ? inFull(value) : value;
  isSet_ = VARIANT_TRUE;
  setDirty();
  return S_OK;
}

HRESULT GPEnvironment::get_DataType(IGPDataType** type) { return dataTypeByName(dataType_).copyTo(type); }

HRESULT GPEnvironment::saveState(IStream* stream) {
  const SettingInfo* const info = findSetting(name_);
  const bool secret = info && info->secret;
  for (const String* text : {&name_, &displayName_, &dataType_}) RETURN_IF_FAILED(WriteString(stream, *text));
  // The flag goes with the value: saved as set, the setting would come back as set with a value
  // that nobody chose.
  RETURN_IF_FAILED(KelStreamWrite(stream, secret ? VARIANT_FALSE : isSet_));
  return SaveObject(secret ? nullptr : value_.get(), stream, true);
}

HRESULT GPEnvironment::loadState(IStream* stream) {
  for (String* text : {&name_, &displayName_, &dataType_}) RETURN_IF_FAILED(ReadString(stream, *text));
  RETURN_IF_FAILED(KelStreamRead(stream, &isSet_));
  RETURN_IF_FAILED(LoadObject(value_, stream));
  const auto type = value_ ? nullptr : dataTypeByName(dataType_);  // a secret stayed behind
  return type ? type->CreateValue(nullptr, value_.out()) : S_OK;
}

bool GPEnvironment::hasSameState(const GPEnvironment& other) const {
  return name_ == other.name_ && !AreClonesDifferent(value_, other.value_);
}

namespace {
const ClassRegistration registration =
    registerClass<GPEnvironment>(CLSID_GPEnvironment, L"qiro.GPEnvironment");
}  // namespace

}  // namespace qiro
