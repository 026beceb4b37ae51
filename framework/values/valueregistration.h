// Makes a value class known: by its class id, and by its name in documents. A static object beside the
// class.
//
//   const ValueRegistration<GPCity> registration(CLSID_GPCity, L"GPCity");
#pragma once

#include "platform/com/createinstance.h"
#include "platform/text/string.h"
#include "platform/xml/xmlserialize.h"

namespace qiro {

template <class Value>
class ValueRegistration {
 public:
  ValueRegistration(REFCLSID classId, const wchar_t* name)
      : class_(registerClass<Value>(classId, String(L"qiro.") + name)), xmlType_(name, classId) {}

 private:
  ClassRegistration class_;
  XmlTypeRegistration xmlType_;
};

}  // namespace qiro
