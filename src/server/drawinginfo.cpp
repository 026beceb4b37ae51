// Renderers and symbols as the JSON that clients of the web draw by.
#include <tuple>
#include <type_traits>

#include "platform/carto/layerkinds.h"
#include "platform/com/classid.h"
#include "platform/com/createinstance.h"
#include "platform/text/variantvalue.h"
#include "qiro/server/drawing.h"

namespace qiro::GPServerUtil {
namespace {

template <std::size_t N>
const wchar_t* styleName(const wchar_t* const (&names)[N], std::int32_t style) {
  return style >= 0 && static_cast<std::size_t>(style) < N ? names[style] : names[0];
}
constexpr const wchar_t* kMarkers[] = {L"qiroSMSCircle", L"qiroSMSSquare", L"qiroSMSCross", L"qiroSMSX",
                                       L"qiroSMSDiamond"};
constexpr const wchar_t* kLines[] = {L"qiroSLSSolid", L"qiroSLSDash", L"qiroSLSDot", L"qiroSLSSolid",
                                     L"qiroSLSDashDotDot"};
constexpr const wchar_t* kFills[] = {
    L"qiroSFSSolid",           L"qiroSFSHollow",           L"qiroSFSHorizontal", L"qiroSFSVertical",
    L"qiroSFSForwardDiagonal", L"qiroSFSBackwardDiagonal", L"qiroSFSCross",      L"qiroSFSDiagonalCross"};

constexpr struct {
  CLSID id;
  const wchar_t* name;
} kMethods[] = {{CLSID_Quantile, L"qiroClassifyQuantile"},
                {CLSID_NaturalBreaks, L"qiroClassifyNaturalBreaks"},
                {CLSID_NaturalBreaksOld, L"qiroClassifyNaturalBreaks"},
                {CLSID_GeometricalInterval, L"qiroClassifyGeometricalInterval"},
                {CLSID_StandardDeviation, L"qiroClassifyStandardDeviation"},
                {CLSID_EqualInterval, L"qiroClassifyEqualInterval"}};

// What a getter hands out: its last argument points to it.
template <class... Arguments>
using Answer =
    std::remove_pointer_t<std::tuple_element_t<sizeof...(Arguments) - 1, std::tuple<Arguments...>>>;

// A property that an object tells, or nothing: numbers, objects and texts.
template <class Object, class... Arguments, class... Place>
Answer<Arguments...> told(Object* object, HRESULT (Object::*get)(Arguments...), Place... place) {
  Answer<Arguments...> value{};
  if (object) (object->*get)(place..., &value);
  return value;
}
template <class Object, class... Arguments, class... Place>
auto held(Object* object, HRESULT (Object::*get)(Arguments...), Place... place) {
  ComPtr<std::remove_pointer_t<Answer<Arguments...>>> value;
  if (object) (object->*get)(place..., value.out());
  return value;
}
template <class Object, class... Arguments, class... Place>
BString text(Object* object, HRESULT (Object::*get)(Arguments...), Place... place) {
  BString value;
  if (object) (object->*get)(place..., value.out());
  return value;
}

ComPtr<IJSONObject> newObject() {
  const auto object = create<IJSONObject>(CLSID_JSONObject);
  if (!object) throw E_FAIL;
  return object;
}
void addFilled(IJSONObject& object, const wchar_t* name, const BString& value) {
  if (!value.IsEmpty()) check(object.AddText(name, value));
}

void writeColor(IJSONObject& parent, const wchar_t* name, IColor* color) {
  const auto parts = create<IJSONArray>(CLSID_JSONArray);
  const std::uint32_t rgb = told(color, &IColor::get_RGB);
  for (const std::uint32_t part : {rgb & 0xFF, rgb >> 8 & 0xFF, rgb >> 16 & 0xFF, 0xFFU})
    check(parts->AddLong(static_cast<std::int32_t>(part)));
  check(parent.AddArray(name, parts.get()));
}

void writeMarker(IJSONObject& symbol, IMarkerSymbol* marker) {
  const auto simple = query<ISimpleMarkerSymbol>(marker);
  const auto addPositive = [&](const wchar_t* name, double value) {
    if (value > 0) check(symbol.AddDoubleWithPrecision(name, value, 2));
  };
  check(symbol.AddText(L"type", L"qiroSMS"));
  check(symbol.AddText(L"style", styleName(kMarkers, told(simple.get(), &ISimpleMarkerSymbol::get_Style))));
  writeColor(symbol, L"color", held(marker, &IMarkerSymbol::get_Color).get());
  check(symbol.AddDoubleWithPrecision(L"size", told(marker, &IMarkerSymbol::get_Size), 2));
  addPositive(L"angle", told(marker, &IMarkerSymbol::get_Angle));
  addPositive(L"xoffset", told(marker, &IMarkerSymbol::get_XOffset));
  addPositive(L"yoffset", told(marker, &IMarkerSymbol::get_YOffset));
  if (!told(simple.get(), &ISimpleMarkerSymbol::get_Outline)) return;
  const auto outline = newObject();
  if (const auto color = held(simple.get(), &ISimpleMarkerSymbol::get_OutlineColor))
    writeColor(*outline, L"color", color.get());
  check(outline->AddDoubleWithPrecision(L"width", told(simple.get(), &ISimpleMarkerSymbol::get_OutlineSize),
                                        2));
  check(symbol.AddObject(L"outline", outline.get()));
}

void writeLine(IJSONObject& symbol, ILineSymbol* line) {
  const auto simple = query<ISimpleLineSymbol>(line);
  check(symbol.AddText(L"type", L"qiroSLS"));
  check(symbol.AddText(L"style", styleName(kLines, told(simple.get(), &ISimpleLineSymbol::get_Style))));
  if (const auto color = held(line, &ILineSymbol::get_Color)) writeColor(symbol, L"color", color.get());
  check(symbol.AddDoubleWithPrecision(L"width", told(line, &ILineSymbol::get_Width), 2));
}

void writeFill(IJSONObject& symbol, IFillSymbol* fill) {
  const auto simple = query<ISimpleFillSymbol>(fill);
  check(symbol.AddText(L"type", L"qiroSFS"));
  check(symbol.AddText(L"style", styleName(kFills, told(simple.get(), &ISimpleFillSymbol::get_Style))));
  if (const auto color = held(fill, &IFillSymbol::get_Color)) writeColor(symbol, L"color", color.get());
  if (const auto line = held(fill, &IFillSymbol::get_Outline)) {
    const auto outline = newObject();
    writeLine(*outline, line.get());
    check(symbol.AddObject(L"outline", outline.get()));
  }
}

// Of other kinds of symbols clients know nothing.
void writeSymbol(IJSONObject& parent, const wchar_t* name, IUnknown* symbol) {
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
  const auto method = held(query<IClassificationMethod>(source).get(), &IClassificationMethod::get_Method);
  const GUID id = guidOf(method.get());
  for (const auto& known : kMethods)
    if (known.id == id) check(renderer.AddText(L"classificationMethod", known.name));
  const auto normalization = query<INormalizationField>(source);
  const BString field = text(normalization.get(), &INormalizationField::get_NormalizationField);
  if (field.IsEmpty()) return;
  check(renderer.AddText(L"normalizationType", L"qiroNormalizeByField"));
  check(renderer.AddText(L"normalizationField", field));
  check(renderer.AddDouble(L"normalizationTotal",
                           told(normalization.get(), &INormalizationField::get_NormalizationTotal)));
}

struct ClassInfo {
  BString label, description;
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
  return {text(renderer, &Renderer::get_Label, index), text(renderer, &Renderer::get_Description, index),
          held(renderer, &Renderer::get_Symbol, index)};
}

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
  check(written.AddText(L"field", text(renderer, &IClassBreaksRenderer::get_Field)));
  writeClassification(written, renderer);
  writeSymbol(written, L"defaultSymbol", classOf(renderer, 0).symbol.get());
  writeSymbol(written, L"backgroundFillSymbol",
              held(renderer, &IClassBreaksRenderer::get_BackgroundSymbol).get());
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
  check(written.AddText(L"field", text(renderer, &IRasterClassifiedRenderer::get_ClassField)));
  writeClassification(written, renderer);
  writeSymbol(written, L"defaultSymbol", classOf(renderer, 0).symbol.get());
  double from = told(renderer, &IRasterClassifiedRenderer::get_Break, 0);
  check(written.AddDouble(L"minValue", from));
  const auto classes = create<IJSONArray>(CLSID_JSONArray);
  const std::int32_t count = told(renderer, &IRasterClassifiedRenderer::get_ClassCount);
  for (std::int32_t i = 0; i < count; ++i)
    addBreak(*classes, from, told(renderer, &IRasterClassifiedRenderer::get_Break, i + 1),
             classOf(renderer, i));
  check(written.AddArray(L"classBreakInfos", classes.get()));
}

void addValue(IJSONArray& values, const wchar_t* value, const ClassInfo& info) {
  ComPtr<IJSONObject> written;
  check(values.AddNewObject(written.out()));
  check(written->AddText(L"value", value));
  writeClass(*written, info);
}

void writeUniqueValues(IJSONObject& written, IUniqueValueRenderer* renderer) {
  using Renderer = IUniqueValueRenderer;
  check(written.AddText(L"type", L"uniqueValue"));
  check(written.AddText(L"field1", text(renderer, &Renderer::get_Field, 0)));
  writeSymbol(written, L"defaultSymbol", held(renderer, &Renderer::get_DefaultSymbol).get());
  addFilled(written, L"defaultLabel", text(renderer, &Renderer::get_DefaultLabel));
  const auto values = create<IJSONArray>(CLSID_JSONArray);
  const std::int32_t count = told(renderer, &Renderer::get_ValueCount);
  for (std::int32_t i = 0; i < count; ++i) {
    const BString value = text(renderer, &Renderer::get_Value, i);
    addValue(*values, value,
             {text(renderer, &Renderer::get_Label, value.c_str()),
              text(renderer, &Renderer::get_Description, value.c_str()),
              held(renderer, &Renderer::get_Symbol, value.c_str())});
  }
  check(written.AddArray(L"uniqueValueInfos", values.get()));
}

void writeCellValues(IJSONObject& written, IRasterUniqueValueRenderer* renderer) {
  using Renderer = IRasterUniqueValueRenderer;
  check(written.AddText(L"type", L"uniqueValue"));
  check(written.AddText(L"field1", text(renderer, &Renderer::get_Field)));
  writeSymbol(written, L"defaultSymbol", held(renderer, &Renderer::get_DefaultSymbol).get());
  addFilled(written, L"defaultLabel", text(renderer, &Renderer::get_DefaultLabel));
  const auto values = create<IJSONArray>(CLSID_JSONArray);
  const std::int32_t headings = told(renderer, &Renderer::get_HeadingCount);
  for (std::int32_t heading = 0; heading < headings; ++heading) {
    const std::int32_t classes = told(renderer, &Renderer::get_ClassCount, heading);
    for (std::int32_t at = 0; at < classes; ++at) {
      const ClassInfo info{text(renderer, &Renderer::get_Label, heading, at),
                           text(renderer, &Renderer::get_Description, heading, at),
                           held(renderer, &Renderer::get_Symbol, heading, at)};
      const std::int32_t count = told(renderer, &Renderer::get_ValueCount, heading, at);
      for (std::int32_t i = 0; i < count; ++i) {
        Variant value;
        check(renderer->get_Value(heading, at, i, value.out()));
        addValue(*values, value.text(), info);
      }
    }
  }
  check(written.AddArray(L"uniqueValueInfos", values.get()));
}

void writeSimple(IJSONObject& written, ISimpleRenderer* renderer) {
  check(written.AddText(L"type", L"simple"));
  writeSymbol(written, L"symbol", held(renderer, &ISimpleRenderer::get_Symbol).get());
  addFilled(written, L"label", text(renderer, &ISimpleRenderer::get_Label));
  addFilled(written, L"description", text(renderer, &ISimpleRenderer::get_Description));
}

// False for a renderer that clients do not know.
bool writeRenderer(IJSONObject& written, IUnknown* renderer) {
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

ComPtr<IUnknown> rendererOf(IUnknown* source) {
  if (const auto features = query<IGeoFeatureLayer>(source))
    return query<IUnknown>(held(features.get(), &IGeoFeatureLayer::get_Renderer));
  if (const auto raster = query<IRasterLayer>(source))
    return query<IUnknown>(held(raster.get(), &IRasterLayer::get_Renderer));
  return held(query<ILayerDrawingDescription>(source).get(), &ILayerDrawingDescription::get_Renderer);
}

}  // namespace

HRESULT GetLayerDrawingInfo(IUnknown* source, IJSONObject** drawingInfo) {
  if (!drawingInfo) return E_POINTER;
  *drawingInfo = nullptr;
  return answer([&]() -> HRESULT {
    ComPtr<IUnknown> drawn(source);
    if (const auto value = query<IGPLayerDescription>(source))
      drawn = query<IUnknown>(held(value.get(), &IGPLayerDescription::get_DrawingDescription));
    const auto own = rendererOf(drawn.get());
    const auto renderer = newObject(), info = newObject();
    if (!own || !writeRenderer(*renderer, own.get())) return S_FALSE;
    check(info->AddObject(L"renderer", renderer.get()));
    const auto effects = query<IFeatureRenderer>(own) ? query<ILayerEffects>(drawn) : nullptr;
    if (effects) check(info->AddLong(L"transparency", told(effects.get(), &ILayerEffects::get_Transparency)));
    return info.copyTo(drawingInfo);
  });
}

}  // namespace qiro::GPServerUtil
