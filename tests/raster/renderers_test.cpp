// Renderers on real rasters: the colours of the cells against the classes, and the breaks against plain
// computations over all cells.
#include <algorithm>
#include <cmath>
#include <numeric>
#include <set>

#include "platform/com/classid.h"
#include "platform/com/valueobject.h"
#include "platform/geodatabase/workspace.h"
#include "qiro/raster/gprarenderer.h"
#include "tests/support/environment.h"
#include "tests/support/rasters.h"
#include "tests/support/storedform.h"

namespace qiro::test {
namespace {

// 0xAABBGGRR
using Colors = std::vector<std::uint32_t>;

// Gives the fill colour of a class symbol in the form that colorsOfPicture has for a cell. The
// alpha byte is set to 0xFF here, since a class colour has to equal that of an opaque cell. The
// symbol must be a fill symbol, as the query's result is used unchecked.
std::uint32_t colorOf(ISymbol* symbol) {
  ComPtr<IColor> color;
  std::uint32_t rgb = 0;
  EXPECT_OK(query<IFillSymbol>(symbol)->get_Color(color.out()));
  EXPECT_OK(color->get_RGB(&rgb));
  return rgb | 0xFF000000;
}
// Packs four bands into one number per cell, with band 0 in the lowest byte and band 3 in the
// highest. Bands of 0x2C, 0x7A, 0x3F and 0xFF make 0xFF3F7A2C. A cell that is 0 in all four bands
// stays 0, which the tests take as missing.
Colors colorsOfPicture(IUnknown* picture) {
  Colors colors;
  for (std::int32_t band = 0; band < 4; ++band) {
    const auto bytes = numbersOf(picture, band);
    // The first round fills the vector with zeros. Later rounds leave it alone as long as the
    // bands are equally large, so the bytes already set survive.
    colors.resize(bytes.size());
    for (std::size_t i = 0; i < bytes.size(); ++i)
      colors[i] |= static_cast<std::uint32_t>(bytes[i]) << 8 * band;
  }
  return colors;
}

// Each test starts from a copy of the sample heights. It lets the symbology make a renderer, which
// travels as a Variant, then reads classes and breaks from the renderer and cells from its
// picture, and compares the two. Both sides use the form 0xAABBGGRR.
class Renderers : public RasterFolderTest {
 protected:
  void SetUp() override {
    RasterFolderTest::SetUp();
    std::filesystem::copy_file(sampleData("elevation.tif"), folder.path() / "elevation.tif");
    elevation = open(L"elevation.tif");
    // A fatal failure in SetUp keeps GoogleTest from running the test itself, so no test works on
    // a null raster.
    ASSERT_TRUE(elevation);
  }
  ComPtr<IRaster> pictureOf(const Variant& renderer) {
    ComPtr<IRaster> picture;
    EXPECT_OK(query<IRasterPicture>(renderer.object())->get_Picture(picture.out()));
    return picture;
  }
  // Renders whatever raster the member elevation holds at the time of the call. A test that wants
  // another input assigns it there first.
  Variant classified(const wchar_t* ramp, REFCLSID method, std::int32_t classes = 5, bool reverse = false) {
    Variant renderer;
    EXPECT_OK(
        symbology.GetClassifiedSymbology(elevation.get(), ramp, renderer.out(), reverse, classes, method));
    return renderer;
  }
  // The colours stand in the order of the class indices: entry i belongs to the class between
  // breaks i and i + 1.
  static Colors classColors(const Variant& renderer) {
    const auto classes = query<IRasterClassifiedRenderer>(renderer.object());
    std::int32_t count = 0;
    classes->get_ClassCount(&count);
    Colors colors;
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<ISymbol> symbol;
      EXPECT_OK(classes->get_Symbol(i, symbol.out()));
      colors.push_back(colorOf(symbol.get()));
    }
    return colors;
  }
  // Reads breaks until an index is refused, so nothing has to be known about the number of
  // classes. Five classes give six breaks, the first being the lower end of the first class.
  static std::vector<double> breaksOf(const Variant& renderer) {
    std::vector<double> breaks;
    const auto classes = query<IRasterClassifiedRenderer>(renderer.object());
    // The size of the vector is the next index, so the push_back in the body is what moves the
    // loop on.
    for (double one = 0; SUCCEEDED(classes->get_Break(static_cast<std::int32_t>(breaks.size()), &one));)
      breaks.push_back(one);
    // The loop ends with a call that fails, and its error is fetched here so that it is not taken
    // for one of the test.
    pendingError();
    return breaks;
  }

  GPRARenderer symbology;
  ComPtr<IRaster> elevation;
};

TEST_F(Renderers, CellsHaveTheColorsOfTheirClasses) {
  const auto heights = numbersOf(elevation.get());
  // The sample has to declare a missing value, as it is read without asking whether there is one.
  const double missing = *cellsOf(elevation.get())->layout().noData;
  for (const CLSID& method : {CLSID_Quantile, CLSID_NaturalBreaks, CLSID_EqualInterval,
                              CLSID_StandardDeviation, CLSID_GeometricalInterval}) {
    const Variant renderer = classified(L"Elevation", method);
    const Colors classes = classColors(renderer);
    const auto breaks = breaksOf(renderer);
    EXPECT_EQ(classes.size(), method == CLSID_StandardDeviation ? 4u : 5u) << "the top one would be empty";
    // This has to be fatal, because the loop below reads breaks up to the index classes.size().
    ASSERT_EQ(breaks.size(), classes.size() + 1);
    // Were two classes of one colour, a cell in the wrong one of them would go unnoticed below.
    EXPECT_EQ(std::set(classes.begin(), classes.end()).size(), classes.size());
    Colors expected;
    for (const double height : heights) {
      std::uint32_t color = 0;
      // Goes from the top class down and lets every class that still reaches the height overwrite
      // the colour, so the lowest such class wins. With breaks 0, 10, 20 and 30 a height of 20
      // first gets the third colour, then the second, and keeps it: a break belongs to the class
      // below it. A missing cell never enters the loop and stays 0.
      for (std::size_t i = classes.size(); height != missing && i > 0; --i) {
        if (height <= breaks[i]) color = classes[i - 1];
      }
      expected.push_back(color);
    }
    EXPECT_EQ(colorsOfPicture(pictureOf(renderer).get()), expected);
  }
}

TEST_F(Renderers, CellsThatAMaskOfTheFileHidesAreMissing) {
  // Heights from 0 to 3000 are spread over 1 to 255, which leaves byte 0 free for missing cells.
  // The file's own marker is dropped, so that the two files made from this one differ just in how
  // they hide cells.
  run("gdal_translate -q -ot Byte -scale 0 3000 1 255 -a_nodata none " + file("elevation.tif") + " " +
      file("bytes.tif"));
  // The band serves as its own mask. A mask hides where it is 0, so the same cells vanish here as
  // in marked.tif, where 0 is declared as the missing value.
  run("gdal_translate -q -mask 1 " + file("bytes.tif") + " " + file("masked.tif"));
  run("gdal_translate -q -a_nodata 0 " + file("bytes.tif") + " " + file("marked.tif"));
  elevation = open(L"marked.tif");
  const Variant wanted = classified(L"Elevation", CLSID_Quantile);
  elevation = open(L"masked.tif");
  const Variant renderer = classified(L"Elevation", CLSID_Quantile);
  // Hidden cells that were counted as zeros would pull the breaks down.
  EXPECT_EQ(breaksOf(renderer), breaksOf(wanted));
  const Colors colors = colorsOfPicture(pictureOf(renderer).get());
  EXPECT_EQ(colors, colorsOfPicture(pictureOf(wanted).get()));
  // Makes sure that the sample has hidden cells at all; otherwise the comparisons above would
  // prove little.
  EXPECT_EQ(std::ranges::min(colors), 0u) << "nothing is missing";
}

TEST_F(Renderers, QuantilesAreThoseOfTheSortedCells) {
  auto heights = numbersOf(elevation.get());
  // The missing value would otherwise be sorted in among the heights and shift every rank.
  std::erase(heights, *cellsOf(elevation.get())->layout().noData);
  std::ranges::sort(heights);
  const auto breaks = breaksOf(classified(L"Elevation", CLSID_Quantile, 4));
  ASSERT_EQ(breaks.size(), 5u);
  EXPECT_EQ(breaks.front(), heights.front());
  EXPECT_EQ(breaks.back(), heights.back());
  // Checks the inner breaks by the share of cells at or below them. Of 1000 cells, 240 to 260 must
  // not exceed the first break. upper_bound counts the cells equal to the break too, as these
  // belong to the class below it. The tolerance leaves room for heights that occur often.
  for (std::size_t i = 1; i < 4; ++i) {
    const auto below = std::upper_bound(heights.begin(), heights.end(), breaks[i]) - heights.begin();
    EXPECT_NEAR(static_cast<double>(below) / static_cast<double>(heights.size()), static_cast<double>(i) / 4,
                0.01);
  }
}

TEST_F(Renderers, TakeTheRampThatIsNamed) {
  const Colors slope = classColors(classified(L"Slope", CLSID_Quantile));
  // The last argument turns the ramp round, so reading the classes backwards has to give the plain
  // order again.
  Colors reversed = classColors(classified(L"Slope", CLSID_Quantile, 5, true));
  std::ranges::reverse(reversed);
  EXPECT_EQ(reversed, slope);
  EXPECT_EQ(slope.front(), 0xFF3F7A2C);
  // The case of a name counts: "slope" is not "Slope" and is treated like a name that does not
  // exist.
  EXPECT_EQ(classColors(classified(L"slope", CLSID_Quantile)),
            classColors(classified(L"Grays", CLSID_Quantile)))
      << "an unknown name gives the first ramp";
  // The 5 shows below that none of the refused calls has written to its result: not the one
  // without a raster, nor those with no classes or without a method.
  Variant untouched(5);
  EXPECT_EQ(symbology.GetClassifiedSymbology(nullptr, L"Slope", &untouched, false, 5, CLSID_Quantile),
            E_FAIL);
  EXPECT_EQ(symbology.GetClassifiedSymbology(elevation.get(), L"Slope", &untouched, false, 0, CLSID_Quantile),
            E_FAIL);
  EXPECT_EQ(symbology.GetClassifiedSymbology(elevation.get(), L"Slope", &untouched, false, 5, CLSID_NULL),
            E_FAIL);
  EXPECT_EQ(untouched.integer(), 5);
  pendingError();
}

// A gallery without anything in it, in place of the real one.
struct EmptyGallery final : Object<IStyleGallery> {
  // The gallery is created by its class id, out of the test's reach. What was added is therefore
  // static, where the test can look at it afterwards.
  inline static std::vector<ComPtr<IStyleGalleryItem>> added;
  struct Ramps final : Object<IStyleGalleryClass> {
    HRESULT get_Name(BSTR* name) override { return answerText(L"Ramps", name); }
    HRESULT get_ItemKind(IID* kind) override { return answerValue(IColorRamp::iid, kind); }
  };
  HRESULT get_ClassCount(std::int32_t* count) override { return answerValue(1, count); }
  HRESULT get_Class(std::int32_t, IStyleGalleryClass** one) override { return make<Ramps>().copyTo(one); }
  // Lists what AddItem has taken in so far, so a ramp that is added on the way can be found by the
  // next search.
  HRESULT get_Items(const wchar_t* name, const wchar_t*, IEnumStyleGalleryItem** items) override {
    EXPECT_EQ(String(name), L"Ramps");
    return enumerate<IEnumStyleGalleryItem>(added).copyTo(items);
  }
  HRESULT AddItem(IStyleGalleryItem* item) override { return added.emplace_back(item), S_OK; }
};

TEST_F(Renderers, AnEmptyGalleryGetsARandomRamp) {
  // Has to be created before the class id is registered anew, or it would be the empty gallery. It
  // is static because the registration at the end of the test goes on handing it out.
  static const auto real = create<IStyleGallery>(CLSID_StyleGallery);
  {
    // Within this block the class id leads to the empty gallery, so no ramp called "Slope" can be
    // found there.
    const auto registration = registerClass<EmptyGallery>(CLSID_StyleGallery, L"qiro.StyleGallery");
    const Colors classes = classColors(classified(L"Slope", CLSID_Quantile));
    EXPECT_EQ(std::set(classes.begin(), classes.end()).size(), 5u);
  }
  // Gives the class id back to the real gallery for the tests that follow. Being static, this
  // registration outlasts the test, and each request is answered by the one instance from above.
  static const ClassRegistration again(CLSID_StyleGallery, L"qiro.StyleGallery",
                                       [](REFIID id, void** out) { return real->QueryInterface(id, out); });
  ASSERT_EQ(EmptyGallery::added.size(), 1u);
  BString name, category;
  EmptyGallery::added[0]->get_Name(name.out()), EmptyGallery::added[0]->get_Category(category.out());
  EXPECT_EQ(name, L"Default Random");
  EXPECT_EQ(category, L"Default Schemes");
}

TEST_F(Renderers, UniqueValuesHaveAColorEach) {
  const auto raster = relief({.type = PixelU8, .noData = 0});
  const auto cells = numbersOf(raster.get());
  Variant renderer;
  ASSERT_OK(symbology.GetUniqueSymbology(raster.get(), L"Spectrum", renderer.out(), false, nullptr));
  const auto classes = query<IRasterUniqueValueRenderer>(renderer.object());
  // Keyed by the value, so that the expected colour of a cell can be looked up whatever order the
  // classes have.
  std::map<double, std::uint32_t> colors;
  std::int32_t count = 0;
  classes->get_ClassCount(0, &count);
  for (std::int32_t i = 0; i < count; ++i) {
    Variant value;
    ComPtr<ISymbol> symbol;
    ASSERT_OK(classes->get_Value(0, i, 0, value.out()));
    ASSERT_OK(classes->get_Symbol(0, i, symbol.out()));
    colors[value.number()] = colorOf(symbol.get());
  }
  std::set<double> values(cells.begin(), cells.end());
  // 0 is declared as missing and must not have a class of its own.
  values.erase(0);
  EXPECT_EQ(colors.size(), values.size());
  Colors expected;
  // A cell without a class makes at() throw, which fails the test instead of adding a colour.
  for (const double cell : cells) expected.push_back(cell == 0 ? 0 : colors.at(cell));
  EXPECT_EQ(colorsOfPicture(pictureOf(renderer).get()), expected);
  EXPECT_EQ(
      symbology.GetUniqueSymbology(relief({.type = PixelF32}).get(), L"Spectrum", renderer.out(), false, L""),
      E_FAIL)
      << "floating-point cells have no unique values";
}

TEST_F(Renderers, UniqueValuesOfAField) {
  save(relief({.type = PixelU8, .noData = 0}).get(), L"land.tif", L"TIFF");
  const auto tables = create<IWorkspaceFactory>(CLSID_ShapefileWorkspaceFactory);
  ComPtr<IWorkspace> place;
  ComPtr<ITable> table;
  ASSERT_OK(tables->OpenFromFile(folder.path().wstring().c_str(), 0, place.out()));
  // The table lies beside land.tif and bears its name with .vat added; that is how its rows come
  // to describe the raster's values.
  ASSERT_OK(query<IFeatureWorkspace>(place)->CreateTable(
      L"land.tif.vat",
      makeFields({makeField(L"VALUE", qiroFieldTypeInteger), makeField(L"COVER", qiroFieldTypeString),
                  makeField(L"RENT", qiroFieldTypeInteger)})
          .get(),
      nullptr, nullptr, L"", table.out()));
  const auto cover = [](double value) { return value < 100 ? L"water" : L"forest"; };
  std::int32_t valueIndex = -1, coverIndex = -1, rentIndex = -1;
  table->FindField(L"VALUE", &valueIndex), table->FindField(L"COVER", &coverIndex);
  table->FindField(L"RENT", &rentIndex);
  for (int value = 1; value < 200; ++value) {
    ComPtr<IRow> row;
    ASSERT_OK(table->CreateRow(row.out()));
    ASSERT_OK(query<IRowBuffer>(row)->put_Value(valueIndex, Variant(value)));
    ASSERT_OK(query<IRowBuffer>(row)->put_Value(coverIndex, Variant(cover(value))));
    // Water has no rent at all and forest a rent of 0, so this field splits the cells exactly as
    // COVER does.
    ASSERT_OK(query<IRowBuffer>(row)->put_Value(rentIndex, value < 100 ? Variant::null() : Variant(0)));
    ASSERT_OK(row->Store());
  }
  const auto land = open(L"land.tif");
  Variant renderer;
  // The column was made as COVER: the case of a field name does not matter.
  ASSERT_OK(symbology.GetUniqueSymbology(land.get(), L"Grays", renderer.out(), false, L"cover"));
  // Forest comes first in the alphabet and gets the dark end.
  Colors expected;
  for (const double cell : numbersOf(land.get()))
    expected.push_back(cell == 0 ? 0 : cell < 100 ? 0xFFFFFFFF : 0xFF1A1A1A);
  EXPECT_EQ(colorsOfPicture(pictureOf(renderer).get()), expected);
  // With the ramp turned round, the two groups of rent get the colours they had by cover, so the
  // expected cells serve again. Were null read as 0, one group would remain.
  ASSERT_OK(symbology.GetUniqueSymbology(land.get(), L"Grays", renderer.out(), true, L"RENT"));
  EXPECT_EQ(colorsOfPicture(pictureOf(renderer).get()), expected) << "no rent is not 0";
  EXPECT_EQ(symbology.GetUniqueSymbology(land.get(), L"Grays", renderer.out(), false, L"OWNER"), E_FAIL);
  EXPECT_NE(pendingError().find("OWNER"), std::string::npos);
}

TEST_F(Renderers, StretchValuesOverTheRamp) {
  const auto heights = numbersOf(elevation.get());
  const double missing = *cellsOf(elevation.get())->layout().noData;
  // Draws the heights in grays and returns the levels of the cells that are not missing, in their
  // order. Entry i therefore belongs to valid[i]. Missing cells must be 0 and others must not.
  const auto grayness = [&](qiroRasterStretchTypesEnum type, bool invert) {
    Variant renderer;
    EXPECT_OK(symbology.GetStretchSymbology(elevation.get(), L"Grays", renderer.out(), type, invert));
    Colors colors = colorsOfPicture(pictureOf(renderer).get());
    std::vector<double> grays;
    for (std::size_t i = 0; i < heights.size(); ++i) {
      EXPECT_EQ(colors[i] == 0, heights[i] == missing);
      // One byte is enough, as red, green and blue are equal in a gray.
      if (heights[i] != missing) grays.push_back(colors[i] & 0xFF);
    }
    return grays;
  };
  auto valid = heights;
  std::erase(valid, missing);
  auto sorted = valid;
  std::ranges::sort(sorted);
  const double count = static_cast<double>(valid.size());
  const double mean = std::accumulate(valid.begin(), valid.end(), 0.0) / count;
  double squares = 0;
  for (const double height : valid) squares += (height - mean) * (height - mean);
  // Two standard deviations, taken over all cells and so divided by their number, not by one less.
  const double far = 2 * std::sqrt(squares / count);
  // low and high are the heights at the two ends of the ramp. Two deviations from the mean may lie
  // beyond the heights that occur, so those ends are held within them. The percent clip leaves out
  // a hundredth at either end: of 1000 sorted cells it takes numbers 10 and 990.
  const struct {
    qiroRasterStretchTypesEnum type;
    double low, high;
  } cases[] = {
      {qiroRasterStretchMinimumMaximum, sorted.front(), sorted.back()},
      {qiroRasterStretchStandardDeviations, std::max(sorted.front(), mean - far),
       std::min(sorted.back(), mean + far)},
      {qiroRasterStretchPercentClip, sorted[sorted.size() / 100], sorted[sorted.size() * 99 / 100]},
  };
  for (const auto& [type, low, high] : cases) {
    const auto grays = grayness(type, false), inverted = grayness(type, true);
    for (std::size_t i = 0; i < valid.size(); ++i) {
      // Heights beyond the ends take the end colours. One halfway between them has the part 0.5
      // and the gray 26 + 229 * 0.5 = 140.5.
      const double part = std::clamp((valid[i] - low) / (high - low), 0.0, 1.0);
      ASSERT_NEAR(grays[i], 0x1A + (0xFF - 0x1A) * part, 1.5) << type << ": " << valid[i];
      // The inverted ramp runs from 255 to 26, so both grays of a cell add up to 281, apart from
      // rounding.
      ASSERT_NEAR(grays[i] + inverted[i], 0x1A + 0xFF, 1);
    }
  }
  auto even = grayness(qiroRasterStretchHistogramEqualize, false);
  std::ranges::sort(even);
  // Equalizing gives equal shares of the cells equal shares of the ramp. The cell a quarter of the
  // way up the sorted grays therefore lies a quarter up the ramp, at about 83.
  EXPECT_NEAR(even[even.size() / 4], 0x1A + (0xFF - 0x1A) / 4.0, 3);
  Variant none;
  EXPECT_EQ(symbology.GetStretchSymbology(elevation.get(), L"Grays", none.out(),
                                          static_cast<qiroRasterStretchTypesEnum>(77), false),
            E_INVALIDARG);
  pendingError();
}

TEST_F(Renderers, AreStoredWithWhatTheyFound) {
  Variant stretched, unique;
  ASSERT_OK(symbology.GetStretchSymbology(elevation.get(), L"Heat", stretched.out(),
                                          qiroRasterStretchPercentClip, true));
  const auto whole = relief({.type = PixelU8, .noData = 0});
  ASSERT_OK(symbology.GetUniqueSymbology(whole.get(), L"Default Random", unique.out(), false, L""));
  // Each renderer is kept with the raster it was made from, because its stored form does not bring
  // the raster along.
  const std::pair<Variant, ComPtr<IRaster>> cases[] = {
      {classified(L"Heat", CLSID_NaturalBreaks), elevation}, {stretched, elevation}, {unique, whole}};
  for (const auto& [renderer, raster] : cases) {
    const Bytes bytes = storedForm(renderer.object());
    const Colors colors = colorsOfPicture(pictureOf(renderer).get());
    // A clone, unlike a stored copy, draws at once without being given a raster.
    EXPECT_EQ(colorsOfPicture(pictureOf(Variant(cloneOf(renderer.object()).get())).get()), colors);
    for (const auto& copy : {fromStoredForm(bytes), throughXml(renderer.object())}) {
      ASSERT_TRUE(copy);
      // Storing the copy again must give the same bytes, so nothing was lost or altered on the
      // way, in the binary form or in XML.
      EXPECT_EQ(storedForm(copy.get()), bytes);
      ComPtr<IRaster> picture;
      EXPECT_EQ(query<IRasterPicture>(copy)->get_Picture(picture.out()), E_FAIL) << "no raster yet";
      pendingError();
      ASSERT_OK(query<IRasterRenderer>(copy)->putref_Raster(raster.get()));
      // Equal colours show that breaks, stretch and ramp came from the stored form.
      EXPECT_EQ(colorsOfPicture(pictureOf(Variant(copy.get())).get()), colors);
    }
  }
}

// Other programs read the picture.
TEST_F(Renderers, PicturesAreSavedLikeRasters) {
  const auto picture = pictureOf(classified(L"Elevation", CLSID_Quantile));
  const auto colors = colorsOfPicture(picture.get());
  save(picture.get(), L"classes.png", L"PNG");
  // PNG keeps its bytes without loss, so the colours have to be equal and not just similar.
  EXPECT_EQ(colorsOfPicture(open(L"classes.png").get()), colors);
  const std::string info = run("gdalinfo " + file("classes.png"));
  EXPECT_NE(info.find("ColorInterp=Red"), std::string::npos) << info;
  EXPECT_NE(info.find("ColorInterp=Alpha"), std::string::npos) << info;
}

}  // namespace
}  // namespace qiro::test
