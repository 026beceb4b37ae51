// Whatever can be stored comes back as it was, and a damaged stream gives an error or a sound object.
// New classes are tested here without further ado: the registry names them.
#include <gtest/gtest.h>

#include <random>

#include "platform/com/array.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/propertyset.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/domain.h"
#include "platform/geodatabase/fields.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/idset.h"
#include "platform/geodatabase/workspace.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/spatialreference.h"
#include "platform/objects/xmlpropertyset.h"
#include "platform/os/files.h"
#include "platform/text/objectstream.h"
#include "platform/xml/serializer.h"
#include "tests/support/environment.h"

namespace qiro {
namespace {

using Bytes = std::vector<std::uint8_t>;

// Stores the object in a stream in memory and copies the stream's bytes out. The class id comes
// first, then the object's own data, which is what lets load create the right class. If storing
// fails, bytes keeps what it had.
HRESULT save(IUnknown* object, Bytes& bytes) {
  ComPtr<IStream> stream;
  CreateMemoryStream(stream.out());
  RETURN_IF_FAILED(SaveObject(object, stream.get(), true));
  void* data = nullptr;
  ULONG size = 0;
  query<IMemoryBlob>(stream)->ExportToMemory(&data, &size);
  const auto* const first = static_cast<const std::uint8_t*>(data);
  bytes.assign(first, first + size);
  return S_OK;
}

// Reads only the first size bytes, which may be fewer than there are: the test of cut streams
// relies on this. The cast is there because ImportFromMemory takes a pointer to bytes that are not
// const.
HRESULT load(const Bytes& bytes, std::size_t size, ComPtr<IUnknown>& object) {
  ComPtr<IStream> stream;
  CreateMemoryStream(stream.out());
  query<IMemoryBlob>(stream)->ImportFromMemory(const_cast<std::uint8_t*>(bytes.data()),
                                               static_cast<ULONG>(size), false);
  return LoadObject(object, stream.get());
}

// Loads damaged bytes. What comes out all the same must be able to be stored again.
void loadDamaged(const Bytes& bytes) {
  ComPtr<IUnknown> object;
  Bytes again;
  // An altered byte may well give another value, so nothing is compared here. What counts is that
  // loading and storing both come to an end. Success without an object is possible and is passed
  // over.
  if (SUCCEEDED(load(bytes, bytes.size(), object)) && object) save(object.get(), again);
}

// The name comes in task memory, so it is turned into a string of its own before that memory is
// freed. It serves only to tell in a message which class failed.
std::string nameOf(REFCLSID classId) {
  wchar_t* name = nullptr;
  if (FAILED(ProgIDFromCLSID(classId, &name))) return "a class without a name";
  const std::string text = toUtf8(name);
  CoTaskMemFree(name);
  return text;
}

// One new object of every class that can be stored. A few, such as a process without a tool, cannot
// be before they are set up.
std::vector<std::pair<std::string, ComPtr<IUnknown>>> newObjects() {
  std::vector<std::pair<std::string, ComPtr<IUnknown>>> objects;
  for (const CLSID& classId : registeredClasses()) {
    const auto object = create<IUnknown>(classId);
    Bytes bytes;
    // The two interfaces do not derive from each other, so a class may offer either. A class whose
    // new object cannot be stored drops out silently here, which is why the test of every class
    // also checks how many are left.
    if ((query<IPersistStream>(object) || query<IPersistStreamInit>(object)) &&
        SUCCEEDED(save(object.get(), bytes)))
      objects.emplace_back(nameOf(classId), object);
  }
  return objects;
}

// Three levels deep: the fields hold a field, and the field holds a domain. The default value 1 is
// also a code of the domain.
ComPtr<IUnknown> sampleFields() {
  const auto codes = create<ICodedValueDomain>(CLSID_CodedValueDomain);
  codes->AddCode(Variant(1), L"paved");
  query<IDomain>(codes)->put_Name(L"surface");
  const auto field = create<IFieldEdit>(CLSID_Field);
  field->put_Name(L"SURFACE");
  field->put_Type(qiroFieldTypeInteger);
  field->putref_Domain(query<IDomain>(codes).get());
  field->put_DefaultValue(Variant(1));
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  fields->AddField(query<IField>(field).get());
  return query<IUnknown>(fields);
}

// The points are (0, 0), (1.5, 2.25) and (7, 49). A double holds all of these exactly, so no
// rounding can blur a comparison.
ComPtr<IUnknown> samplePolyline() {
  const auto line = create<IGeometry>(CLSID_Polyline);
  for (const double x : {0.0, 1.5, 7.0}) {
    const auto point = create<IPoint>(CLSID_Point);
    point->PutCoords(x, x * x);
    query<IPointCollection>(line)->AddPoint(point.get());
  }
  line->putref_SpatialReference(spatialReferenceOf(4326).get());
  return query<IUnknown>(line);
}

// Objects in objects, and values of many kinds.
ComPtr<IUnknown> sampleGraph() {
  // The text has letters outside ASCII and one character above U+FFFF, which takes two units in
  // UTF-16 and must not be split or lost.
  const auto texts = create<IStringArray>(CLSID_StrArray);
  texts->Add(L"Größe \U0001F30D");
  const auto metadata = create<IPropertySet>(CLSID_XmlPropertySet);
  metadata->SetProperty(L"info/title", Variant(L"Roads"));
  const auto list = create<IArray>(CLSID_Array);
  // The empty pointer stands between the others on purpose: a null entry has to keep its place, or
  // the objects after it would move up.
  for (const ComPtr<IUnknown>& object : {sampleFields(), samplePolyline(), query<IUnknown>(texts),
                                         ComPtr<IUnknown>(), query<IUnknown>(metadata)})
    list->Add(object.get());
  const auto set = create<IPropertySet>(CLSID_PropertySet);
  const std::int32_t ids[] = {3, 1, 2};
  set->SetProperty(L"ids", Variant::array(ids, 3));
  // 41338 is the day and .5 is noon, so both parts of the date have to survive.
  set->SetProperty(L"date", Variant::date(41338.5));
  // The list goes in as an object inside a Variant, so storing the set has to go on into
  // everything that the list holds.
  set->SetProperty(L"list", Variant(list.get()));
  return query<IUnknown>(set);
}

// Stores an object, loads it, and stores what came out: both streams must be the same.
ComPtr<IUnknown> roundTrip(IUnknown* object) {
  Bytes bytes, again;
  ComPtr<IUnknown> loaded;
  EXPECT_EQ(save(object, bytes), S_OK);
  EXPECT_EQ(load(bytes, bytes.size(), loaded), S_OK);
  EXPECT_EQ(save(loaded.get(), again), S_OK);
  // With both ends given, mismatch also copes with streams of different length. It finds the first
  // place that differs, which the message below names.
  const auto [first, second] = std::mismatch(bytes.begin(), bytes.end(), again.begin(), again.end());
  EXPECT_TRUE(bytes == again) << "differs at " << first - bytes.begin() << " of " << bytes.size();
  // Equal streams are not enough: a member that is never stored is missing from both. Where a
  // class can compare itself, the loaded object is therefore held against the original as well.
  EXPECT_TRUE(!query<IClone>(object) || isEqualObject(object, loaded.get()));
  return loaded;
}

TEST(StoredObjects, AGraphComesBackAsItWas) { roundTrip(sampleGraph().get()); }

TEST(StoredObjects, EveryClassComesBackAsItWas) {
  const auto objects = newObjects();
  // Without this the loop would also pass on an empty list, for example if the classes were not
  // registered.
  EXPECT_GT(objects.size(), 50U);
  for (const auto& [name, object] : objects) {
    SCOPED_TRACE(name);
    // Loading completes some objects that are not set up yet, such as parameters without a type.
    Bytes bytes;
    ComPtr<IUnknown> complete;
    ASSERT_EQ(save(object.get(), bytes), S_OK);
    ASSERT_EQ(load(bytes, bytes.size(), complete), S_OK);
    roundTrip(complete.get());
  }
}

TEST(StoredObjects, EveryClassBeginsWithAVersionAndRefusesANewerOne) {
  // A class id takes 16 bytes and the number after it 4, so the version stands at byte 20.
  constexpr std::size_t start = sizeof(CLSID) + sizeof(std::int32_t);  // where the object's own stream begins
  for (const auto& [name, object] : newObjects()) {
    if (query<IXmlPropertySet>(object)) continue;  // XML has its own ways
    Bytes bytes;
    ComPtr<IUnknown> loaded;
    ASSERT_EQ(save(object.get(), bytes), S_OK) << name;
    // The version is read with its lowest byte first: 1 to 19 in the first byte and 0 in the next.
    // The test then writes 20 as the version that is too new, so a class that gets to version 20
    // needs a higher limit here.
    EXPECT_TRUE(bytes[start] > 0 && bytes[start] < 20 && bytes[start + 1] == 0) << name << " has no version";
    bytes[start] = 20;
    EXPECT_TRUE(FAILED(load(bytes, bytes.size(), loaded))) << name;
  }
}

// New objects are mostly empty, so these have their members filled in. Otherwise a name, a flag or
// a reference that gets lost on the way would not show.
std::vector<ComPtr<IUnknown>> namesAndDefinitions() {
  std::vector<ComPtr<IUnknown>> objects;
  const auto file = create<IFileName>(CLSID_FileName);
  file->put_Path(L"/town/plan.txt");
  objects.push_back(file);
  const auto place = create<IWorkspaceName>(CLSID_WorkspaceName);
  place->put_PathName(L"/town/a.gdb");
  objects.push_back(place);
  // All six names point to the same workspace name, and each has to store it along with itself.
  for (const CLSID& kind : {CLSID_TableName, CLSID_FeatureClassName, CLSID_FeatureDatasetName,
                            CLSID_RelationshipClassName, CLSID_RasterDatasetName, CLSID_RasterCatalogName}) {
    const auto name = create<IDatasetName>(kind);
    name->put_Name(L"roads");
    name->putref_WorkspaceName(place.get());
    objects.push_back(name);
  }
  const auto definition = create<IGeometryDefEdit>(CLSID_GeometryDef);
  definition->put_GeometryType(qiroGeometryPolyline);
  definition->put_HasZ(VARIANT_TRUE);
  definition->putref_SpatialReference(spatialReferenceOf(4326).get());
  objects.push_back(definition);
  // The index needs fields to refer to, so the chain is built from the inside out: field, fields,
  // index.
  const auto field = create<IFieldEdit>(CLSID_Field);
  field->put_Name(L"NAME");
  field->put_Type(qiroFieldTypeString);
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  fields->AddField(query<IField>(field).get());
  const auto index = create<IIndexEdit>(CLSID_Index);
  index->put_Name(L"ByName");
  index->put_IsUnique(VARIANT_TRUE);
  index->putref_Fields(query<IFields>(fields).get());
  objects.push_back(index);
  const auto ids = create<IFIDSet>(CLSID_FIDSet);
  ids->Add(7), ids->Add(3);
  objects.push_back(ids);
  return objects;
}

TEST(StoredObjects, NamesAndDefinitionsComeBackAsTheyWere) {
  for (const auto& object : namesAndDefinitions()) roundTrip(object.get());
}

TEST(StoredObjects, NeedADocumentToWriteTo) {
  for (const auto& [name, object] : newObjects()) {
    const auto xml = query<IXMLSerialize>(object);
    if (!xml) continue;
    // The null document has to be noticed even by an object that is not set up yet.
    EXPECT_EQ(xml->Serialize(nullptr), E_POINTER) << name;
    EXPECT_EQ(xml->Deserialize(nullptr), E_POINTER) << name;
  }
}

TEST(StoredObjects, DocumentsGiveBackTheirObjectsAndDamagedOnesAnErrorOrASoundObject) {
  // The fixed seed makes the same changes in each run, so a failure can be repeated.
  std::mt19937 random(20261222);
  int documents = 0;
  for (const auto& [name, object] : newObjects()) {
    SCOPED_TRACE(name);
    std::string xml;
    ComPtr<IUnknown> loaded;
    // Some objects have no form in documents until they are set up.
    if (!query<IXMLSerialize>(object) || FAILED(objectToXmlBytes(object.get(), L"Object", xml))) continue;
    // Counted because the line above may skip any object. The check at the end makes sure that
    // enough documents were really tried.
    ++documents;
    EXPECT_EQ(objectFromXmlBytes(xml, loaded.out()), S_OK) << xml;
    for (int round = 0; round < 60; ++round) {
      std::string altered = xml;
      // The string has ten characters, most of them with a meaning in XML or in numbers, and the
      // 10 must follow its length. The right side is worked out first, so the first random number
      // picks the character and the second the place.
      altered[random() % xml.size()] = "<>/\"=#09a\\"[random() % 10];
      Bytes again;
      if (SUCCEEDED(objectFromXmlBytes(altered, loaded.out())) && loaded) save(loaded.get(), again);
    }
  }
  EXPECT_GT(documents, 10);
}

TEST(StoredObjects, EveryCutOfAStreamIsAnError) {
  auto objects = newObjects();
  objects.emplace_back("a graph", sampleGraph());
  for (const auto& [name, object] : objects) {
    Bytes bytes;
    ASSERT_EQ(save(object.get(), bytes), S_OK) << name;
    // Starts with no bytes at all and stops one short of the whole. Since even the last missing
    // byte must give an error, a class has to read everything that it writes. Each size loads
    // anew, so the time grows with the square of the stream's length.
    for (std::size_t size = 0; size < bytes.size(); ++size) {
      ComPtr<IUnknown> loaded;
      EXPECT_TRUE(FAILED(load(bytes, size, loaded))) << name << " cut to " << size << " of " << bytes.size();
    }
  }
}

TEST(StoredObjects, AlteredStreamsGiveAnErrorOrASoundObject) {
  auto objects = newObjects();
  objects.emplace_back("a graph", sampleGraph());
  // Zero, small values and the edges of a signed byte: as the top byte of a length or a count,
  // 0x7F makes it huge and 0x80 or 0xFF makes it negative.
  constexpr std::uint8_t kValues[] = {0x00, 0x01, 0x20, 0x7F, 0x80, 0xFF};
  std::mt19937 random(20261222);
  for (const auto& [name, object] : objects) {
    SCOPED_TRACE(name);
    Bytes bytes;
    ASSERT_EQ(save(object.get(), bytes), S_OK);
    // Another class id would only be another class. Loading some objects is slow (coordinate systems),
    // so the places are chosen at random, the same ones each time.
    std::uniform_int_distribution<std::size_t> place(sizeof(CLSID), bytes.size() - 1);
    for (int round = 0; round < 120; ++round) {
      Bytes altered = bytes;
      // Rounds 0, 1, 2 and 3 make 1, 2, 3 and again 1 changes, so each number of changes gets 40
      // of the 120 rounds. The same place may be hit twice.
      const int changes = 1 + round % 3;
      for (int i = 0; i < changes; ++i) altered[place(random)] = kValues[random() % std::size(kValues)];
      loadDamaged(altered);
    }
  }
}

}  // namespace
}  // namespace qiro
