/*
 * Turns a field into six texts and builds a field from such texts again. One table of type words
 * serves both directions: textsOfField looks a word up by type, fieldFromTexts a type by word, so
 * a field can make the round trip as long as its type has a row. The two also share the order of
 * the texts, which the list in the first has to keep in step with the indexes in the second.
 */
#include "framework/values/fieldtext.h"

#include "platform/com/createinstance.h"
#include "platform/text/bstring.h"
#include "platform/text/told.h"

namespace qiro {
namespace {

struct TypeWord {
  qiroFieldType type;
  const wchar_t* word;
};
constexpr TypeWord kTypes[] = {
    {qiroFieldTypeSmallInteger, L"SHORT"},
    {qiroFieldTypeInteger, L"LONG"},
    {qiroFieldTypeSingle, L"FLOAT"},
    {qiroFieldTypeDouble, L"DOUBLE"},
    {qiroFieldTypeString, L"TEXT"},
    {qiroFieldTypeDate, L"DATE"},
    {qiroFieldTypeOID, L"OID"},
    {qiroFieldTypeGeometry, L"GEOMETRY"},
    {qiroFieldTypeBlob, L"BLOB"},
    {qiroFieldTypeRaster, L"RASTER"},
    {qiroFieldTypeGUID, L"GUID"},
    {qiroFieldTypeGlobalID, L"GLOBALID"},
    {qiroFieldTypeXML, L"XML"},
};

}  // namespace

std::vector<String> textsOfField(IField* field) {
  BString name, alias;
  qiroFieldType type = qiroFieldTypeString;
  std::int32_t length = 0, precision = 0, scale = 0;
  field->get_Name(name.out());
  field->get_AliasName(alias.out());
  field->get_Type(&type);
  field->get_Length(&length);
  field->get_Precision(&precision);
  field->get_Scale(&scale);
  // Stays empty for a type that has no row in the table; fieldFromTexts then matches no word and
  // gives null.
  String word;
  for (const TypeWord& row : kTypes) {
    if (row.type == type) word = row.word;
  }
  return {name.view(),           alias.view(), word, std::to_wstring(length), std::to_wstring(precision),
          std::to_wstring(scale)};
}

ComPtr<IField> fieldFromTexts(std::span<const String> texts) {
  // Only the name must hold something. An empty alias passes, and texts after the sixth are
  // ignored.
  if (texts.size() < kFieldTexts || texts[0].IsEmpty()) return nullptr;
  for (const TypeWord& row : kTypes) {
    // Case does not matter here: "text" finds the same row as "TEXT".
    if (texts[2].CompareNoCase(row.word) != 0) continue;
    const auto field = create<IFieldEdit>(CLSID_Field);
    if (!field) return nullptr;
    field->put_Name(texts[0]);
    field->put_AliasName(texts[1]);
    field->put_Type(row.type);
    field->put_Length(texts[3].AsLong());
    field->put_Precision(texts[4].AsLong());
    field->put_Scale(texts[5].AsLong());
    return query<IField>(field);
  }
  return nullptr;
}

ComPtr<IField> fieldNamed(const String& name) {
  const auto field = create<IFieldEdit>(CLSID_Field);
  if (field) field->put_Name(name);
  return query<IField>(field);
}

String nameOfField(IField* field) { return told(field, &IField::get_Name); }

}  // namespace qiro
