// Services that turn maps and layers into files for others: packages, KML, map service definitions.
#pragma once

#include "platform/com/array.h"
#include "platform/com/propertyset.h"

namespace qiro {

struct ILayer;
struct IMap;
struct IMapDocument;
struct ISpatialFilter;

struct ILayerPackager : IUnknown {
  static constexpr GUID iid = "{2B588B2E-1364-4BD5-8189-B6C85A366D7C}"_guid;
  // Options: Extent, SaveToUlvo, IncludeAllData, ApplyExtentPLDOnly, SchemaOnly, ConfigKeyword, Versions.
  virtual HRESULT Package(IArray* layers, const wchar_t* path, IPropertySet* options, IUnknown* tracker) = 0;
};
inline constexpr CLSID CLSID_LayerPackager = "{2C3EFF46-34FF-4868-A107-BC29B3128C43}"_guid;

struct ILayerToKmlConverter : IUnknown {
  static constexpr GUID iid = "{7D0D7D2B-56F5-40C0-B9E4-9EA75974EFB2}"_guid;
  virtual HRESULT Convert(ILayer* layer, ISpatialFilter* extent, IPropertySet* options,
                          const wchar_t* path) = 0;  // ".kmz"
};
inline constexpr CLSID CLSID_LayerToKmlConverter = "{0BBA96B3-0121-44E4-898B-F46A7A22F921}"_guid;

// Writes the definition of a map service (".msd").
struct IMapServiceDefinitionWriter : IUnknown {
  static constexpr GUID iid = "{A52A6469-8F00-49B1-AA30-A9407C6E3494}"_guid;
  virtual HRESULT putref_Document(IMapDocument* document) = 0;
  virtual HRESULT SetAntialiasingOptions(std::int32_t lines, std::int32_t text) = 0;
  virtual HRESULT Convert(IArray** results) = 0;  // `results` may be null
  virtual HRESULT SaveAsMSD(const wchar_t* path, VARIANT_BOOL relativePaths, VARIANT_BOOL optimised) = 0;
  virtual HRESULT CreateMSDFile(IMap* map, const wchar_t* path) = 0;
};
inline constexpr CLSID CLSID_MapServiceDefinitionWriter = "{4AEC8E1B-B3E9-4503-BAA2-C12C80394875}"_guid;

}  // namespace qiro
