// Reads JSON piece by piece, for what is too large to stand in memory as objects.
//
//   struct Counter final : JsonEvents { … bool beginObject() override { return ++count_, true; } … };
//   readJson(reply, counter);
//
// Texts are UTF-8 and live as long as the call that hands them out. Who answers false ends the reading early,
// without a failure. What is no JSON, or nested deeper than `kMostJsonLevels`, throws a Failure with the
// place.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace qiro {

class JsonEvents {
 public:
  virtual bool onNull() = 0;
  virtual bool onBoolean(bool value) = 0;
  virtual bool onInteger(std::int64_t value) = 0;
  virtual bool onReal(double value) = 0;
  virtual bool onText(std::string& value) = 0;  // may be moved from
  virtual bool beginObject() = 0;
  virtual bool onName(std::string& name) = 0;  // of the member that comes next; may be moved from
  virtual bool endObject() = 0;
  virtual bool beginArray() = 0;
  virtual bool endArray() = 0;

 protected:
  ~JsonEvents() = default;
};

void readJson(std::string_view utf8, JsonEvents& events);

}  // namespace qiro
