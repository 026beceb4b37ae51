// Classes with a behaviour of their own: annotation, dimensions, representations.
#pragma once

#include "platform/geodatabase/table.h"

namespace qiro {

// Told to a new class extension before anything is asked of it.
struct IClassExtension : IUnknown {
  static constexpr GUID iid = "{6FDC37F1-E950-4B05-BD8C-5DA8682EE39E}"_guid;
  virtual HRESULT putref_Class(IClass* featureClass) = 0;
};

// What a class extension of annotation knows about its class.
struct IAnnotationClassExtension : IUnknown {
  static constexpr GUID iid = "{129B8BF2-5D9D-45AE-864C-876F930A8CFB}"_guid;
  virtual HRESULT get_AnnotationClasses(IUnknown** classes) = 0;  // IEnumSubtype: class ids and names
  virtual HRESULT get_ReferenceScale(double* scale) = 0;
  virtual HRESULT get_ReferenceScaleUnits(std::int32_t* units) = 0;
  virtual HRESULT get_SymbolCollection(IUnknown** symbols) = 0;
  virtual HRESULT get_LinkedFeatureClass(IFeatureClass** linked) = 0;  // null for none
  virtual HRESULT get_RequireSymbolFromTable(VARIANT_BOOL* required) = 0;
  // Lets the class fit an element that is copied into a row of it.
  virtual HRESULT ApplyElement(IUnknown* element, IRowBuffer* buffer) = 0;
};

struct IAnnotationSettings : IUnknown {
  static constexpr GUID iid = "{E87D0C68-E033-4B80-9D72-973E3C479060}"_guid;
  virtual HRESULT get_UpdateOnShapeChange(VARIANT_BOOL* update) = 0;
  virtual HRESULT put_UpdateOnShapeChange(VARIANT_BOOL update) = 0;
  virtual HRESULT get_CreateOnNewFeature(VARIANT_BOOL* create) = 0;
  virtual HRESULT put_CreateOnNewFeature(VARIANT_BOOL create) = 0;
  virtual HRESULT get_OverposterProperties(IUnknown** properties) = 0;
  virtual HRESULT putref_OverposterProperties(IUnknown* properties) = 0;
  virtual HRESULT SaveProperties() = 0;
};

struct IAnnotationFeature : IUnknown {
  static constexpr GUID iid = "{E3676992-C682-11D2-8A2A-006097AFF44E}"_guid;
  virtual HRESULT get_Annotation(IUnknown** element) = 0;
};

struct IAnnotationInsert : IUnknown {
  static constexpr GUID iid = "{D4C2BE91-C50C-11D1-8876-0000F877762D}"_guid;
  virtual HRESULT Insert(VARIANT_BOOL useBuffering, IFeatureCursor** cursor) = 0;
};

// Answered by workspaces that can hold annotation.
struct IAnnotationWorkspace : IUnknown {
  static constexpr GUID iid = "{17BCAB78-5FCB-4341-849C-19E8F22BF671}"_guid;
  virtual HRESULT CreateAnnotationClass(const wchar_t* name, IFields* fields, IUID* rowClass,
                                        IUID* extensionClass, const wchar_t* shapeField,
                                        const wchar_t* keyword, IFeatureDataset* dataset,
                                        IFeatureClass* linked, IUnknown* annotationClasses,
                                        IUnknown* referenceScale, IUnknown* symbols,
                                        VARIANT_BOOL requireSymbolFromTable,
                                        IFeatureClass** annotationClass) = 0;
};

// Scale and units for the creation of an annotation class. CLSID_ReferenceScale
struct IReferenceScale : IUnknown {
  static constexpr GUID iid = "{8F4825BE-0703-48BB-A83F-9EE153FE6EB9}"_guid;
  virtual HRESULT get_ReferenceScale(double* scale) = 0;
  virtual HRESULT put_ReferenceScale(double scale) = 0;
  virtual HRESULT get_Units(std::int32_t* units) = 0;
  virtual HRESULT put_Units(std::int32_t units) = 0;
};
inline constexpr CLSID CLSID_ReferenceScale = "{0A3B7A65-0D4F-4D56-92E3-9545C01DBF8E}"_guid;

struct IDimensionClassExtension : IUnknown {
  static constexpr GUID iid = "{9C873363-0193-421E-BA6C-56295BC14FE2}"_guid;
  virtual HRESULT get_ReferenceScale(double* scale) = 0;
  virtual HRESULT put_ReferenceScale(double scale) = 0;
  virtual HRESULT get_ReferenceScaleUnits(std::int32_t* units) = 0;
  virtual HRESULT put_ReferenceScaleUnits(std::int32_t units) = 0;
  virtual HRESULT get_DimensionStyles(IUnknown** styles) = 0;  // IArray, the extension's own
  virtual HRESULT SaveProperties() = 0;
};

// The fields that a class of a kind must have; a fresh list that the caller edits.
struct IObjectClassDescription : IUnknown {
  static constexpr GUID iid = "{B939D663-59FC-46C0-98D3-E5BC2B11F756}"_guid;
  virtual HRESULT get_RequiredFields(IFields** fields) = 0;
};
// Each: IObjectClassDescription
inline constexpr CLSID CLSID_ObjectClassDescription = "{37E877A4-D9EF-4575-B2BA-10A5C7306FA5}"_guid;
inline constexpr CLSID CLSID_FeatureClassDescription = "{85117D90-6286-4AFD-B4F8-F7578DBCDD47}"_guid;
inline constexpr CLSID CLSID_AnnotationClassDescription = "{58DF9DB0-8439-416E-80EF-3CF65B4DAB9B}"_guid;
inline constexpr CLSID CLSID_DimensionClassDescription = "{CF35053D-2A50-4FF9-83EB-E18EDFD7345D}"_guid;

// The class extensions that annotation and dimension classes are created with.
inline constexpr CLSID CLSID_AnnotationClassExtension = "{21D97786-3CD0-4DD6-8660-CC8379DE2F9A}"_guid;
inline constexpr CLSID CLSID_DimensionClassExtension = "{A822BE0A-6FC6-44F3-8C08-90DBED478D5B}"_guid;

}  // namespace qiro
