/*
 * Changes the structure of tables through their interfaces and then checks what the store has
 * kept: fields, subtypes, domains, indexes, names, datasets, relationships and attachments. The
 * tests of Schema run for each kind of geodatabase, with onServer telling where the kinds differ;
 * the plain ones need no store. Many go one way: make a table, change it, drop or reopen what is
 * held, and read again. Where the interfaces cannot show what is left behind, ask() looks into the
 * database's own catalog. A refusal is expected as a negative result.
 */
#include <algorithm>
#include <limits>
#include <set>
#include <sstream>

#include "platform/com/clone.h"
#include "platform/geodatabase/relationship.h"
#include "platform/geodatabase/sqlsyntax.h"
#include "platform/geodatabase/store/valueorder.h"
#include "tests/support/geodatabase.h"
#include "tests/support/storedform.h"

namespace qiro::test {
namespace {

class Schema : public OfEveryKind<Geodatabase> {
 protected:
  // Uses EXPECT_OK because the ASSERT macros return without a value and so do not fit a function
  // that gives one. After a failure the caller goes on with whatever came out.
  ComPtr<ITable> open(const wchar_t* name) {
    ComPtr<ITable> table;
    EXPECT_OK(features->OpenTable(name, table.out()));
    return table;
  }
};

INSTANTIATE_FOR_KINDS(Schema);

// Goes by the fields of an index, not by its name, so it also finds one that has no name. The
// first index with the field wins; without any the result is null.
ComPtr<IIndex> indexOf(ITable* table, const wchar_t* field) {
  ComPtr<IIndexes> indexes;
  ComPtr<IIndex> index;
  ComPtr<IFields> fields;
  std::int32_t count = 0, at = -1;
  EXPECT_OK(table->get_Indexes(indexes.out()));
  EXPECT_OK(indexes->get_IndexCount(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    EXPECT_OK(indexes->get_Index(i, index.out()));
    EXPECT_OK(index->get_Fields(fields.out()));
    EXPECT_OK(fields->FindField(field, &at));
    if (at >= 0) return index;
  }
  return nullptr;
}

ComPtr<IDomain> codedDomain(const wchar_t* name) {
  auto domain = create<IDomain>(CLSID_CodedValueDomain);
  domain->put_Name(name);
  domain->put_FieldType(qiroFieldTypeInteger);
  query<ICodedValueDomain>(domain)->AddCode(Variant(1), L"paved");
  query<ICodedValueDomain>(domain)->AddCode(Variant(2), L"gravel");
  return domain;
}

TEST_P(Schema, KeepsWhatDescribesFieldsAndSubtypes) {
  const auto surface = makeField(L"SURFACE", qiroFieldTypeInteger);
  const auto edit = query<IFieldEdit>(surface);
  edit->put_AliasName(L"Road surface");
  edit->put_DefaultValue(Variant(2));
  // Nobody adds this domain to the workspace. Making the table has to store it, as the reopened
  // field and the refused DeleteDomain further down show.
  edit->putref_Domain(codedDomain(L"Surfaces").get());
  const auto kind = makeField(L"KIND", qiroFieldTypeSmallInteger);
  query<IFieldEdit>(kind)->put_DefaultValue(Variant(2));
  auto table = createTable(L"roads", makeFields({makeField(L"ID", qiroFieldTypeOID), surface, kind,
                                                 makeField(L"LANES", qiroFieldTypeInteger)}));
  auto subtypes = query<ISubtypes>(table);
  // The order counts: a default value needs a subtype that is there already, as the refused code 4
  // below shows.
  ASSERT_OK(subtypes->put_SubtypeFieldName(L"KIND"));
  ASSERT_OK(subtypes->AddSubtype(1, L"street"));
  ASSERT_OK(subtypes->AddSubtype(2, L"motorway"));
  ASSERT_OK(subtypes->put_DefaultValue(2, L"LANES", Variant(4)));
  ASSERT_OK(subtypes->put_DefaultSubtypeCode(2));
  ASSERT_OK(query<IMetadataAccess>(table)->put_Metadata(L"<metadata/>"));
  subtypes.reset();
  table.reset();
  // Both pointers to the table are given up before closing, so that what follows is read from the
  // store and not from objects still in memory.
  closeWorkspace(), openWorkspace();

  table = open(L"roads");
  ComPtr<IFields> fields;
  ComPtr<IField> field;
  ComPtr<IDomain> domain;
  BString text;
  std::int32_t codes = 0;
  ASSERT_OK(table->get_Fields(fields.out()));
  ASSERT_OK(fields->get_Field(1, field.out()));
  ASSERT_OK(field->get_AliasName(text.out()));
  EXPECT_EQ(text, L"Road surface");
  ASSERT_OK(field->get_Domain(domain.out()));
  ASSERT_TRUE(domain);
  ASSERT_OK(query<ICodedValueDomain>(domain)->get_CodeCount(&codes));
  EXPECT_EQ(codes, 2);
  ASSERT_OK(query<IMetadataAccess>(table)->get_Metadata(text.out()));
  EXPECT_EQ(text, L"<metadata/>");

  ComPtr<IRow> row;
  ASSERT_OK(table->CreateRow(row.out()));
  // SURFACE and KIND get the defaults of their fields. LANES has none of its own; its 4 comes from
  // subtype 2, the default subtype, so a new row has to look there as well.
  EXPECT_EQ(valueOf(row.get(), L"SURFACE").integer(), 2);
  EXPECT_EQ(valueOf(row.get(), L"KIND").integer(), 2);
  EXPECT_EQ(valueOf(row.get(), L"LANES").integer(), 4);

  // A buffer that is used again does not keep the last row's.
  ComPtr<IRowBuffer> buffer;
  ComPtr<ICursor> inserts;
  ASSERT_OK(table->CreateRowBuffer(buffer.out()));
  ASSERT_OK(table->Insert(VARIANT_TRUE, inserts.out()));
  ASSERT_OK(query<IRowSubtypes>(buffer)->put_SubtypeCode(1));
  ASSERT_OK(inserts->InsertRow(buffer.get(), nullptr));
  // KIND is 1 by now. The defaults must start again from the default subtype 2, not from the one
  // the buffer has.
  ASSERT_OK(query<IRowSubtypes>(buffer)->InitDefaultValues());
  EXPECT_EQ(valueOf(buffer.get(), L"KIND").integer(), 2);
  inserts.reset();

  // Changes that belong together are written together.
  subtypes = query<ISubtypes>(table);
  const auto changes = query<IClassSchemaEdit>(table);
  // Until EndChanges the new subtype is there for further changes but not for readers: it takes a
  // default value, yet its name cannot be read. The refused code 4 does not spoil the changes
  // around it.
  ASSERT_OK(changes->BeginChanges());
  ASSERT_OK(subtypes->AddSubtype(3, L"path"));
  ASSERT_OK(subtypes->put_DefaultValue(3, L"LANES", Variant(1)));
  EXPECT_LT(subtypes->put_DefaultValue(4, L"LANES", Variant(1)), 0);
  EXPECT_LT(subtypes->get_SubtypeName(3, text.out()), 0);
  ASSERT_OK(changes->EndChanges());
  Variant lanes;
  ASSERT_OK(subtypes->get_DefaultValue(3, L"LANES", lanes.out()));
  EXPECT_EQ(lanes.integer(), 1);

  // A domain in use stays, and comes along with a copy of the table.
  const auto domains = query<IWorkspaceDomains>(workspace);
  // Names of domains are the same in any letter case, so "surfaces" is the one that SURFACE uses,
  // and "SURFACES" is already taken.
  EXPECT_LT(domains->DeleteDomain(L"surfaces"), 0);
  EXPECT_LT(domains->AddDomain(codedDomain(L"SURFACES").get()), 0);
  // No two have the same id, also when others have gone.
  std::int32_t kept = 0, last = 0;
  // An id taken from the number of domains would fail here. With Surfaces, Gone and Kept there,
  // Kept would be 3; after Gone has left, two remain and Last would be 3 again.
  ASSERT_OK(domains->AddDomain(codedDomain(L"Gone").get()));
  ASSERT_OK(domains->AddDomain(codedDomain(L"Kept").get(), &kept));
  ASSERT_OK(domains->DeleteDomain(L"Gone"));
  ASSERT_OK(domains->AddDomain(codedDomain(L"Last").get(), &last));
  EXPECT_NE(kept, last);
  ComPtr<IWorkspace> memory;
  ComPtr<IDataset> copy;
  ASSERT_OK(create<IScratchWorkspaceFactory>(CLSID_ScratchWorkspaceFactory)
                ->CreateNewScratchWorkspace(memory.out()));
  ASSERT_OK(query<IDataset>(table)->Copy(L"streets", memory.get(), copy.out()));
  ASSERT_OK(query<ISubtypes>(copy)->get_SubtypeName(1, text.out()));
  EXPECT_EQ(text, L"street");
  ASSERT_OK(query<IWorkspaceDomains>(memory)->get_DomainByName(L"Surfaces", domain.out()));
  EXPECT_TRUE(domain);
}

TEST(Domains, KeepTheirCodesWhenACopyChanges) {
  const auto domain = codedDomain(L"Surfaces"), copy = cloneOf(domain);
  const auto codes = query<ICodedValueDomain>(copy);
  const auto isMember = [](const ComPtr<IDomain>& of, const Variant& code) {
    VARIANT_BOOL member = VARIANT_FALSE;
    EXPECT_OK(of->MemberOf(code, &member));
    return member != VARIANT_FALSE;
  };
  // Codes are compared by value and not by the type of number: 2.0 is the 2 that is there, but the
  // text "1" is another code than the number 1. So deleting the number leaves the text, and a
  // second try does not take the text in its place.
  ASSERT_OK(codes->AddCode(Variant(L"1"), L"a text"));
  EXPECT_LT(codes->AddCode(Variant(2.0), L"the same number"), 0);
  ASSERT_OK(codes->DeleteCode(Variant(1)));
  EXPECT_LT(codes->DeleteCode(Variant(1)), 0);
  ASSERT_OK(codes->DeleteCode(Variant(L"1")));
  EXPECT_TRUE(isMember(copy, Variant(2)) && !isMember(copy, Variant(1)) && !isMember(copy, Variant(L"1")));
  // The original still has 1 and never got the text, so the clone does not share its list.
  EXPECT_TRUE(isMember(domain, Variant(1)) && !isMember(domain, Variant(L"1")));
}

TEST_P(Schema, ChangesFieldsAndIndexes) {
  const auto table = createPoints(L"points", 5);
  ASSERT_OK(table->AddField(makeField(L"HEIGHT", qiroFieldTypeDouble, 0, false).get()));
  EXPECT_EQ(valuesOf(table.get(), L"HEIGHT"), "0 0 0 0 0");
  EXPECT_LT(table->AddField(makeField(L"height", qiroFieldTypeDouble).get()), 0);
  ASSERT_OK(table->AddField(makeField(L"KEY", qiroFieldTypeGlobalID, 0, false).get()));
  // A set drops equal keys, so five are left only if each old row got a key of its own and not one
  // default for all.
  std::set<std::string> keys;
  std::istringstream all(valuesOf(table.get(), L"KEY"));
  for (std::string key; all >> key;) keys.insert(key);
  EXPECT_EQ(keys.size(), 5u) << valuesOf(table.get(), L"KEY");

  const auto index = create<IIndexEdit>(CLSID_Index);
  index->put_Name(L"by_number");
  index->putref_Fields(makeFields({makeField(L"NUM", qiroFieldTypeInteger)}).get());
  ASSERT_OK(table->AddIndex(query<IIndex>(index).get()));
  // The name is what collides, and this has a result of its own that callers can tell from other
  // failures.
  EXPECT_EQ(table->AddIndex(query<IIndex>(index).get()), GDB_E_INDEX_ALREADY_EXISTS);
  ComPtr<IIndexes> indexes;
  std::int32_t at = -1;
  ASSERT_OK(table->get_Indexes(indexes.out()));
  ASSERT_OK(indexes->FindIndex(L"BY_NUMBER", &at));
  EXPECT_GE(at, 0);

  ASSERT_OK(table->DeleteField(makeField(L"NUM", qiroFieldTypeInteger).get()));  // its index goes too
  // A field that is not there is no failure: the call succeeds and gives -1.
  ASSERT_OK(table->FindField(L"NUM", &at));
  EXPECT_EQ(at, -1);
  EXPECT_EQ(count(table.get()), 5);

  // The spatial index can go and come back, also where neither it nor another one has a name.
  index->put_Name(L"");
  // The same index object serves again, now without a name and over HEIGHT. The spatial index
  // later comes back without a name too, so the store must find different names for the two.
  index->putref_Fields(makeFields({makeField(L"HEIGHT", qiroFieldTypeDouble)}).get());
  ASSERT_OK(table->AddIndex(query<IIndex>(index).get()));
  const auto spatial = indexOf(table.get(), L"Shape");
  ASSERT_TRUE(spatial);
  ASSERT_OK(table->DeleteIndex(spatial.get()));
  EXPECT_FALSE(indexOf(table.get(), L"Shape"));
  const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
  filter->putref_Geometry(makeGeometry(Shape::envelope({0.5, 0.5, 2.5, 2.5})).get());
  // The box from 0.5 to 2.5 holds the points with the ids 2 and 3. The search has to find them
  // without an index, and the same ones once it is back.
  EXPECT_EQ(valuesOf(table.get(), L"OBJECTID", filter.get()), "2 3");
  query<IIndexEdit>(spatial)->put_Name(L"");
  ASSERT_OK(table->AddIndex(spatial.get()));
  EXPECT_TRUE(indexOf(table.get(), L"Shape"));
  EXPECT_EQ(valuesOf(table.get(), L"OBJECTID", filter.get()), "2 3");
  if (!onServer) {
    // The new index must be filled from the rows that were there before it; SQLite's rtreecheck
    // says "ok" if the tree is sound.
    EXPECT_EQ(ask("SELECT rtreecheck('rtree_points_Shape')"), "ok");
  }
}

// Another one may have its old name by then.
TEST_P(Schema, RenamesATableUnderItsCursors) {
  const auto table = createPoints(L"lots", 5);
  ComPtr<ICursor> reading, updating;
  ComPtr<IRow> row;
  // Both cursors have read one row when the name changes, and a new "lots" then keeps only its row
  // with NUM 0. A cursor that looked its table up by name again would land there; these must go on
  // through the renamed one.
  ASSERT_OK(table->Search(nullptr, VARIANT_FALSE, reading.out()));
  ASSERT_OK(table->Update(nullptr, VARIANT_FALSE, updating.out()));
  ASSERT_OK(reading->NextRow(row.out()));
  ASSERT_OK(updating->NextRow(row.out()));
  ASSERT_OK(query<IDataset>(table)->Rename(L"old"));
  const auto other = createPoints(L"lots", 3);
  other->DeleteSearchedRows(where(L"NUM > 0").get());
  // Both start at 1 for the row with NUM 0 that was read before the renaming. The loops see 1 to 4
  // and end at 5, and the first row keeps its 0 since it was never changed.
  int read = 1, changed = 1;
  while (reading->NextRow(row.out()) == S_OK) EXPECT_EQ(valueOf(row.get(), L"NUM"), Variant(read++));
  EXPECT_EQ(read, 5);
  if (onServer) return;  // there changes are refused by then
  for (; updating->NextRow(row.out()) == S_OK; ++changed) {
    ASSERT_OK(setValue(row.get(), L"NUM", Variant(valueOf(row.get(), L"NUM").integer() + 10)));
    ASSERT_OK(updating->UpdateRow(row.get()));
  }
  ASSERT_OK(updating->Flush());
  EXPECT_EQ(changed, 5);
  EXPECT_EQ(valuesOf(table.get(), L"NUM"), "0 11 12 13 14");
  EXPECT_EQ(valuesOf(other.get(), L"NUM"), "0");
}

TEST_P(Schema, RenamesAndDeletesEverythingOfATable) {
  auto table = createPoints(L"points", 3);
  const auto dataset = query<IDataset>(table);
  const auto byNumber = create<IIndex>(CLSID_Index);
  query<IIndexEdit>(byNumber)->put_Name(L"by_number");
  query<IIndexEdit>(byNumber)->putref_Fields(makeFields({makeField(L"NUM", qiroFieldTypeInteger)}).get());
  ASSERT_OK(table->AddIndex(byNumber.get()));
  ASSERT_OK(dataset->Rename(L"places"));
  ComPtr<ITable> same, old;
  // The table already held is handed out under the new name, so there are not two objects for one
  // table.
  ASSERT_OK(features->OpenTable(L"Places", same.out()));
  EXPECT_TRUE(isSameObject(same.get(), table.get()));
  EXPECT_LT(features->OpenTable(L"points", old.out()), 0);
  // In SQLite and PostgreSQL names of indexes are not kept apart by table. This one can be made
  // again only if the stored index of the renamed table has made way for it.
  EXPECT_OK(createPoints(L"points", 1)->AddIndex(byNumber.get()));  // its name is free again
  ASSERT_OK(features->OpenTable(L"points", old.out()));
  ASSERT_OK(query<IDataset>(old)->Delete());
  ComPtr<IRow> row;
  ASSERT_OK(table->CreateRow(row.out()));
  ASSERT_OK(row->put_Value(1, pointAt(9, 9)));
  ASSERT_OK(row->Store());
  if (!onServer) {
    // Three points and the new one. Neither the renaming nor the deletion of the new "points" may
    // cut the index off from its table.
    EXPECT_EQ(ask("SELECT count(*) FROM rtree_places_Shape"), "4");
  }

  row.reset();
  ASSERT_OK(dataset->Delete());
  if (onServer) {
    EXPECT_EQ(ask("SELECT count(*) FROM pg_class WHERE relname LIKE '%places%'"), "0");
  } else {
    // Looks at the sql as well as the names, to catch a trigger or an index that mentions the
    // table without being called after it.
    EXPECT_EQ(ask("SELECT count(*) FROM sqlite_schema WHERE name LIKE '%places%' OR sql LIKE '%places%'"),
              "0");
    EXPECT_EQ(ask("SELECT count(*) FROM gpkg_contents WHERE data_type <> \"qiro\""), "0");
  }
  // The pointer outlives the table, and using it has to fail.
  EXPECT_LT(table->CreateRow(row.out()), 0);
}

TEST_P(Schema, GivesTablesTheirNamesInOtherLetters) {
  const auto table = createPoints(L"points", 3);
  const auto byNumber = create<IIndex>(CLSID_Index);
  query<IIndexEdit>(byNumber)->put_Name(L"by_number");
  query<IIndexEdit>(byNumber)->putref_Fields(makeFields({makeField(L"NUM", qiroFieldTypeInteger)}).get());
  ASSERT_OK(table->AddIndex(byNumber.get()));
  ASSERT_OK(query<ITableAttachments>(table)->AddAttachments());
  // The new name equals the old one but for its case, so a check for names already taken must not
  // stumble over the table itself. What hangs on it, here an index and attachments, has to follow.
  ASSERT_OK(query<IDataset>(table)->Rename(L"Points"));
  closeWorkspace();
  openWorkspace();
  ComPtr<ITable> renamed;
  ComPtr<IRow> row;
  BString name;
  ASSERT_OK(features->OpenTable(L"points", renamed.out()));
  ASSERT_OK(query<IDataset>(renamed)->get_Name(name.out()));
  // On a server the name may have its owner in front, so only its end is compared.
  EXPECT_TRUE(name.view().ends_with(L"Points")) << narrow(name.view());
  ASSERT_OK(renamed->CreateRow(row.out()));
  ASSERT_OK(row->put_Value(1, pointAt(9, 9)));
  ASSERT_OK(row->Store());
  EXPECT_EQ(count(renamed.get()), 4);
  if (onServer) return;
  EXPECT_EQ(ask("SELECT count(*) FROM \"rtree_Points_Shape\""), "4");
  // GLOB minds the letter case, where LIKE would find the new "Points" too. Nothing may be left in
  // the old spelling, the table of attachments included.
  EXPECT_EQ(ask("SELECT count(*) FROM sqlite_schema WHERE name GLOB \"*points*\""), "0");
}

TEST_P(Schema, GroupsFeatureClassesInDatasets) {
  ComPtr<IFeatureDataset> dataset;
  ASSERT_OK(features->CreateFeatureDataset(L"Water", spatialReferenceOf(3035).get(), dataset.out()));
  ComPtr<IFeatureClass> rivers, found;
  ASSERT_OK(dataset->CreateFeatureClass(L"rivers", makeFields({shapeField(qiroGeometryPolyline, 3035)}).get(),
                                        nullptr, nullptr, qiroFTSimple, L"Shape", L"", rivers.out()));
  createPoints(L"wells", 1);
  // Cuts off what stands before the last point, such as an owner. Without a point rfind gives
  // npos, and npos + 1 is 0, so the whole name stays.
  const auto names = [&](IEnumDatasetName* list) {
    std::string result;
    ComPtr<IDatasetName> name;
    BString text;
    while (list->Next(name.out()) == S_OK && name->get_Name(text.out()) == S_OK)
      result += narrow(text.view().substr(text.view().rfind(L'.') + 1)) + " ";
    return result;
  };
  ComPtr<IEnumDatasetName> list;
  ASSERT_OK(workspace->get_DatasetNames(qiroDTAny, list.out()));
  // A class inside a dataset is not listed beside it, so rivers is missing here and shows up in
  // the list of Water.
  EXPECT_EQ(names(list.get()), "Water wells ");
  ASSERT_OK(query<IDatasetContainer>(dataset)->get_DatasetNames(qiroDTAny, list.out()));
  EXPECT_EQ(names(list.get()), "rivers ");

  // By its name, which knows where it belongs.
  ComPtr<IName> name;
  ComPtr<IUnknown> object;
  ComPtr<IDatasetName> container;
  ASSERT_OK(query<IDataset>(rivers)->get_FullName(name.out()));
  ASSERT_OK(query<IFeatureClassName>(name)->get_FeatureDatasetName(container.out()));
  EXPECT_TRUE(container);
  ASSERT_OK(name->Open(object.out()));
  EXPECT_TRUE(isSameObject(object.get(), rivers.get()));

  EXPECT_OK(query<ISchemaLock>(dataset)->ChangeSchemaLock(qiroExclusiveSchemaLock));
  // Takes the classes inside with it, which is why rivers can no longer be opened.
  ASSERT_OK(query<IDataset>(dataset)->Delete());
  EXPECT_LT(features->OpenFeatureClass(L"rivers", found.out()), 0);
}

TEST_P(Schema, TiesTablesAndAttachments) {
  const auto parcels = createTable(
      L"parcels", makeFields({makeField(L"ID", qiroFieldTypeOID), makeField(L"PIN", qiroFieldTypeString)}));
  const auto owners = createTable(
      L"owners", makeFields({makeField(L"ID", qiroFieldTypeOID), makeField(L"PIN", qiroFieldTypeString)}));
  ComPtr<IRelationshipClass> relationship;
  ASSERT_OK(features->CreateRelationshipClass(
      L"owned", query<IObjectClass>(parcels).get(), query<IObjectClass>(owners).get(), L"has", L"owns",
      qiroRelCardinalityOneToMany, L"PIN", L"PIN", relationship.out()));
  EXPECT_LT(features->CreateRelationshipClass(L"bad", query<IObjectClass>(parcels).get(),
                                              query<IObjectClass>(owners).get(), L"", L"", 2, L"NOSUCH",
                                              L"PIN", relationship.out()),
            0);
  ComPtr<IEnumRelationshipClass> list;
  ComPtr<IObjectClass> origin;
  // Asked from the side of owners, which are the destination, so the origin found must be parcels.
  // The refused "bad" above names a field that is not there.
  ASSERT_OK(query<IObjectClass>(owners)->get_RelationshipClasses(qiroRelRoleDestination, list.out()));
  ASSERT_OK(list->Next(relationship.out()));
  ASSERT_OK(relationship->get_OriginClass(origin.out()));
  EXPECT_TRUE(isSameObject(origin.get(), parcels.get()));

  ComPtr<IRow> row;
  std::int32_t parent = -1, id = -1;
  ASSERT_OK(parcels->CreateRow(row.out()));
  ASSERT_OK(row->Store());
  ASSERT_OK(row->get_OID(&parent));
  const auto attachments = query<ITableAttachments>(parcels);
  ComPtr<IAttachmentManager> manager;
  // There is no manager before the table has been given attachments.
  EXPECT_LT(attachments->get_AttachmentManager(manager.out()), 0);
  ASSERT_OK(attachments->AddAttachments());
  ASSERT_OK(attachments->get_AttachmentManager(manager.out()));
  const auto photo = create<IAttachmentEdit>(CLSID_Attachment);
  photo->put_Name(L"photo.jpg");
  photo->put_ContentType(L"image/jpeg");
  ASSERT_OK(manager->AddAttachment(parent, query<IAttachment>(photo).get(), &id));
  const auto parents = create<IFIDSet>(CLSID_FIDSet);
  parents->Add(parent);
  ComPtr<IEnumAttachment> found;
  ComPtr<IAttachment> attachment;
  BString name;
  ASSERT_OK(manager->GetAttachmentsByParentIDs(parents.get(), VARIANT_TRUE, found.out()));
  ASSERT_OK(found->Next(attachment.out()));
  ASSERT_OK(attachment->get_Name(name.out()));
  EXPECT_EQ(name, L"photo.jpg");
}

TEST_P(Schema, ChecksNames) {
  const auto checker = create<IFieldChecker>(CLSID_FieldChecker);
  ASSERT_OK(checker->putref_ValidateWorkspace(workspace.get()));
  // "pop" meets "POP", as letter case does not count, and gets a number. "2020" gets an F in front
  // and the reserved word Select a line behind. "c d" would become c_d, which comes later in the
  // list, so the checker must know all given names before it mends one.
  const struct {
    const wchar_t* name;
    const char* fixed;
  } cases[] = {{L"POP", "POP"},        {L"pop", "pop_1"}, {L"2020", "F2020"}, {L"a b-c", "a_b_c"},
               {L"Select", "Select_"}, {L"", "F_1"},      {L"f", "f"},        {L"M\u00fcll", "M?ll"},
               {L"c d", "c_d_1"},      {L"c_d", "c_d"}};  // the name of another field stays that one's
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  for (const auto& each : cases) fields->AddField(makeField(each.name, qiroFieldTypeInteger).get());
  ComPtr<IFields> fixed;
  ComPtr<IEnumFieldError> errors;
  ASSERT_OK(checker->Validate(query<IFields>(fields).get(), errors.out(), fixed.out()));
  EXPECT_TRUE(errors);
  // The mended fields have to stand in the order of the given ones, since they are compared by
  // position.
  std::int32_t at = 0;
  for (const auto& each : cases) {
    ComPtr<IField> field;
    BString name;
    ASSERT_OK(fixed->get_Field(at++, field.out()));
    ASSERT_OK(field->get_Name(name.out()));
    EXPECT_EQ(narrow(name.view()), each.fixed);
  }
}

TEST_P(Schema, SortsByFields) {
  const auto table = createPoints(L"points", 4);
  ASSERT_OK(table->DeleteSearchedRows(where(L"NUM = 2").get()));
  const auto sort = create<ITableSort>(CLSID_TableSort);
  ComPtr<ICursor> rows;
  ComPtr<IRow> row;
  sort->putref_Table(table.get());
  sort->put_Fields(L"NAME, NUM");
  // The direction is set for one field, found in any letter case. Without NUM 2 the names p0, p1
  // and p3 are left, and they come out backwards.
  sort->put_Ascending(L"name", VARIANT_FALSE);
  ASSERT_OK(sort->Sort(nullptr));
  ASSERT_OK(sort->get_Rows(rows.out()));
  std::string names;
  while (rows->NextRow(row.out()) == S_OK) names += narrow(valueOf(row.get(), L"NAME").text().view());
  EXPECT_EQ(names, "p3p1p0");
}

TEST(ValueOrder, HasAPlaceForNaN) {
  // With < alone NaN would count as equal to every number, though 1 and 3 are not equal to each
  // other, and a sort may not be given such an order. Here NaN stands behind the numbers and
  // equals itself.
  const double none = std::numeric_limits<double>::quiet_NaN();
  std::vector<Variant> values;
  for (const double number : {3.0, none, 1.0, none, 2.0}) values.emplace_back(number);
  std::ranges::stable_sort(values,
                           [](const Variant& a, const Variant& b) { return compareValues(a, b, false) < 0; });
  std::string order;
  for (const Variant& value : values) order += narrow(value.text().view()) + " ";
  EXPECT_EQ(order, "1 2 3 nan nan ");
}

// Descriptions of data travel as XML and as streams, with all that a field has.
TEST(FieldDescriptions, ComeBackWhole) {
  const auto shape = create<IGeometryDefEdit>(CLSID_GeometryDef);
  shape->put_GeometryType(qiroGeometryPolyline);
  shape->put_HasZ(VARIANT_TRUE);
  shape->putref_SpatialReference(spatialReferenceOf(3857).get());
  shape->put_GridCount(2);
  // The count of two comes first, as this sets the size of the grid with index 1.
  shape->put_GridSize(1, 2.5);
  const auto raster = create<IRasterDef>(CLSID_RasterDef);
  raster->put_Description(L"tiles");
  raster->put_IsManaged(VARIANT_FALSE);
  const auto range = create<IDomain>(CLSID_RangeDomain);
  range->put_Name(L"lanes");
  query<IRangeDomain>(range)->put_MinValue(Variant(1));
  query<IRangeDomain>(range)->put_MaxValue(Variant(8));

  const auto line = create<IFieldEdit>(CLSID_Field), picture = create<IFieldEdit>(CLSID_Field);
  line->put_Type(qiroFieldTypeGeometry), picture->put_Type(qiroFieldTypeRaster);
  line->putref_GeometryDef(query<IGeometryDef>(shape).get());
  picture->putref_RasterDef(raster.get());
  const auto paving = makeField(L"PAVING", qiroFieldTypeInteger),
             lanes = makeField(L"LANES", qiroFieldTypeInteger);
  query<IFieldEdit>(paving)->putref_Domain(codedDomain(L"paving").get());
  query<IFieldEdit>(lanes)->putref_Domain(range.get());
  for (const auto& field : {query<IField>(line), query<IField>(picture), paving, lanes}) {
    query<IFieldEdit>(field)->put_Length(4);
    const Bytes bytes = storedForm(field.get());
    // Two forms that both failed would be empty and so equal; this keeps them from passing.
    ASSERT_FALSE(bytes.empty());
    EXPECT_EQ(storedForm(fromStoredForm(bytes).get()), bytes);
    // XML is judged by the stored form of what comes back, so a property that the stream keeps and
    // the XML loses shows up as other bytes.
    EXPECT_EQ(storedForm(throughXml(field.get()).get()), bytes);
  }
}

}  // namespace
}  // namespace qiro::test
