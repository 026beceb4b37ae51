/*
 * Saves and loads metadata, objects and marks in the places they can live: streams, files,
 * datasets, toolboxes and other objects. Most tests write something, read it back by another route
 * and compare, with a title standing for the whole metadata. metadataOf, titleOf and expectTitle
 * do this for metadata; Carrier plays an object that holds marks and may wrap another. Besides the
 * round trips the tests settle what callers get for missing, broken or null input, where the
 * result code and the returned object have to be looked at separately.
 */
#include <fstream>

#include "platform/com/backgrounduse.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/tables.h"
#include "platform/gp/toolbox.h"
#include "platform/gp/utilities.h"
#include "platform/objects/xmlpropertyset.h"
#include "platform/os/files.h"
#include "qiro/utilities/metadatafiles.h"
#include "qiro/utilities/objectstate.h"
#include "qiro/utilities/xmlfiles.h"
#include "tests/support/geodatabase.h"
#include "tests/support/rasters.h"

namespace qiro::test {
namespace {

namespace util = GeoprocessingUtil;

// Starts from the template and sets the title, by which the tests later recognise this metadata.
ComPtr<IPropertySet> metadataOf(const wchar_t* title) {
  ComPtr<IPropertySet> metadata;
  util::LoadMetadataTemplate(metadata.out());
  metadata->SetProperty(L"title", Variant(title));
  return metadata;
}
// Null and metadata without a title both give an empty text, so a test that cares has to check the
// pointer first.
String titleOf(IPropertySet* metadata) {
  Variant title;
  if (metadata) metadata->GetProperty(L"title", title.out());
  return title.text();
}

// ASSERT leaves only this function when it fails; the calling test goes on.
void expectTitle(IUnknown* item, const wchar_t* title) {
  ComPtr<IPropertySet> metadata;
  ASSERT_OK(query<IMetadata>(item)->get_Metadata(metadata.out()));
  EXPECT_EQ(titleOf(metadata.get()), title);
}

TEST(Metadata, StandsInAStreamBetweenOtherThings) {
  const auto stream = create<IStream>(CLSID_MemoryStream);
  ASSERT_OK(util::SaveMetadata(stream.get(), 1, metadataOf(L"Zürich").get()));
  // The number behind the metadata shows whether loading stops exactly at its end: one byte too
  // many or too few and 42 would not come out.
  KelStreamWrite(stream.get(), 42);
  stream->Seek(0, STREAM_SEEK_SET, nullptr);
  ComPtr<IPropertySet> metadata;
  std::int32_t next = 0;
  ASSERT_OK(util::LoadMetadata(stream.get(), metadata.out()));
  EXPECT_EQ(titleOf(metadata.get()), L"Zürich");
  KelStreamRead(stream.get(), &next);
  EXPECT_EQ(next, 42);

  // The count says more than there is.
  stream->Seek(0, STREAM_SEEK_SET, nullptr);
  // Overwrites the start of the stream with a count of 4294967280, far beyond the bytes that
  // follow. Loading has to fail, and the pointer must not keep the metadata of the first round.
  KelStreamWrite(stream.get(), 0xFFFFFFF0U);
  stream->Seek(0, STREAM_SEEK_SET, nullptr);
  EXPECT_TRUE(FAILED(util::LoadMetadata(stream.get(), metadata.out())));
  EXPECT_FALSE(metadata);
}

TEST(Metadata, FilesThatAreMissingOrBrokenGiveEmptyMetadata) {
  const TemporaryFolder folder;
  const std::wstring file = folder.file(L"tool.xml");
  ComPtr<IPropertySet> metadata;
  // A missing file is no error: S_FALSE comes with an object that can be used. An empty path is
  // the other way round, S_OK and no object.
  EXPECT_EQ(util::LoadMetadataFile(file.c_str(), metadata.out()), S_FALSE);
  EXPECT_TRUE(metadata);
  EXPECT_EQ(util::LoadMetadataFile(L"noSuchTool.xml", metadata.out()), S_FALSE);
  EXPECT_TRUE(metadata);
  EXPECT_EQ(util::LoadMetadataFile(L"", metadata.out()), S_OK);
  EXPECT_FALSE(metadata);

  EXPECT_OK(util::SaveMetadataFile(file.c_str(), metadataOf(L"Roads").get()));
  EXPECT_OK(util::LoadMetadataFile(file.c_str(), metadata.out()));
  EXPECT_EQ(titleOf(metadata.get()), L"Roads");
  EXPECT_OK(util::SaveMetadataFile(folder.file(L"plain.xml").c_str(),
                                   create<IPropertySet>(CLSID_PropertySet).get()));
  // A property set with nothing in it is accepted, but no file is written for it.
  EXPECT_FALSE(FileExists(folder.file(L"plain.xml")));

  // The text breaks off inside the title. Loading reports the failure and still hands out an
  // object, without the half title "Ro".
  std::ofstream(folder.path() / "tool.xml") << "<metadata><title>Ro";
  EXPECT_TRUE(FAILED(util::LoadMetadataFile(file.c_str(), metadata.out())));
  ASSERT_TRUE(metadata);
  EXPECT_EQ(titleOf(metadata.get()), L"");
}

TEST(Metadata, IsShownAsAPage) {
  const TemporaryFolder folder;
  // Has to be read before TMPDIR changes, as this call follows that variable; it is put back after
  // the page is written.
  const std::string usual = std::filesystem::temp_directory_path();
  ::setenv("TMPDIR", folder.path().c_str(), 1);
  // Whether a browser starts depends on the machine; the page is written first.
  util::ViewXMLPropertySet(query<IXmlPropertySet>(metadataOf(L"Roads & <ways>")).get());
  ::setenv("TMPDIR", usual.c_str(), 1);
  std::string page;
  for (const auto& entry : std::filesystem::directory_iterator(folder.path())) {
    // The name of the page is not known here, so it is found by its ending in a folder that was
    // empty before.
    if (entry.path().extension() == ".htm") readFile(entry.path().wstring(), page);
  }
  // The title must stand in the page as text; unescaped, <ways> would be taken for a tag.
  EXPECT_NE(page.find("Roads &amp; &lt;ways&gt;"), std::string::npos) << page;
  EXPECT_EQ(util::ViewMetadata(nullptr), S_FALSE);
}

using MetadataOfData = Geodatabase;
TEST_F(MetadataOfData, IsThatOfItsElement) {
  const auto lots = createPoints(L"lots", 1);
  ComPtr<IDataElement> element;
  // The element is made before any metadata is set. It therefore has to look up that of the
  // dataset when asked, and what is put on either one shows on the other.
  ASSERT_OK(create<IGPUtilities>(CLSID_GPUtilities)
                ->MakeDataElement(folder.file(L"city.gdb/lots").c_str(), nullptr, element.out()));
  EXPECT_OK(query<IMetadata>(lots)->putref_Metadata(metadataOf(L"Lots").get()));
  expectTitle(element.get(), L"Lots");
  EXPECT_OK(query<IMetadata>(element)->putref_Metadata(metadataOf(L"Parcels").get()));
  expectTitle(lots.get(), L"Parcels");
}

using MetadataOfRasters = RasterFolderTest;
TEST_F(MetadataOfRasters, LiesBesideThem) {
  const auto heights = save(relief().get(), L"heights.tif", L"TIFF");
  EXPECT_OK(query<IMetadata>(heights)->putref_Metadata(metadataOf(L"Heights").get()));
  std::string text;
  EXPECT_TRUE(readFile(folder.file(L"heights.tif.xml"), text));
  EXPECT_NE(text.find("<title>Heights</title>"), std::string::npos) << text;
  expectTitle(heights.get(), L"Heights");

  // Others write in encodings of their own.
  copyData("shapefiles/countries", folder.path());
  ComPtr<IUnknown> countries;
  ASSERT_OK(create<IGPUtilities>(CLSID_GPUtilities)
                ->OpenDatasetFromPath(folder.file(L"countries.shp").c_str(), countries.out()));
  // The byte FC is ü in ISO-8859-1 and not valid in UTF-8, so the title comes out right only if
  // the declared encoding is heeded. The files are replaced while the datasets are open, and the
  // new text has to be seen.
  for (const char* const file : {"heights.tif.xml", "countries.shp.xml"})
    std::ofstream(folder.path() / file)
        << "<?xml version='1.0' encoding='ISO-8859-1'?><metadata><title>Z\xFCrich</title></metadata>";
  expectTitle(heights.get(), L"Zürich");
  expectTitle(countries.get(), L"Zürich");
}

TEST(MetadataOfToolboxes, LiesBesideThemAndGoesWithThem) {
  const TemporaryFolder folder;
  std::ofstream(folder.path() / "garden.pyt") << "toolbox = {'label': 'Garden'}\ntools = []\n";
  ComPtr<IWorkspace> opened;
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                ->OpenFromFile(folder.path().wstring().c_str(), 0, opened.out()));
  const auto toolboxes = query<IToolboxWorkspace>(opened);
  ComPtr<IGPToolbox> towns, garden;
  ComPtr<IPropertySet> none;
  ASSERT_OK(toolboxes->CreateToolbox(L"Towns", L"", towns.out()));
  ASSERT_OK(toolboxes->OpenToolbox(L"garden.pyt", garden.out()));
  for (const auto& toolbox : {towns, garden}) {
    // S_FALSE says that there is no metadata yet; the same toolbox gives it once it has been put.
    EXPECT_EQ(query<IMetadata>(toolbox)->get_Metadata(none.out()), S_FALSE);
    EXPECT_OK(query<IMetadata>(toolbox)->putref_Metadata(metadataOf(L"Tools").get()));
    expectTitle(toolbox.get(), L"Tools");
  }
  // The ending is added to the full file name, so garden.tbx and garden.pyt would not share their
  // metadata.
  EXPECT_TRUE(FileExists(folder.file(L"garden.pyt.xml")));
  // Only the name is given here, without an ending, while the metadata lies in Towns.tbx.xml and
  // has to go too.
  ASSERT_OK(toolboxes->DeleteToolbox(L"Towns"));
  EXPECT_FALSE(FileExists(folder.file(L"Towns.tbx.xml"))) << "the next toolbox of the name would have it";
}

TEST(XmlFiles, HoldObjects) {
  const TemporaryFolder folder;
  const std::wstring file = folder.file(L"element.xml");
  const auto element = create<IDataElement>(CLSID_DEFile);
  element->put_CatalogPath(L"/town/plan.pdf");
  util::WriteObjectToXmlFile(element.get(), file.c_str());
  util::WriteObjectToXmlFile(nullptr, file.c_str());  // changes nothing
  ComPtr<IUnknown> object;
  ASSERT_OK(util::ReadObjectFromXmlFile(file.c_str(), object.out()));
  BString path;
  query<IDataElement>(object)->get_CatalogPath(path.out());
  EXPECT_EQ(String(path.c_str()), L"/town/plan.pdf");
  // The pointer still held the element read before and must come back empty after the failure.
  EXPECT_TRUE(FAILED(util::ReadObjectFromXmlFile(folder.file(L"none").c_str(), object.out())));
  EXPECT_FALSE(object);
}

TEST(XmlFiles, ListTheTypesThatCanBeRead) {
  const TemporaryFolder folder;
  ASSERT_OK(util::WriteXMLSupport(folder.file(L"types.xml").c_str()));
  std::string text;
  readFile(folder.file(L"types.xml"), text);
  const std::size_t type = text.find("<Name>DEFile</Name>");
  ASSERT_NE(type, std::string::npos);
  // The search goes on from the name of the type, so an id listed ahead of it does not count.
  EXPECT_NE(text.find("<CLSID>{A8EABA71-F2B1-43AA-8832-5D1A852724F0}</CLSID>", type), std::string::npos);
  EXPECT_TRUE(FAILED(util::WriteXMLSupport(folder.file(L"none/types.xml").c_str())));

  BString clean;
  // Blank, dot, hyphen and @ each turn into an underscore, so the length stays the same. Digits,
  // underscores and letters are kept, é among them.
  util::ReplaceReservedChars(L"a b.c-d_é9@", clean.out());
  EXPECT_EQ(String(clean.c_str()), L"a_b_c_d_é9_");
}

// Carries marks for others, and may stand around another object.
struct Carrier final : Object<IExtensionCollection, IInnerObject> {
  // Null until a test sets it, and then the object stands around nothing.
  ComPtr<IUnknown> inner;
  // Begins with an element that is no mark, so whoever looks for the mark has to pass over it and
  // leave it in place.
  std::vector<ComPtr<IUnknown>> carried{ComPtr<IUnknown>(create<IUnknown>(CLSID_Array))};
  HRESULT get_Count(std::int32_t* count) override { return answerValue(carried.size(), count); }
  HRESULT get_Element(std::int32_t index, IUnknown** element) override {
    // The index is not checked; callers must stay below the count.
    return carried[static_cast<std::size_t>(index)].copyTo(element);
  }
  HRESULT Add(IUnknown* element) override { return carried.emplace_back(element), S_OK; }
  HRESULT Remove(std::int32_t index) override { return carried.erase(carried.begin() + index), S_OK; }
  HRESULT get_InnerObject(IUnknown** object) override { return inner.copyTo(object); }
};

VARIANT_BOOL isUsed(IUnknown* object) {
  // 7 is neither VARIANT_TRUE nor VARIANT_FALSE, so a call that writes nothing would be noticed.
  VARIANT_BOOL used = 7;
  util::GetInUseInBackground(object, &used);
  return used;
}

TEST(BackgroundUse, IsMarkedOnAnObjectAndTheOneInside) {
  const auto carrier = make<Carrier>();
  IUnknown* const object = static_cast<IExtensionCollection*>(carrier.get());
  util::SetInUseInBackground(object, VARIANT_TRUE);
  // The second call must not add another mark, or one would be left after the mark is taken away
  // below.
  util::SetInUseInBackground(object, VARIANT_TRUE);
  EXPECT_EQ(isUsed(object), VARIANT_TRUE);
  // VARIANT_TRUE is -1, so 1 does not set the mark here but removes it: one element is left, the
  // array from the start.
  util::SetInUseInBackground(object, 1);
  EXPECT_EQ(isUsed(object), VARIANT_FALSE);
  EXPECT_EQ(carrier->carried.size(), 1U);

  // With such an object inside, the flag is kept there and the value is passed on as it is, so 1
  // comes back as 1.
  carrier->inner = create<IUnknown>(CLSID_BackgroundUseMarker);  // has a flag of its own
  util::SetInUseInBackground(object, 1);
  EXPECT_EQ(isUsed(object), 1);
  util::SetInUseInBackground(nullptr, VARIANT_TRUE);
  EXPECT_EQ(isUsed(nullptr), VARIANT_FALSE);
}

TEST(MemoryBlobs, GiveTheirObjectAsOftenAsAsked) {
  const auto element = create<IDataElement>(CLSID_DEFile);
  element->put_CatalogPath(L"/town/plan.pdf");
  ComPtr<IObjectStream> kept;
  util::SaveToMemoryBlob(element.get(), kept.out());
  // The same blob is read twice without being rewound by the caller; loading has to leave it ready
  // for the next time.
  for (int i = 0; i < 2; ++i) {
    ComPtr<IUnknown> object;
    util::LoadFromMemoryBlob(kept.get(), object.out());
    ASSERT_TRUE(query<IDataElement>(object));
  }
  // The carrier is a temporary that lives to the end of the statement, long enough for its array
  // to be stored.
  util::SaveToMemoryBlob(make<Carrier>()->carried.data()->get(), kept.out());
  EXPECT_TRUE(kept);
  // The blob of the array is still in the variable; null afterwards shows that the failed call
  // does not leave it there.
  util::SaveToMemoryBlob(static_cast<IExtensionCollection*>(make<Carrier>().get()), kept.out());
  EXPECT_FALSE(kept);  // it cannot be stored
}

TEST(DatasetParameters, AreTakenOutOfTheirWrapper) {
  const auto wrapper = create<IGPVariant>(CLSID_GPVariant);
  const auto type = dataTypeByName(L"DEFile");
  const auto decode = [&](const ComPtr<IGPValue>& value) {
    // Starts out with the wrapper instead of null. A call that succeeds without touching its
    // result would be caught by the cases that expect nothing.
    ComPtr<IGPValue> decoded(query<IGPValue>(wrapper));
    EXPECT_OK(util::DecodeDatasetParam(value.get(), type.get(), decoded.out()));
    return decoded;
  };
  // One wrapper is used again for each content, so nothing of the previous one may come through.
  const auto wrapped = [&](const Variant& content) {
    wrapper->put_Value(content);
    return decode(query<IGPValue>(wrapper));
  };
  const auto plain = query<IGPValue>(create<IDataElement>(CLSID_DEFile));
  // What is not wrapped comes back as the very same object, and so does an object taken out of the
  // wrapper.
  EXPECT_EQ(decode(plain), plain);
  EXPECT_EQ(wrapped(Variant(plain.get())), plain);
  // A text is taken as a path, from which a new element of the wanted type is made.
  EXPECT_TRUE(query<IDataElement>(wrapped(Variant(L"/town/plan.pdf"))));
  EXPECT_FALSE(wrapped(Variant()));
  // No content or a number gives no object, and yet the call succeeds, so callers have to check
  // for null.
  EXPECT_FALSE(wrapped(Variant(5)));
}

}  // namespace
}  // namespace qiro::test
