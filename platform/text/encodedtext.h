// EncodedText: a text as it lies in streams. Who writes or reads the same text again and again keeps it in
// this form, and turns it round only when it is another one:
//
//   EncodedText text;
//   RETURN_IF_FAILED(text.read(stream));
//   if (text != last) use(text.decoded());
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/com/stream.h"

namespace qiro {

class EncodedText {
 public:
  EncodedText() = default;
  explicit EncodedText(std::wstring_view text);
  std::wstring decoded() const;

  HRESULT write(IStream* stream) const;
  HRESULT read(IStream* stream);

  bool operator==(const EncodedText&) const = default;

 private:
  std::vector<std::uint16_t> units_;
};

}  // namespace qiro
