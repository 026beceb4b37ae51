// The one formatter of texts. It knows what the formats of this system mean, whatever the C
// library makes of them: "%s" (also "%ls", "%S") is wide text, "%d", "%ld", "%i" 32 bits.
// Arguments are checked against their directives: a wrong or missing one never reads memory; it
// is written by its own kind, or as nothing.
//
//   formatText(L"%s_%d", name, 3)                         → "roads_3"
//   formatMessage(L"%2!d! rows in %1", table, count)      → "12 rows in roads"
#pragma once

#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>

namespace qiro {

class FormatArg {
 public:
  enum class Kind { integer, real, text };

  template <std::integral I>
  FormatArg(I value) : kind_(Kind::integer), integer_(static_cast<std::int64_t>(value)), bytes_(sizeof(I)) {}
  template <std::floating_point F>
  FormatArg(F value) : kind_(Kind::real), real_(static_cast<double>(value)) {}
  FormatArg(const wchar_t* text) : kind_(Kind::text), text_(text ? text : L"") {}
  FormatArg(std::wstring_view text) : kind_(Kind::text), text_(text) {}
  FormatArg(const std::wstring& text) : kind_(Kind::text), text_(text) {}
  template <class T>
  requires requires(const T& t) {
    { t.view() } -> std::convertible_to<std::wstring_view>;
  }
  FormatArg(const T& text) : kind_(Kind::text), text_(text.view()) {}

  Kind kind() const { return kind_; }
  std::int64_t integer() const { return integer_; }
  double real() const { return real_; }
  std::wstring_view text() const { return text_; }
  std::size_t bytes() const { return bytes_; }

 private:
  Kind kind_;
  std::int64_t integer_ = 0;
  double real_ = 0;
  std::wstring_view text_;
  std::size_t bytes_ = 0;
};

std::wstring formatWith(std::wstring_view format, std::span<const FormatArg> args);
std::wstring formatMessageWith(std::wstring_view format, std::span<const FormatArg> args);
// For texts of a catalogue, whose directives may be of either form.
std::wstring formatAny(std::wstring_view format, std::span<const FormatArg> args);

template <class... Args>
std::wstring formatText(std::wstring_view format, const Args&... args) {
  return formatWith(format, std::initializer_list<FormatArg>{FormatArg(args)...});
}
template <class... Args>
std::wstring formatMessage(std::wstring_view format, const Args&... args) {
  return formatMessageWith(format, std::initializer_list<FormatArg>{FormatArg(args)...});
}

}  // namespace qiro
