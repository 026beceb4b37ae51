// Representations: drawing rules that are kept with a feature class, and each feature's exceptions.
#pragma once

#include "platform/com/variant.h"

namespace qiro {

struct IEnumDatasetName;
struct IFeature;
struct IFeatureClass;

struct IRepresentation : IUnknown {
  static constexpr GUID iid = "{1F084831-D76C-4A44-AF7A-4A4F2D028BF6}"_guid;
  virtual HRESULT RemoveShapeOverride() = 0;
  virtual HRESULT UpdateFeature(IFeature* feature) = 0;  // into the feature's fields; it is not stored
};

// Answers IDataset too.
struct IRepresentationClass : IUnknown {
  static constexpr GUID iid = "{52E5EA29-01EE-4AEC-A992-E788925709A1}"_guid;
  virtual HRESULT get_RuleIDFieldIndex(std::int32_t* index) = 0;    // in the feature class; -1 for none
  virtual HRESULT get_OverrideFieldIndex(std::int32_t* index) = 0;  // the same
  virtual HRESULT get_FeatureClass(IFeatureClass** featureClass) = 0;
  virtual HRESULT get_Rules(IUnknown** rules) = 0;                   // answers IClone
  virtual HRESULT get_GraphicAttributes(IUnknown** attributes) = 0;  // answers IClone
  virtual HRESULT get_RequireShapeOverride(VARIANT_BOOL* require) = 0;
  virtual HRESULT GetRepresentation(IFeature* feature, IUnknown* mapContext,
                                    IRepresentation** representation) = 0;
};

struct IRepresentationClassName : IUnknown {
  static constexpr GUID iid = "{61AF1C61-388D-46F4-B599-EEBA19262317}"_guid;
  virtual HRESULT get_RuleIDFieldName(BSTR* name) = 0;
  virtual HRESULT get_OverrideFieldName(BSTR* name) = 0;
};

// An extension of workspaces, found by its class id.
struct IRepresentationWorkspaceExtension : IUnknown {
  static constexpr GUID iid = "{AA388A1E-18E0-42E9-B5B6-52504FCEFAC7}"_guid;
  virtual HRESULT get_HasRepresentations(IFeatureClass* featureClass, VARIANT_BOOL* has) = 0;
  virtual HRESULT get_RepresentationClassNames(IFeatureClass* featureClass, IEnumDatasetName** names) = 0;
  virtual HRESULT CreateRepresentationClass(IFeatureClass* featureClass, const wchar_t* name,
                                            const wchar_t* ruleIdField, const wchar_t* overrideField,
                                            VARIANT_BOOL requireShapeOverride, IUnknown* rules,
                                            IUnknown* graphicAttributes, IRepresentationClass** made) = 0;
};
inline constexpr CLSID CLSID_RepresentationWorkspaceExtension = "{7C0BBB3E-99A4-415B-8CB3-96840339E3F4}"_guid;

// Free names for the representation classes of an output.
struct IRepresentationNaming : IUnknown {
  static constexpr GUID iid = "{87534F60-5104-4AC2-9231-8D3C28CD2B99}"_guid;
  virtual HRESULT putref_FeatureClass(IFeatureClass* featureClass) = 0;
  virtual HRESULT get_OutputName(const wchar_t* name, BSTR* outputName) = 0;
};
inline constexpr CLSID CLSID_RepresentationNaming = "{DA17D815-E997-44F4-87A5-EB2E5CE32C35}"_guid;

}  // namespace qiro
