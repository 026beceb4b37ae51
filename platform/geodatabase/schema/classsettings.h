// The settings of a class extension, kept in the workspace of its class.
#pragma once

#include "platform/com/propertyset.h"
#include "platform/geodatabase/annotation.h"
#include "platform/text/variantvalue.h"

namespace qiro {

// One set of properties for a class. It is read when the class becomes known and written by save.
class ClassSettings {
 public:
  explicit ClassSettings(const wchar_t* kind) : kind_(kind) {}

  HRESULT attach(IClass* featureClass);
  HRESULT save();

  Variant get(const wchar_t* name) const;
  HRESULT set(const wchar_t* name, const Variant& value);
  ComPtr<IFeatureClass> featureClass() const { return query<IFeatureClass>(class_); }

 private:
  const wchar_t* kind_;
  ComPtr<IClass> class_;
  ComPtr<IPropertySet> properties_;
};

inline constexpr const wchar_t* annotationSettings = L"annotation";
inline constexpr const wchar_t* dimensionSettings = L"dimension";

}  // namespace qiro
