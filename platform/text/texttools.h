// Texts that hold several values, and numbers in texts.
#pragma once

#include "platform/com/bstr.h"
#include "platform/com/comptr.h"
#include "platform/text/string.h"

namespace qiro {

struct ITextNumber : IUnknown {
  static constexpr GUID iid = "{1A39705F-345B-4C6D-B5D5-AAD3F5B4B218}"_guid;
  // S_OK only when the whole text is a number, in the user's locale or with a point.
  virtual HRESULT ToDouble(const wchar_t* text, double* value) = 0;
};

// Takes a text apart. Quotes (' or ") and parentheses keep a piece whole; a quote that is doubled
// inside quotes stands for itself, and so does one that is never closed. Pieces come as they stand, quotes
// included, without blanks around.
struct ITextTokenizer : IUnknown {
  static constexpr GUID iid = "{05BEBF04-93DB-4B17-97BD-B158792C6625}"_guid;
  virtual HRESULT Start(const wchar_t* text, const wchar_t* separator) = 0;
  virtual HRESULT NextCell(BSTR* piece) = 0;    // up to a blank; S_FALSE and empty at the end
  virtual HRESULT NextRecord(BSTR* piece) = 0;  // up to the separator; blank pieces are passed over
};

// ITextNumber, ITextTokenizer
inline constexpr CLSID CLSID_TextUtility = "{9D1636D7-383A-45C1-B2E8-29AC59127827}"_guid;

// A text as one piece for the tokenizer, in quotes where it would fall apart or lose something without
// them; and the text behind a piece.
String pieceOfText(const String& text);
String textOfPiece(const String& piece);

}  // namespace qiro
