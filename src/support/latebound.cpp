/*
 * Calls members of an IDispatch object by name. Both call and put lead to invoke, which asks for
 * the DISPID, lays out the arguments and makes the call; thrown_ is emptied at its start and holds
 * the error text after a failure.
 */
#include "qiro/support/latebound.h"

#include <algorithm>

#include "platform/text/errortext.h"
#include "qiro/support/dispatch.h"

namespace qiro {

Variant LateBound::argument() const {
  Variant value;
  answerDispatch(object_.get(), &value);
  return value;
}

HRESULT LateBound::call(const wchar_t* name, std::vector<Variant> arguments, Variant& result) {
  // The name alone does not tell a method from a property that is read, so both are allowed.
  return invoke(name, DISPATCH_METHOD | DISPATCH_PROPERTYGET, std::move(arguments), result);
}

HRESULT LateBound::put(const wchar_t* name, const Variant& value) {
  Variant nothing;
  return invoke(name, DISPATCH_PROPERTYPUT, {value}, nothing);
}

// Arguments go from the last to the first.
HRESULT LateBound::invoke(const wchar_t* name, WORD flags, std::vector<Variant> arguments, Variant& result) {
  // GetIDsOfNames wants a writable text, hence the copy.
  std::wstring text(name);
  LPOLESTR names[] = {text.data()};
  DISPID id = DISPID_UNKNOWN, put = DISPID_PROPERTYPUT;
  thrown_ = L"";
  if (!object_) return E_POINTER;
  if (const HRESULT hr = object_->GetIDsOfNames(IID_NULL, names, 1, 0, &id); FAILED(hr))
    return thrown_ = takeErrorText(), hr;
  std::reverse(arguments.begin(), arguments.end());
  const bool puts = flags == DISPATCH_PROPERTYPUT;
  // A property put has to name its value DISPID_PROPERTYPUT; other calls have no named arguments.
  DISPPARAMS params{arguments.data(), puts ? &put : nullptr, static_cast<UINT>(arguments.size()),
                    puts ? 1u : 0u};
  EXCEPINFO exception;
  const HRESULT hr = object_->Invoke(id, IID_NULL, 0, flags, &params, result.out(), &exception, nullptr);
  // Only with this code does the text come in the EXCEPINFO.
  if (hr == DISP_E_EXCEPTION) {
    thrown_ = exception.bstrDescription;
  } else if (FAILED(hr)) {
    thrown_ = takeErrorText();
  }
  SysFreeString(exception.bstrDescription);
  SysFreeString(exception.bstrSource);
  SysFreeString(exception.bstrHelpFile);
  return hr;
}

}  // namespace qiro
