// Texts that name fields, as copies and other databases read them.
#include "platform/carto/layer.h"
#include "platform/com/createinstance.h"
#include "src/consolidation/maps/fieldfixes.h"
#include "src/consolidation/maps/fieldsearch.h"
#include "src/consolidation/maps/sqltranslation.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

using namespace consolidation;

// A workspace that only says how it writes SQL: wildcards, the signs around names, an escape sign.
struct Speaker final : Object<IWorkspace, ISQLSyntax> {
  Speaker(const wchar_t* writtenSigns, const wchar_t* upperName) : signs(writtenSigns), upper(upperName) {}
  const std::wstring signs;  // many, single, prefix, suffix, escape; a blank for none
  const std::wstring upper;

  // The enumeration counts from 1 and the string from 0: for "*?[]~", 1 gives * and 3 gives [. The
  // string must therefore have five characters. A blank, or anything past 5, answers E_FAIL, which
  // stands for a database without such a sign.
  HRESULT GetSpecialCharacter(qiroSQLSpecialCharacters which, BSTR* text) override {
    const wchar_t sign = which <= 5 ? signs[static_cast<std::size_t>(which) - 1] : L' ';
    return sign == L' ' ? E_FAIL : answerText(std::wstring_view(&sign, 1), text);
  }
  // Any function but upper is answered with LOWER, so only the name for upper differs between two
  // speakers.
  HRESULT GetFunctionName(qiroSQLFunctionName function, BSTR* name) override {
    return answerText(function == qiroSQLUpper ? upper : L"LOWER", name);
  }
  // From here on nothing is supported, so code under test that relied on more than the signs and
  // function names would meet a failure.
  HRESULT ParseTableName(const wchar_t*, BSTR*, BSTR*, BSTR*) override { return E_NOTIMPL; }
  HRESULT ParseColumnName(const wchar_t*, BSTR*, BSTR*, BSTR*, BSTR*) override { return E_NOTIMPL; }
  HRESULT QualifyTableName(const wchar_t*, const wchar_t*, const wchar_t*, BSTR*) override {
    return E_NOTIMPL;
  }
  HRESULT QualifyColumnName(const wchar_t*, const wchar_t*, BSTR*) override { return E_NOTIMPL; }
  HRESULT GetInvalidCharacters(BSTR*) override { return E_NOTIMPL; }
  HRESULT GetInvalidStartingCharacters(BSTR*) override { return E_NOTIMPL; }
  HRESULT GetStringComparisonCase(VARIANT_BOOL*) override { return E_NOTIMPL; }

  HRESULT get_PathName(BSTR*) override { return E_NOTIMPL; }
  HRESULT get_Type(qiroWorkspaceType*) override { return E_NOTIMPL; }
  HRESULT get_WorkspaceFactory(IWorkspaceFactory**) override { return E_NOTIMPL; }
  HRESULT get_ConnectionProperties(IPropertySet**) override { return E_NOTIMPL; }
  HRESULT get_Datasets(qiroDatasetType, IEnumDataset**) override { return E_NOTIMPL; }
  HRESULT get_DatasetNames(qiroDatasetType, IEnumDatasetName**) override { return E_NOTIMPL; }
  HRESULT IsDirectory(VARIANT_BOOL*) override { return E_NOTIMPL; }
  HRESULT Exists(VARIANT_BOOL*) override { return E_NOTIMPL; }
  HRESULT ExecuteSQL(const wchar_t*) override { return E_NOTIMPL; }
};

TEST(Queries, AreTranslatedBetweenDatabases) {
  // The first writes * and ? for wildcards and brackets around names; the second writes % and _
  // with double quotes, and a backslash to escape.
  const auto stars = make<Speaker>(L"*?[]~", L"UCASE"), percents = make<Speaker>(L"%_\"\"\\", L"UPPER");
  // Wildcards change only in the text after LIKE, even if its closing quote is missing, and not
  // after an equals sign. A sign that is plain to the source but a wildcard to the target gets
  // escaped, as the underscore in A_1* does. Function names change only before a parenthesis:
  // UCASE > 1 is a field.
  const struct {
    const wchar_t *text, *translated;
  } cases[] = {
      {L"NAME LIKE 'A*B?'", L"NAME LIKE 'A%B_'"},
      {L"NAME like   'A**'", L"NAME like   'A%%'"},
      {L"NAME LIKE 'A_1*'", L"NAME LIKE 'A\\_1%'"},  // else it would also find AB1
      {L"NAME LIKE 'A~*B*'", L"NAME LIKE 'A~*B%'"},
      {L"NAME = 'A*' AND [KIND] = '[x]'", L"NAME = 'A*' AND \"KIND\" = '[x]'"},
      {L"NAME LIKE FIELD2", L"NAME LIKE FIELD2"},
      {L"NAME LIKE 'A*", L"NAME LIKE 'A%"},
      {L"ucase (NAME) = 'UCASE(x)' AND (UCASE(A) = B)", L"UPPER (NAME) = 'UCASE(x)' AND (UPPER(A) = B)"},
      {L"UCASE > 1", L"UCASE > 1"},
      {L"", L""},
  };
  for (const auto& each : cases)
    EXPECT_EQ(narrow(translatedQuery(each.text, stars.get(), percents.get(), false).view()),
              narrow(each.translated));
  // With true as the last argument, the brackets around names stay while wildcards are still
  // translated.
  EXPECT_EQ(translatedQuery(L"[A] LIKE 'x*'", stars.get(), percents.get(), true), String(L"[A] LIKE 'x%'"));
  // The same database on both sides leaves the text as it is, even with false.
  EXPECT_EQ(translatedQuery(L"[A] LIKE 'x*'", stars.get(), stars.get(), false), String(L"[A] LIKE 'x*'"));
  // Shapefiles lie in folders, which have no SQL of their own.
  const String place = L"NAME = 'The Upper (East)' AND upper(A) LIKE 'x%'";
  // Without a workspace on either side the text comes back unchanged. The quoted "Upper (" looks
  // like a call and must not be taken for one.
  EXPECT_EQ(translatedQuery(place, nullptr, percents.get(), false), place);
  EXPECT_EQ(translatedQuery(place, percents.get(), nullptr, false), place);
}

// A layer of another maker's database comes into one of ours.
TEST(Conditions, AreWrittenForTheDatabaseOfTheCopy) {
  // The source comes first and the database of the copy second.
  const Databases databases{ComPtr<IWorkspace>(make<Speaker>(L"*?[]~", L"UCASE")),
                            ComPtr<IWorkspace>(make<Speaker>(L"%_\"\"\\", L"UPPER"))};
  const auto source = create<ITableDefinition>(CLSID_FeatureLayer),
             copy = create<ITableDefinition>(CLSID_FeatureLayer);
  BString condition;
  ASSERT_OK(source->put_DefinitionExpression(L"UCASE([KIND]) LIKE 'A*'"));
  // The finder answers SORT for every name, without a table, so [KIND] becomes "SORT". One
  // condition thus passes through all three changes: the function, the field name with its signs,
  // and the wildcard.
  fixConditions(source.get(), copy.get(), databases, {[](const String&) {
                  return std::optional<FieldName>({L"", L"SORT"});
                }});
  ASSERT_OK(copy->get_DefinitionExpression(condition.out()));
  EXPECT_EQ(narrow(condition.view()), "upper(\"SORT\") LIKE 'A%'");
}

TEST(GeometryFields, StandForFunctionsOfDatabases) {
  // Calls and attributes of a geometry become the names of ordinary fields. Only whole names
  // count, so AreaCode and best_area stay, as do a call whose parenthesis is never closed, a len
  // with an argument, and quoted text.
  const struct {
    const wchar_t *text, *changed;
  } cases[] = {
      {L"DB2GSE.ST_Area(SHAPE) > 10", L"SHAPE_Area > 10"},
      {L"DB2GSE.ST_Area(SHAPE > 10", L"DB2GSE.ST_Area(SHAPE > 10"},
      {L"SHAPE.STArea() > 1 AND st_length(g) < 5", L"SHAPE_Area > 1 AND g_Length < 5"},
      {L"T.Len + U.Area", L"T_length + U_area"},
      {L"T.AreaCode = 'a.area'", L"T.AreaCode = 'a.area'"},
      {L"parcels.AREA > 5", L"parcels.AREA > 5"},
      {L"a.area.len.x + best_area(g) + s.len(3)", L"a.area_length.x + best_area(g) + s.len(3)"},
      {L"zeq_area(s) + s.stlength()", L"s_Area + s_Length"},
  };
  // Says which dotted names are real fields. Without it parcels.AREA would look like the area of a
  // geometry, just as U.Area does.
  const auto isAttribute = [](const String& name) { return name.CompareNoCase(L"parcels.area") == 0; };
  for (const auto& each : cases)
    EXPECT_EQ(narrow(withGeometryFields(each.text, isAttribute).view()), narrow(each.changed));
  // Names in maps of strangers may be of any length.
  std::wstring calls;
  // A hundred thousand calls opened and none closed: code that recursed for each, or searched to
  // the end for each, would run out of stack or time.
  for (int i = 0; i < 100'000; ++i) calls += L"ST_Area(";
  // None of these texts holds anything to replace, so the length must stay the same.
  for (const std::wstring& text : {std::wstring(1'000'000, L'a'), std::wstring(1'000'000, L'.'), calls})
    EXPECT_EQ(withGeometryFields(String(text)).GetLength(), static_cast<std::int32_t>(text.size()));
}

TEST(FieldNames, AreFoundAsCopyingChangesThem) {
  // The fields are chosen to be confused: one is named like a table, Nr is also the end of
  // Haus.Nr, and APN that of zones.APN.
  const auto fields = makeFields(
      {makeField(L"PARCELS", qiroFieldTypeString), makeField(L"APN", qiroFieldTypeString),
       makeField(L"Owner_Name", qiroFieldTypeString), makeField(L"Shape_Area", qiroFieldTypeDouble),
       makeField(L"Nr", qiroFieldTypeString), makeField(L"Haus.Nr", qiroFieldTypeString),
       makeField(L"zones.APN", qiroFieldTypeString), makeField(L"AREA", qiroFieldTypeDouble)});
  // Names are matched from the longest ending that is a field, so gis.houses.Haus.Nr gives Haus.Nr
  // and not Nr. Blanks and hyphens count as underscores. Endings begin only after a dot, so XAPN
  // does not find APN.
  const struct {
    const wchar_t *name, *found;
  } cases[] = {{L"gis.parcels.APN", L"APN"},
               {L"owner name", L"Owner_Name"},
               {L"Parcels.Owner-Name", L"Owner_Name"},
               {L"SHAPE.STArea()", L"Shape_Area"},
               {L"SHAPE.AREA", L"Shape_Area"},
               {L"parcels.AREA", L"AREA"},
               {L"parcels", L"PARCELS"},
               {L"gis.houses.Haus.Nr", L"Haus.Nr"},
               {L"gis.zones.APN", L"zones.APN"},
               {L"XAPN", nullptr}};
  for (const auto& each : cases) {
    const auto found = findField(*fields, each.name, true);
    // A null in the table means that no field may be found; both sides are then empty strings.
    EXPECT_EQ(found ? *found : String(), String(each.found)) << narrow(each.name);
  }
  // Only the table and the field are kept of four parts, in small letters, with underscores for
  // the blank and the hyphen.
  EXPECT_EQ(nameAfterCopying(L"db.owner.My Table-1.POP", false), String(L"my_table_1.pop"));
  // A name that starts with a digit gets an a in front.
  EXPECT_EQ(nameAfterCopying(L"2010data.POP", false), String(L"a2010data.pop"));
}

// Only fields are renamed: neither texts in quotes nor anything else.
TEST(Conditions, FollowTheNamesOfFields) {
  // Knows two fields, TYPE with a table and "old name" without one. An empty answer means that the
  // name is not to be changed.
  const FieldFinder find{[](const String& name) -> std::optional<FieldName> {
    if (name.CompareNoCase(L"TYPE") == 0) return FieldName{L"roads", L"TYPE"};
    if (name.CompareNoCase(L"old name") == 0) return FieldName{L"", L"OLD_NAME"};
    return {};
  }};
  // As soon as one name in a condition changes, the others are quoted too, as "other" in the first
  // case; if none does, even the double blanks stay. Expressions that are no conditions keep their
  // own signs, brackets or exclamation marks, and the new name is put between them.
  const struct {
    const wchar_t *text, *changed;
  } cases[] = {
      {L"TYPE = 'Type' OR other > 1", L"\"roads\".\"TYPE\" = 'Type' OR \"other\" > 1"},
      {L"other  >  1", L"other  >  1"},
      {L"[old name] = 5", L"\"OLD_NAME\" = 5"},
      {L"Show([old name], \"[TYPE]\", [x])", L"Show([OLD_NAME], \"[TYPE]\", [x])"},  // no condition
      {L"int(!old name!) if !x! != 1 else '!TYPE!' + !TYPE!",
       L"int(!OLD_NAME!) if !x! != 1 else '!TYPE!' + !roads.TYPE!"},
  };
  for (const auto& each : cases)
    EXPECT_EQ(narrow(textWithNewNames(each.text, find).view()), narrow(each.changed));
}

}  // namespace
}  // namespace qiro::test
