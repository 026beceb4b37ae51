// Data by where it lies, however that is written: "city.gdb/Mid" is "city.gdb/transport/mid".
//
//   KnownData known;
//   known.add(L"/town/city.gdb/mid", L"/package/v105/city.gdb/mid");
//   if (const String* copy = known.find(L"/town/city.gdb/Mid")) …
#pragma once

#include <map>

#include "platform/text/string.h"

namespace qiro::consolidation {

class KnownData {
 public:
  // `noted`: what is answered for it.
  void add(const String& path, const String& noted = {});
  const String* find(const String& path) const;  // null for what is not known
  bool isEmpty() const { return byName_.empty(); }

 private:
  struct Data {
    String path, noted;
  };
  std::multimap<String, Data, LessNoCase> byName_;  // only namesakes are looked at more closely
};

}  // namespace qiro::consolidation
