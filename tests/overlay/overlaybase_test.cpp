/*
 * Checks how the base of the overlay tools prepares a run: the extents it derives from its inputs,
 * the messages and error texts it gives, its conversions, its engine graphs and its progress
 * display. Feature classes are made in a test geodatabase, handed to a Probe through one of its
 * constructors, and the results are read back from the probe. The tracker and the message list
 * belong to the fixture and are shared by the overlays its helpers make, so messages add up until
 * they are cleared. Constructing an overlay can already write messages, which is why one test
 * builds overlays and drops them at once.
 */
#include "qiro/overlay/overlaybase.h"

#include "tests/support/geodatabase.h"
#include "tests/support/messages.h"

namespace qiro::test {
namespace {

// What a tool's own class sees of its base.
class Probe final : public OverlayBase {
 public:
  using OverlayBase::OverlayBase;

  // GetEnvelope hands out the extent that the operation is to work on. For a clip this is smaller
  // than what extent() returns for the same inputs.
  WKSEnvelope processed() {
    ComPtr<IEnvelope> envelope;
    GetEnvelope(envelope.out());
    return envelopeOf(envelope.get());
  }
  WKSEnvelope extent() {
    WKSEnvelope box;
    GetExtent(&box.XMin, &box.YMin, &box.XMax, &box.YMax);
    return box;
  }
};

// The second argument is a size and not a corner: squareAt(5, 15) reaches from 5 to 20 on both
// axes.
Shape squareAt(double at, double size) { return Shape::envelope({at, at, at + size, at + size}); }

class Overlays : public Geodatabase {
 protected:
  // Stores one feature for each shape. A reference of 0 makes a class without a coordinate system,
  // and an empty list of shapes makes a class without features.
  ComPtr<IFeatureClass> createClass(const wchar_t* name, qiroGeometryType type,
                                    const std::vector<Shape>& shapes, std::int32_t reference = 32633) {
    ComPtr<IFeatureClass> made;
    const auto fields = makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(type, reference)});
    EXPECT_OK(features->CreateFeatureClass(name, fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape", L"",
                                           made.out()));
    for (const Shape& shape : shapes) {
      ComPtr<IFeature> feature;
      EXPECT_OK(made->CreateFeature(feature.out()));
      EXPECT_OK(feature->putref_Shape(makeGeometry(shape).get()));
      EXPECT_OK(feature->Store());
    }
    return made;
  }
  // The defaults let the extent follow from the inputs and the operation. To work in a given area,
  // pass both qiroGPExtentGiven and the envelope.
  ComPtr<Probe> overlay(IFeatureClass* first, IFeatureClass* second, const wchar_t* operation,
                        qiroGPExtentEnum kind = qiroGPExtentOperation, IEnvelope* extent = nullptr) {
    return make<Probe>(first, second, nullptr, operation, 0.0, 0.0, 0, cancel.get(), messages.get(), extent,
                       kind);
  }
  ComPtr<Probe> listOverlay(std::initializer_list<IFeatureClass*> classes, ITable* table,
                            const wchar_t* operation) {
    std::vector<InputObject> inputs;
    // The vector must be filled completely before the next loop takes addresses of its elements,
    // since a later push_back could move them and leave the list with dangling pointers.
    for (IFeatureClass* each : classes) inputs.push_back({each});
    BaseArray<InputObject*> list;
    for (InputObject& input : inputs) list.Add(&input);
    if (table)
      return make<Probe>(list, nullptr, table, nullptr, operation, 0.0, 0.0, 0, cancel.get(), messages.get(),
                         nullptr, qiroGPExtentOperation);
    // The cast gives the null the type of a feature class pointer, so that overload resolution
    // cannot take it for another kind of pointer.
    return make<Probe>(list, nullptr, static_cast<IFeatureClass*>(nullptr), operation, 0.0, 0.0, 0,
                       cancel.get(), messages.get(), nullptr, qiroGPExtentOperation);
  }
  std::string codes() const { return codesOf(messages.get()); }

  ComPtr<ITrackCancel> cancel = create<ITrackCancel>(CLSID_TrackCancel);
  ComPtr<IGPMessages> messages = create<IGPMessages>(CLSID_GPMessages);
};

// Class a covers 0 to 10 and class b 5 to 20, so an intersection is 5 to 10 and a union 0 to 20.
// The same operation can give different extents depending on whether the inputs come as two
// classes, as a list, or as a list with a table for the results.
TEST_F(Overlays, CombineExtentsByTheirOperation) {
  const auto a = createClass(L"a", qiroGeometryPolygon, {squareAt(0, 10)});
  const auto b = createClass(L"b", qiroGeometryPolygon, {squareAt(5, 15)});
  const auto table = createTable(L"results", makeFields({makeField(L"OBJECTID", qiroFieldTypeOID)}));
  const struct {
    const wchar_t* operation;
    // For example, TABULATE works on the union 0 to 20 for classes and for a list, but on the
    // common part 5 to 10 when it writes to a table.
    double classes[2], list[2], toTable[2];  // from and to, in x
  } cases[] = {{L"clip", {5, 10}, {5, 10}, {5, 10}},
               {L"INTERSECT:LINE", {0, 20}, {5, 10}, {5, 10}},
               {L"TABULATE", {0, 20}, {0, 20}, {5, 10}},
               {L"Erase", {0, 20}, {0, 10}, {0, 10}},
               {nullptr, {0, 20}, {0, 20}, {0, 20}}};
  for (const auto& each : cases) {
    const std::pair<ComPtr<Probe>, const double*> forms[] = {
        {overlay(a.get(), b.get(), each.operation), each.classes},
        {listOverlay({a.get(), b.get()}, nullptr, each.operation), each.list},
        {listOverlay({a.get(), b.get()}, table.get(), each.operation), each.toTable}};
    for (const auto& [made, expected] : forms) {
      EXPECT_NEAR(made->processed().XMin, expected[0], 0.01);
      EXPECT_NEAR(made->processed().XMax, expected[1], 0.01);
      // The margin is split between the two sides: 5 percent of the width 20 is 1, and half of
      // that moves the right edge from 20 to 20.5.
      EXPECT_NEAR(made->extent().XMax, 20.5, 0.01) << "all inputs and 5 percent";
    }
  }
}

// The message comes from the constructor, so the overlays here are temporaries that are never
// asked for anything.
TEST_F(Overlays, TellWhenOneInputAloneHasACoordinateSystem) {
  const auto known = createClass(L"known", qiroGeometryPolygon, {squareAt(0, 10)});
  const auto loose = createClass(L"loose", qiroGeometryPolygon, {squareAt(0, 10)}, 0);
  // Two inputs that agree, both with or both without a coordinate system, must not lead to a
  // message.
  overlay(known.get(), known.get(), L"INTERSECT"), overlay(loose.get(), loose.get(), L"INTERSECT");
  EXPECT_EQ(codes(), "");
  // Both orders are tried, since the warning must not depend on which input comes first. The list
  // is cleared each time because the check reads the message at index 0.
  for (const auto& [one, other] : {std::pair(known, loose), std::pair(loose, known)}) {
    messages->Clear();
    overlay(one.get(), other.get(), L"INTERSECT");
    EXPECT_NE(textOf(messages.get(), 0).find("no coordinate system"), std::string::npos);
  }
}

// QueryMBR has three outcomes here: S_OK with a box where the inputs meet, GP_E_EMPTY_OUTPUT where
// an intersection has nothing to work on, and S_FALSE for an identity.
TEST_F(Overlays, TellWhereNothingMeets) {
  const auto a = createClass(L"a", qiroGeometryPolygon, {squareAt(0, 10)});
  const auto far = createClass(L"far", qiroGeometryPolygon, {squareAt(50, 10)});
  const auto none = createClass(L"none", qiroGeometryPolygon, {});
  TE_Mbr box{};
  const auto apart = overlay(a.get(), far.get(), L"INTERSECT");
  EXPECT_EQ(apart->QueryMBR(&box), GP_E_EMPTY_OUTPUT);
  EXPECT_EQ(codes(), "953");
  // Only the processed extent is empty. The full extent still spans 0 to 60 and grows by half of 5
  // percent, which is 1.5.
  EXPECT_NEAR(apart->extent().XMax, 61.5, 0.01);
  // Classes without features must take the same way out as classes that lie apart, in both forms
  // of the constructor.
  EXPECT_EQ(overlay(none.get(), none.get(), L"INTERSECT")->QueryMBR(&box), GP_E_EMPTY_OUTPUT);
  EXPECT_EQ(listOverlay({none.get(), none.get()}, nullptr, L"INTERSECT")->QueryMBR(&box), GP_E_EMPTY_OUTPUT);

  const auto inner = createClass(L"inner", qiroGeometryPolygon, {squareAt(4, 2)});
  const auto met = overlay(a.get(), inner.get(), L"INTERSECT");
  ASSERT_EQ(met->QueryMBR(&box), S_OK);
  // The common part is 4 to 6. Half of 5 percent of its width 2 is 0.05, which moves the left edge
  // to 3.95.
  EXPECT_NEAR(box.xMin, 3.95, 0.01);
  EXPECT_EQ(overlay(a.get(), inner.get(), L"IDENTITY")->QueryMBR(&box), S_FALSE);
}

TEST_F(Overlays, KeepToAGivenExtentAndWorkItInTiles) {
  const auto a = createClass(L"a", qiroGeometryPolygon, {squareAt(0, 10)});
  const auto area = makeEnvelope({2, 3, 50, 50});
  // The area begins at y = 3, inside the square, so a lower edge of 3 can come only from the given
  // extent. The narrow tolerance shows that no margin is added to it.
  const auto given = overlay(a.get(), nullptr, L"CLIP", qiroGPExtentGiven, area.get());
  EXPECT_NEAR(given->processed().YMin, 3, 1e-9);
  EXPECT_EQ(given->GetTileLevel(), 2);
  // An envelope without coordinates does not restrict the work: the lower edge is that of the
  // class again, and the tile level is 1 in place of 2.
  const auto free = overlay(a.get(), nullptr, L"CLIP", qiroGPExtentGiven, makeEnvelope({}).get());
  EXPECT_NEAR(free->processed().YMin, 0, 0.01);
  EXPECT_EQ(free->GetTileLevel(), 1);
}

// A single point has an extent without width, so the size has to come from the 0.5 given to the
// constructor: 8.1 times 0.5 is 4.05. The overlay is also made without a tracker and without
// messages.
TEST_F(Overlays, FitCoordinatesAroundASinglePoint) {
  const auto point = createClass(L"point", qiroGeometryPoint, {Shape::point(7, 7)});
  const auto made = make<Probe>(point.get(), nullptr, nullptr, nullptr, 0.5, 0.0, 0, nullptr, nullptr,
                                nullptr, qiroGPExtentOperation);
  EXPECT_NEAR(made->extent().Width(), 8.1 * 0.5, 1e-9);
  TE_GraphParams params{};
  // A negative argument leaves the 0.5 of the constructor in force. The params are not reset
  // before the second call, so the 0 expected there must have been written by that call.
  made->PopulateParams(-1.0, &params);
  EXPECT_EQ(params.tolerance, 0.5);
  made->PopulateParams(0.5, &params);
  EXPECT_EQ(params.tolerance, 0);

  _QeshCoordRefRecord* record = nullptr;
  double box[4], x = 0, y = 0, units = 0;
  ASSERT_OK(made->GetCoordRef(&record));
  // With units given, the origin lies a tenth of the size below the minimum: 0 - 100 / 10 = -10 in
  // x and 0 - 50 / 10 = -5 in y.
  made->GenerateCoordref(record, 1000, 0, 0, 100, 50);
  QeshCoordRefGetXY(record, &x, &y, &units);
  EXPECT_EQ(std::vector({x, y, units}), std::vector({-10.0, -5.0, 1000.0}));
  // With 0 for the units, the record is fitted to the box with 5 percent of room on either side,
  // so x has to reach at least from -5 to 105.
  made->GenerateCoordref(record, 0, 0, 0, 100, 50);
  QeshCoordRefGetXYEnvelope(record, box);
  EXPECT_EQ(box[0], -5);
  EXPECT_GE(box[2], 105);
}

TEST_F(Overlays, KnowTheKindsOfClasses) {
  const auto made = overlay(createClass(L"a", qiroGeometryPolygon, {}).get(), nullptr, nullptr);
  // With kind 0 the geometry type decides, except that the names Node and Tic are told apart from
  // other points. Another kind can refine the answer: polygons give 1, but 2 with kind 3, and
  // polylines give 3, but 4 with kind 2. A refused class gives S_FALSE and a type of 0.
  const struct {
    const wchar_t* name;
    qiroGeometryType type;
    int kind;
    HRESULT result;
    int expected;
  } cases[] = {{L"parcels", qiroGeometryPolygon, 0, S_OK, 1},  {L"fields", qiroGeometryPolygon, 3, S_OK, 2},
               {L"roads", qiroGeometryPolyline, 0, S_OK, 3},   {L"paths", qiroGeometryPolyline, 2, S_OK, 4},
               {L"wells", qiroGeometryPoint, 0, S_OK, 5},      {L"Node", qiroGeometryPoint, 0, S_OK, 6},
               {L"trees", qiroGeometryMultipoint, 4, S_OK, 6}, {L"Tic", qiroGeometryPoint, 0, S_FALSE, 0},
               {L"names", qiroGeometryPoint, 6, S_FALSE, 0}};
  for (const auto& each : cases) {
    TE_FTYPE type = te_nodes;
    const auto kind = static_cast<qiroBuildCoverageFeatureClassType>(each.kind);
    EXPECT_EQ(made->CheckFeatureClass(createClass(each.name, each.type, {}).get(), &type, kind), each.result);
    EXPECT_EQ(type, each.expected) << narrow(each.name);
  }
}

TEST_F(Overlays, LeaveOutAreasAndLengthsOfShapes) {
  const auto made = overlay(createClass(L"a", qiroGeometryPolygon, {}).get(), nullptr, nullptr);
  // Left out are the names made of the prefix and _Length or _Area, also behind a qualifier such
  // as "T.". The other fields keep their own index and do not close the gap: OTHER_Area stays 1
  // although field 0 is dropped.
  const struct {
    std::vector<const wchar_t*> names;
    const wchar_t* prefix;
    std::vector<std::int32_t> map;
  } cases[] = {{{L"OBJECTID", L"Shape", L"Shape_Length", L"Shape_Area"}, L"Shape", {0, 1, -1, -1}},
               {{L"T.SHAPE_Area", L"OTHER_Area"}, L"SHAPE", {-1, 1}}};
  for (const auto& each : cases) {
    const auto fields = create<IFieldsEdit>(CLSID_Fields);
    for (const wchar_t* name : each.names) fields->AddField(makeField(name, qiroFieldTypeDouble).get());
    // The callee allocates the map with one entry for each field, and the caller releases it with
    // delete[]. The count is the number of fields left out.
    std::int32_t *map = nullptr, count = 0;
    ASSERT_OK(made->MapGeometryAttributes(query<IFields>(fields).get(), each.prefix, &map, &count));
    EXPECT_EQ(std::vector(map, map + each.map.size()), each.map);
    EXPECT_EQ(count, std::ranges::count(each.map, -1));
    delete[] map;
  }
}

// Also where new rows are of another one by the default of their column.
TEST_F(Overlays, MakeFeaturesOfTheGivenSubtype) {
  const auto made = overlay(createClass(L"a", qiroGeometryPolygon, {}).get(), nullptr, nullptr);
  const auto kind = makeField(L"KIND", qiroFieldTypeInteger);
  // The column itself defaults to 1, so a feature of subtype 2 shows whether the code that was
  // asked for wins.
  ASSERT_OK(query<IFieldEdit>(kind)->put_DefaultValue(Variant(1)));
  const auto fields = makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPoint),
                                  kind, makeField(L"WIDTH", qiroFieldTypeInteger)});
  ComPtr<IFeatureClass> roads;
  ASSERT_OK(features->CreateFeatureClass(L"roads", fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape",
                                         L"", roads.out()));
  const auto subtypes = query<ISubtypes>(roads);
  ASSERT_OK(subtypes->put_SubtypeFieldName(L"KIND"));
  for (const std::int32_t code : {1, 2}) {
    ASSERT_OK(subtypes->AddSubtype(code, std::to_wstring(code).c_str()));
    // Width defaults to 20 for subtype 2 and to 10 for subtype 1, which shows that the other
    // defaults of the subtype are applied as well.
    ASSERT_OK(subtypes->put_DefaultValue(code, L"WIDTH", Variant(code * 10)));
  }
  for (const std::int32_t code : {2, 1})
    EXPECT_OK(made->CreateFeatureFromElement(roads.get(), code, query<IGeometry>(makePoint(1, 2)).get()));
  EXPECT_EQ(valuesOf(query<ITable>(roads).get(), L"KIND"), "2 1");
  EXPECT_EQ(valuesOf(query<ITable>(roads).get(), L"WIDTH"), "20 10");
}

// A target vertex on a source vertex takes its measure and id. One along a segment gets an
// interpolated measure and the id 0: at 2.5 of 10 the measure is 100 + 0.25 * (200 - 100) = 125.
// One away from the line keeps what it had.
TEST_F(Overlays, GiveVerticesTheValuesOfTheirSource) {
  const auto made = overlay(createClass(L"a", qiroGeometryPolygon, {}).get(), nullptr, nullptr);
  Shape source(qiroGeometryPolyline), target(qiroGeometryPolyline);
  source.setAware(false, true, true);
  target.setAware(false, true, true);
  source.beginPart(), target.beginPart();
  source.add({0, 0}, kNoValue, 100, 7);
  source.add({10, 0}, kNoValue, 200, 8);
  // The -1 marks vertices that were not written to, as (5, 3) must remain.
  for (const WKSPoint at : {WKSPoint{0, 0}, WKSPoint{2.5, 0}, WKSPoint{5, 3}})
    target.add(at, kNoValue, -1, -1);
  const auto result = makeGeometry(target);
  ASSERT_OK(made->TransferVertexAttributes(makeGeometry(source).get(), result.get()));
  EXPECT_EQ(shapeOf(result.get())->m, (std::vector<double>{100, 125, -1}));
  EXPECT_EQ(shapeOf(result.get())->ids, (std::vector<std::int32_t>{7, 0, -1}));
}

TEST_F(Overlays, LimitTheEngineAndNameItsGraphs) {
  const auto made = overlay(createClass(L"a", qiroGeometryPolygon, {}).get(), nullptr, nullptr);
  // Messages from the construction are dropped, so that the codes below are those of the memory
  // limits alone.
  messages->Clear();
  made->SetMemoryLimits(5, 5);
  made->SetMemoryLimits(-1, 5000);
  made->SetMemoryLimits(-7, -1);
  EXPECT_EQ(codes(), "630 629");
  EXPECT_EQ(textOf(messages.get(), 0), "The value of tilingThreshold is too small. 10 is used instead.");

  // The engine is started before the first graph and stopped after the last one is deleted. The
  // graph is named after the counter as it was before the call, GN0, and the counter then moves to
  // 1. A status {1, 0} means success, also for deleting from a list that is already empty.
  OverlayBase::Graphs graphs;
  std::int32_t counter = 0;
  void* found = nullptr;
  ASSERT_EQ(made->StartEngine().code, 0);
  EXPECT_EQ(made->CreateGraph(graphs, counter), (TE_Status{1, 0}));
  EXPECT_EQ(counter, 1);
  EXPECT_EQ(graphs.Lookup(L"GN0", found), 1);
  EXPECT_EQ(made->OpenGraph().code, 0);
  EXPECT_EQ(made->DeleteGraph(graphs).code, 0);
  EXPECT_EQ(made->DeleteGraph(graphs), (TE_Status{1, 0}));
  EXPECT_EQ(graphs.GetCount(), 0);
  EXPECT_EQ(made->StopEngine().code, 0);
}

TEST_F(Overlays, PutStatusesIntoWords) {
  const auto made = overlay(createClass(L"a", qiroGeometryPolygon, {}).get(), nullptr, nullptr);
  // The kind picks the table and the code the words in it, so code 1 reads differently for kinds 2
  // and 3. Codes next to a known one, such as 163 after 162 or 164 before 165, and negative ones
  // fall back to the general words.
  const struct {
    TE_Status status;
    const char* words;
  } cases[] = {{{2, 1}, "Undefined callback."},
               {{2, 162}, "Areaerrorlist lookup error."},
               {{2, 163}, "Topoengine error."},
               {{2, 292}, "Out of memory."},
               {{2, -1}, "Topoengine error."},
               {{3, 1}, "No file."},
               {{3, 138}, "Topoengine error."},
               {{3, 139}, "No z parameters."},
               {{3, 142}, "Bad z."},
               {{3, 164}, "Topoengine error."},
               {{3, 165}, "Virmem size file not open."},
               {{3, 249}, "Cannot write polygon cache."},
               {{1, 6}, "Topoengine error."}};
  // Code 0 is no error, whatever the kind.
  EXPECT_EQ(made->GenerateError({7, 0}), S_OK);
  for (const auto& [status, words] : cases) {
    EXPECT_EQ(made->GenerateError(status), static_cast<HRESULT>(0x80040559));
    EXPECT_NE(pendingError().find(words), std::string::npos) << status.kind << ' ' << status.code;
  }
}

// A std::tm counts years from 1900 and months from 0, so the year 100 is stored as -1800. Nothing
// is normalized, which lets impossible dates through to the test.
std::tm timeOf(int year, int month, int day, int hour, int second = 0) {
  std::tm time{};
  time.tm_year = year - 1900, time.tm_mon = month - 1, time.tm_mday = day;
  time.tm_hour = hour, time.tm_sec = second;
  return time;
}

TEST_F(Overlays, ConvertDates) {
  const auto made = overlay(createClass(L"a", qiroGeometryPolygon, {}).get(), nullptr, nullptr);
  // Day 0 is 30 December 1899. Before it the sign belongs to the day alone and the fraction still
  // counts forwards: 6 o'clock on 29 December is day -1 and a quarter, written -1.25 and not
  // -0.75.
  const std::pair<std::tm, double> cases[] = {
      {timeOf(1899, 12, 30, 0), 0},         {timeOf(1899, 12, 31, 6), 1.25}, {timeOf(1899, 12, 29, 6), -1.25},
      {timeOf(1900, 1, 1, 0), 2},           {timeOf(2000, 2, 29, 0), 36585}, {timeOf(100, 1, 1, 0), -657434},
      {timeOf(9999, 12, 31, 12), 2958465.5}};
  std::tm back{};
  double date = -1;
  for (const auto& [time, expected] : cases) {
    ASSERT_TRUE(made->OleDateFromTm(&time, date));
    EXPECT_EQ(date, expected);
    ASSERT_TRUE(made->TmFromOleDate(expected, back));
    EXPECT_EQ(std::tie(back.tm_year, back.tm_mon, back.tm_mday, back.tm_hour),
              std::tie(time.tm_year, time.tm_mon, time.tm_mday, time.tm_hour))
        << expected;
  }
  // Weekday and day of the year count from 1 here, unlike in the C library: Saturday is 7, and 30
  // December is day 364.
  ASSERT_TRUE(made->TmFromOleDate(0, back));
  EXPECT_EQ(std::vector({back.tm_wday, back.tm_yday, back.tm_isdst}), std::vector({7, 364, -1}));
  // Day -5 is 25 December, and the fraction ends less than a thousandth of a second before
  // midnight. Rounding to seconds must carry into the date, which gives the 26th.
  ASSERT_TRUE(made->TmFromOleDate(-5.99999999, back)) << "half a second before the day of -4";
  EXPECT_EQ(back.tm_mday, 26);
  // The last day is 2958465, and its hours are still valid. At the lower end the number itself is
  // compared, so anything below -657434 is refused.
  EXPECT_FALSE(made->TmFromOleDate(2958466, back));
  EXPECT_FALSE(made->TmFromOleDate(-657434.5, back));
  // Second 60, 29 February in 1900, which was no leap year, and a year of five digits.
  for (const std::tm& wrong : {timeOf(2000, 1, 1, 0, 60), timeOf(1900, 2, 29, 0), timeOf(10000, 1, 1, 0)})
    EXPECT_FALSE(made->OleDateFromTm(&wrong, date));
  EXPECT_FALSE(made->OleDateFromTm(nullptr, date));
}

// The tracker given to the overlay is also its progress bar, so the tests see what a user would
// see. Messages are cleared after the construction, which leaves only those of the stages.
class Progress : public Overlays {
 protected:
  void SetUp() override {
    Overlays::SetUp();
    made = overlay(createClass(L"a", qiroGeometryPolygon, {squareAt(0, 1)}).get(), nullptr, nullptr);
    bar = query<IStepProgressor>(cancel);
    messages->Clear();
  }
  std::string text() const {
    BString message;
    bar->get_Message(message.out());
    return narrow(message.view());
  }
  std::int32_t position() const {
    // Starts at -1 so that a failed call does not look like the beginning of the bar.
    std::int32_t value = -1;
    bar->get_Position(&value);
    return value;
  }
  ComPtr<Probe> made;
  ComPtr<IStepProgressor> bar;
};

TEST_F(Progress, ShowsTheStagesOfAnUndividedRunOnce) {
  // The second round must not repeat the messages of the first one, while the text of the bar goes
  // on changing.
  for (int round = 0; round < 2; ++round) {
    made->StartReading();
    made->StartCracking(1, 20), made->StartCracking(2, 20);
    EXPECT_EQ(text(), "Processing Step 2 out of 20");
    made->StartAssembling();
  }
  EXPECT_EQ(codes(), "86043 86016 86005");
  // The text changes at full hundreds only, so after 199 calls it still shows 100.
  for (int i = 0; i < 199; ++i) made->ProcessInputFeatureCount();
  EXPECT_EQ(text(), "Reading Feature 100");
}

TEST_F(Progress, CountsTilesAndThenTheirFeatures) {
  // Level 3 stands for 16 tiles. From here on the bar counts tiles, and the steps inside a tile do
  // not show.
  made->SetCurrentLevel(3);
  made->StartCracking(1, 15);
  std::vector<std::int32_t> positions;
  for (int tile = 0; tile < 16; ++tile) {
    made->StartReading(), made->StartCracking(7, 15), made->StartAssembling();
    // The last step, 15 of 15, completes a tile. The position is the share of finished tiles cut
    // to a whole percent: 3 of 16 is 18.75 and gives 18.
    made->StartCracking(15, 15);
    positions.push_back(position());
  }
  EXPECT_EQ(positions, (std::vector{6, 12, 18, 25, 31, 37, 43, 50, 56, 62, 68, 75, 81, 87, 93, 100}));
  EXPECT_EQ(text(), "Processing Tiles...");
  // After tiling, a tile takes 100 places on the bar: tile 2 with 5 of 10 features is at 100 + 50
  // = 150. With a total of 0 the tile counts as finished, which gives 200.
  made->ProcessPostTile(2, 4, 5, 10);
  EXPECT_EQ(position(), 150);
  made->ProcessPostTile(2, 4, 5, 0);
  EXPECT_EQ(position(), 200);
  made->ProcessPostTile(4, 4, 10, 10);
  EXPECT_EQ(codes(), "86042 86006");
}

TEST_F(Progress, HasABarOfItsOwnForSteps) {
  // A step of -1 with a total opens the bar, and -1 with a total of -1 closes it and clears the
  // text.
  made->ProcessStepsCompleted(-1, 10);
  EXPECT_EQ(text(), "Dissolving...");
  made->ProcessStepsCompleted(3, 10);
  EXPECT_EQ(position(), 3);
  made->ProcessStepsCompleted(-1, -1);
  EXPECT_EQ(text(), "");
}

}  // namespace
}  // namespace qiro::test
