// Layers, groups, feature layers and table views as parameter values.

#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/selection.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/messages.h"
#include "platform/gp/rastervalues.h"
#include "platform/text/objectstream.h"
#include "platform/xml/serializer.h"
#include "qiro/values/gpcompositelayerbase.h"
#include "tests/support/geodatabase.h"
#include "tests/support/storedform.h"

namespace qiro::test {
namespace {

std::string textOf(const Variant& value) { return narrow(value.text().view()); }
std::string textOf(IGPValue* value) {
  BString text;
  EXPECT_OK(value->GetAsText(text.out()));
  return narrow(text.view());
}
Variant described(IUnknown* value, const wchar_t* name) {
  Variant answer;
  EXPECT_OK(query<IGPDescribe>(value)->Describe(name, answer.out()));
  return answer;
}

// A feature class with the fields A, B and C.
ComPtr<IDETable> roads() {
  const auto element = create<IDETable>(CLSID_DEFeatureClass);
  query<IDataElement>(element)->put_CatalogPath(L"/data/city.gdb/roads");
  element->putref_Fields(
      makeFields({makeField(L"A", qiroFieldTypeInteger), makeField(L"B", qiroFieldTypeInteger),
                  makeField(L"C", qiroFieldTypeInteger)})
          .get());
  return element;
}
// Gives the field names in order with single blanks between them, such as "A B C". A missing table
// or missing fields give "none", which differs from the empty text of a table whose field set is
// empty.
std::string fieldsOf(IDETable* table) {
  ComPtr<IFields> fields;
  std::int32_t count = 0;
  std::string names;
  if (!table || FAILED(table->get_Fields(fields.out())) || !fields) return "none";
  fields->get_FieldCount(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    BString name;
    fields->get_Field(i, field.out());
    field->get_Name(name.out());
    names += (i ? " " : "") + narrow(name.view());
  }
  return names;
}
ComPtr<IDETable> shownTable(IUnknown* value) {
  ComPtr<IDETable> table;
  EXPECT_OK(query<IGPTableView>(value)->get_DETable(table.out()));
  return table;
}

// The name holds quotes and a letter outside ASCII, so each stored form has to escape and encode
// it properly. The assertions return from this function alone, which is why the fill functions are
// void; their caller carries on after a failure.
void fillLayer(IUnknown* value) {
  const auto layer = query<IGPLayer>(value);
  ASSERT_OK(layer->put_NameString(L"roads of \"K\u00f6ln\""));
  ASSERT_OK(layer->SetAOICoords(1, 2, 3, 4));
  ASSERT_OK(layer->putref_DataElement(query<IDataElement>(roads()).get()));
}
// The clause contains characters that XML has to escape. The ids are added in descending order, 9
// before 3, so that their sorted output can be told from the order of adding.
void fillView(IUnknown* value) {
  const auto view = query<IGPTableView>(value);
  ASSERT_OK(view->put_NameString(L"roads"));
  ASSERT_OK(view->putref_DETable(roads().get()));
  ASSERT_OK(view->put_WhereClause(L"A < 3 AND B > 'x'"));
  ASSERT_OK(view->AddToFIDSet(9));
  ASSERT_OK(view->AddToFIDSet(3));
}
// Fills the group's own layer properties first and then adds two children of different classes, so
// a stored form has to record the class of each child as well as its content.
void fillGroup(IUnknown* value) {
  fillLayer(value);
  for (const CLSID& child : {CLSID_GPLayer, CLSID_GPFeatureLayer}) {
    const auto layer = create<IGPLayer>(child);
    fillLayer(layer.get());
    ASSERT_OK(query<IGPCompositeLayer>(value)->Add(layer.get()));
  }
}
void fillRaster(IUnknown* value) {
  fillLayer(value);
  const auto raster = query<IGPRasterLayer>(value);
  ASSERT_OK(raster->put_Field(L"HEIGHT"));
  ASSERT_OK(raster->put_BandCount(3));
  ASSERT_OK(raster->PutCellSize(0.5, 0.25));
}

// One way of filling one class. The fill function takes an IUnknown and asks for the interface it
// needs, so a class with several interfaces can have several entries.
struct Kind {
  const char* name;
  CLSID classId;
  void (*fill)(IUnknown* value);
};
// The feature layer stands here twice because it can be filled as a layer and as a table view, and
// the two set different properties.
const Kind kKinds[] = {
    {"layer", CLSID_GPLayer, fillLayer},
    {"group", CLSID_GPGroupLayer, fillGroup},
    {"feature layer as layer", CLSID_GPFeatureLayer, fillLayer},
    {"feature layer as view", CLSID_GPFeatureLayer, fillView},
    {"raster layer", CLSID_GPRasterLayer, fillRaster},
    {"table view", CLSID_GPTableView, fillView},
};
// Returns null when the class cannot be created.
ComPtr<IGPValue> filled(const Kind& kind) {
  auto value = create<IGPValue>(kind.classId);
  if (value) kind.fill(value.get());
  return value;
}

class LayerValues : public ::testing::TestWithParam<Kind> {};
// The names become part of the test names, where GoogleTest allows letters, digits and
// underscores; "table view" therefore turns into "table_view".
INSTANTIATE_TEST_SUITE_P(Kinds, LayerValues, ::testing::ValuesIn(kKinds), [](const auto& test) {
  std::string name = test.param.name;
  std::replace(name.begin(), name.end(), ' ', '_');
  return name;
});

TEST_P(LayerValues, SurviveCopiesStreamsAndXml) {
  const auto value = filled(GetParam());
  ASSERT_TRUE(value);
  const auto copy = cloneOf(value);
  EXPECT_TRUE(isEqualObject(value.get(), copy.get()));

  // The value is written once for each release number in the range, and every one must give back
  // an equal value. A property that some older form dropped would fail here, with the release
  // named by the trace.
  for (int release = qiroTellixVersion80; release <= qiroTellixVersionCurrent; ++release) {
    SCOPED_TRACE(release);
    ComPtr<IStream> stream;
    ComPtr<IGPValue> loaded;
    CreateMemoryStream(stream.out());
    const auto document = create<IObjectStream>(CLSID_ObjectStream);
    document->putref_Stream(stream.get());
    // The release has to be set before SaveObject, since it is the document that carries it while
    // the value is written.
    query<IDocumentVersion>(document)->put_DocumentVersion(static_cast<qiroTellixVersion>(release));
    ASSERT_OK(document->SaveObject(value.get()));
    // Writing left the position at the end; without going back, loading would find nothing to
    // read.
    stream->Seek(0, STREAM_SEEK_SET, nullptr);
    ASSERT_OK(document->LoadObject(IGPValue::iid, loaded.outVoid()));
    EXPECT_TRUE(isEqualObject(value.get(), loaded.get()));
  }

  String xml;
  ComPtr<IUnknown> read;
  ASSERT_OK(objectToXml(value.get(), L"Value", xml));
  ASSERT_OK(objectFromXml(xml, read.out()));
  EXPECT_TRUE(isEqualObject(query<IUnknown>(value).get(), read.get())) << narrow(xml.view());

  // Whatever is changed in a copy makes the two differ.
  const auto rename = [](IUnknown* changed) {
    // Both interfaces are tried because a kind need not have both. Those that are there get the
    // new name.
    if (const auto layer = query<IGPLayer>(changed)) layer->put_NameString(L"rivers");
    if (const auto view = query<IGPTableView>(changed)) view->put_NameString(L"rivers");
  };
  rename(copy.get());
  EXPECT_FALSE(isEqualObject(value.get(), copy.get()));
}

TEST_P(LayerValues, CutStreamsAreRefused) {
  ComPtr<IStream> stream;
  void* data = nullptr;
  ULONG size = 0;
  CreateMemoryStream(stream.out());
  ASSERT_OK(SaveObject(filled(GetParam()).get(), stream.get(), false));
  ASSERT_OK(query<IMemoryBlob>(stream)->ExportToMemory(&data, &size));
  // Tries each proper prefix of the stream, from no bytes up to one byte short of the whole.
  // Wherever the cut falls, loading must report it and not return a half-read value.
  for (ULONG length = 0; length < size; ++length) {
    ComPtr<IStream> cut;
    ComPtr<IGPValue> loaded;
    CreateMemoryStream(cut.out());
    ASSERT_OK(query<IMemoryBlob>(cut)->ImportFromMemory(data, length, false));
    // Below zero means a failure code. S_FALSE is 1 and would not do, as callers take it for
    // success.
    ASSERT_LT(LoadObject(loaded, cut.get()), 0) << length << " of " << size;
  }
}

TEST_P(LayerValues, AssigningAValueToItselfChangesNothing) {
  const auto value = filled(GetParam());
  const auto copy = cloneOf(value);
  // An Assign that cleared the target before reading the source would lose everything here. The
  // copy made beforehand is what shows the loss.
  ASSERT_OK(query<IClone>(value)->Assign(query<IClone>(value).get()));
  EXPECT_TRUE(isEqualObject(value.get(), copy.get()));
  // An FIDSet can be cloned too, so the interface is there; it is the different class that gets
  // refused.
  EXPECT_EQ(query<IClone>(value)->Assign(create<IClone>(CLSID_FIDSet).get()), E_INVALIDARG);
}

TEST_P(LayerValues, EveryFailedWriteIsAnswered) { test::expectFailedWritesAreTold(filled(GetParam()).get()); }

TEST(LayerValue, TakesTheTextWhenNoLayerIsKnownByIt) {
  for (const CLSID& kind : {CLSID_GPLayer, CLSID_GPFeatureLayer, CLSID_GPTableView}) {
    const auto value = create<IGPValue>(kind);
    ComPtr<IGPMessage> message;
    VARIANT_BOOL empty = VARIANT_FALSE;
    ASSERT_OK(value->IsEmpty(&empty));
    EXPECT_TRUE(empty);
    // S_FALSE tells that no layer was found by that name. The text is kept all the same, with its
    // blanks and quotes.
    EXPECT_EQ(value->SetAsText(L" \"no such layer\" ", message.out()), S_FALSE);
    EXPECT_EQ(textOf(value.get()), " \"no such layer\" ");
    // Of the three kinds the table view alone adds a message to the S_FALSE.
    EXPECT_EQ(message != nullptr, kind == CLSID_GPTableView);
    // The message pointer is required even by the kinds that have no message to give.
    EXPECT_EQ(value->SetAsText(L"x", nullptr), E_POINTER);
    ASSERT_OK(value->Empty());
    ASSERT_OK(value->IsEmpty(&empty));
    EXPECT_TRUE(empty);
  }
}

TEST(LayerValue, DescribesItselfAndThenItsData) {
  const auto layer = create<IGPLayer>(CLSID_GPLayer);
  // Property names match in whatever case they are written. An area that was not set is answered
  // with a null variant, not with an error.
  EXPECT_EQ(described(layer.get(), L"areaofinterest").vt, VT_NULL);
  fillLayer(layer.get());
  EXPECT_EQ(described(layer.get(), L"AreaOfInterest").vt, VT_UNKNOWN);
  EXPECT_EQ(described(layer.get(), L"DATAELEMENT").vt, VT_UNKNOWN);
  // The path was set on the element that roads() makes, not on the layer, so this answer comes
  // from the layer's data.
  EXPECT_EQ(textOf(described(layer.get(), L"CatalogPath")), "/data/city.gdb/roads");
  Variant answer;
  // A name that neither the layer nor its data knows gives S_FALSE, which is why the result is
  // compared here directly.
  EXPECT_EQ(query<IGPDescribe>(layer)->Describe(L"no such property", answer.out()), S_FALSE);

  for (const CLSID& kind : {CLSID_GPFeatureLayer, CLSID_GPTableView}) {
    const auto view = create<IGPTableView>(kind);
    EXPECT_EQ(textOf(described(view.get(), L"fidset")), "");
    fillView(view.get());
    // The ids come out in ascending order although 9 was added first.
    EXPECT_EQ(textOf(described(view.get(), L"fidset")), "3; 9");
    EXPECT_EQ(textOf(described(view.get(), L"WhereClause")), "A < 3 AND B > 'x'");
    const auto info = query<IGPFieldInfo>(described(view.get(), L"FieldInfo").punkVal);
    std::int32_t count = 0;
    ASSERT_TRUE(info);
    ASSERT_OK(info->get_Count(&count));
    // No field info was set on the view; the three entries stand for the fields A, B and C of its
    // table.
    EXPECT_EQ(count, 3);
  }
}

TEST(LayerValue, ReadsStreamsOfTheFirstVersion) {
  // Version 1 ended with a map layer; here it is a null one.
  const auto value = create<IPersistStream>(CLSID_GPLayer);
  fillLayer(value.get());
  // Saves the value in its present form, appends the null class id if asked, and then overwrites
  // the version at the front. This relies on the version being the first 16 bits of the stream;
  // everything between it and the end stays the same.
  const auto load = [&](std::uint16_t version, bool mapLayer) {
    ComPtr<IStream> stream;
    CreateMemoryStream(stream.out());
    EXPECT_OK(value->Save(stream.get(), false));
    EXPECT_OK(mapLayer ? KelStreamWrite(stream.get(), CLSID_NULL) : S_OK);
    stream->Seek(0, STREAM_SEEK_SET, nullptr);
    EXPECT_OK(KelStreamWrite(stream.get(), version));
    stream->Seek(0, STREAM_SEEK_SET, nullptr);
    const auto loaded = create<IPersistStream>(CLSID_GPLayer);
    const HRESULT hr = loaded->Load(stream.get());
    // The contents are compared only if loading worked, so the callers below can expect failures
    // too.
    EXPECT_TRUE(FAILED(hr) || isEqualObject(value.get(), loaded.get()));
    return hr;
  };
  // Version 1 needs the closing class id and fails without it, version 2 ends before it, and
  // version 3 is later than what Load accepts.
  EXPECT_EQ(load(1, true), S_OK);
  EXPECT_EQ(load(1, false), E_FAIL);
  EXPECT_EQ(load(2, false), S_OK);
  EXPECT_EQ(load(3, true), E_FAIL);
}

TEST(LayerValue, StaysModifiedUntilItIsWrittenWhole) {
  for (const Kind& kind : kKinds) {
    SCOPED_TRACE(kind.name);
    const auto value = query<IPersistStream>(filled(kind));
    expectFailedWritesAreTold(value.get());
    // S_OK means modified and S_FALSE means unmodified. Both are success codes, so the exact value
    // has to be compared.
    EXPECT_EQ(value->IsDirty(), S_FALSE);
  }
}

class FieldsOfLayers : public ::testing::TestWithParam<CLSID> {};
// The names go by position: index 0 is the feature layer, index 1 the table view. Reordering the
// values would swap the names silently.
INSTANTIATE_TEST_SUITE_P(Kinds, FieldsOfLayers, ::testing::Values(CLSID_GPFeatureLayer, CLSID_GPTableView),
                         [](const auto& test) { return test.index ? "table_view" : "feature_layer"; });

TEST_P(FieldsOfLayers, HideAndRenameButComeBack) {
  const auto view = create<IGPTableView>(GetParam());
  const auto original = roads();
  ASSERT_OK(view->put_NameString(L"roads"));
  ASSERT_OK(view->putref_DETable(original.get()));
  // Each entry is the field's name, its new name and whether it is visible.
  const auto infoOf = [](std::initializer_list<std::tuple<const wchar_t*, const wchar_t*, bool>> entries) {
    auto info = create<IGPFieldInfo>(CLSID_GPFieldInfo);
    for (const auto& [name, newName, visible] : entries)
      info->AddField(name, newName, visible ? VARIANT_TRUE : VARIANT_FALSE, 0);
    return info;
  };
  // "a" finds the field A despite its case and hides it, B is shown as WIDTH, and C stays as it is
  // because it has no entry. That leaves "WIDTH C".
  ASSERT_OK(view->putref_FieldInfo(infoOf({{L"a", L"A", false}, {L"B", L"WIDTH", true}}).get()));
  EXPECT_EQ(fieldsOf(shownTable(view.get()).get()), "WIDTH C");
  EXPECT_EQ(fieldsOf(original.get()), "A B C") << "the caller's element is left alone";

  const auto copy = cloneOf(view);
  EXPECT_TRUE(isEqualObject(view.get(), copy.get()));
  // The copy goes through the same steps to show that it took over the original element and not
  // just the reduced one; otherwise A could not come back in it.
  for (const auto& each : {view, copy}) {
    // Each field info is applied to the original element, not to the last result. So A is visible
    // again, B has its old name, and C is left out because its new name is empty.
    ASSERT_OK(each->putref_FieldInfo(infoOf({{L"C", L"", true}}).get()));
    EXPECT_EQ(fieldsOf(shownTable(each.get()).get()), "A B") << "no new name leaves a field out";
    ASSERT_OK(each->putref_FieldInfo(nullptr));
    EXPECT_EQ(fieldsOf(shownTable(each.get()).get()), "A B C");
    ComPtr<IDETable> kept;
    ASSERT_OK(query<IGPTableViewImpl>(each)->get_OriginalDE(kept.out()));
    EXPECT_EQ(fieldsOf(kept.get()), "A B C");
  }
}

// A group layer whose copy constructor can be called.
class Group final : public Object<GPCompositeLayerBase> {
 public:
  Group() : Object(CLSID_GPGroupLayer, L"GPGroupLayer") {}
};

TEST(GroupValue, CopiesHaveAListOfTheirOwn) {
  const auto group = make<Group>();
  const auto child = create<IGPLayer>(CLSID_GPLayer);
  const auto sizeOf = [](IGPCompositeLayer* of) {
    std::int32_t count = -1;
    EXPECT_OK(of->get_Count(&count));
    return count;
  };
  // Adding null is accepted but adds nothing, as the S_FALSE from Remove on the next line shows.
  EXPECT_OK(group->Add(nullptr));
  EXPECT_EQ(group->Remove(0), S_FALSE);
  ASSERT_OK(group->Add(child.get()));
  // Calls the copy constructor directly, without going through Clone.
  auto copy = make<Group>(*group);
  ASSERT_OK(copy->Add(child.get()));
  EXPECT_EQ(sizeOf(group.get()), 1);
  ASSERT_OK(copy->Clear());
  // Clearing and destroying the copy must not touch the original's list. The count is then
  // asserted because index 0 is read right after it.
  copy.reset();
  ASSERT_EQ(sizeOf(group.get()), 1);
  ComPtr<IGPLayer> held;
  ASSERT_OK(group->get_Layer(0, held.out()));
  EXPECT_TRUE(isSameObject(held, child));
}

TEST(GroupValue, SurroundsItsChildren) {
  const auto group = create<IGPCompositeLayer>(CLSID_GPGroupLayer);
  const auto geo = query<IDEGeoDataset>(group);
  ComPtr<IEnvelope> extent;
  EXPECT_EQ(geo->get_Extent(extent.out()), S_FALSE);
  // The boxes reach from 0 to 1, 10 to 11 and 5 to 6. The widest one is neither last nor first in
  // every direction, so only a true union gives 0 to 11; taking the last box would give 5 to 6.
  for (const double x : {0.0, 10.0, 5.0}) {
    const auto child = create<IGPLayer>(CLSID_GPLayer);
    const auto element = create<IDataElement>(CLSID_DEFeatureClass);
    query<IDEGeoDataset>(element)->putref_Extent(makeEnvelope({x, 0, x + 1, 1}).get());
    child->putref_DataElement(element.get());
    ASSERT_OK(group->Add(child.get()));
  }
  // A child without data has no extent to add and must not spoil that of the others.
  ASSERT_OK(group->Add(create<IGPLayer>(CLSID_GPLayer).get()));
  ASSERT_OK(geo->get_Extent(extent.out()));
  double xMin = 0, yMin = 0, xMax = 0, yMax = 0;
  ASSERT_OK(extent->QueryCoords(&xMin, &yMin, &xMax, &yMax));
  EXPECT_EQ(xMin, 0);
  EXPECT_EQ(xMax, 11);
  ComPtr<ISpatialReference> reference;
  EXPECT_EQ(geo->get_SpatialReference(reference.out()), S_FALSE);
}

// A value that stands for another one, or for one that is not known yet.
class StandIn final : public Object<GPLayerBase, IGPWrappedValue> {
 public:
  // It carries the class id of a plain layer, which none of the three types below accepts.
  // Whatever they accept is therefore due to the inner value.
  explicit StandIn(ComPtr<IGPValue> inner) : Object(CLSID_GPLayer, L"GPLayer"), inner_(std::move(inner)) {}
  HRESULT get_Value(IGPValue** value) override { return inner_.copyTo(value); }

 private:
  ComPtr<IGPValue> inner_;
};

TEST(LayerTypes, TakeWhatToolsCanRead) {
  const auto standIn = [](const CLSID* inner) {
    return ComPtr<IGPValue>(make<StandIn>(inner ? create<IGPValue>(*inner) : nullptr));
  };
  const struct {
    const char* name;
    ComPtr<IGPValue> value;
    bool group, features, view;
  } values[] = {
      {"layer", create<IGPValue>(CLSID_GPLayer), false, false, false},
      {"group", create<IGPValue>(CLSID_GPGroupLayer), true, false, false},
      {"feature layer", create<IGPValue>(CLSID_GPFeatureLayer), false, true, true},
      {"raster layer", create<IGPValue>(CLSID_GPRasterLayer), false, false, false},
      {"table view", create<IGPValue>(CLSID_GPTableView), false, false, true},
      {"feature class", create<IGPValue>(CLSID_DEFeatureClass), false, true, true},
      {"table", create<IGPValue>(CLSID_DETable), false, false, true},
      {"folder", create<IGPValue>(CLSID_DEFolder), false, false, false},
      {"text", create<IGPValue>(CLSID_GPString), false, false, false},
      {"unknown value", standIn(nullptr), true, true, true},
      {"other table view", standIn(&CLSID_GPTableView), false, false, true},
      {"other feature layer", standIn(&CLSID_GPFeatureLayer), false, true, true},
  };
  // The result and the message have to agree here: S_OK goes with a message that is no error. The
  // data table type differs, as it returns S_OK for refused values as well.
  const auto takes = [](const wchar_t* typeName, IGPValue* value) {
    ComPtr<IGPMessage> message;
    VARIANT_BOOL error = VARIANT_TRUE;
    const HRESULT hr = dataTypeByName(typeName)->ValidateValue(value, nullptr, message.out());
    EXPECT_TRUE(message);
    if (message) message->IsError(&error);
    EXPECT_EQ(hr == S_OK, !error);
    return hr == S_OK;
  };
  for (const auto& [name, value, group, features, view] : values) {
    SCOPED_TRACE(name);
    ASSERT_TRUE(value);
    EXPECT_EQ(takes(L"GPGroupLayer", value.get()), group);
    EXPECT_EQ(takes(L"GPFeatureLayer", value.get()), features);
    EXPECT_EQ(takes(L"GPTableView", value.get()), view);
  }
}

TEST(LayerTypes, TakeTheTypesOfSuchValues) {
  // DELayer is accepted by all four types. A raster layer is accepted by its own type alone, and a
  // feature class or shapefile by both the feature layer and the table view types.
  const struct {
    const wchar_t* other;
    bool group, features, view, raster;
  } types[] = {
      {L"GPGroupLayer", true, false, false, false},  {L"GPFeatureLayer", false, true, true, false},
      {L"DELayer", true, true, true, true},          {L"GPTableView", false, false, true, false},
      {L"DEFeatureClass", false, true, true, false}, {L"DEShapefile", false, true, true, false},
      {L"DETable", false, false, true, false},       {L"GPString", false, false, false, false},
      {L"DEWorkspace", false, false, false, false},  {L"GPRasterLayer", false, false, false, true},
  };
  const auto takes = [](const wchar_t* typeName, const wchar_t* other) {
    ComPtr<IGPMessage> message;
    return dataTypeByName(typeName)->ValidateDataType(dataTypeByName(other).get(), message.out()) == S_OK;
  };
  for (const auto& [other, group, features, view, raster] : types) {
    SCOPED_TRACE(narrow(other));
    EXPECT_EQ(takes(L"GPGroupLayer", other), group);
    EXPECT_EQ(takes(L"GPFeatureLayer", other), features);
    EXPECT_EQ(takes(L"GPTableView", other), view);
    EXPECT_EQ(takes(L"GPRasterLayer", other), raster);
  }
}

}  // namespace
}  // namespace qiro::test
