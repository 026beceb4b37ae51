#include "platform/text/texttools.h"

#include <gtest/gtest.h>

#include "platform/com/createinstance.h"
#include "platform/text/bitset.h"
#include "platform/text/bstring.h"
#include "platform/text/numbers.h"
#include "platform/text/stringarray.h"

namespace qiro {
namespace {

StringArray pieces(const wchar_t* text, const wchar_t* separator, bool records) {
  const auto tokenizer = create<ITextTokenizer>(CLSID_TextUtility);
  EXPECT_EQ(tokenizer->Start(text, separator), S_OK);
  StringArray found;
  BString piece;
  while ((records ? tokenizer->NextRecord(piece.out()) : tokenizer->NextCell(piece.out())) == S_OK) {
    found.Add(piece.view());
  }
  EXPECT_TRUE(piece.IsEmpty());
  return found;
}

TEST(TextTokenizer, QuotesAndParenthesesKeepAPieceWhole) {
  const struct {
    const wchar_t* text;
    StringArray records;
  } cases[] = {
      {L"a 1;b 2", {L"a 1", L"b 2"}},
      {L" a ;; b;", {L"a", L"b"}},
      {L"'a;b' 1;\"c;d\";(e;(f;g))", {L"'a;b' 1", L"\"c;d\"", L"(e;(f;g))"}},
      {L"'it''s; so';b", {L"'it''s; so'", L"b"}},
      {L"(';)');b", {L"(';)')", L"b"}},
      // Nothing closes these, so they are characters like others.
      {L"5\" pipe;b", {L"5\" pipe", L"b"}},
      {L"a);(b;(c;d)", {L"a)", L"(b", L"(c;d)"}},
      {L"", {}},
  };
  for (const auto& c : cases) EXPECT_EQ(pieces(c.text, L";", true), c.records) << String(c.text).GetLength();
  EXPECT_EQ(pieces(L"# 'two words'\t3", L" ", false), (StringArray{L"#", L"'two words'", L"3"}));
}

TEST(TextPiece, AnyTextComesBackFromARecord) {
  const wchar_t* const texts[] = {L"plain",     L"two words", L"a;b",    L"it's", L"'quoted'",
                                  L"say \"x\"", L"(a b)",     L"open (", L"5\"",  L"",
                                  L"' '",       L"a\tb",      L"'';' ",  L"\"",   L"a'; 'b"};
  String record;
  for (const wchar_t* text : texts) record += pieceOfText(text) + L" ";
  ASSERT_EQ(pieces(record, L";", true).GetCount(), 1);
  const StringArray cells = pieces(record, L" ", false);
  ASSERT_EQ(cells.GetCount(), static_cast<int>(std::size(texts)));
  for (int i = 0; i < cells.GetCount(); ++i) EXPECT_EQ(textOfPiece(cells[i]), texts[i]);
  // Quotes that do not enclose the whole piece belong to it.
  for (const wchar_t* piece : {L"'a'b'", L"'", L"'a", L"'a''"}) EXPECT_EQ(textOfPiece(piece), piece);
}

TEST(TextNumber, TakesOnlyWholeNumbers) {
  const auto numbers = create<ITextNumber>(CLSID_TextUtility);
  double value = 0;
  EXPECT_EQ(numbers->ToDouble(L"30.5", &value), S_OK);
  EXPECT_EQ(value, 30.5);
  for (const wchar_t* text : {L"MAXOF", L"30 m", L"", L"True"})
    EXPECT_NE(numbers->ToDouble(text, &value), S_OK);
}

TEST(Numbers, RoundToSignificantDigits) {
  const double cases[][2] = {{10, 10},        {300 / 1000.0, 0.3}, {0.001234, 0.0012},
                             {4938.27, 4900}, {-1.96, -2},         {0, 0}};
  for (const auto& [value, rounded] : cases) EXPECT_EQ(GetRounded(value, 2), rounded);
  EXPECT_EQ(ToString(0.1), L"0.1");
  EXPECT_EQ(String(L" +1.5e1 m").AsDouble(), 15);
  EXPECT_EQ(String(L"4294967297").AsLong(), 2147483647);
  EXPECT_EQ(String(L"Information").AsDouble(), 0);
}

TEST(DelimitedList, PassesOverEmptyParts) {
  EXPECT_EQ(DelimitedList(L"/a//b", L'/'), (StringArray{L"a", L"b"}));
  EXPECT_TRUE(DelimitedList(L"", L';').IsEmpty());
}

TEST(StringArray, TravelsAsAnObject) {
  const StringArray names{L"roads", L"", L"rivers"};
  ComPtr<IStringArray> object;
  ASSERT_EQ(names.copyTo(object.out()), S_OK);
  EXPECT_EQ(StringArray(object.get()), names);
  EXPECT_EQ(names.FindNoCase(L"RIVERS"), 2);
}

TEST(BitSet, WalksItsBitsInOrder) {
  BitSet bits(130);
  for (const int bit : {129, 0, 63, 64}) bits.Set(bit);
  std::vector<int> found;
  for (int i = bits.Next(0); i >= 0; i = bits.Next(i + 1)) found.push_back(i);
  EXPECT_EQ(found, (std::vector<int>{0, 63, 64, 129}));
  bits.SetSize(64);
  bits.SetSize(130);
  EXPECT_EQ(bits.Count(), 2) << "bits behind a smaller end are gone";
  EXPECT_FALSE(BitSet().Test(0));
}

TEST(Numbers, AreReadWithTheirSignAndBlanksAround) {
  EXPECT_EQ(numberIn(" 1.5 "), 1.5);
  EXPECT_EQ(numberIn("+2e3"), 2000);
  EXPECT_EQ(numberIn<std::int64_t>("  9223372036854775807"), INT64_MAX);
  for (const char* const text : {"", " ", "+", "+-1", "1 2", "1,5", "1.5 m"})
    EXPECT_FALSE(numberIn(text)) << text;
  EXPECT_FALSE(numberIn<std::int32_t>("4000000000"));
}

}  // namespace
}  // namespace qiro
