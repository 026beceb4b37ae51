/*
 * Cuts the text of a list into records and a record into its texts, and joins them again. The
 * platform's tokenizer does the cutting, and a method pointer chooses between records and cells.
 * Quotes are added in recordOf and removed in textsIn, while records pass through recordsIn and
 * joinRecords as they are.
 */
#include "framework/values/pieces.h"

#include "platform/com/createinstance.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

using NextPiece = HRESULT (ITextTokenizer::*)(BSTR*);

std::vector<String> split(const String& text, NextPiece next) {
  std::vector<String> pieces;
  const auto tokenizer = create<ITextTokenizer>(CLSID_TextUtility);
  if (!tokenizer || FAILED(tokenizer->Start(text, L";"))) return pieces;
  // Any answer but S_OK ends the list, an error as well as the end of the text.
  for (BString piece; (tokenizer.get()->*next)(piece.out()) == S_OK;) pieces.emplace_back(piece.view());
  return pieces;
}

String join(const std::vector<String>& pieces, wchar_t separator) {
  String all;
  for (const String& piece : pieces) {
    // Compares addresses, not contents, so that equal texts are kept apart too: "a" and "a" give
    // "a;a".
    if (&piece != &pieces.front()) all += separator;
    all += piece;
  }
  return all;
}

}  // namespace

std::vector<String> recordsIn(const String& text) { return split(text, &ITextTokenizer::NextRecord); }

std::vector<String> textsIn(const String& record) {
  std::vector<String> texts = split(record, &ITextTokenizer::NextCell);
  for (String& text : texts) text = textOfPiece(text);
  return texts;
}

String recordOf(const std::vector<String>& texts) {
  std::vector<String> pieces;
  for (const String& text : texts) pieces.push_back(pieceOfText(text));
  return join(pieces, L' ');
}

String joinRecords(const std::vector<String>& records) { return join(records, L';'); }

}  // namespace qiro
