// Questions about parameter values that the parts of the raster tool base share.
#pragma once

#include "platform/geodatabase/dataelement.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/rastersupport.h"
#include "platform/gp/valuetext.h"
#include "platform/text/bstring.h"
#include "platform/text/filesystempath.h"

namespace qiro::rastertools {

template <class T>
bool isFilled(const ComPtr<T>& value) {
  return isFilled(query<IGPValue>(value).get());
}

inline String pathOf(IDataElement* element) {
  BString path;
  if (element) element->get_CatalogPath(path.out());
  return path.c_str();
}

// The layer that a value is, or wraps; null for none.
template <class Layer = IGPLayer>
ComPtr<Layer> layerOf(IUnknown* value) {
  ComPtr<IGPValue> inner;
  if (const auto wrapper = query<IGPWrappedValue>(value)) wrapper->get_Value(inner.out());
  return inner ? query<Layer>(inner) : query<Layer>(value);
}

// A number as data: a raster of that value. Null for anything else.
ComPtr<IGPValue> constantOf(IUnknown* value);

inline bool isOneOf(const String& name, std::initializer_list<const wchar_t*> names) {
  for (const wchar_t* const one : names) {
    if (name.CompareNoCase(one) == 0) return true;
  }
  return false;
}

// The format that a file's extension stands for; a failure and "GRID" for one that is no raster's.
HRESULT formatOfFile(const String& path, BString& format);
String pathOfWorkspace(IDEWorkspace* element);
// The workspace of a name that is one, or names a dataset in one; null for others.
ComPtr<IWorkspaceName> workspaceNameOf(IName* name);

}  // namespace qiro::rastertools
