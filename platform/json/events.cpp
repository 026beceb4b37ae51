/*
 * Runs the SAX parser of nlohmann::json over a text and hands each find to the caller's receiver,
 * so no document is built. An adapter in between merges the parser's integer kinds, counts the
 * nesting and turns damage into a Failure. The receiver's answers go straight back to the parser,
 * which stops at the first false.
 */
#include "platform/json/events.h"

#include <limits>
#include <nlohmann/json.hpp>

#include "platform/com/answer.h"
#include "platform/json/json.h"

namespace qiro {
namespace {

// Hands on what the parser finds, as long as it is not nested too deeply.
class Reader final : public nlohmann::json_sax<nlohmann::json> {
 public:
  explicit Reader(JsonEvents& events) : events_(events) {}

  bool null() override { return events_.onNull(); }
  bool boolean(bool value) override { return events_.onBoolean(value); }
  bool number_integer(number_integer_t value) override { return events_.onInteger(value); }
  bool number_unsigned(number_unsigned_t value) override {
    // 9223372036854775807 still arrives as an integer; 9223372036854775808 goes on as a real
    // number, which may cost larger values their last digits.
    constexpr auto most = static_cast<number_unsigned_t>(std::numeric_limits<std::int64_t>::max());
    return value <= most ? events_.onInteger(static_cast<std::int64_t>(value))
                         : events_.onReal(static_cast<double>(value));
  }
  bool number_float(number_float_t value, const string_t&) override { return events_.onReal(value); }
  bool string(string_t& value) override { return events_.onText(value); }
  bool binary(binary_t&) override { return false; }  // there is none in texts
  // The level is counted first, so a receiver never hears of an object that is too deep.
  bool start_object(std::size_t) override { return goDown(), events_.beginObject(); }
  bool key(string_t& name) override { return events_.onName(name); }
  bool end_object() override { return --level_, events_.endObject(); }
  bool start_array(std::size_t) override { return goDown(), events_.beginArray(); }
  bool end_array() override { return --level_, events_.endArray(); }

  // The parser's words are not handed on: they repeat the text, which may hold a secret.
  bool parse_error(std::size_t place, const std::string&, const nlohmann::detail::exception&) override {
    throw Failure{E_INVALIDARG,
                  L"The text is no JSON: it is damaged at byte " + std::to_wstring(place) + L"."};
  }

 private:
  void goDown() {
    if (++level_ > kMostJsonLevels)
      throw Failure{E_INVALIDARG,
                    L"The JSON is nested deeper than " + std::to_wstring(kMostJsonLevels) + L" levels."};
  }

  JsonEvents& events_;
  int level_ = 0;
};

}  // namespace

void readJson(std::string_view utf8, JsonEvents& events) {
  Reader reader(events);
  // The result can be dropped: damage leaves as an exception, so false only means that the
  // receiver wanted to stop.
  nlohmann::json::sax_parse(utf8.begin(), utf8.end(), &reader);
}

}  // namespace qiro
