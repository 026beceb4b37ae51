// What the steps of a model read, found by the name of the data. They are looked through once; a question then costs the
// same however many they are.
//
//   LaterReads reads(steps);                          // before the first of them
//   reads.follow(values);                             // a step has given its variables other values
//   reads.any(L"towns.gdb/near", 3, isThatPlace);     // by one of the last three steps?
//
// Steps of inner models count as read by the step that runs their model.
#pragma once

#include <functional>
#include <map>
#include <span>
#include <vector>

#include "platform/gp/parameter.h"
#include "platform/gp/result.h"
#include "platform/text/string.h"

namespace qiro {

class LaterReads {
 public:
  using Steps = std::span<const ComPtr<IMdProcess>>;
  using Test = std::function<bool(IGPValue* value)>;

  explicit LaterReads(Steps steps);

  void follow(IArray* values);

  // Whether one of that many last steps reads a value that passes the test. Only those are tested whose text may lead to
  // data of the path's name.
  bool any(const String& path, std::size_t steps, const Test& test) const;
  // Of those whose text says no path: layers have any name.
  bool anyName(std::size_t steps, const Test& test) const;

 private:
  // A variable, or the value itself.
  struct Read {
    ComPtr<IGPValue> source;
    std::size_t behind;  // steps after the last one that reads it
  };
  // Values that say the same are one. Layers of one name may show different data.
  using Source = std::pair<const IGPValue*, String>;

  void enter(const ComPtr<IGPValue>& source, std::size_t behind);
  bool anyUnder(const String& key, std::size_t steps, const Test& test) const;

  std::map<String, std::map<Source, Read>, LessNoCase> byName_;
  std::map<const IGPVariable*, std::size_t> variables_;
};

}  // namespace qiro
