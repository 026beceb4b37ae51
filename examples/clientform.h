// What a client of the sample service sends for the inputs of its tool: the form of a browser, or JSON.
//
//   const Body body(request, read);
//   if (body.isWhole()) run(formOf(request, body));
#pragma once

#include <httplib.h>

#include <cstddef>
#include <map>
#include <string>
#include <vector>

// What a client says for one input: a text, or a list of texts or rows.
struct Sent {
  std::wstring text;
  std::vector<Sent> members = {};
  bool isList = false;
};
using Form = std::map<std::string, Sent>;

inline constexpr const char* kJson = "application/json";

// Counted piece by piece: who sends chunks does not say before how many will come.
class Body {
 public:
  Body(const httplib::Request& request, const httplib::ContentReader& read);

  bool isTooLong() const;
  bool isWhole() const { return isWhole_; }
  const std::string& text() const { return text_; }
  const std::vector<httplib::MultipartFormData>& parts() const { return parts_; }

 private:
  std::size_t size_ = 0;
  bool isWhole_ = false;
  std::string text_;
  std::vector<httplib::MultipartFormData> parts_;
};

// Forms come as "a=1&b=2" or in parts; programs send {"a": 1, "b": 2}. A value may have a sign of equality itself:
// "b=NUM=2".
Form formOf(const httplib::Request& request, const Body& body);
