// Objects by class id: the one registry of classes, and how a class gets into it.
//
//   // in fieldlist.cpp, beside the class
//   const ClassRegistration registration = registerClass<Fields>(CLSID_Fields, L"qiro.Fields");
//
//   auto fields = create<IFields>(CLSID_Fields);   // null when the class cannot be made
//
// At the first unknown class id the registry loads the component libraries that are installed
// beside this one (the library, the framework, toolboxes) and those named by the environment
// variable QIRO_COMPONENTS (paths separated by ":"); they register their classes the same way.
#pragma once

#include <initializer_list>
#include <vector>

#include "platform/com/answer.h"
#include "platform/com/comptr.h"
#include "platform/com/object.h"

namespace qiro {

inline constexpr DWORD CLSCTX_SERVER = 0x17;

// E_POINTER for a null `out`; REGDB_E_CLASSNOTREG and a null pointer for an unknown class.
HRESULT KelCreateInstance(REFCLSID classId, IUnknown* outer, DWORD context, REFIID id, void** out);

// Called on a new object before its interfaces are used. Objects of this process always run.
HRESULT OleRun(IUnknown* object);

template <class T>
ComPtr<T> create(REFCLSID classId) {
  ComPtr<T> result;
  if (FAILED(KelCreateInstance(classId, nullptr, CLSCTX_SERVER, T::iid, result.outVoid()))) return nullptr;
  return result;
}

// The programmatic name of a class and back; REGDB_E_CLASSNOTREG for an unknown one.
// The text is freed with CoTaskMemFree.
HRESULT ProgIDFromCLSID(REFCLSID classId, wchar_t** progId);
HRESULT CLSIDFromProgID(const wchar_t* progId, CLSID* classId);
void CoTaskMemFree(void* memory);

// Every class that can be made, those of all installed components among them.
std::vector<CLSID> registeredClasses();

// Keeps a class known for as long as this stands; a static object beside the class.
class ClassRegistration {
 public:
  using Factory = HRESULT (*)(REFIID id, void** out);

  // `categories`: component categories that list this class, in order of registration.
  ClassRegistration(REFCLSID classId, const wchar_t* progId, Factory factory,
                    std::initializer_list<CATID> categories = {});
  ~ClassRegistration();
  ClassRegistration(const ClassRegistration&) = delete;
  ClassRegistration& operator=(const ClassRegistration&) = delete;

 private:
  CLSID classId_;
};

template <class T>
ClassRegistration registerClass(REFCLSID classId, const wchar_t* progId,
                                std::initializer_list<CATID> categories = {}) {
  return ClassRegistration(
      classId, progId,
      [](REFIID id, void** out) -> HRESULT {
        return answer([&] { return make<T>()->QueryInterface(id, out); });
      },
      categories);
}

// The classes registered in a component category, each created in turn.
class CategoryMgr {
 public:
  explicit CategoryMgr(CATID category);
  void Reset() { next_ = 0; }
  // The next class that can be created and offers the interface; false at the end.
  bool CreateNext(REFIID id, void** out);

 private:
  std::vector<CLSID> classes_;
  std::size_t next_ = 0;
};

}  // namespace qiro
