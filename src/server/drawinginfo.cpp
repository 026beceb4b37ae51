// Renderers and symbols as the JSON that clients of the web draw by.
#include "platform/carto/layerkinds.h"
#include "platform/com/classid.h"
#include "platform/com/createinstance.h"
#include "platform/text/told.h"
#include "platform/text/variantvalue.h"
#include "qiro/server/drawing.h"

namespace qiro::GPServerUtil {
namespace {

// A style outside the table gets the first name. With the five names of `kLines`, style 7 gives
// qiroSLSSolid, as does -1.
template <std::size_t N>
const wchar_t* styleName(const wchar_t* const (&names)[N], std::int32_t style) {
  return style >= 0 && static_cast<std::size_t>(style) < N ? names[style] : names[0];
}
// The position of a name is the number of its style, in this table and the two below, so their
// order must not change.
constexpr const wchar_t* kMarkers[] = {L"qiroSMSCircle", L"qiroSMSSquare", L"qiroSMSCross", L"qiroSMSX",
                                       L"qiroSMSDiamond"};
// Styles 0 and 3 are both written as solid.
constexpr const wchar_t* kLines[] = {L"qiroSLSSolid", L"qiroSLSDash", L"qiroSLSDot", L"qiroSLSSolid",
                                     L"qiroSLSDashDotDot"};
// Eight names for the styles 0 to 7.
constexpr const wchar_t* kFills[] = {
    L"qiroSFSSolid",           L"qiroSFSHollow",           L"qiroSFSHorizontal", L"qiroSFSVertical",
    L"qiroSFSForwardDiagonal", L"qiroSFSBackwardDiagonal", L"qiroSFSCross",      L"qiroSFSDiagonalCross"};

// Two class ids share the name for natural breaks. An id that is not listed leads to no
// classification method in the JSON.
constexpr struct {
  CLSID id;
  const wchar_t* name;
} kMethods[] = {{CLSID_Quantile, L"qiroClassifyQuantile"},
                {CLSID_NaturalBreaks, L"qiroClassifyNaturalBreaks"},
                {CLSID_NaturalBreaksOld, L"qiroClassifyNaturalBreaks"},
                {CLSID_GeometricalInterval, L"qiroClassifyGeometricalInterval"},
                {CLSID_StandardDeviation, L"qiroClassifyStandardDeviation"},
                {CLSID_EqualInterval, L"qiroClassifyEqualInterval"}};

// Throws instead of returning null, so the writers can use the object untested.
// GetLayerDrawingInfo calls them inside `answer`, which makes a result of what is thrown.
ComPtr<IJSONObject> newObject() {
  const auto object = create<IJSONObject>(CLSID_JSONObject);
  if (!object) throw E_FAIL;
  return object;
}
// Empty text leaves the property out altogether.
void addFilled(IJSONObject& object, const wchar_t* name, const String& value) {
  if (!value.IsEmpty()) check(object.AddText(name, value));
}

// Writes red, green, blue and a fixed alpha of 255. Red is in the lowest byte: 0x336699 gives
// 0x99, 0x66, 0x33 and so the array 153, 102, 51, 255.
void writeColor(IJSONObject& parent, IColor* color) {
  const auto parts = create<IJSONArray>(CLSID_JSONArray);
  const std::uint32_t rgb = told(color, &IColor::get_RGB);
  for (const std::uint32_t part : {rgb & 0xFF, rgb >> 8 & 0xFF, rgb >> 16 & 0xFF, 0xFFU})
    check(parts->AddLong(static_cast<std::int32_t>(part)));
  check(parent.AddArray(L"color", parts.get()));
}

// A marker of another kind is written as a simple one too. `simple` is null then, and what is
// asked of the general marker interface, such as colour and size, still comes from the symbol
// itself.
void writeMarker(IJSONObject& symbol, IMarkerSymbol* marker) {
  const auto simple = query<ISimpleMarkerSymbol>(marker);
  const auto addPositive = [&](const wchar_t* name, double value) {
    if (value > 0) check(symbol.AddDoubleWithPrecision(name, value, 2));
  };
  check(symbol.AddText(L"type", L"qiroSMS"));
  check(symbol.AddText(L"style", styleName(kMarkers, told(simple, &ISimpleMarkerSymbol::get_Style))));
  writeColor(symbol, told(marker, &IMarkerSymbol::get_Color).get());
  check(symbol.AddDoubleWithPrecision(L"size", told(marker, &IMarkerSymbol::get_Size), 2));
  addPositive(L"angle", told(marker, &IMarkerSymbol::get_Angle));
  addPositive(L"xoffset", told(marker, &IMarkerSymbol::get_XOffset));
  addPositive(L"yoffset", told(marker, &IMarkerSymbol::get_YOffset));
  // An outline is written only for a simple marker that has its outline switched on.
  if (!told(simple, &ISimpleMarkerSymbol::get_Outline)) return;
  const auto outline = newObject();
  if (const auto color = told(simple, &ISimpleMarkerSymbol::get_OutlineColor))
    writeColor(*outline, color.get());
  check(outline->AddDoubleWithPrecision(L"width", told(simple, &ISimpleMarkerSymbol::get_OutlineSize), 2));
  check(symbol.AddObject(L"outline", outline.get()));
}

// Serves lines on their own and the outlines of fills. The colour is left out if the line has
// none, while type, style and width are written for every line.
void writeLine(IJSONObject& symbol, ILineSymbol* line) {
  const auto simple = query<ISimpleLineSymbol>(line);
  check(symbol.AddText(L"type", L"qiroSLS"));
  check(symbol.AddText(L"style", styleName(kLines, told(simple, &ISimpleLineSymbol::get_Style))));
  if (const auto color = told(line, &ILineSymbol::get_Color)) writeColor(symbol, color.get());
  check(symbol.AddDoubleWithPrecision(L"width", told(line, &ILineSymbol::get_Width), 2));
}

void writeFill(IJSONObject& symbol, IFillSymbol* fill) {
  const auto simple = query<ISimpleFillSymbol>(fill);
  check(symbol.AddText(L"type", L"qiroSFS"));
  check(symbol.AddText(L"style", styleName(kFills, told(simple, &ISimpleFillSymbol::get_Style))));
  if (const auto color = told(fill, &IFillSymbol::get_Color)) writeColor(symbol, color.get());
  // The outline is a full line symbol with its own type and style, nested in the fill.
  if (const auto line = told(fill, &IFillSymbol::get_Outline)) {
    const auto outline = newObject();
    writeLine(*outline, line.get());
    check(symbol.AddObject(L"outline", outline.get()));
  }
}

// Of other kinds of symbols clients know nothing.
void writeSymbol(IJSONObject& parent, const wchar_t* name, IUnknown* symbol) {
  // The symbol is filled before it is attached. For an unknown kind the function returns without
  // attaching it, so the parent lacks the property instead of holding an empty object.
  const auto written = newObject();
  if (const auto marker = query<IMarkerSymbol>(symbol))
    writeMarker(*written, marker.get());
  else if (const auto line = query<ILineSymbol>(symbol))
    writeLine(*written, line.get());
  else if (const auto fill = query<IFillSymbol>(symbol))
    writeFill(*written, fill.get());
  else
    return;
  check(parent.AddObject(name, written.get()));
}

// How the classes were found, and by which field their numbers are divided.
void writeClassification(IJSONObject& renderer, IUnknown* source) {
  const auto method = told(source, &IClassificationMethod::get_Method);
  const GUID id = guidOf(method.get());
  // If no id matches, the property is left out and the classes are written all the same.
  for (const auto& known : kMethods)
    if (known.id == id) check(renderer.AddText(L"classificationMethod", known.name));
  const auto normalization = query<INormalizationField>(source);
  const String field = told(normalization, &INormalizationField::get_NormalizationField);
  // The three normalization properties go together: without a field none of them is written.
  if (field.IsEmpty()) return;
  check(renderer.AddText(L"normalizationType", L"qiroNormalizeByField"));
  check(renderer.AddText(L"normalizationField", field));
  check(renderer.AddDouble(L"normalizationTotal",
                           told(normalization, &INormalizationField::get_NormalizationTotal)));
}

// What a class break and a unique value have in common, gathered first so that writeClass can
// write both alike.
struct ClassInfo {
  String label, description;
  ComPtr<ISymbol> symbol;
};
void writeClass(IJSONObject& written, const ClassInfo& info) {
  addFilled(written, L"label", info.label);
  addFilled(written, L"description", info.description);
  writeSymbol(written, L"symbol", info.symbol.get());
}

// Renderers of features and of cells count their classes from 0; those of cells also have the smallest value
// as break 0.
template <class Renderer>
ClassInfo classOf(Renderer* renderer, std::int32_t index) {
  // The two kinds of renderers share no interface here but have getters of the same names, which
  // is what the template relies on.
  return {told(renderer, &Renderer::get_Label, index), told(renderer, &Renderer::get_Description, index),
          told(renderer, &Renderer::get_Symbol, index)};
}

// `from` goes in as the lower end of this class and comes out as that of the next, so the classes
// have to be added in rising order. From a minimum of 0, breaks at 10 and 25 give the classes 0 to
// 10 and 10 to 25.
void addBreak(IJSONArray& classes, double& from, double to, const ClassInfo& info) {
  ComPtr<IJSONObject> written;
  check(classes.AddNewObject(written.out()));
  check(written->AddDouble(L"classMinValue", from));
  check(written->AddDouble(L"classMaxValue", to));
  writeClass(*written, info);
  from = to;
}

void writeClassBreaks(IJSONObject& written, IClassBreaksRenderer* renderer) {
  check(written.AddText(L"type", L"classBreaks"));
  check(written.AddText(L"field", told(renderer, &IClassBreaksRenderer::get_Field)));
  writeClassification(written, renderer);
  // The symbol of the first class also serves as the default symbol.
  writeSymbol(written, L"defaultSymbol", classOf(renderer, 0).symbol.get());
  writeSymbol(written, L"backgroundFillSymbol",
              told(renderer, &IClassBreaksRenderer::get_BackgroundSymbol).get());
  // For features the minimum is a value of its own, and break i is the upper end of class i.
  double from = told(renderer, &IClassBreaksRenderer::get_MinimumBreak);
  check(written.AddDouble(L"minValue", from));
  const auto classes = create<IJSONArray>(CLSID_JSONArray);
  const std::int32_t count = told(renderer, &IClassBreaksRenderer::get_BreakCount);
  for (std::int32_t i = 0; i < count; ++i)
    addBreak(*classes, from, told(renderer, &IClassBreaksRenderer::get_Break, i), classOf(renderer, i));
  check(written.AddArray(L"classBreakInfos", classes.get()));
}

void writeCellClasses(IJSONObject& written, IRasterClassifiedRenderer* renderer) {
  check(written.AddText(L"type", L"classBreaks"));
  check(written.AddText(L"field", told(renderer, &IRasterClassifiedRenderer::get_ClassField)));
  writeClassification(written, renderer);
  writeSymbol(written, L"defaultSymbol", classOf(renderer, 0).symbol.get());
  // For cells break 0 is the minimum. It is read here once, and the loop starts from it as the
  // lower end of the first class.
  double from = told(renderer, &IRasterClassifiedRenderer::get_Break, 0);
  check(written.AddDouble(L"minValue", from));
  const auto classes = create<IJSONArray>(CLSID_JSONArray);
  const std::int32_t count = told(renderer, &IRasterClassifiedRenderer::get_ClassCount);
  for (std::int32_t i = 0; i < count; ++i)
    addBreak(*classes, from, told(renderer, &IRasterClassifiedRenderer::get_Break, i + 1),
             classOf(renderer, i));
  check(written.AddArray(L"classBreakInfos", classes.get()));
}

// Adds the new object to the array first and fills it afterwards, as addBreak does.
void addValue(IJSONArray& values, const wchar_t* value, const ClassInfo& info) {
  ComPtr<IJSONObject> written;
  check(values.AddNewObject(written.out()));
  check(written->AddText(L"value", value));
  writeClass(*written, info);
}

void writeUniqueValues(IJSONObject& written, IUniqueValueRenderer* renderer) {
  using Renderer = IUniqueValueRenderer;
  check(written.AddText(L"type", L"uniqueValue"));
  // Only the first field is written.
  check(written.AddText(L"field1", told(renderer, &Renderer::get_Field, 0)));
  writeSymbol(written, L"defaultSymbol", told(renderer, &Renderer::get_DefaultSymbol).get());
  addFilled(written, L"defaultLabel", told(renderer, &Renderer::get_DefaultLabel));
  const auto values = create<IJSONArray>(CLSID_JSONArray);
  const std::int32_t count = told(renderer, &Renderer::get_ValueCount);
  for (std::int32_t i = 0; i < count; ++i) {
    const String value = told(renderer, &Renderer::get_Value, i);
    // Label, description and symbol are asked for by the value itself, not by its index.
    addValue(*values, value,
             {told(renderer, &Renderer::get_Label, value), told(renderer, &Renderer::get_Description, value),
              told(renderer, &Renderer::get_Symbol, value)});
  }
  check(written.AddArray(L"uniqueValueInfos", values.get()));
}

// Cell values lie two levels down, in classes under headings, and are written as one flat list in
// that order. The headings themselves do not appear in the JSON.
void writeCellValues(IJSONObject& written, IRasterUniqueValueRenderer* renderer) {
  using Renderer = IRasterUniqueValueRenderer;
  check(written.AddText(L"type", L"uniqueValue"));
  check(written.AddText(L"field1", told(renderer, &Renderer::get_Field)));
  writeSymbol(written, L"defaultSymbol", told(renderer, &Renderer::get_DefaultSymbol).get());
  addFilled(written, L"defaultLabel", told(renderer, &Renderer::get_DefaultLabel));
  const auto values = create<IJSONArray>(CLSID_JSONArray);
  const std::int32_t headings = told(renderer, &Renderer::get_HeadingCount);
  for (std::int32_t heading = 0; heading < headings; ++heading) {
    const std::int32_t classes = told(renderer, &Renderer::get_ClassCount, heading);
    for (std::int32_t at = 0; at < classes; ++at) {
      // Read once for each class and repeated for each of its values: a class with the values 3, 4
      // and 5 becomes three entries with the same label and symbol.
      const ClassInfo info{told(renderer, &Renderer::get_Label, heading, at),
                           told(renderer, &Renderer::get_Description, heading, at),
                           told(renderer, &Renderer::get_Symbol, heading, at)};
      const std::int32_t count = told(renderer, &Renderer::get_ValueCount, heading, at);
      for (std::int32_t i = 0; i < count; ++i) {
        Variant value;
        // The value comes as a variant and is written as text, whatever its type in the raster.
        check(renderer->get_Value(heading, at, i, value.out()));
        addValue(*values, value.text(), info);
      }
    }
  }
  check(written.AddArray(L"uniqueValueInfos", values.get()));
}

void writeSimple(IJSONObject& written, ISimpleRenderer* renderer) {
  check(written.AddText(L"type", L"simple"));
  writeSymbol(written, L"symbol", told(renderer, &ISimpleRenderer::get_Symbol).get());
  // Label and description appear only if they are filled, as for the classes.
  addFilled(written, L"label", told(renderer, &ISimpleRenderer::get_Label));
  addFilled(written, L"description", told(renderer, &ISimpleRenderer::get_Description));
}

// False for a renderer that clients do not know.
bool writeRenderer(IJSONObject& written, IUnknown* renderer) {
  // The first interface that the renderer offers decides, and just one writer runs. When the
  // answer is false no writer has run, so `written` is still empty.
  if (const auto simple = query<ISimpleRenderer>(renderer))
    writeSimple(written, simple.get());
  else if (const auto values = query<IUniqueValueRenderer>(renderer))
    writeUniqueValues(written, values.get());
  else if (const auto breaks = query<IClassBreaksRenderer>(renderer))
    writeClassBreaks(written, breaks.get());
  else if (const auto cellValues = query<IRasterUniqueValueRenderer>(renderer))
    writeCellValues(written, cellValues.get());
  else if (const auto cellClasses = query<IRasterClassifiedRenderer>(renderer))
    writeCellClasses(written, cellClasses.get());
  else
    return false;
  return true;
}

// Takes the renderer from a feature layer, a raster layer or a drawing description, tried in this
// order. Each has its own renderer type, so the result is brought to IUnknown for writeRenderer to
// query again.
ComPtr<IUnknown> rendererOf(IUnknown* source) {
  if (const auto features = query<IGeoFeatureLayer>(source))
    return query<IUnknown>(told(features, &IGeoFeatureLayer::get_Renderer));
  if (const auto raster = query<IRasterLayer>(source))
    return query<IUnknown>(told(raster, &IRasterLayer::get_Renderer));
  return told(source, &ILayerDrawingDescription::get_Renderer);
}

}  // namespace

// The source may be a layer, a drawing description, or a value that holds a description. S_FALSE
// with a null `drawingInfo` means that there is no renderer, or none that clients know.
HRESULT GetLayerDrawingInfo(IUnknown* source, IJSONObject** drawingInfo) {
  if (!drawingInfo) return E_POINTER;
  *drawingInfo = nullptr;
  // Failed checks and objects that cannot be made are thrown by the writers; `answer` turns them
  // into the returned result, so no exception crosses the interface.
  return answer([&]() -> HRESULT {
    ComPtr<IUnknown> drawn(source);
    // A value is replaced by the description it holds; anything else is used as it came.
    if (const auto value = query<IGPLayerDescription>(source))
      drawn = query<IUnknown>(told(value, &IGPLayerDescription::get_DrawingDescription));
    const auto own = rendererOf(drawn.get());
    const auto renderer = newObject(), info = newObject();
    // Both objects are made beforehand, but the renderer is attached only once it is fully
    // written, so a half-written one is not handed out.
    if (!own || !writeRenderer(*renderer, own.get())) return S_FALSE;
    check(info->AddObject(L"renderer", renderer.get()));
    // Transparency is written only for renderers of features, and only when what is drawn offers
    // layer effects. The effects are asked of the layer or description, not of the renderer.
    const auto effects = query<IFeatureRenderer>(own) ? query<ILayerEffects>(drawn) : nullptr;
    if (effects) check(info->AddLong(L"transparency", told(effects, &ILayerEffects::get_Transparency)));
    // The caller gets a reference of its own and has to release it.
    return info.copyTo(drawingInfo);
  });
}

}  // namespace qiro::GPServerUtil
