/*
 * Gives the copy of a table what its rows do not carry: subtypes with defaults and domains,
 * attribute indexes, kept objects, metadata and attachments. Each function takes the source and
 * the copy and works by itself, asking first whether both sides can do it and returning quietly
 * where they cannot; a step that fails after that throws. Names that are taken in the target get a
 * number. Attachments of a partial copy are chosen by the ids of the rows that it has, so its rows
 * must be in place by then.
 */
#include "platform/geodatabase/transfer/belongings.h"

#include <algorithm>
#include <set>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/domain.h"
#include "platform/geodatabase/relationship.h"
#include "platform/geodatabase/transfer/rowtransfer.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

// Null for a workspace that is no WorkspaceObject and for one whose store is no database. Callers
// take null as the sign to leave their part out.
store::WorkspaceStore* storeOf(ITable& table) {
  const auto workspace = workspaceOf(table);
  auto* const own = dynamic_cast<WorkspaceObject*>(workspace.get());
  return own && own->store().isDatabase() ? &own->store() : nullptr;
}

// The copy's fields of an index; null when one of them is missing there.
ComPtr<IFields> fieldsOf(IIndex& index, ITable& source, ITable& copy, IFields& corrected) {
  ComPtr<IFields> indexed, copied;
  std::int32_t count = 0;
  check(index.get_Fields(indexed.out()));
  check(indexed->get_FieldCount(&count));
  check(copy.get_Fields(copied.out()));
  const auto result = create<IFieldsEdit>(CLSID_Fields);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    BString name;
    std::int32_t place = -1, target = -1;
    auto type = qiroFieldTypeString;
    check(indexed->get_Field(i, field.out()));
    check(field->get_Name(name.out()));
    check(field->get_Type(&type));
    // One such field rules out the whole index, since the table makes these itself.
    if (type == qiroFieldTypeOID || type == qiroFieldTypeGeometry) return nullptr;
    check(source.FindField(name, &place));
    if (place < 0) return nullptr;
    // The way goes over the place, as the name may have been corrected: an index on "length",
    // field 3 of the source, takes the name of corrected field 3, say "length_", and looks for
    // that in the copy, where it may be field 4.
    check(corrected.get_Field(place, field.out()));
    check(field->get_Name(name.out()));
    check(copied->FindField(name, &target));
    if (target < 0) return nullptr;
    check(copied->get_Field(target, field.out()));
    check(result->AddField(field.get()));
  }
  return count > 0 ? query<IFields>(result) : nullptr;
}

// The cursor may reuse one row object for all rows, which does no harm here: the number is taken
// out before the next row is read.
std::set<std::int32_t> idsOf(ITable& table) {
  std::set<std::int32_t> ids;
  ComPtr<ICursor> rows;
  ComPtr<IRow> row;
  check(table.Search(nullptr, VARIANT_TRUE, rows.out()));
  while (rows->NextRow(row.out()) == S_OK) {
    std::int32_t id = 0;
    check(row->get_OID(&id));
    ids.insert(ids.end(), id);
  }
  return ids;
}

}  // namespace

// A domain "Kind" whose name is free, or stands there for an equal domain, comes back as it is. If
// another "Kind" is there, "Kind_1" is tried, then "Kind_2", until a name is free or its domain is
// equal; so a second copy finds the "Kind_1" of the first one again. Null comes back as null.
ComPtr<IDomain> domainFor(IWorkspace& target, const ComPtr<IDomain>& domain) {
  const auto known = query<IWorkspaceDomains>(&target);
  if (!known || !domain) return domain;
  BString name;
  check(domain->get_Name(name.out()));
  ComPtr<IDomain> own = domain;
  for (int number = 1;; ++number) {
    BString wanted;
    ComPtr<IDomain> there;
    VARIANT_BOOL same = VARIANT_FALSE;
    check(own->get_Name(wanted.out()));
    if (FAILED(known->get_DomainByName(wanted, there.out())) || !there) return own;
    check(query<IClone>(own)->IsEqual(query<IClone>(there).get(), &same));
    if (same) return own;
    // A fresh clone of the original in each round: the source's domain keeps its name, and the
    // numbers do not pile up as "Kind_1_2".
    own = cloneOf(domain);
    check(own->put_Name((std::wstring(name.view()) + L"_" + std::to_wstring(number)).c_str()));
  }
}

void copySubtypes(ITable& source, ITable& target) {
  const auto from = query<ISubtypes>(&source);
  const auto to = query<ISubtypes>(&target);
  VARIANT_BOOL has = VARIANT_FALSE;
  if (!from || !to || FAILED(from->get_HasSubtype(&has)) || !has) return;
  BString field, name;
  std::int32_t code = 0;
  ComPtr<IEnumSubtype> subtypes;
  ComPtr<IFields> fields;
  check(from->get_SubtypeFieldName(field.out()));
  // The field comes first, as the codes added below are values of it.
  check(to->put_SubtypeFieldName(field));
  check(from->get_Subtypes(subtypes.out()));
  check(source.get_Fields(fields.out()));
  const auto workspace = workspaceOf(target);
  std::int32_t fieldCount = 0;
  check(fields->get_FieldCount(&fieldCount));
  while (subtypes->Next(&code, name.out()) == S_OK) {
    check(to->AddSubtype(code, name));
    // Defaults and domains belong to a pair of subtype and field, so 3 subtypes in a table of 10
    // fields make 30 rounds. What is empty in the source is not set.
    for (std::int32_t i = 0; i < fieldCount; ++i) {
      ComPtr<IField> each;
      BString fieldName;
      Variant value;
      ComPtr<IDomain> domain;
      check(fields->get_Field(i, each.out()));
      check(each->get_Name(fieldName.out()));
      check(from->get_DefaultValue(code, fieldName, value.out()));
      check(from->get_Domain(code, fieldName, domain.out()));
      if (!value.isEmpty()) check(to->put_DefaultValue(code, fieldName, value));
      if (domain) check(to->putref_Domain(code, fieldName, domainFor(*workspace, domain).get()));
    }
  }
  // Comes last, when the code that it names has been added. A source that gives no default code is
  // no error.
  if (SUCCEEDED(from->get_DefaultSubtypeCode(&code))) check(to->put_DefaultSubtypeCode(code));
}

void copyIndexes(ITable& source, ITable& copy, IFields& corrected) {
  ComPtr<IIndexes> indexes;
  std::int32_t count = 0;
  if (!storeOf(copy) || FAILED(source.get_Indexes(indexes.out())) || !indexes) return;
  check(indexes->get_IndexCount(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IIndex> index;
    BString name;
    VARIANT_BOOL unique = VARIANT_FALSE, ascending = VARIANT_TRUE;
    check(indexes->get_Index(i, index.out()));
    const auto fields = fieldsOf(*index, source, copy, corrected);
    // Leaving out just the missing field would change the meaning: a unique index on street and
    // number, cut down to street, would refuse the second house of a street.
    if (!fields) continue;
    check(index->get_Name(name.out()));
    check(index->get_IsUnique(&unique));
    check(index->get_IsAscending(&ascending));
    // A new index, since the source's own one speaks of the source's fields.
    const auto same = create<IIndexEdit>(CLSID_Index);
    check(same->put_Name(name));
    check(same->put_IsUnique(unique));
    check(same->put_IsAscending(ascending));
    check(same->putref_Fields(fields.get()));
    check(copy.AddIndex(query<IIndex>(same).get()));
  }
}

void copyKeptObjects(ITable& source, ITable& copy) {
  store::WorkspaceStore* const from = storeOf(source);
  store::WorkspaceStore* const to = storeOf(copy);
  if (!from || !to) return;
  const std::wstring name = datasetNameOf(&source);
  // Each object is taken by value, because its name and table are changed below before it is kept
  // in the other store.
  for (store::KeptObject object : from->keptObjects(L"")) {
    if (!equalNoCase(object.table, name)) continue;
    // Read anew for each object, so that names given in earlier rounds count as taken.
    const auto known = to->keptObjects(object.kind);
    const auto isTaken = [&](const std::wstring& wanted) {
      return std::ranges::any_of(known, [&](const auto& each) { return equalNoCase(each.name, wanted); });
    };
    const std::wstring wanted = object.name;
    // The number goes behind the wanted name each time: "plan", "plan_1", "plan_2". Case makes no
    // difference.
    for (int number = 1; isTaken(object.name); ++number)
      object.name = wanted + L"_" + std::to_wstring(number);
    object.table = datasetNameOf(&copy);
    to->keepObject(object.kind, object);
  }
}

// The answer of put_Metadata is not looked at: a copy without metadata still stands.
void copyMetadata(ITable& source, ITable& copy) {
  const auto from = query<IMetadataAccess>(&source);
  const auto to = query<IMetadataAccess>(&copy);
  BString metadata;
  const KeptError quiet;  // folders refuse it
  if (from && to && SUCCEEDED(from->get_Metadata(metadata.out())) && !metadata.IsEmpty())
    to->put_Metadata(metadata);
}

// The table is the origin in such a relationship and the attachments are its destination. The
// first one found is taken.
ComPtr<ITable> attachmentsOf(ITable& table) {
  const auto objects = query<IObjectClass>(&table);
  ComPtr<IEnumRelationshipClass> relationships;
  ComPtr<IRelationshipClass> relationship;
  if (!objects || FAILED(objects->get_RelationshipClasses(qiroRelRoleOrigin, relationships.out())))
    return nullptr;
  while (relationships->Next(relationship.out()) == S_OK) {
    VARIANT_BOOL ofAttachments = VARIANT_FALSE;
    ComPtr<IObjectClass> attachments;
    check(relationship->get_IsAttachmentRelationship(&ofAttachments));
    if (!ofAttachments) continue;
    check(relationship->get_DestinationClass(attachments.out()));
    return query<ITable>(attachments);
  }
  return nullptr;
}

// Rows keep their ids in the copy, so attachments find them.
void copyAttachments(ITable& source, ITable& copy, bool schemaOnly, bool someRows) {
  const auto from = storeOf(copy) ? attachmentsOf(source) : nullptr;
  const auto target = query<ITableAttachments>(&copy);
  if (!from || !target) return;
  // Has to come before copyRows, where attachmentsOf(copy) looks for the table that is made here.
  check(target->AddAttachments());
  if (schemaOnly) return;
  std::int32_t parent = -1;
  check(from->FindField(L"REL_OBJECTID", &parent));
  // Ids are read just for a partial copy; otherwise the set stays empty and no filter is passed
  // on.
  const std::set<std::int32_t> ids = someRows ? idsOf(copy) : std::set<std::int32_t>();
  const auto hasParent = [&](IRow& attachment) {
    Variant id;
    check(attachment.get_Value(parent, id.out()));
    return ids.contains(id.integer());
  };
  copyRows(*from, nullptr, *attachmentsOf(copy), nullptr,
           someRows ? hasParent : std::function<bool(IRow&)>());
}

}  // namespace qiro
