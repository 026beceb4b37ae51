// What tools need around their data, and the helpers for envelopes, distances, layers and servers.
#include "qiro/toolbase/toolservices.h"

#include <cmath>
#include <limits>

#include "platform/carto/layer.h"
#include "platform/com/elements.h"
#include "platform/com/propertyset.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/layerobjects.h"
#include "platform/gp/result.h"
#include "platform/os/files.h"
#include "qiro/toolbase/servicestatus.h"
#include "tests/support/geodatabase.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

// The using-declarations make three helpers of GPFunctionBase public here, and the tests call them
// as static functions. The two overrides answer E_NOTIMPL, as no test in these cases runs the tool
// itself.
struct Helpers final : Object<GPFunctionBase> {
  Helpers() : Object(L"Helpers", CLSID_NULL) {}
  HRESULT get_ParameterInfo(IArray**) override { return E_NOTIMPL; }
  HRESULT Execute(IArray*, ITrackCancel*, IGPEnvironmentManager*, IGPMessages*) override { return E_NOTIMPL; }
  using GPFunctionBase::CheckAndRecalculateEnvelope;
  using GPFunctionBase::CheckEnvelopesForCheckGeometry;
  using GPFunctionBase::GetMetersFromLinearDistance;
};

class ToolServices : public Geodatabase {
 protected:
  // Gives settings whose scratchWorkspace is the given path. The setting is looked up by name
  // first, because SetEnvironmentValue takes the setting object and not its name.
  ComPtr<IGPEnvironmentManager> withScratch(const std::wstring& path) {
    const auto environments = create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager);
    ComPtr<IGPEnvironment> setting;
    environments->FindEnvironment(L"scratchWorkspace", setting.out());
    EXPECT_OK(environments->SetEnvironmentValue(setting.get(), Variant(path.c_str())));
    return environments;
  }
  std::wstring points() const { return folder.file(L"city.gdb/points"); }

  ComPtr<IGPUtilities> utilities = create<IGPUtilities>(CLSID_GPUtilities);
};

TEST_F(ToolServices, FindTheWorkspaceOfData) {
  createPoints(L"points", 1);
  const auto element = query<IDataElement>(valueOf(L"DEFeatureClass", points().c_str()));
  ComPtr<IWorkspace> found;
  BString path;
  GetWorkspaceFromDataElement(utilities.get(), element.get(), found.out());
  ASSERT_TRUE(found);
  found->get_PathName(path.out());
  EXPECT_EQ(path.view(), folder.file(L"city.gdb"));
  // The element now points to a place where nothing lies. The workspace of the first call must not
  // remain in the result, or a caller would go on with the wrong geodatabase.
  element->put_CatalogPath(folder.file(L"nowhere/x").c_str());
  GetWorkspaceFromDataElement(utilities.get(), element.get(), found.out());
  EXPECT_FALSE(found);
}

TEST_F(ToolServices, MakeTheSpatialIndexAnew) {
  createPoints(L"points", 7);
  const auto value = valueOf(L"DEFeatureClass", points().c_str());
  const auto edits = query<IWorkspaceEdit>(workspace);
  // Asks the R-tree table of the file itself, so the answer does not depend on what the library
  // believes. The tree holds one entry for each of the seven points.
  const auto indexed = [&] { return askSqlite(file(), "SELECT count(*) FROM rtree_points_Shape"); };
  ASSERT_OK(edits->StartEditing(VARIANT_FALSE));
  // While an edit session is open, the index is not made and the answer is S_FALSE. That is a
  // success code, so a caller who tests with FAILED alone does not notice. After StopEditing the
  // same call must succeed.
  EXPECT_EQ(CreateSpatialIndex(utilities.get(), value.get(), true), S_FALSE);
  ASSERT_OK(edits->StopEditing(VARIANT_FALSE));
  ASSERT_OK(CreateSpatialIndex(utilities.get(), value.get(), true));
  EXPECT_EQ(indexed(), "7");
  ASSERT_OK(CreateSpatialIndex(utilities.get(), value.get(), false));  // it is there
  EXPECT_EQ(indexed(), "7");
  // A shapefile keeps no R-tree table in SQLite, so here the test asks for nothing more than
  // success.
  copyData("shapefiles/countries", folder.path());
  const auto shapes = valueOf(L"DEFeatureClass", folder.file(L"countries.shp").c_str());
  EXPECT_OK(CreateSpatialIndex(utilities.get(), shapes.get(), true));
}

// The index is that of the table where all joins begin. That its shapes are unique is no such index.
TEST_F(ToolServices, MakeTheSpatialIndexOfALayerWithTwoJoins) {
  const auto points = createPoints(L"points", 7);
  ComPtr<IIndexes> indexes;
  ComPtr<IGPValue> value;
  ASSERT_OK(points->get_Indexes(indexes.out()));
  // Takes away every index over Shape that came with the new table. Otherwise the count of 7 at
  // the end could come from createPoints and would prove nothing about CreateSpatialIndex.
  for (const ComPtr<IIndex>& index : elementsOf(indexes)) {
    ComPtr<IFields> fields;
    std::int32_t shape = -1;
    index->get_Fields(fields.out());
    fields->FindField(L"Shape", &shape);
    if (shape >= 0) {
      ASSERT_OK(points->DeleteIndex(index.get()));
    }
  }
  // This ordinary unique index also names the Shape column. Code that looks for a spatial index by
  // column alone would take it for one, and would then either make nothing or delete this one.
  ASSERT_EQ(askSqlite(file(), "CREATE UNIQUE INDEX once ON points (Shape)"), "");
  ComPtr<ITable> joined = points;
  // Each round joins one more table to the result of the last, so the feature class of the layer
  // lies two joins away from points. Both joined tables stay empty, and the left outer join keeps
  // the rows of points all the same.
  for (const wchar_t* const name : {L"owners", L"streets"}) {
    const auto other = createTable(name, makeFields({makeField(L"OBJECTID", qiroFieldTypeOID),
                                                     makeField(L"POINT", qiroFieldTypeInteger)}));
    ComPtr<IRelationshipClass> relationship;
    ComPtr<ITable> next;
    // In the first round the key is a field of points itself. In the second the left side is
    // already a join, whose fields carry the name of their table, so the key becomes
    // points.OBJECTID.
    const std::wstring key = joined == points ? L"OBJECTID" : L"points.OBJECTID";
    ASSERT_OK(create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory)
                  ->OpenRelationshipClass(L"r", query<IObjectClass>(other).get(), L"POINT",
                                          query<IObjectClass>(joined).get(), key.c_str(), L"", L"",
                                          qiroRelCardinalityOneToOne, relationship.out()));
    ASSERT_OK(joinTables(joined.get(), relationship.get(), qiroLeftOuterJoin, next.out()));
    joined = next;
  }
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(joined).get()));
  ASSERT_OK(query<IGPLayerObjects>(utilities)->MakeValueOfLayer(query<ILayer>(layer).get(), value.out()));
  ASSERT_OK(CreateSpatialIndex(utilities.get(), value.get(), true));
  EXPECT_EQ(askSqlite(file(), "SELECT count(*) FROM rtree_points_Shape"), "7");
  // The unique index must still be there after the spatial one was made anew.
  EXPECT_EQ(askSqlite(file(), "SELECT count(*) FROM pragma_index_list('points') WHERE name = 'once'"), "1");
}

TEST_F(ToolServices, GiveAFileThatGoesWithItsHandle) {
  // The second place is no folder on the disk, and yet a handle to a file that can be written is
  // expected for it.
  for (const std::wstring& place : {folder.path().wstring(), std::wstring(L"in_memory")}) {
    const HANDLE handle = CreateTempFile(withScratch(place).get());
    ASSERT_NE(handle, INVALID_HANDLE_VALUE);
    DWORD written = 0;
    EXPECT_TRUE(WriteFile(handle, "text", 4, &written));
    // Closing the handle is all the cleaning up that a caller does. The count of entries below
    // shows that no file is left in the folder afterwards.
    EXPECT_TRUE(CloseHandle(handle));
  }
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 1);  // the geodatabase
  MEMORYSTATUSEX status;
  ASSERT_TRUE(QueryMemoryStatus(&status));
  EXPECT_GT(GetPhysicalMemory(), 0);
  EXPECT_LT(GetPhysicalMemory(), static_cast<double>(status.ullTotalPhys));
}

TEST_F(ToolServices, TellErrorsAmongMessages) {
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  EXPECT_FALSE(IsErrorMessage(nullptr));
  messages->AddMessage(L"fine");
  messages->AddWarning(L"hm");
  EXPECT_FALSE(IsErrorMessage(messages.get()));
  // AddMessage and AddWarning choose the type themselves, so a message with any other type has to
  // be built by hand. The cast passes 200 as a bare number. One such message after two harmless
  // ones turns the answer to true.
  const auto last = create<IGPMessageEdit>(CLSID_GPMessage);
  last->put_Type(static_cast<qiroGPMessageType>(200));
  messages->Add(query<IGPMessage>(last).get());
  EXPECT_TRUE(IsErrorMessage(messages.get()));
}

// Makes a new box from (xMin, 0) to (10, 10) with each call. Two results are therefore different
// objects, and a comparison can find them equal by their coordinates alone.
ComPtr<IEnvelope> envelope(double xMin, std::int32_t code = 3857) {
  const auto made = create<IEnvelope>(CLSID_Envelope);
  made->PutCoords(xMin, 0, 10, 10);
  query<IGeometry>(made)->putref_SpatialReference(spatialReferenceOf(code).get());
  return made;
}

TEST_F(ToolServices, CompareEnvelopesWithinTheTolerance) {
  const auto same = [](const ComPtr<IEnvelope>& a, const ComPtr<IEnvelope>& b) {
    return Helpers::CheckEnvelopesForCheckGeometry(a.get(), b.get());
  };
  double tolerance = 0;
  // The tolerance is read from the same coordinate system that envelope() uses, so the cases below
  // hold whatever its size is. Were it zero, the two boxes that should differ would be the same,
  // hence the assertion.
  query<ISpatialReferenceTolerance>(spatialReferenceOf(3857))->get_XYTolerance(&tolerance);
  ASSERT_GT(tolerance, 0);
  // An envelope without coordinates is equal to another empty one, but not to one that has an
  // extent.
  const auto none = create<IEnvelope>(CLSID_Envelope);
  EXPECT_TRUE(same(none, none));
  EXPECT_FALSE(same(none, envelope(0)));
  // A left edge moved by exactly one tolerance still counts as the same, and one moved by 2.5
  // tolerances does not. What happens between these two is left open here.
  EXPECT_TRUE(same(envelope(0), envelope(tolerance)));
  EXPECT_FALSE(same(envelope(0), envelope(2.5 * tolerance)));
  const auto high = envelope(0), higher = envelope(0), flat = envelope(0);
  for (const auto& each : {high, higher}) query<IZAware>(each)->put_ZAware(VARIANT_TRUE);
  high->put_ZMin(1), high->put_ZMax(2), higher->put_ZMin(1), higher->put_ZMax(2);
  EXPECT_TRUE(same(high, higher));
  // Both boxes have the same x and y, but one has heights and the other has none. That alone makes
  // them different.
  EXPECT_FALSE(same(high, flat));
  // Each ordered comparison with NaN is false. A check that asks whether the difference is greater
  // than the tolerance would therefore find no difference between 1 and NaN, and would call the
  // two equal.
  higher->put_ZMin(std::nan(""));
  EXPECT_FALSE(same(high, higher));

  // The envelope of a point has neither width nor height. That must not be taken for a bad extent.
  const Variant point = pointAt(3, 4);
  EXPECT_TRUE(Helpers::CheckAndRecalculateEnvelope(query<IGeometry>(point.object()).get()));
}

TEST_F(ToolServices, TakeDistancesInMetres) {
  // The greatest double stands for "no distance". Callers have to compare with it before they
  // calculate, since 0 and negative numbers are valid answers.
  constexpr double kNone = std::numeric_limits<double>::max();
  // A linear unit is converted, so 2 kilometres give 2 * 1000 = 2000. Plain numbers pass as they
  // are, even -3. An unknown unit gives no distance, and neither does a string, though its text
  // reads as a number.
  const std::tuple<const wchar_t*, const wchar_t*, double> cases[] = {
      {L"GPLinearUnit", L"2 Kilometers", 2000},
      {L"GPLinearUnit", L"2 Unknown", kNone},
      {L"GPDouble", L"1.5", 1.5},
      {L"GPLong", L"-3", -3},
      {L"GPString", L"3", kNone}};
  for (const auto& [type, text, metres] : cases)
    EXPECT_DOUBLE_EQ(Helpers::GetMetersFromLinearDistance(valueOf(type, text).get()), metres) << narrow(text);
  EXPECT_EQ(Helpers::GetMetersFromLinearDistance(nullptr), kNone);
}

TEST_F(ToolServices, DescribeLayersThatHaveNoDescription) {
  const auto source = create<ILayer>(CLSID_FeatureLayer), target = create<ILayer>(CLSID_FeatureLayer);
  const auto described = [](const ComPtr<ILayer>& layer) {
    BString text;
    query<ILayerDescription>(layer)->get_Description(text.out());
    return narrow(text.view());
  };
  target->put_Name(L"Roads");
  // Neither layer has been given a description, and the target ends up described by its own name.
  // From then on it counts as described, so the text of the source does not replace it in the next
  // call.
  GPFunctionBase::AddLayerDescription(source.get(), target.get());
  EXPECT_EQ(described(target), "Roads");
  query<ILayerDescription>(source)->put_Description(L"All roads");
  GPFunctionBase::AddLayerDescription(source.get(), target.get());
  EXPECT_EQ(described(target), "Roads");
  // An empty description counts as none, so now the text of the source is taken.
  query<ILayerDescription>(target)->put_Description(L"");
  GPFunctionBase::AddLayerDescription(source.get(), target.get());
  EXPECT_EQ(described(target), "All roads");
  // Without a target there is nothing to do, and the call has to return quietly.
  GPFunctionBase::AddLayerDescription(source.get(), nullptr);
}

// Listens only to addresses that begin with "http".
struct Listener final : Object<IProgressListener> {
  // ServiceStatus makes the listener itself from its class id, so the test holds no pointer to it.
  // What was heard is static for that reason, and has to be cleared before each case.
  inline static std::wstring heard;
  HRESULT Initialise(const wchar_t* address) override {
    heard = address;
    // S_FALSE is a success code. Whoever asks has to compare with S_OK, or a listener that refused
    // the address would be kept.
    return heard.starts_with(L"http") ? S_OK : S_FALSE;
  }
  HRESULT Report(const wchar_t*, std::int32_t) override { return S_OK; }
};
// Answers every property name with the same static value, so one test can change the address
// between cases. Which name is asked for is not checked.
struct Server final : Object<IPropertySet> {
  inline static Variant address;
  HRESULT GetProperty(const wchar_t*, VARIANT* value) override { return address.copyTo(value); }
  HRESULT SetProperty(const wchar_t*, const VARIANT&) override { return E_NOTIMPL; }
  HRESULT RemoveProperty(const wchar_t*) override { return E_NOTIMPL; }
  HRESULT get_Count(std::int32_t*) override { return E_NOTIMPL; }
  HRESULT GetAllProperties(VARIANT*, VARIANT*) override { return E_NOTIMPL; }
};
struct Setting final : Object<IGPEnvironment> {
  HRESULT get_Name(BSTR* name) override { return answerText(L"ProgressListener", name); }
  HRESULT get_DisplayName(BSTR* name) override { return get_Name(name); }
  HRESULT get_Value(IGPValue** value) override {
    return valueOf(L"GPString", L"http://setting").copyTo(value);
  }
  HRESULT putref_Value(IGPValue*) override { return E_NOTIMPL; }
  HRESULT get_DataType(IGPDataType**) override { return E_NOTIMPL; }
  HRESULT get_Domain(IGPDomain**) override { return E_NOTIMPL; }
};

TEST_F(ToolServices, FindWhoListensToAServer) {
  const auto environments = create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager);
  // Sets the address of the server and forgets what was heard before the status is made, because
  // the listener is chosen while that object is built. A refused address is heard too, so the text
  // counts only if a listener was kept.
  const auto listensTo = [&](const Variant& configured, IGPEnvironmentManager* settings) {
    Server::address = configured, Listener::heard.clear();
    const ServiceStatus status(settings);
    return status.listener() ? narrow(Listener::heard) : std::string();
  };
  const auto listener = registerClass<Listener>(CLSID_ProgressListener, L"test.Listener");
  EXPECT_EQ(listensTo({}, environments.get()), "");
  environments->AddEnvironment(make<Setting>().get());
  EXPECT_EQ(listensTo({}, environments.get()), "http://setting");  // no server
  const auto server = registerClass<Server>(CLSID_ServerEnvironment, L"test.Server");
  EXPECT_EQ(listensTo(Variant(L"http://server"), environments.get()), "http://server");
  // A value that is not text is no address, so the setting is used. The same happens next with an
  // address that the listener refuses.
  EXPECT_EQ(listensTo(Variant(5), environments.get()), "http://setting");
  EXPECT_EQ(listensTo(Variant(L"ftp://server"), environments.get()), "http://setting");
  // The server's address is refused and there are no settings to fall back on, so nobody listens.
  EXPECT_EQ(listensTo(Variant(L"ftp://server"), nullptr), "");
}

}  // namespace
}  // namespace qiro::test
