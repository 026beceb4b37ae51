/*
 * Finds out how the result of a tool is to be drawn and attaches that to the result as a drawing
 * description. The look comes from the layer of the service's map that is called like the
 * parameter, or else from the tool itself; it is then judged for its fit to other data and
 * converted from a layer to a description. The SetLayerDrawingDescription functions return S_OK
 * even when no description could be made, so a missing look does not fail a job.
 */
#include "qiro/server/drawing.h"

#include "platform/carto/layerkinds.h"
#include "platform/com/classid.h"
#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/utilities.h"
#include "platform/text/bstring.h"
#include "platform/text/told.h"

namespace qiro::GPServerUtil {
namespace {

// What the parameter's layer is called in the service's map.
String layerNameOf(IGPParameter* parameter) {
  ComPtr<IGPValue> value;
  BString name;
  parameter->get_Value(value.out());
  const auto layer = query<IGPLayer>(value);
  // A value that is no layer, or that gives no name, is looked up by the display name of its
  // parameter.
  if (!layer || FAILED(layer->get_NameString(name.out())))
    return told(parameter, &IGPParameter::get_DisplayName);
  return GPCatalogPath(name.c_str()).GetFile();
}

bool hasMethod(IUnknown* renderer) { return told(renderer, &IClassificationMethod::get_Method) != nullptr; }

// Unique values suit other data only if they draw on no style, and class breaks only if they carry
// a classification method. Any other renderer of features gives false.
bool suitsOtherFeatures(IFeatureRenderer* renderer) {
  if (const auto values = query<IUniqueValueRenderer>(renderer)) {
    VARIANT_BOOL usesStyle = VARIANT_FALSE;
    BString style;
    values->get_UsesStyle(&usesStyle), values->get_LookupStyle(style.out());
    return !usesStyle && style.IsEmpty();
  }
  return query<IClassBreaksRenderer>(renderer) && hasMethod(renderer);
}

// For cells, unique values suit unless they use a colormap, classes need a classification method,
// and a stretched renderer suits as it is. Other renderers do not.
bool suitsOtherCells(IRasterRenderer* renderer) {
  if (const auto values = query<IRasterUniqueValueRenderer>(renderer)) {
    return !told(values, &IRasterUniqueValueRenderer::get_UsesColormap);
  }
  if (query<IRasterClassifiedRenderer>(renderer)) return hasMethod(renderer);
  return static_cast<bool>(query<IRasterStretchedRenderer>(renderer));
}

// Gives null when there is no layer or no converter, or when the conversion yields nothing;
// callers have to test for it.
ComPtr<ILayerDrawingDescription> drawingOf(ILayer* layer) {
  const auto converter = create<ILayerDrawingConverter>(CLSID_LayerDrawingDescriptionConverter);
  ComPtr<ILayerDrawingDescription> drawing;
  if (converter && layer) converter->Convert(layer, drawing.out());
  return drawing;
}

}  // namespace

// Looks only at the direct children and takes the first whose name matches without regard to case.
// No match is S_OK with a null `layer`, so callers must test the pointer and not only the result.
HRESULT FindChildLayer(ICompositeLayer* group, const wchar_t* name, ILayer** layer) {
  if (!layer) return E_POINTER;
  *layer = nullptr;
  const String wanted(name);
  std::int32_t count = 0;
  if (group) group->get_Count(&count);  // a layer that cannot be read is not the one
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<ILayer> child;
    BString own;
    if (FAILED(group->get_Layer(i, child.out())) || !child || FAILED(child->get_Name(own.out()))) continue;
    if (wanted.CompareNoCase(own) == 0) return child.copyTo(layer);
  }
  return S_OK;
}

HRESULT GetRenderer(IGPTool* tool, IGPParameter* parameter, IGPValue* value, ICompositeLayer* group,
                    IUnknown** symbology) {
  if (!symbology) return E_POINTER;
  *symbology = nullptr;
  // A value that is itself a layer skips the map and goes straight to the tool.
  if (!query<IGPLayer>(value) && group && parameter) {
    ComPtr<ILayer> child;
    RETURN_IF_FAILED(FindChildLayer(group, layerNameOf(parameter), child.out()));
    // What is handed out here is the whole layer of the map and not just its renderer;
    // UpdateRenderer and the overloads below count on that.
    if (child) return child.copyTo(symbology);
  }
  const KeptError quiet;  // a result without its colours is one all the same
  if (tool && parameter) tool->GetRenderer(parameter, symbology);
  return S_OK;
}

// Judges only, and changes nothing: S_OK lets the symbology be used for the value, S_FALSE does
// not. A value that is a layer passes even without symbology.
HRESULT UpdateRenderer(IGPValue* value, IUnknown* symbology) {
  if (query<IGPLayer>(value)) return S_OK;
  if (!symbology) return S_FALSE;
  if (const auto layer = query<IGeoFeatureLayer>(symbology)) {
    ComPtr<IFeatureRenderer> renderer;
    layer->get_Renderer(renderer.out());
    return suitsOtherFeatures(renderer.get()) ? S_OK : S_FALSE;
  }
  if (const auto layer = query<IRasterLayer>(symbology))
    return suitsOtherCells(told(layer, &IRasterLayer::get_Renderer).get()) ? S_OK : S_FALSE;
  // Symbology that is neither a feature layer nor a raster layer is accepted unseen.
  return S_OK;
}

HRESULT SetLayerDrawingDescription(IGPLayerDescription* holder, ILayer* layer) {
  const auto drawing = drawingOf(layer);
  if (holder && drawing) holder->putref_DrawingDescription(drawing.get());
  return S_OK;
}

HRESULT SetLayerDrawingDescription(IGPValue* value, IGPTool* tool, IGPParameter* parameter,
                                   ICompositeLayer* group) {
  const auto holder = query<IGPLayerDescription>(value);
  if (!holder || !tool || !parameter) return S_OK;
  ComPtr<IUnknown> symbology;
  // With null for the value, GetRenderer looks in the map first whenever there is a group.
  GetRenderer(tool, parameter, nullptr, group, symbology.out());
  // Symbology that is no layer becomes null here, and the value keeps the description it had.
  return SetLayerDrawingDescription(holder.get(), query<ILayer>(symbology).get());
}

HRESULT SetLayerDrawingDescription(IGPValue* result, IGPTool* tool, IGPParameter* parameter,
                                   ICompositeLayer* group, IGPValue* source) {
  const auto holder = query<IGPLayerDescription>(result);
  if (!holder || !tool || !parameter || !source) return S_OK;
  ComPtr<IUnknown> symbology;
  ComPtr<ILayer> layer;
  GetRenderer(tool, parameter, source, group, symbology.out());
  // S_FALSE ends here too, which leaves the result without a new description.
  if (UpdateRenderer(source, symbology.get()) != S_OK) return S_OK;
  // A layer is made from the source's own data with the symbology found, so the description is
  // taken from that data and not from the layer in the map.
  if (const auto maps = create<IGPUtilitiesMap>(CLSID_GPUtilities))
    maps->MakeLayer(source, told(parameter, &IGPParameter::get_DisplayName), symbology.get(), layer.out());
  return SetLayerDrawingDescription(holder.get(), layer.get());
}

HRESULT SetLayerDrawingDescription(IGPValue* value, IGPParameterInfo* info) {
  const auto holder = query<IGPLayerDescription>(value);
  ComPtr<ILayerDrawingDescription> drawing;
  ComPtr<IGPValue> described;
  // Only a value that has no description yet is filled. Past this line `drawing` is null and can
  // take the one from the parameter's value.
  if (!holder || !info || FAILED(holder->get_DrawingDescription(drawing.out())) || drawing) return S_OK;
  info->get_Value(described.out());
  const auto source = query<IGPLayerDescription>(described);
  if (source && SUCCEEDED(source->get_DrawingDescription(drawing.out())))
    holder->putref_DrawingDescription(drawing.get());
  return S_OK;
}

HRESULT GetLayerDrawingDescriptions(ICompositeLayer* group, IGPToolInfo* toolInfo) {
  ComPtr<IArray> infos;
  if (!group || !toolInfo || FAILED(toolInfo->get_ParameterInfo(infos.out()))) return S_OK;
  for (const auto& info : elementsOf<IGPParameterInfo>(infos)) {
    ComPtr<IGPValue> value;
    ComPtr<ILayer> child;
    BString name;
    if (!info || FAILED(info->get_Value(value.out())) || FAILED(info->get_DisplayName(name.out()))) continue;
    const auto holder = query<IGPLayerDescription>(value);
    // FindChildLayer succeeds without a match, hence the separate test of `child`.
    if (!holder || FAILED(FindChildLayer(group, name, child.out())) || !child) continue;
    return SetLayerDrawingDescription(holder.get(), child.get());
  }
  return S_OK;
}

}  // namespace qiro::GPServerUtil
