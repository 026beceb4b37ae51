// How results of tools are drawn: as the layers of the service's map that have their names, else as the tool
// says. A drawing travels with its value, and clients of the web get it as JSON.
#pragma once

#include "platform/carto/renderer.h"
#include "platform/gp/servicevalues.h"
#include "platform/gp/toolbox.h"
#include "platform/json/json.h"

namespace qiro {

struct ICompositeLayer;

namespace GPServerUtil {

// The first child with the name, whatever its letter case; null for none.
HRESULT FindChildLayer(ICompositeLayer* group, const wchar_t* name, ILayer** layer);
// What a parameter's values are drawn like: a layer of the group, or what the tool answers; may be null.
HRESULT GetRenderer(IGPTool* tool, IGPParameter* parameter, IGPValue* value, ICompositeLayer* group,
                    IUnknown** symbology);
// S_FALSE for a drawing that suits its own data alone.
HRESULT UpdateRenderer(IGPValue* value, IUnknown* symbology);

// They leave the value without a drawing where there is none that fits.
HRESULT SetLayerDrawingDescription(IGPLayerDescription* holder, ILayer* layer);
HRESULT SetLayerDrawingDescription(IGPValue* value, IGPTool* tool, IGPParameter* parameter,
                                   ICompositeLayer* group);
HRESULT SetLayerDrawingDescription(IGPValue* result, IGPTool* tool, IGPParameter* parameter,
                                   ICompositeLayer* group, IGPValue* source);
HRESULT SetLayerDrawingDescription(IGPValue* value, IGPParameterInfo* info);
HRESULT GetLayerDrawingDescriptions(ICompositeLayer* group, IGPToolInfo* toolInfo);

// Of a layer, a drawing, or a value that carries one: renderer, symbols, transparency. S_FALSE and null for
// renderers that clients do not know.
HRESULT GetLayerDrawingInfo(IUnknown* source, IJSONObject** drawingInfo);

}  // namespace GPServerUtil
}  // namespace qiro
