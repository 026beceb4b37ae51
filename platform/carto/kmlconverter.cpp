// Layers as KMZ files: features with their attributes and symbols, rasters as pictures laid over the ground.
#include <charconv>
#include <cmath>
#include <filesystem>
#include <fstream>

#include "platform/carto/joins.h"
#include "platform/carto/layerkinds.h"
#include "platform/carto/layerrows.h"
#include "platform/carto/publish.h"
#include "platform/carto/renderer.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/com/losses.h"
#include "platform/geodatabase/fields.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/shapeforcopy.h"
#include "platform/geodatabase/table.h"
#include "platform/geodatabase/workspace.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/shownarea.h"
#include "platform/geometry/spatialreference.h"
#include "platform/os/files.h"
#include "platform/os/stagedfolder.h"
#include "platform/os/zipfile.h"
#include "platform/raster/owncolors.h"
#include "platform/raster/rasterdataset.h"
#include "platform/text/errortext.h"
#include "platform/text/told.h"
#include "platform/text/variantvalue.h"
#include "platform/xml/xmlletters.h"

namespace qiro {
namespace {

// The EPSG code for longitude and latitude on WGS 84, the one system in which KML coordinates are
// given.
constexpr std::int32_t kWgs84 = 4326;

// The text of the document, written piece by piece.
class KmlText {
 public:
  explicit KmlText(const std::filesystem::path& path) : file_(path, std::ios::binary) {}

  // Text gathers in the buffer and goes to the file in large pieces; what is left there at the end
  // needs close().
  KmlText& operator<<(std::string_view text) { return buffer_ += text, flushFull(), *this; }
  // to_chars writes the shortest digits that read back as the same double, with a point whatever
  // the locale, since a decimal comma would break the coordinate lists. The longest such text has
  // 24 characters.
  KmlText& operator<<(double number) {
    char digits[32];
    const auto end = std::to_chars(digits, std::end(digits), number).ptr;
    return *this << std::string_view(digits, static_cast<std::size_t>(end - digits));
  }
  // For text from the data, in elements as well as attribute values, which is why quotes are
  // replaced too. Letters that XML forbids are dropped, as no escape could stand for them. Going
  // byte by byte is right for UTF-8: the bytes of longer letters are all above 127 and match none
  // of the four signs.
  KmlText& escaped(std::wstring_view text) {
    std::wstring known(text);
    std::erase_if(known, isForbiddenInXml);
    for (const char letter : toUtf8(known)) {
      if (letter == '<')
        buffer_ += "&lt;";
      else if (letter == '>')
        buffer_ += "&gt;";  // "]]>" may stand in no text
      else if (letter == '&')
        buffer_ += "&amp;";
      else if (letter == '"')
        buffer_ += "&quot;";
      else
        buffer_ += letter;
    }
    return *this;
  }
  // Must be the last call: the destructor does not write the buffer. A stream keeps its failed
  // state, so this one test also finds a file that never opened and earlier writes that failed. It
  // comes after closing because that writes out what the stream itself still holds.
  void close() {
    file_ << buffer_;
    file_.close();
    if (!file_) throw Failure{STG_E_WRITEFAULT, L"The KML text cannot be written: the disk may be full."};
  }

 private:
  // 65535 bytes stay in the buffer, 65536 are written.
  void flushFull() {
    if (buffer_.size() < 1 << 16) return;
    file_ << buffer_;
    buffer_.clear();
  }
  std::ofstream file_;
  std::string buffer_;
};

// Opacity runs from 0 to 255, so that it fills two digits; with six for the colour and the closing
// zero that makes the nine characters. Opacity 255 with the value 0x0000FF gives "ff0000ff",
// opaque red in KML. A null colour comes out as black.
std::string kmlColor(IColor* color, int opacity) {
  std::uint32_t rgb = 0;
  char text[9];
  if (color) color->get_RGB(&rgb);
  std::snprintf(text, sizeof text, "%02x%06x", static_cast<unsigned>(opacity), rgb & 0xFFFFFF);  // aabbggrr
  return text;
}

// Turns percent of transparency into KML opacity: 0 gives 255, 100 gives 0, and 50 gives 255 -
// 12750 / 100 = 128. Multiplying before the whole-number division keeps the steps between.
int opacityOf(ILayer* layer) {
  return 255 - 255 * told(query<ILayerEffects>(layer), &ILayerEffects::get_Transparency) / 100;
}

// The interface that the symbol answers decides the kind of style. A symbol of none of the three
// kinds leaves an empty style, so that references to its id still lead somewhere.
void writeStyle(KmlText& text, const std::string& id, ISymbol* symbol, int opacity) {
  ComPtr<IColor> color;
  double size = 0;
  text << "<Style id=\"" << id << "\">";
  if (const auto marker = query<IMarkerSymbol>(symbol)) {
    // A marker of size 16 has scale 1, one of size 8 has 0.5. The label scale of 0 keeps names
    // from being drawn beside the icons.
    marker->get_Color(color.out()), marker->get_Size(&size);
    text << "<IconStyle><color>" << kmlColor(color.get(), opacity) << "</color><scale>" << size / 16
         << "</scale></IconStyle><LabelStyle><scale>0</scale></LabelStyle>";
  } else if (const auto line = query<ILineSymbol>(symbol)) {
    line->get_Color(color.out()), line->get_Width(&size);
    text << "<LineStyle><color>" << kmlColor(color.get(), opacity) << "</color><width>" << size
         << "</width></LineStyle>";
  } else if (const auto fill = query<IFillSymbol>(symbol)) {
    ComPtr<ILineSymbol> outline;
    ComPtr<IColor> edge;
    fill->get_Color(color.out()), fill->get_Outline(outline.out());
    if (outline) outline->get_Color(edge.out()), outline->get_Width(&size);
    if (outline)
      text << "<LineStyle><color>" << kmlColor(edge.get(), opacity) << "</color><width>" << size
           << "</width></LineStyle>";
    // A fill without a colour gets opacity 0 and is seen through; kmlColor alone would make it
    // black.
    text << "<PolyStyle><color>" << kmlColor(color.get(), color ? opacity : 0) << "</color><outline>"
         << (outline ? "1" : "0") << "</outline></PolyStyle>";
  }
  text << "</Style>\n";
}

// Which style a feature has: that of the class in which the layer's renderer draws it.
class Styles {
 public:
  // Writes the shared styles while it is built, so it has to be made before the first placemark
  // and at a place in the document where styles may stand. Each style is numbered by its class in
  // the renderer, and writeOf relies on ClassOf giving the same numbers.
  Styles(KmlText& text, ILayer* layer) {
    const int opacity = opacityOf(layer);
    const auto renderer = told(layer, &IGeoFeatureLayer::get_Renderer);
    classifier_ = query<IFeatureClassifier>(renderer);
    std::int32_t count = 0;
    ComPtr<ISymbol> symbol;
    const auto write = [&](std::int32_t number) { writeStyle(text, idOf(number), symbol.get(), opacity); };
    if (const auto simple = query<ISimpleRenderer>(renderer)) {
      simple->get_Symbol(symbol.out());
      write(0);
    } else if (const auto unique = query<IUniqueValueRenderer>(renderer)) {
      check(unique->get_ValueCount(&count));
      for (std::int32_t i = 0; i < count; ++i) {
        BString value;
        check(unique->get_Value(i, value.out())), check(unique->get_Symbol(value, symbol.out()));
        write(i);
      }
      // A default symbol becomes the style "s" for values outside the list. Without one,
      // drawsOthers_ stays false and writeOf hides such features.
      unique->get_DefaultSymbol(symbol.out());
      if (symbol) write(kOthers);
      drawsOthers_ = static_cast<bool>(symbol);
    } else if (const auto classes = query<IClassBreaksRenderer>(renderer)) {
      check(classes->get_BreakCount(&count));
      // No style is written here for values outside all breaks, so features with kOthers are
      // hidden.
      for (std::int32_t i = 0; i < count; ++i) check(classes->get_Symbol(i, symbol.out())), write(i);
    }
  }

  // Belongs right after the opening of a placemark. Class 2 refers to "#s2"; kOthers refers to
  // "#s" if others are drawn, and otherwise switches the feature off while its attributes stay in
  // the document.
  void writeOf(KmlText& text, IRow& row) const {
    std::int32_t number = kOthers;
    if (!classifier_) return;
    const KeptError quiet;
    if (FAILED(classifier_->ClassOf(query<IRowBuffer>(&row).get(), &number)))
      return;  // it was made for data with other fields
    if (number == kOthers && !drawsOthers_)
      text << "<visibility>0</visibility>";
    else
      text << "<styleUrl>#" << idOf(number) << "</styleUrl>";
  }

 private:
  static constexpr std::int32_t kOthers = -1;
  // The leading letter is needed, as an XML id may not begin with a digit. Class 0 gives "s0",
  // kOthers plain "s".
  static std::string idOf(std::int32_t number) {
    return number == kOthers ? "s" : "s" + std::to_string(number);
  }

  ComPtr<IFeatureClassifier> classifier_;  // null: features have no style
  bool drawsOthers_ = false;
};

// Writes the points from `from` up to but not including `to`, longitude first. Commas join the
// numbers of a point and blanks part the points, so no blank may follow a comma. A point whose
// height is NaN gets two numbers only, as "nan" is none.
void writeCoordinates(KmlText& text, const Shape& shape, std::size_t from, std::size_t to, bool heights) {
  text << "<coordinates>";
  for (std::size_t i = from; i < to; ++i) {
    if (i > from) text << " ";
    text << shape.xy[i].X << "," << shape.xy[i].Y;
    if (heights && !std::isnan(shape.z[i])) text << "," << shape.z[i];
  }
  text << "</coordinates>";
}

// Without parts, each point counts as a part of its own: three points become three Point elements
// in one MultiGeometry. Rings must come with each outer ring directly before its holes. Since
// rings are counted, a single polygon with a hole is wrapped in a MultiGeometry too, which KML
// allows.
void writeShape(KmlText& text, const Shape& shape, bool wantsHeights) {
  const bool heights = wantsHeights && shape.hasZ;
  const bool hasParts = shape.hasParts();
  const std::size_t parts = hasParts ? shape.parts.size() : shape.size();
  const std::string_view mode = heights ? "<altitudeMode>absolute</altitudeMode>" : "";
  if (parts > 1) text << "<MultiGeometry>";
  for (std::size_t part = 0; part < parts; ++part) {
    const std::size_t from = hasParts ? shape.parts[part].start : part;
    const std::size_t to = hasParts ? shape.partEnd(part) : part + 1;
    if (shape.isRing()) {
      const bool hole = shape.parts[part].hole;
      if (!hole) text << "<Polygon>" << mode;
      text << (hole ? "<innerBoundaryIs>" : "<outerBoundaryIs>") << "<LinearRing>";
      writeCoordinates(text, shape, from, to, heights);
      text << "</LinearRing>" << (hole ? "</innerBoundaryIs>" : "</outerBoundaryIs>");
      // The polygon stays open while the next ring is a hole. For outer, hole, outer it closes
      // after the second ring, and the third gets a polygon of its own.
      if (part + 1 == parts || !shape.parts[part + 1].hole) text << "</Polygon>";
    } else {
      const char* const kind = hasParts ? "LineString" : "Point";
      text << "<" << kind << ">" << mode;
      writeCoordinates(text, shape, from, to, heights);
      text << "</" << kind << ">";
    }
  }
  if (parts > 1) text << "</MultiGeometry>";
}

struct Column {
  // The position in the table, not in the list of columns: fields that are left out make the two
  // differ, and get_Value wants the former.
  std::int32_t index;
  std::wstring name;
  const char* type;
};
std::vector<Column> columnsOf(ITable& table) {
  ComPtr<IFields> fields;
  std::int32_t count = 0;
  std::vector<Column> columns;
  check(table.get_Fields(fields.out()));
  check(fields->get_FieldCount(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    BString name;
    auto type = qiroFieldTypeUnknown;
    check(fields->get_Field(i, field.out()));
    check(field->get_Name(name.out()));
    check(field->get_Type(&type));
    // Shapes are written as geometry of the placemark, and blobs and rasters have no text to show.
    // Types that are neither whole nor real numbers, dates among them, become "string" below.
    if (type == qiroFieldTypeGeometry || type == qiroFieldTypeBlob || type == qiroFieldTypeRaster) continue;
    const bool whole =
        type == qiroFieldTypeInteger || type == qiroFieldTypeSmallInteger || type == qiroFieldTypeOID;
    const bool real = type == qiroFieldTypeDouble || type == qiroFieldTypeSingle;
    columns.push_back({i, std::wstring(name.view()), whole ? "int" : real ? "double" : "string"});
  }
  return columns;
}

// Degrees may come without a coordinate system; metres would lie anywhere.
void refuseOtherThanDegrees(const WKSEnvelope& box, const wchar_t* what) {
  // Longitudes may run to 360 either way, so data counted from 0 to 360 passes as well as -180 to
  // 180. An easting of 500000 metres is refused.
  if (box.XMin < -360 || box.XMax > 360 || box.YMin < -90 || box.YMax > 90)
    throw Failure{E_INVALIDARG, std::wstring(what) +
                                    L" no coordinate system, and coordinates that are no degrees: KML "
                                    L"cannot say where that is."};
}

// Null for one that has no place in degrees, and for none.
ComPtr<IGeometry> shapeInDegrees(IFeature& feature, std::int32_t shapeField, ISpatialReference* degrees) {
  ComPtr<IGeometry> shape;
  HRESULT hr = feature.get_ShapeCopy(shape.out());
  // A shape that cannot be read stops the conversion, unless hasNoPlace explains the failure; then
  // hr keeps it for the test of E_FAIL below.
  if (FAILED(hr) && !hasNoPlace(feature, shapeField)) throw hr;
  if (shape) hr = shape->Project(degrees);
  // E_FAIL alone means that the shape has no place in degrees. Any other failure is thrown by
  // check, and success returns the shape, which is null if the feature has none.
  if (hr != E_FAIL) return check(hr), shape;
  takeErrorText();
  Losses::countRow(L"written without a shape, as that has no longitude and latitude");
  return nullptr;
}

// Writes the schema, then the styles, then a placemark for each row that the layer shows. The
// condition and the id set of the layer both go into the filter, so a row has to meet both.
void writeFeatures(KmlText& text, ILayer* layer, IFeatureClass& features, bool heights) {
  const auto table = query<ITable>(&features);
  const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
  const LayerRows shown = rowsOf(layer);
  const std::vector<Column> columns = columnsOf(*table);
  ComPtr<ISpatialReference> reference;
  ComPtr<ICursor> rows;
  BString shapeField;
  std::int32_t shapeAt = -1;
  check(features.get_ShapeFieldName(shapeField.out()));
  check(table->FindField(shapeField, &shapeAt));
  check(filter->put_WhereClause(shown.where));
  if (const auto place = query<IGeoDataset>(&features)) check(place->get_SpatialReference(reference.out()));
  const auto degrees = spatialReferenceOf(kWgs84);
  const auto system = coordinateSystemOf(reference.get());
  // With a coordinate system the way to degrees is settled once, before any row is read. Without
  // one, the extent of each shape is tested in the loop instead.
  if (system) demandWay(*system, *coordinateSystemOf(degrees.get()));
  if (shown.ids) check(query<IFilterFIDSet>(filter)->putref_FIDSet(shown.ids.get()));

  // The id is what schemaUrl in the placemarks points to, and the column names have to be written
  // alike in both places to match.
  text << "<Schema name=\"features\" id=\"features\">";
  for (const Column& column : columns)
    (text << "<SimpleField type=\"" << column.type << "\" name=\"").escaped(column.name) << "\"/>";
  text << "</Schema>\n";
  const Styles styles(text, layer);
  check(table->Search(filter.get(), VARIANT_TRUE, rows.out()));
  HRESULT more = S_OK;
  for (ComPtr<IRow> row; (more = rows->NextRow(row.out())) == S_OK && row;) {
    // KML fixes the order within a placemark: visibility or style, then the attributes, then the
    // geometry.
    text << "<Placemark>";
    styles.writeOf(text, *row);
    text << "<ExtendedData><SchemaData schemaUrl=\"#features\">";
    for (const Column& column : columns) {
      Variant value;
      check(row->get_Value(column.index, value.out()));
      // A missing value gets no element at all, which keeps it apart from an empty text.
      if (!value.isEmpty())
        ((text << "<SimpleData name=\"").escaped(column.name) << "\">").escaped(value.text().view())
            << "</SimpleData>";
    }
    text << "</SchemaData></ExtendedData>";
    const auto shape = shapeInDegrees(*query<IFeature>(row), shapeAt, degrees.get());
    const Shape* const coordinates = shapeOf(shape.get());
    if (coordinates && !system) refuseOtherThanDegrees(coordinates->extent(), L"The features have");
    // A feature without a usable shape still becomes a placemark with its attributes, so no row is
    // lost.
    if (coordinates && !coordinates->isEmpty()) writeShape(text, *coordinates, heights);
    text << "</Placemark>\n";
  }
  // The loop also ends when NextRow fails. Without this check, a document cut short would pass for
  // a complete one.
  check(more);
}

// As the renderer shows it. Without one a raster has its own colours, or is grey.
ComPtr<IRaster> pictureBy(ComPtr<IRasterRenderer> renderer, IRaster* raster) {
  ComPtr<IRaster> picture;
  // A null picture here means that the raster has no colours of its own, and the stretched
  // renderer takes over.
  if (!renderer && (picture = pictureInOwnColors(raster))) return picture;
  // The renderer is about to be tied to this raster and updated, so a copy is used where one can
  // be made, to leave the layer's own as it is.
  renderer = renderer ? copyOrSame(renderer) : create<IRasterRenderer>(CLSID_RasterStretchedRenderer);
  check(renderer->putref_Raster(raster));
  check(renderer->Update());
  check(query<IRasterPicture>(renderer)->get_Picture(picture.out()));
  return picture;
}

// North up, beside the document.
void writePicture(KmlText& text, IRasterLayer& layer, const std::wstring& folder) {
  ComPtr<IRaster> raster;
  ComPtr<IRasterRenderer> renderer;
  ComPtr<IRasterDataset> saved;
  ComPtr<IWorkspace> workspace;
  ComPtr<IEnvelope> extent;
  ComPtr<ISpatialReference> reference;
  check(layer.get_Raster(raster.out()));
  check(layer.get_Renderer(renderer.out()));
  if (!raster) throw Failure{E_FAIL, L"The raster of the layer cannot be opened."};
  check(query<IRasterProps>(raster)->get_SpatialReference(reference.out()));
  check(query<IRasterProps>(raster)->get_Extent(extent.out()));
  // Tested on the raster's own extent, before the picture is given WGS 84 as its system.
  if (!coordinateSystemOf(reference.get()))
    refuseOtherThanDegrees(envelopeOf(extent.get()), L"The raster has");
  const auto picture = pictureBy(renderer, raster.get());
  // KML lays the picture into a box of longitudes and latitudes, so the picture has to be in
  // degrees before it is saved and measured.
  check(query<IRasterProps>(picture)->putref_SpatialReference(spatialReferenceOf(kWgs84).get()));
  check(create<IWorkspaceFactory>(CLSID_RasterWorkspaceFactory)
            ->OpenFromFile(folder.c_str(), 0, workspace.out()));
  // The name must agree with the href below and with the entry that Convert adds to the archive.
  check(query<IRasterSaveAs>(picture)->SaveAs(L"picture.png", workspace.get(), L"PNG", nullptr, saved.out()));
  // Read from the picture, as the raster's extent may be in metres or another system.
  check(query<IRasterProps>(picture)->get_Extent(extent.out()));
  const WKSEnvelope box = envelopeOf(extent.get());
  char color[9];
  // KML multiplies this colour with that of the picture, so white changes nothing but the opacity:
  // 50 percent transparency gives "80ffffff".
  std::snprintf(color, sizeof color, "%02xffffff",
                static_cast<unsigned>(opacityOf(query<ILayer>(&layer).get())));
  text << "<GroundOverlay><color>" << color
       << "</color><Icon><href>picture.png</href></Icon><LatLonBox><north>" << box.YMax << "</north><south>"
       << box.YMin << "</south><east>" << box.XMax << "</east><west>" << box.XMin
       << "</west></LatLonBox></GroundOverlay>";
}

// With all that is joined to its data: conditions, renderers and selections of the layer are about that.
ComPtr<IUnknown> shownBy(ILayer* layer) {
  // Falls back to the layer's plain data if the layer has no display table to give.
  ComPtr<ITable> table;
  if (const auto display = query<IDisplayTable>(layer)) check(display->get_DisplayTable(table.out()));
  return table ? query<IUnknown>(table) : dataOf(layer);
}

// Builds the document, and the picture if there is one, in a staged folder and packs them at the
// end. The archive at the target path is not begun until everything in it has been written, so a
// layer that cannot be converted fails before that.
class KmlConverter final : public Object<ILayerToKmlConverter> {
 public:
  // The extent is for those who cut: all rows go along.
  HRESULT Convert(ILayer* layer, ISpatialFilter*, IPropertySet* options, const wchar_t* path) override {
    if (!layer || !path) return E_POINTER;
    return answer([&] {
      const std::filesystem::path target = toSystemPath(path);
      // The path is made absolute first, because a bare file name has no parent folder.
      StagedFolder staged(fromUtf8(std::filesystem::absolute(target).parent_path().string()));
      const std::wstring document = staged.path() + L"/doc.kml", picture = staged.path() + L"/picture.png";
      Variant ignoresHeights;
      // Without options, or without this property, the variant stays empty and heights are
      // written.
      if (options) options->GetProperty(L"IgnoreZValue", ignoresHeights.out());
      KmlText text(toSystemPath(document));
      (text << "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<kml "
               "xmlns=\"http://www.opengis.net/kml/2.2\"><Document><name>")
              .escaped(nameOfLayer(layer).view())
          << "</name>\n";
      // Features are tried first; a raster layer is reached only if what the layer shows is no
      // feature class.
      if (const auto features = query<IFeatureClass>(shownBy(layer)))
        writeFeatures(text, layer, *features, ignoresHeights.isEmpty());
      else if (const auto raster = query<IRasterLayer>(layer))
        writePicture(text, *raster, staged.path());
      else
        throw Failure{E_INVALIDARG,
                      L"The layer '" + nameOfLayer(layer).str() + L"' shows nothing that KML could hold."};
      text << "</Document></kml>\n";
      // The file has to be complete on disk before the archive reads it.
      text.close();
      ZipWriter archive(path);
      archive.add("doc.kml", document);
      // Only writePicture makes this file, so archives of features hold the document alone.
      if (FileExists(picture)) archive.add("picture.png", picture);
      archive.close();
    });
  }
};
const ClassRegistration registration =
    registerClass<KmlConverter>(CLSID_LayerToKmlConverter, L"qiro.LayerToKml");

}  // namespace
}  // namespace qiro
