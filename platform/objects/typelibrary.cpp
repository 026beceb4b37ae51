/*
 * Lets scripts call COM methods by name from tables held in memory. A `TypeRegistration` enters an
 * interface's table in a process-wide map, where `LoadRegTypeLib` and then `TypeLibrary` find it.
 * `InterfaceDescription` answers names and calls from that table: `Invoke` picks the member,
 * `Placement` sorts the arguments, and the member's `call` converts them and runs the method. The
 * map is shared by all threads and used under its mutex; the calls themselves run without it.
 */
#include "platform/objects/typelibrary.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <vector>

#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"

namespace qiro {
namespace {

// Automation marks an argument skipped in the middle of a call with this error value, since the
// array cannot have a gap.
bool isLeftOut(const VARIANT& value) { return value.vt == VT_ERROR && value.scode == DISP_E_PARAMNOTFOUND; }

// Where the arguments of a call belong: each parameter's argument and its place in the call.
class Placement {
 public:
  // There is one slot more than parameters: with 3 parameters, slot 3 carries the result. A member
  // without a result does not read it. The member and the call's parameters are held by reference
  // and must outlive this object.
  Placement(const TypeMember& member, const DISPPARAMS& params, VARIANT* result)
      : member_(member),
        params_(params),
        arguments_(static_cast<std::size_t>(member.parameters) + 1),
        places_(arguments_.size()) {
    arguments_.back() = result;
  }

  HRESULT place(UINT* refused) {
    // `rgvarg` holds the named arguments first and then the unnamed ones, last to first. With two
    // unnamed arguments and no named ones, parameter 0 is at place 1 and parameter 1 at place 0.
    const UINT unnamed = params_.cArgs - std::min(params_.cNamedArgs, params_.cArgs);
    for (UINT i = 0; i < unnamed; ++i) {
      if (!put(static_cast<std::int64_t>(i), params_.cArgs - 1 - i)) return DISP_E_BADPARAMCOUNT;
    }
    for (UINT i = 0; i < params_.cArgs - unnamed; ++i) {
      const DISPID name = params_.rgdispidNamedArgs[i];
      // DISPID_PROPERTYPUT names the new value, which is the last parameter. Any other name counts
      // as the parameter's number, so DISPID_UNKNOWN, being -1, is refused by `put`.
      if (!put(name == DISPID_PROPERTYPUT ? member_.parameters - 1 : name, i)) {
        *refused = i;
        return DISP_E_PARAMNOTFOUND;
      }
    }
    return checkRequired(refused);
  }

  VARIANT* const* arguments() const { return arguments_.data(); }
  UINT positionOf(int parameter) const { return places_[static_cast<std::size_t>(parameter)]; }

 private:
  // The wide signed type takes both an unsigned position and a negative DISPID without wrapping.
  // False means that there is no such parameter or that it has its argument already.
  bool put(std::int64_t parameter, UINT place) {
    if (parameter < 0 || parameter >= member_.parameters) return false;
    const auto at = static_cast<std::size_t>(parameter);
    if (arguments_[at]) return false;
    arguments_[at] = &params_.rgvarg[place];
    places_[at] = place;
    return true;
  }

  HRESULT checkRequired(UINT* refused) {
    const bool putter = member_.kind & (DISPATCH_PROPERTYPUT | DISPATCH_PROPERTYPUTREF);
    // The value of a putter is required although it stands behind the optional parameters. For
    // other members this index lies past the end and is not reached.
    const int value = putter ? member_.parameters - 1 : member_.parameters;
    for (int i = 0; i < member_.parameters; ++i) {
      VARIANT*& argument = arguments_[static_cast<std::size_t>(i)];
      const bool leftOut = argument && isLeftOut(*argument);
      if (argument && !leftOut) continue;
      // With 2 parameters of which 1 is optional, a method requires only parameter 0. A putter
      // with the same numbers requires only parameter 1, its value.
      if (i == value || i < value - member_.optional) {
        // An argument that was not passed has no place in the call to point at, so only the count
        // is reported. One passed as "missing" does have a place.
        if (!argument) return DISP_E_BADPARAMCOUNT;
        *refused = positionOf(i);
        return DISP_E_PARAMNOTOPTIONAL;
      }
      // From here on both ways of leaving an argument out look the same to the member's `call`: a
      // null entry.
      argument = nullptr;
    }
    return S_OK;
  }

  const TypeMember& member_;
  const DISPPARAMS& params_;
  std::vector<VARIANT*> arguments_;
  std::vector<UINT> places_;
};

// Moves the words of a failure from the thread into the caller's record.
void fillException(HRESULT code, EXCEPINFO* exception) {
  if (!exception) return;
  *exception = EXCEPINFO{};
  exception->scode = code;
  ComPtr<IErrorInfo> error;
  // GetErrorInfo also clears the thread's error object, so its words are not reported again for a
  // later failure. Without one, the record carries the code alone.
  if (GetErrorInfo(0, error.out()) != S_OK) return;
  error->GetSource(&exception->bstrSource);
  error->GetDescription(&exception->bstrDescription);
  error->GetHelpFile(&exception->bstrHelpFile);
  error->GetHelpContext(&exception->dwHelpContext);
}

class InterfaceDescription final : public Object<ITypeInfo> {
 public:
  // The table is copied, so the span may go away afterwards. The texts are not: the members still
  // point at the caller's strings.
  explicit InterfaceDescription(std::span<const TypeMember> members)
      : members_(members.begin(), members.end()) {}

  // The methods and the names of a dual interface are one description here, reached from each
  // other by the index that stands for the partner.
  HRESULT GetRefTypeOfImplType(UINT index, HREFTYPE* type) override {
    if (!type) return E_POINTER;
    if (index != kPartner) return TYPE_E_ELEMENTNOTFOUND;
    *type = kPartner;
    return S_OK;
  }
  HRESULT GetRefTypeInfo(HREFTYPE type, ITypeInfo** info) override {
    if (!info) return E_POINTER;
    *info = nullptr;
    if (type != kPartner) return TYPE_E_ELEMENTNOTFOUND;
    return ComPtr<ITypeInfo>(this).copyTo(info);
  }

  // Behind the member's name may stand names of its parameters; those are not described.
  HRESULT GetIDsOfNames(LPOLESTR* names, UINT count, MEMBERID* ids) override {
    if (!names || !ids) return E_POINTER;
    if (count == 0) return E_INVALIDARG;
    // All ids are set before the search, so none is left undefined on failure. Asked for "Find"
    // and "from", where Find has id 2, this gives 2 and DISPID_UNKNOWN and answers
    // DISP_E_UNKNOWNNAME.
    std::fill_n(ids, count, DISPID_UNKNOWN);
    const auto found = std::find_if(members_.begin(), members_.end(), [&](const TypeMember& member) {
      return names[0] && equalNoCase(member.name, names[0]);
    });
    if (found == members_.end()) return DISP_E_UNKNOWNNAME;
    ids[0] = found->id;
    return count == 1 ? S_OK : DISP_E_UNKNOWNNAME;
  }

  HRESULT Invoke(void* instance, MEMBERID id, WORD flags, DISPPARAMS* params, VARIANT* result,
                 EXCEPINFO* exception, UINT* argumentError) override {
    if (!instance || !params) return E_POINTER;
    if (params->cArgs && !params->rgvarg) return E_INVALIDARG;
    if (params->cNamedArgs > params->cArgs || (params->cNamedArgs && !params->rgdispidNamedArgs)) {
      return E_INVALIDARG;
    }
    // A getter and a putter may share an id, so the flags decide between them. When the flags
    // allow several kinds, the first match in the table wins.
    const auto member = std::find_if(members_.begin(), members_.end(), [&](const TypeMember& candidate) {
      return candidate.id == id && (candidate.kind & flags);
    });
    if (member == members_.end()) return DISP_E_MEMBERNOTFOUND;

    UINT ignored = 0;
    UINT& refused = argumentError ? *argumentError : ignored;
    try {
      Placement placement(*member, *params, result);
      if (const HRESULT hr = placement.place(&refused); FAILED(hr)) return refuse(*member, hr, nullptr);
      int parameter = -1;
      const HRESULT hr = member->call(instance, placement.arguments(), &parameter);
      // The number is set when an argument could not be converted, and also when a value could not
      // be handed back through a reference. In the second case the method has already run.
      if (parameter >= 0) {
        refused = placement.positionOf(parameter);
        return refuse(*member, hr, &params->rgvarg[refused]);
      }
      if (SUCCEEDED(hr)) return S_OK;
      // A failure of the method itself is told apart from a bad call: the caller gets
      // DISP_E_EXCEPTION and finds the real code in the record.
      fillException(hr, exception);
      return DISP_E_EXCEPTION;
    } catch (...) {
      // C++ exceptions must not leave a COM method, so they are turned into an HRESULT here.
      return answerException();
    }
  }

 private:
  // `given`: an argument that does not fit.
  static HRESULT refuse(const TypeMember& member, HRESULT hr, const VARIANT* given) {
    std::wstring takes = *member.takes ? member.takes : L"no arguments";
    // Putters are described by the type of their value, not by parameter names. A text given where
    // a number belongs yields "'Width' takes a number, not 'abc'."
    if (member.kind == DISPATCH_PROPERTYPUT) {
      takes = member.value == VT_BSTR                                     ? L"a text"
              : member.value == VT_BOOL                                   ? L"true or false"
              : member.value == VT_DISPATCH || member.value == VT_UNKNOWN ? L"an object"
                                                                          : L"a number";
      if (given && given->vt == VT_BSTR)
        takes += L", not '" + std::wstring(given->bstrVal ? given->bstrVal : L"") + L"'";
    }
    return reportError(hr, L"'" + std::wstring(member.name) + L"' takes " + takes + L".");
  }

  static constexpr UINT kPartner = static_cast<UINT>(-1);

  const std::vector<TypeMember> members_;
};

struct Library {
  WORD major = 0;
  WORD minor = 0;
  std::map<IID, ComPtr<ITypeInfo>> interfaces;
  std::map<IID, DescribedObject> titled;
};

struct Libraries {
  std::mutex mutex;
  std::map<GUID, Library> known;
};

// Never destroyed: modules take back their descriptions while the process ends.
Libraries& libraries() {
  static auto* const instance = new Libraries;
  return *instance;
}

class TypeLibrary final : public Object<ITypeLib> {
 public:
  explicit TypeLibrary(REFGUID id) : id_(id) {}
  // The map is searched on each request, so an interface registered after the library was loaded
  // is found as well.
  HRESULT GetTypeInfoOfGuid(REFGUID id, ITypeInfo** info) override {
    if (!info) return E_POINTER;
    *info = nullptr;
    Libraries& all = libraries();
    const std::lock_guard lock(all.mutex);
    const auto& interfaces = all.known[id_].interfaces;
    const auto found = interfaces.find(id);
    return found == interfaces.end() ? TYPE_E_ELEMENTNOTFOUND : found->second.copyTo(info);
  }

 private:
  GUID id_;
};

}  // namespace

TypeRegistration::TypeRegistration(const TypeLibraryId& library, REFIID interfaceId,
                                   std::span<const TypeMember> members, const wchar_t* title)
    : library_(library.id), interface_(interfaceId) {
  Libraries& all = libraries();
  const std::lock_guard lock(all.mutex);
  Library& entry = all.known[library.id];
  entry.major = library.major;
  entry.minor = library.minor;
  // An interface should have one registration at a time: a second one replaces the first, and the
  // end of either removes the entry.
  entry.interfaces[interfaceId] = make<InterfaceDescription>(members);
  if (*title) entry.titled[interfaceId] = {title, {members.begin(), members.end()}};
}

TypeRegistration::~TypeRegistration() {
  Libraries& all = libraries();
  const std::lock_guard lock(all.mutex);
  // Only the interface goes; the library stays known with its version. Descriptions already handed
  // out live on through their reference counts.
  all.known[library_].interfaces.erase(interface_);
  all.known[library_].titled.erase(interface_);
}

std::vector<DescribedObject> describedObjects(const TypeLibraryId& library) {
  Libraries& all = libraries();
  const std::lock_guard lock(all.mutex);
  std::vector<DescribedObject> found;
  // The objects are copied under the lock, so the caller can use the list without it. The map is
  // ordered by IID, hence the sort by title.
  for (const auto& [id, object] : all.known[library.id].titled) found.push_back(object);
  std::ranges::sort(found, {}, [](const DescribedObject& object) { return std::wstring_view(object.title); });
  return found;
}

HRESULT latebinding::putThrough(VARIANT* reference, const VARIANT& value) {
  // A VARIANT passed by reference takes a value of any type, and VariantCopy frees what it held.
  // All other references must match the type exactly: a double by reference does not accept a
  // VT_I4.
  if (reference->vt == (VT_BYREF | VT_VARIANT)) return VariantCopy(reference->pvarVal, &value);
  if (!reference->byref || reference->vt != (VT_BYREF | value.vt)) return DISP_E_TYPEMISMATCH;
  switch (value.vt) {
    case VT_BSTR: {
      // The copy is made before the old text is freed, so the caller's variable keeps its text
      // when memory runs out.
      const BSTR copy = BString(textOf(value.bstrVal)).detach();
      if (!copy) return E_OUTOFMEMORY;
      SysFreeString(std::exchange(*reference->pbstrVal, copy));
      return S_OK;
    }
    case VT_BOOL:
      return *reference->pboolVal = value.boolVal, S_OK;
    case VT_I4:
      return *reference->plVal = value.lVal, S_OK;
    case VT_R8:
      return *reference->pdblVal = value.dblVal, S_OK;
    default:
      return DISP_E_TYPEMISMATCH;
  }
}

HRESULT latebinding::objectOf(const VARIANT& given, REFIID id, void** object) {
  Variant plain;
  RETURN_IF_FAILED(VariantCopyInd(&plain, &given));
  if (plain.vt != VT_UNKNOWN && plain.vt != VT_DISPATCH) return DISP_E_TYPEMISMATCH;
  // A null object is a valid argument. `object` is left untouched, so the caller must have set it
  // to null beforehand.
  if (!plain.punkVal) return S_OK;
  return SUCCEEDED(plain.punkVal->QueryInterface(id, object)) ? S_OK : DISP_E_TYPEMISMATCH;
}

HRESULT LoadRegTypeLib(REFGUID library, WORD major, WORD minor, LCID, ITypeLib** result) {
  if (!result) return E_POINTER;
  *result = nullptr;
  Libraries& all = libraries();
  const std::lock_guard lock(all.mutex);
  const auto found = all.known.find(library);
  // The major version must be equal and the registered minor version at least the one asked for.
  // With 10.5 registered, 10.3 is found, but 10.6 and 9.5 are not.
  if (found == all.known.end() || found->second.major != major || found->second.minor < minor) {
    return TYPE_E_LIBNOTREGISTERED;
  }
  return ComPtr<ITypeLib>(make<TypeLibrary>(library)).copyTo(result);
}

// No module of ours carries a library in its file: they register theirs when they are loaded.
HRESULT LoadTypeLib(const wchar_t*, ITypeLib** result) {
  if (!result) return E_POINTER;
  *result = nullptr;
  return TYPE_E_CANTLOADLIBRARY;
}

}  // namespace qiro
