/*
 * Holds text as UTF-16 units and moves it through a stream as a 32-bit count of units, then the
 * units themselves. Characters from 0x10000 on are split into surrogate pairs and joined again by
 * decoded().
 */
#include "platform/text/encodedtext.h"

#include "platform/text/objectstream.h"

namespace qiro {

EncodedText::EncodedText(std::wstring_view text) {
  units_.reserve(text.size());
  for (const wchar_t wide : text) {
    const auto c = static_cast<std::uint32_t>(wide);
    if (c < 0x10000) {
      units_.push_back(static_cast<std::uint16_t>(c));
    } else {
      // For 0x1F600 the rest is 0xF600: its upper bits give 0xD83D, its lower ten 0xDE00.
      units_.push_back(static_cast<std::uint16_t>(0xD800 + ((c - 0x10000) >> 10)));
      units_.push_back(static_cast<std::uint16_t>(0xDC00 + ((c - 0x10000) & 0x3FF)));
    }
  }
}

std::wstring EncodedText::decoded() const {
  std::wstring text;
  text.reserve(units_.size());
  for (std::size_t i = 0; i < units_.size(); ++i) {
    const std::uint32_t unit = units_[i];
    // 0x36 marks a high half, 0x37 a low one. A half without its partner passes through as a
    // single character.
    const bool pair = unit >> 10 == 0x36 && i + 1 < units_.size() && units_[i + 1] >> 10 == 0x37;
    text += static_cast<wchar_t>(pair ? 0x10000 + ((unit & 0x3FF) << 10) + (units_[++i] & 0x3FFU) : unit);
  }
  return text;
}

HRESULT EncodedText::write(IStream* stream) const {
  RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::uint32_t>(units_.size())));
  return KelStreamWrite(stream, units_.data(), static_cast<ULONG>(units_.size() * 2));
}

HRESULT EncodedText::read(IStream* stream) {
  std::uint32_t length = 0;
  ULARGE_INTEGER left = 0;
  RETURN_IF_FAILED(KelStreamRead(stream, &length));
  RETURN_IF_FAILED(bytesLeft(stream, &left));
  // Checked before the resize, in 64 bits: a damaged count could otherwise ask for up to 8 GB.
  if (std::uint64_t{length} * 2 > left) return STG_E_READFAULT;
  units_.resize(length);
  return KelStreamRead(stream, units_.data(), length * 2);
}

}  // namespace qiro
