// The parts that data elements are built from: what every element has, what lies on the earth, what has
// rows, what has shapes. An element's text is its catalog path.
#pragma once

#include "framework/values/extendedinterfaces.h"
#include "framework/values/membervalue.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/fields.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/descriptions.h"
#include "platform/objects/xmlpropertyset.h"

namespace qiro {

// Holds what is known about one dataset, folder or file. Apart from the three metadata methods,
// which open the data, the getters answer from the fields below, so their answers are as old as
// the last put. The class stays abstract: a concrete element wraps it in Object and gives its
// class id and type name to the constructor.
class DataElement : public MemberValue, public IDataElement, public IDataElementName, public IMetadata {
 public:
  using Interfaces = ExtendedInterfaces<MemberValue, IDataElement, IDataElementName, IMetadata>;
  // The type name serves twice: MemberValue gets it, and kind_ keeps it for get_Type and for the
  // property DataElementType.
  DataElement(REFCLSID classId, const wchar_t* dataType) : MemberValue(classId, dataType), kind_(dataType) {}

  // Each interface among the bases brings its own IUnknown methods. Declaring them again gives one
  // set that calls from this class and those below can name without ambiguity.
  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  // Only the path counts: an element that has fields or an extent but no path is still empty.
  HRESULT IsEmpty(VARIANT_BOOL* empty) override {
    return answerValue(path_.IsEmpty() ? VARIANT_TRUE : VARIANT_FALSE, empty);
  }
  HRESULT GetAsText(BSTR* text) override { return answerText(path_.view(), text); }
  HRESULT SetAsText(const wchar_t* text, IGPMessage** message) override;

  HRESULT get_CatalogPath(BSTR* path) override { return answerText(path_.view(), path); }
  HRESULT put_CatalogPath(const wchar_t* path) override;
  HRESULT get_Name(BSTR* name) override { return answerText(name_.view(), name); }
  // Changes the name alone. The path stays, and the next put_CatalogPath derives the name from the
  // path again.
  HRESULT put_Name(const wchar_t* name) override { return put(name_, name); }
  HRESULT get_Type(BSTR* type) override { return answerText(kind_.view(), type); }
  HRESULT get_Children(IArray** children) override { return children_.copyTo(children); }
  HRESULT putref_Children(IArray* children) override { return put(children_, children); }
  HRESULT get_ChildrenExpanded(VARIANT_BOOL* value) override { return answerValue(expanded_, value); }
  HRESULT put_ChildrenExpanded(VARIANT_BOOL value) override { return put(expanded_, value); }
  HRESULT get_FullPropsRetrieved(VARIANT_BOOL* value) override { return answerValue(described_, value); }
  HRESULT put_FullPropsRetrieved(VARIANT_BOOL value) override {
    // Stamped at every put, also at one of VARIANT_FALSE, so the stamp tells when the flag was
    // last put and not since when it has been true.
    since_ = Descriptions::now();
    return put(described_, value);
  }
  // Not part of any interface, so a caller needs the C++ class. The number is one of
  // Descriptions::now() and is to be compared only with others from there; it is 0 while the flag
  // has never been put.
  std::int32_t describedSince() const { return since_; }
  HRESULT get_MetadataRetrieved(VARIANT_BOOL* value) override { return answerValue(metadata_, value); }
  HRESULT put_MetadataRetrieved(VARIANT_BOOL value) override { return put(metadata_, value); }
  HRESULT get_NameObject(IName** name) override { return nameObject_.copyTo(name); }
  // The name object has to belong to the data at path_. Put the path first and this afterwards,
  // since a change of path drops it.
  HRESULT putref_NameObject(IName* name) override { return put(nameObject_, name); }

  // Those of the data, which is opened for it. Files and folders have none.
  HRESULT get_Metadata(IPropertySet** metadata) override;
  HRESULT putref_Metadata(IPropertySet* metadata) override;
  HRESULT Update(std::int32_t action, std::int32_t interval) override;

  HRESULT Describe(const wchar_t* property, VARIANT* value) override;

 protected:
  void list(Members& members) override;
  // A shapefile's element can become a feature class's, a table's can take what a feature class says.
  bool isRelated(const MemberValue& other) const override {
    // The pointer form of the cast gives null for a value that is no data element, where the
    // reference form would throw. The kinds of the two elements are not compared.
    return dynamic_cast<const DataElement*>(&other) != nullptr;
  }
  // May succeed with S_FALSE and leave data null, so look at data before using it.
  HRESULT openDocumented(ComPtr<IMetadata>& data);
  // VARIANT_BOOL is a short integer. The comparison makes a real bool of it, so that the variant
  // is made from a truth value and not from a number, and anything but 0 counts as true.
  static HRESULT describeFlag(VARIANT_BOOL flag, VARIANT* value) {
    return Variant(flag != VARIANT_FALSE).copyTo(value);
  }

 private:
  String kind_;
  // The element's text and its catalog path are this one string.
  String path_;
  // Derived from path_ whenever that is put, but put_Name can set it apart.
  String name_;
  VARIANT_BOOL expanded_ = VARIANT_FALSE;
  VARIANT_BOOL described_ = VARIANT_FALSE;
  std::int32_t since_ = 0;
  VARIANT_BOOL metadata_ = VARIANT_FALSE;
  ComPtr<IArray> children_;
  // Dropped as soon as path_ becomes another.
  ComPtr<IName> nameObject_;
};

// Adds where the data lies. Extent and spatial reference are put separately, and putting one
// leaves the other as it is, so whoever fills the element has to see that they belong together.
class GeoElement : public DataElement, public IDEGeoDataset {
 public:
  using Interfaces = ExtendedInterfaces<DataElement, IDEGeoDataset>;
  using DataElement::DataElement;
  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  HRESULT get_Extent(IEnvelope** extent) override { return extent_.copyTo(extent); }
  HRESULT putref_Extent(IEnvelope* extent) override { return put(extent_, extent); }
  HRESULT get_SpatialReference(ISpatialReference** reference) override {
    return reference_.copyTo(reference);
  }
  HRESULT putref_SpatialReference(ISpatialReference* reference) override {
    return put(reference_, reference);
  }

  HRESULT Describe(const wchar_t* property, VARIANT* value) override;

 protected:
  void list(Members& members) override;

 private:
  ComPtr<IEnvelope> extent_;
  ComPtr<ISpatialReference> reference_;
};

// The rows' side of an element: of a table (over DataElement) or of features (over GeoElement).
template <class Base>
class RowsElement : public Base, public IDETable {
 public:
  using Interfaces = ExtendedInterfaces<Base, IDETable>;
  using Base::Base;
  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  HRESULT get_HasOID(VARIANT_BOOL* has) override { return answerValue(hasOid_, has); }
  // Base depends on the template's parameter, so its member put is found only through this->.
  HRESULT put_HasOID(VARIANT_BOOL has) override { return this->put(hasOid_, has); }
  HRESULT get_OIDFieldName(BSTR* name) override { return answerText(oidField_.view(), name); }
  HRESULT put_OIDFieldName(const wchar_t* name) override { return this->put(oidField_, name); }
  HRESULT get_Fields(IFields** fields) override { return fields_.copyTo(fields); }
  HRESULT putref_Fields(IFields* fields) override { return this->put(fields_, fields); }
  HRESULT get_Indexes(IIndexes** indexes) override { return indexes_.copyTo(indexes); }
  HRESULT putref_Indexes(IIndexes* indexes) override { return this->put(indexes_, indexes); }

  HRESULT Describe(const wchar_t* property, VARIANT* value) override;

 protected:
  void list(Members& members) override;

 private:
  // The flag, the field's name and the fields are put one by one and not checked against each
  // other. Whoever changes the fields has to bring the other two in line.
  VARIANT_BOOL hasOid_ = VARIANT_FALSE;
  String oidField_;
  ComPtr<IFields> fields_;
  ComPtr<IIndexes> indexes_;
};

// The rows are laid over GeoElement and not inherited beside it, so there is a single chain down
// to one DataElement, with one path and one name.
class FeatureClassElement : public RowsElement<GeoElement>, public IDEFeatureClass {
 public:
  using Interfaces = ExtendedInterfaces<RowsElement<GeoElement>, IDEFeatureClass>;
  using RowsElement<GeoElement>::RowsElement;
  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  HRESULT get_FeatureType(qiroFeatureType* type) override { return answerValue(featureType_, type); }
  HRESULT put_FeatureType(qiroFeatureType type) override { return put(featureType_, type); }
  HRESULT get_ShapeType(qiroGeometryType* type) override { return answerValue(shapeType_, type); }
  HRESULT put_ShapeType(qiroGeometryType type) override { return put(shapeType_, type); }
  HRESULT get_ShapeFieldName(BSTR* name) override { return answerText(shapeField_.view(), name); }
  HRESULT put_ShapeFieldName(const wchar_t* name) override { return put(shapeField_, name); }
  HRESULT get_HasZ(VARIANT_BOOL* has) override { return answerValue(hasZ_, has); }
  HRESULT put_HasZ(VARIANT_BOOL has) override { return put(hasZ_, has); }
  HRESULT get_HasM(VARIANT_BOOL* has) override { return answerValue(hasM_, has); }
  HRESULT put_HasM(VARIANT_BOOL has) override { return put(hasM_, has); }
  HRESULT get_HasSpatialIndex(VARIANT_BOOL* has) override { return answerValue(hasSpatialIndex_, has); }
  HRESULT put_HasSpatialIndex(VARIANT_BOOL has) override { return put(hasSpatialIndex_, has); }

  HRESULT Describe(const wchar_t* property, VARIANT* value) override;

 protected:
  void list(Members& members) override;

 private:
  // Both types are kept as plain integers, though the interface speaks in enumerations. No setter
  // checks the range, so a switch over them needs a default, as shapeName has.
  std::int32_t featureType_ = 0;
  std::int32_t shapeType_ = 0;
  String shapeField_;
  // False can also mean that nobody has put the flag yet.
  VARIANT_BOOL hasZ_ = VARIANT_FALSE;
  VARIANT_BOOL hasM_ = VARIANT_FALSE;
  VARIANT_BOOL hasSpatialIndex_ = VARIANT_FALSE;
};

}  // namespace qiro
