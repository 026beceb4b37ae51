/*
 * Builds the list of datasets from the server's catalogue, from the comments on tables and
 * columns, and from the lists in qiro_catalog. Both public functions go through readDatasets: one
 * without a filter, the other with the table names that a written name may mean, after which it
 * keeps only the full names that fit. Drafts are listed under the names they stand for, and what
 * they hide is left out.
 */
#include "platform/geodatabase/postgres/datasetlist.h"

#include <algorithm>

#include "platform/geodatabase/postgres/columntypes.h"
#include "platform/geodatabase/postgres/overviews.h"
#include "platform/geodatabase/postgres/owntables.h"
#include "platform/geodatabase/postgres/tablecomments.h"
#include "platform/os/smallletters.h"

namespace qiro::store::postgres {
namespace {

// Of all tables and whatever else there is, those that are called like one of some names.
struct Called {
  std::vector<std::string> names;
  bool isInAnyCase = false;  // the names are in small letters
};

// A null `called` means no filter. Feature datasets come first, then tables in order of owner and
// name, and relationship classes last.
std::vector<DatasetInfo> readDatasets(Connection& connection, const DatasetNames& names,
                                      const Called* called) {
  // shape_types follows domains down from geometry and geography, so a column of a domain type
  // counts as a shape too. The modifier is handed along, with -1 for none: a domain over
  // geometry(Point,4326) keeps it, format_type writes it out, and the pattern takes "Point".
  // Without a modifier nothing matches, and the type becomes GEOMETRY.
  static const std::string tables =
      "WITH RECURSIVE shape_types (id, base, modifier) AS (SELECT oid, oid, -1 FROM pg_type WHERE typname "
      "IN ('geometry', 'geography') UNION ALL SELECT t.oid, base, greatest(modifier, t.typtypmod) FROM "
      "shape_types s JOIN pg_type t ON t.typbasetype = s.id AND t.typtype = 'd') SELECT n.nspname, "
      "c.relname, g.attname, coalesce(g.type, 'GEOMETRY'), obj_description(c.oid, 'pg_class'), "
      "col_description(c.oid, g.attnum), EXISTS (SELECT FROM pg_constraint k WHERE k.conrelid = c.oid AND "
      "starts_with(k.conname, 'enforce_same_alignment_'))";  // which tables of tiles have
  // Only the first shape column by position counts. The LEFT JOIN keeps tables that have none;
  // their attname is null, which is how they are told apart below.
  static const std::string from =
      " FROM pg_class c JOIN pg_namespace n ON n.oid = c.relnamespace LEFT JOIN LATERAL (SELECT a.attname, "
      "a.attnum, substring(format_type(t.base, greatest(a.atttypmod, t.modifier)) FROM '\\((\\w+)') AS type "
      "FROM pg_attribute a JOIN shape_types t ON t.id = a.atttypid WHERE a.attrelid = c.oid AND a.attnum > "
      "0 AND NOT a.attisdropped ORDER BY a.attnum LIMIT 1) g ON true ";
  const bool isInAnyCase = called && called->isInAnyCase;
  // The filters name $1 only where `called` is given, just as `parameters` is filled only then:
  // statement and parameters must go together.
  const std::string inLists = !called       ? ""
                              : isInAnyCase ? " WHERE lower(name) = ANY ($1::text[])"
                                            : " WHERE name = ANY ($1::text[])";
  const std::string amongTables =
      called ? " AND c.relname = ANY (" + (isInAnyCase ? anyCaseOf("$1") : "$1::name[]") + ")" : "";
  std::vector<Parameter> parameters;
  const StandIns standIns = names.standIns();
  if (called) {
    // A draft lies on the server under a name of its own. Without these additions the filter would
    // drop it before names.full could give it the name it stands for.
    std::vector<std::string> wanted = called->names;
    for (const std::string& name : called->names)
      std::ranges::move(standIns.draftsFor(name), std::back_inserter(wanted));
    parameters.emplace_back(arrayText(wanted));
  }
  std::vector<DatasetInfo> result, relationships;
  if (hasOwnTables(connection)) {
    // The third column tells relationship classes from feature datasets, and ordering by it first
    // puts the feature datasets ahead.
    for (const AnswerRow row :
         connection.ask("SELECT owner, name, false FROM qiro_catalog.feature_datasets" + inLists +
                            " UNION ALL SELECT owner, name, true FROM qiro_catalog.relationships" + inLists +
                            " ORDER BY 3, 1, 2",
                        parameters)) {
      if (standIns.hide(row.bytes(0), row.bytes(1))) continue;
      const std::wstring name = names.full(row.bytes(0), row.bytes(1));
      if (row.truth(2))
        relationships.push_back({name, qiroDTRelationshipClass, L""});
      else
        result.push_back({name, qiroDTFeatureDataset, L""});
    }
  }
  // Who may only add rows to a table knows its name; lists are for readers.
  const std::string mayUse =
      called ? "has_any_column_privilege(c.oid, 'SELECT, INSERT')" : "has_table_privilege(c.oid, 'SELECT')";
  const std::string sql = tables + from + "WHERE " + isUserTable + " AND " + mayUse + " AND " + isNoOverview +
                          amongTables + " ORDER BY n.nspname, c.relname";
  // Many tables share a feature dataset, so each number is looked up once per list. Number 0 costs
  // no question and gives an empty name.
  std::map<std::int32_t, std::wstring> featureDatasets;
  const auto featureDataset = [&](std::int32_t id) {
    const auto [known, isNew] = featureDatasets.try_emplace(id);
    if (isNew) known->second = names.featureDatasetNumbered(connection, id);
    return known->second;
  };
  for (const AnswerRow row : connection.ask(sql, parameters)) {
    DatasetInfo dataset;
    if (standIns.hide(row.bytes(0), row.bytes(1))) continue;
    dataset.name = names.full(row.bytes(0), row.bytes(1));
    const auto ofTable = knownIn(row.bytes(4)), ofShape = knownIn(row.bytes(5));
    // Only a table with the tiles' constraint can be passed over here, and only if its comment
    // holds a true kOfRow. One without such a comment stays in the list.
    if (VARIANT_BOOL isHidden = VARIANT_FALSE, found = VARIANT_FALSE;
        row.truth(6) && ofTable && SUCCEEDED(ofTable->GetBoolean(kOfRow, &isHidden, &found)) && isHidden)
      continue;
    // Answers 0 where there is no comment of ours or no such entry. The callers below take 0 as
    // "not told".
    const auto whole = [](const ComPtr<IJSONObject>& known, const wchar_t* name) {
      std::int32_t value = 0;
      VARIANT_BOOL found = VARIANT_FALSE;
      if (known) known->GetLong(name, &value, &found);
      return value;
    };
    dataset.featureDataset = featureDataset(whole(ofTable, L"dataset"));
    // The shape column decides first: a table with both shapes and tiles is a feature class. One
    // with neither keeps the type that DatasetInfo starts with.
    if (!row.isNull(2)) {
      dataset.type = qiroDTFeatureClass;
      dataset.shapeField = row.text(2);
      const std::int32_t shapes = whole(ofShape, L"shapes"), features = whole(ofTable, L"featureType");
      // What our comment says goes before the column's declared type, which may be no more than
      // GEOMETRY.
      dataset.shapeType = shapes ? static_cast<qiroGeometryType>(shapes) : shapeTypeNamed(row.bytes(3));
      if (features) dataset.featureType = static_cast<qiroFeatureType>(features);
    } else if (row.truth(6)) {
      dataset.type = qiroDTRasterDataset;
    }
    result.push_back(std::move(dataset));
  }
  std::ranges::move(relationships, std::back_inserter(result));
  return result;
}

}  // namespace

std::vector<DatasetInfo> allDatasets(Connection& connection, const DatasetNames& names) {
  return readDatasets(connection, names, nullptr);
}

// A table's name may have dots of its own.
std::vector<DatasetInfo> datasetsNamed(Connection& connection, const DatasetNames& names,
                                       const ServerInfo& login, std::wstring_view name) {
  const std::wstring database = login.database + L".";
  // With the login's database "city" and owner "anna", "roads" is tried as "roads", "city.roads"
  // and "city.anna.roads"; "anna.roads" becomes full by the second form.
  const std::wstring meant[] = {std::wstring(name), database + std::wstring(name),
                                database + login.owner + L"." + std::wstring(name)};
  const std::string written = toUtf8(name), inSmall = inSmallLetters(written);
  std::vector<DatasetInfo> result;
  // The first round asks for the name as written and in small letters. Only if nothing fits does
  // the second compare without regard to case, which has to look through all table names.
  for (const bool isInAnyCase : {false, true}) {
    Called called{lastPartsOf(inSmall), isInAnyCase};
    // Only for the round that compares exactly: the other one needs names in small letters alone.
    if (!isInAnyCase && written != inSmall)
      std::ranges::move(lastPartsOf(written), std::back_inserter(called.names));
    // The filter knows table names without owners, so this may bring tables of other owners as
    // well; onlyNamed sorts them out by the full name.
    const std::vector<DatasetInfo> found = readDatasets(connection, names, &called);
    for (const std::wstring& full : meant)
      std::ranges::move(onlyNamed(found, full), std::back_inserter(result));
    if (!result.empty()) break;
  }
  return result;
}

}  // namespace qiro::store::postgres
