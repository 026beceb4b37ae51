// Workspaces: what their SQL looks like, what they can do, and datasets by name.
#include <algorithm>

#include "platform/geodatabase/nameinfile.h"
#include "platform/geodatabase/workspace/fullname.h"
#include "platform/geodatabase/workspace/workspaceobject.h"

namespace qiro {
namespace {

// Answers how names are split and joined, which SQL functions and signs conditions may use, what
// the workspace supports, and which datasets a name means. It keeps no state of its own and reads
// the store on each call. Splitting and qualifying take one way where store_->server() is set and
// another for files. Lookups by name go through datasetsNamed or datasets, and GetName and
// DeleteByName also turn to part_ for rasters. Work that can throw runs inside answer.
class WorkspaceProperty final : public Object<IWorkspaceProperty> {
 public:
  explicit WorkspaceProperty(Variant value) : value_(std::move(value)) {}
  // Supported means that there is a value, not that it is true: a store that cannot be written
  // supports qiroWorkspacePropCanEdit, with the value false.
  HRESULT get_IsSupported(VARIANT_BOOL* supported) override {
    return answerBool(!value_.isEmpty(), supported);
  }
  HRESULT get_PropertyValue(VARIANT* value) override { return value_.copyTo(value); }

 private:
  Variant value_;
};

// Conditions are written in one language for all kinds of workspaces (condition.h): these are its names
// and signs.
struct FunctionName {
  qiroSQLFunctionName function;
  const wchar_t* name;
};
// GetFunctionName answers E_NOTIMPL for a function that has no row here.
constexpr FunctionName functionNames[] = {
    {qiroSQLCeiling, L"ceil"},     {qiroSQLFloor, L"floor"},   {qiroSQLAvg, L"avg"},
    {qiroSQLMin, L"min"},          {qiroSQLMax, L"max"},       {qiroSQLSum, L"sum"},
    {qiroSQLCount, L"count"},      {qiroSQLAbs, L"abs"},       {qiroSQLUpper, L"upper"},
    {qiroSQLRound, L"round"},      {qiroSQLLength, L"length"}, {qiroSQLLower, L"lower"},
    {qiroSQLSubstring, L"substr"}, {qiroSQLTrim, L"trim"},     {qiroSQLCast, L"cast"},
};

struct SpecialCharacter {
  qiroSQLSpecialCharacters character;
  const wchar_t* text;
};
// Prefix and suffix are the same sign, so a delimited name is written "name".
constexpr SpecialCharacter specialCharacters[] = {
    {qiroSQLWildcardManyMatch, L"%"},
    {qiroSQLWildcardSingleMatch, L"_"},
    {qiroSQLDelimitedIdentifierPrefix, L"\""},
    {qiroSQLDelimitedIdentifierSuffix, L"\""},
};

// The parts of "a.b.c" from behind; missing ones stay empty.
std::vector<std::wstring> partsFromBehind(std::wstring_view name, std::size_t count) {
  std::vector<std::wstring> parts(count);
  for (std::size_t i = 0; i < count && !name.empty(); ++i) {
    // The last part takes all that is left, dots included: "a.b.c.d.e" with a count of 4 gives
    // "e", "d", "c", "a.b". With "roads.width" the text runs out after two parts, and the other
    // two stay empty.
    const std::size_t dot = i + 1 == count ? std::wstring_view::npos : name.rfind(L'.');
    parts[i] = name.substr(dot == std::wstring_view::npos ? 0 : dot + 1);
    name = dot == std::wstring_view::npos ? std::wstring_view() : name.substr(0, dot);
  }
  return parts;
}

std::wstring qualifier(const wchar_t* database, const wchar_t* owner) {
  const std::wstring first = database ? database : L"", second = owner ? owner : L"";
  // The dot stands only between two texts that are both there. A null counts as empty, so an owner
  // alone gives "owner", not ".owner".
  return first.empty() || second.empty() ? first + second : first + L"." + second;
}

HRESULT answerParts(const std::vector<std::wstring>& parts, std::initializer_list<BSTR*> out) {
  std::size_t i = 0;
  // Parts and targets pair up by position, so there must be at least as many parts as targets. The
  // first failure ends the loop, and the targets behind it are not written.
  for (BSTR* text : out) RETURN_IF_FAILED(answerText(parts[i++], text));
  return S_OK;
}

}  // namespace

// Files know no owners: a dot is a letter there, but for "main", which is what SQL calls the file itself.
HRESULT WorkspaceObject::ParseTableName(const wchar_t* full, BSTR* database, BSTR* owner, BSTR* table) {
  if (!full) return E_POINTER;
  return answer([&] {
    if (store_->server()) {
      const NameParts parts = partsOf(*store_, full);
      return answerParts({parts.name, parts.owner, parts.database}, {table, owner, database});
    }
    const std::wstring name = full, own = nameInFile(this, full).str();
    // What nameInFile has taken from the front is the schema and its dot. For "main.roads" the own
    // name has 5 of 10 letters, so schema is 5 and the owner is the first 4, "main". When nothing
    // was taken, schema is 0 and the owner stays empty.
    const std::size_t schema = name.size() - own.size();
    return answerParts({own, name.substr(0, schema > 0 ? schema - 1 : 0), L""}, {table, owner, database});
  });
}
HRESULT WorkspaceObject::ParseColumnName(const wchar_t* full, BSTR* database, BSTR* owner, BSTR* table,
                                         BSTR* column) {
  if (!full) return E_POINTER;
  return answer([&] {
    // Here a dot always separates, unlike in a file's table name: "main.roads.width" gives the
    // column "width", the table "roads" and the owner "main".
    if (!store_->server()) return answerParts(partsFromBehind(full, 4), {column, table, owner, database});
    const std::wstring_view name = full;
    const std::size_t dot = name.rfind(L'.');
    // Only the last dot is split off here; partsOf divides the rest by the rules of the server.
    // Without a dot it gets an empty text, and below dot + 1 wraps round to 0, so that the whole
    // text is the column.
    const NameParts parts = partsOf(*store_, name.substr(0, dot == std::wstring_view::npos ? 0 : dot));
    return answerParts({std::wstring(name.substr(dot + 1)), parts.name, parts.owner, parts.database},
                       {column, table, owner, database});
  });
}
// Files have one database and no owner: a table's name is its full name there. Where none is named, as with a mere
// field, nothing is.
HRESULT WorkspaceObject::QualifyTableName(const wchar_t* database, const wchar_t* owner, const wchar_t* table,
                                          BSTR* full) {
  if (!table || !*table) return answerText(L"", full);
  return answer([&] {
    std::wstring name;
    // For files the database and owner passed in are ignored. On a server "db", "owner" and
    // "roads" become "db.owner.roads".
    if (store_->server()) name = qualifier(database, owner);
    if (!name.empty()) name += L'.';
    return answerText(name + table, full);
  });
}
HRESULT WorkspaceObject::QualifyColumnName(const wchar_t* table, const wchar_t* column, BSTR* full) {
  return answer([&] {
    const std::wstring name = column ? column : L"";
    // Without a table the column stands alone, with no leading dot. Neither name is put in quotes
    // here.
    return answerText(table && *table ? std::wstring(table) + L"." + name : name, full);
  });
}

HRESULT WorkspaceObject::get_ConnectedDatabase(BSTR* database) {
  // server() is null for files, so this and the three methods below need a workspace of a server.
  return answerText(store_->server()->database, database);
}
// Callers put it before the names of tables.
HRESULT WorkspaceObject::get_ConnectedUser(BSTR* user) { return answerText(store_->server()->owner, user); }
HRESULT WorkspaceObject::get_DbmsKind(std::int32_t* kind) {
  return answerValue(store_->server()->kind, kind);
}
HRESULT WorkspaceObject::get_Qualifier(BSTR* text) {
  const store::ServerInfo& server = *store_->server();
  return answer([&] { return answerText(qualifier(server.database.c_str(), server.owner.c_str()), text); });
}

HRESULT WorkspaceObject::GetFunctionName(qiroSQLFunctionName function, BSTR* name) {
  const auto found = std::ranges::find(functionNames, function, &FunctionName::function);
  if (found != std::end(functionNames)) return answerText(found->name, name);
  // The caller gets an empty text along with the failure.
  answerText(L"", name);
  return E_NOTIMPL;
}
HRESULT WorkspaceObject::GetSpecialCharacter(qiroSQLSpecialCharacters character, BSTR* text) {
  const auto found = std::ranges::find(specialCharacters, character, &SpecialCharacter::character);
  if (found != std::end(specialCharacters)) return answerText(found->text, text);
  answerText(L"", text);
  return E_FAIL;
}
HRESULT WorkspaceObject::GetInvalidCharacters(BSTR* characters) {
  return answerText(store_->nameRules().invalidCharacters, characters);
}
HRESULT WorkspaceObject::GetInvalidStartingCharacters(BSTR* characters) {
  // Stores whose names may not begin with a digit refuse a leading underscore, too.
  return answerText(store_->nameRules().digitFirst ? L"" : L"0123456789_", characters);
}

HRESULT WorkspaceObject::get_Property(qiroWorkspacePropertyGroup group, std::int32_t type,
                                      IWorkspaceProperty** property) {
  if (!property) return E_POINTER;
  *property = nullptr;
  return answer([&] {
    Variant value;
    // The group decides how the number in type is read. An unknown number in the table group
    // leaves the value empty and is not tried against the workspace's properties below.
    if (group == qiroWorkspacePropertyGroupTable) {
      if (type == qiroTablePropMaxFieldNameLength)
        value = Variant(static_cast<std::int32_t>(store_->nameRules().fieldLength));
    } else if (type == qiroWorkspacePropCanEdit) {
      value = Variant(store_->canWrite());
    } else if (type == qiroWorkspacePropPrivateEditSession) {
      value = Variant(store_->isDatabase());
    } else if (type == qiroWorkspacePropHighPrecision && store_->isDatabase()) {
      value = Variant(true);  // files say nothing of it
    }
    // A property that is not known is no failure: the caller gets an object with an empty value,
    // whose get_IsSupported answers false.
    return make<WorkspaceProperty>(std::move(value)).copyTo(property);
  });
}

HRESULT WorkspaceObject::NameExists(qiroDatasetType type, const wchar_t* name, VARIANT_BOOL* exists) {
  if (!name || !exists) return E_POINTER;
  return answer([&] {
    const auto isWanted = [&](const store::DatasetInfo& dataset) {
      return type == qiroDTAny || type == dataset.type;
    };
    // Bands and rows of raster catalogs, which GetName asks the part for, are not asked for
    // separately here.
    return answerBool(std::ranges::any_of(datasetsNamed(name), isWanted), exists);
  });
}

HRESULT WorkspaceObject::FindNames(const wchar_t* container, const wchar_t* name, IEnumName** names) {
  if (!names) return E_POINTER;
  *names = nullptr;
  return answer([&] {
    std::vector<ComPtr<IName>> found;
    const bool isAny = !name || !*name;
    // The full name is needed because it is compared with the featureDataset of each dataset
    // below.
    const std::wstring place = fullNameOf(*store_, container ? container : L"");
    for (const store::DatasetInfo& dataset : isAny ? datasets(qiroDTAny, place) : datasetsNamed(name)) {
      // datasetsNamed is not told the container, so a "roads" elsewhere has to be dropped here
      // when "roads" in "city" is wanted. When nothing is left, the caller gets an empty
      // enumeration and no error.
      if (equalNoCase(dataset.featureDataset, place)) found.push_back(query<IName>(nameOf(dataset)));
    }
    return enumerate<IEnumName>(std::move(found)).copyTo(names);
  });
}

HRESULT WorkspaceObject::GetName(qiroDatasetType type, const wchar_t* name, IDatasetName** found) {
  if (!name || !found) return E_POINTER;
  *found = nullptr;
  return answer([&] {
    // Bands are looked for only when the caller asks for that very type; qiroDTAny does not reach
    // them here. hasBand throws when the name means several.
    if (type == qiroDTRasterBand && part_ && part_->hasBand(name))
      return nameOf({name, type, L""}).copyTo(found);
    // The closest come first, so the first one of the right type is the answer.
    for (const store::DatasetInfo& dataset : datasetsNamed(name)) {
      if (type == qiroDTAny || type == dataset.type) return nameOf(dataset).copyTo(found);
    }
    // A row of a catalog comes last, so a dataset of the same name wins. It is answered as a
    // raster dataset. The test is whether the optional holds a value, so row number 0 would count
    // as found.
    if (part_ && (type == qiroDTAny || type == qiroDTRasterDataset) && part_->catalogItem(name))
      return nameOf({name, qiroDTRasterDataset, L""}).copyTo(found);
    throw Failure{STG_E_FILENOTFOUND, L"There is no dataset '" + std::wstring(name) + L"'."};
  });
}

HRESULT WorkspaceObject::DeleteByName(IDatasetName* name) {
  if (!name) return E_POINTER;
  return answer([&] {
    BString text;
    qiroDatasetType type = qiroDTTable;
    check(name->get_Name(text.out()));
    check(name->get_Type(&type));
    // Rasters are removed by the part that keeps them. Other types, and rasters where there is no
    // part, go to removeTables, which also removes what belongs to the rows.
    if (part_ && type == qiroDTRasterDataset)
      part_->remove({std::wstring(text.view()), type, L""});
    else
      removeTables(text.view(), type);
  });
}

HRESULT WorkspaceObject::get_MemberNames(IDatasetName* dataset, IEnumDatasetName** names) {
  if (!dataset || !names) return E_POINTER;
  *names = nullptr;
  return answer([&] {
    BString container;
    check(dataset->get_Name(container.out()));
    std::vector<ComPtr<IDatasetName>> members;
    // Only the name of the container is used, as it was given; its type is not looked at.
    for (const store::DatasetInfo& member : datasets(qiroDTAny, container.view()))
      members.push_back(nameOf(member));
    return enumerate<IEnumDatasetName>(std::move(members)).copyTo(names);
  });
}

}  // namespace qiro
