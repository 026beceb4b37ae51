// Data elements: where data lies and what it looks like. One base keeps what all have; the kinds add
// what a dataset of theirs has. Their text is their catalog path.
#include <array>
#include <tuple>

#include "framework/values/textvalue.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/fields.h"
#include "platform/geodatabase/name.h"
#include "platform/geometry/geometry.h"
#include "platform/text/catalogpath.h"
#include "qiro/values/clonecompare.h"

namespace qiro {
namespace {

constexpr short kStreamVersion = 1;

// What a dataset of shapes or rows looks like. Kinds that have none of it keep it empty.
struct Description {
  ComPtr<IEnvelope> extent;
  ComPtr<ISpatialReference> reference;
  ComPtr<IFields> fields;
  ComPtr<IIndexes> indexes;  // of the open dataset alone: never stored
  VARIANT_BOOL hasOid = VARIANT_FALSE;
  String oidField;
  std::int32_t featureType = 0;
  std::int32_t shapeType = 0;
  String shapeField;
  VARIANT_BOOL hasZ = VARIANT_FALSE;
  VARIANT_BOOL hasM = VARIANT_FALSE;
  VARIANT_BOOL hasSpatialIndex = VARIANT_FALSE;

  // The members that are stored, in order: flags and numbers, texts, objects.
  auto numbers() { return std::tie(hasOid, featureType, shapeType, hasZ, hasM, hasSpatialIndex); }
};

class DataElement : public GPValue, public IDataElement, public IDataElementName {
 public:
  using Interfaces = InterfaceList<IGPValue, IGPDescribe, IClone, IPersistStream, IXMLSerialize, IDataElement,
                                   IDataElementName>;
  DataElement(REFCLSID classId, const wchar_t* dataType) : GPValue(classId, dataType), kind_(dataType) {}

  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  HRESULT IsEmpty(VARIANT_BOOL* empty) override {
    return empty ? (*empty = path_.IsEmpty() ? VARIANT_TRUE : VARIANT_FALSE, S_OK) : E_POINTER;
  }
  HRESULT Empty() override {
    path_.Empty(), name_.Empty(), children_.reset(), nameObject_.reset();
    description_ = {};
    return GPValue::Empty();
  }
  HRESULT GetAsText(BSTR* text) override { return answerText(path_.view(), text); }
  HRESULT SetAsText(const wchar_t* text, IGPMessage** message) override {
    if (message) *message = nullptr;
    Empty();
    return put_CatalogPath(text);
  }

  HRESULT get_CatalogPath(BSTR* path) override { return answerText(path_.view(), path); }
  HRESULT put_CatalogPath(const wchar_t* path) override {
    path_ = path;
    name_ = GPCatalogPath(path).GetFile();
    SetModified();
    return S_OK;
  }
  HRESULT get_Name(BSTR* name) override { return answerText(name_.view(), name); }
  HRESULT put_Name(const wchar_t* name) override { return name_ = name, S_OK; }
  HRESULT get_Type(BSTR* type) override { return answerText(kind_.view(), type); }
  HRESULT get_Children(IArray** children) override { return children_.copyTo(children); }
  HRESULT putref_Children(IArray* children) override { return children_ = children, S_OK; }
  HRESULT get_ChildrenExpanded(VARIANT_BOOL* value) override { return give(expanded_, value); }
  HRESULT put_ChildrenExpanded(VARIANT_BOOL value) override { return expanded_ = value, S_OK; }
  HRESULT get_FullPropsRetrieved(VARIANT_BOOL* value) override { return give(described_, value); }
  HRESULT put_FullPropsRetrieved(VARIANT_BOOL value) override { return described_ = value, S_OK; }
  HRESULT get_MetadataRetrieved(VARIANT_BOOL* value) override { return give(metadata_, value); }
  HRESULT put_MetadataRetrieved(VARIANT_BOOL value) override { return metadata_ = value, S_OK; }
  HRESULT get_NameObject(IName** name) override { return nameObject_.copyTo(name); }
  HRESULT putref_NameObject(IName* name) override { return nameObject_ = name, S_OK; }

  HRESULT Describe(const wchar_t* property, VARIANT* value) override {
    if (!value) return E_POINTER;
    const String wanted(property);
    const auto is = [&](const wchar_t* name) { return wanted.CompareNoCase(name) == 0; };
    if (is(L"CatalogPath")) return DescribeString(path_, value);
    if (is(L"Name") || is(L"File")) return DescribeString(name_, value);
    if (is(L"BaseName")) return DescribeString(GPCatalogPath(path_).GetBaseName(), value);
    if (is(L"Extension")) return DescribeString(GPCatalogPath(path_).GetExtension(false), value);
    if (is(L"Path")) return DescribeString(GPCatalogPath(path_).GetPath(), value);
    if (is(L"DataElementType")) return DescribeString(kind_, value);
    if (is(L"ChildrenExpanded")) return Variant(expanded_ != VARIANT_FALSE).copyTo(value);
    if (is(L"Children")) return DescribeUnknown(children_.get(), value);
    return GPValue::Describe(property, value);
  }

  HRESULT Assign(IClone* source) override {
    if (!source) return E_POINTER;
    const auto* const from = dynamic_cast<DataElement*>(source);
    if (!from) return E_INVALIDARG;
    if (from == this) return S_OK;
    path_ = from->path_, name_ = from->name_;
    expanded_ = from->expanded_, described_ = from->described_, metadata_ = from->metadata_;
    children_ = cloneOf(from->children_);
    nameObject_ = from->nameObject_;
    description_ = from->description_;
    description_.extent = cloneOf(from->description_.extent);
    description_.fields = cloneOf(from->description_.fields);
    return GPValue::Assign(source);
  }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
    if (!other || !equal) return E_POINTER;
    auto* const that = dynamic_cast<DataElement*>(other);
    const bool same = that && kind_ == that->kind_ && path_.CompareNoCase(that->path_) == 0 &&
                      description_.numbers() == that->description_.numbers() &&
                      !AreClonesDifferent(description_.fields, that->description_.fields) &&
                      !AreClonesDifferent(description_.extent, that->description_.extent);
    *equal = same ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
  }

  HRESULT Save(IStream* stream, BOOL clearDirty) override {
    RETURN_IF_FAILED(KelStreamWrite(stream, kStreamVersion));
    RETURN_IF_FAILED(GPValue::Save(stream, clearDirty));
    for (const String* text : texts()) RETURN_IF_FAILED(WriteString(stream, *text));
    for (const VARIANT_BOOL flag : {expanded_, described_, metadata_})
      RETURN_IF_FAILED(KelStreamWrite(stream, flag));
    RETURN_IF_FAILED(std::apply([&](auto&... number) { return each(KelStreamWrite(stream, number)...); },
                                description_.numbers()));
    RETURN_IF_FAILED(SaveObject(description_.extent.get(), stream, clearDirty));
    RETURN_IF_FAILED(SaveObject(description_.reference.get(), stream, clearDirty));
    RETURN_IF_FAILED(SaveObject(description_.fields.get(), stream, clearDirty));
    return SaveObject(children_.get(), stream, clearDirty);
  }
  HRESULT Load(IStream* stream) override {
    short version = 0;
    RETURN_IF_FAILED(KelStreamRead(stream, &version));
    if (version < 1 || version > kStreamVersion) return E_FAIL;
    RETURN_IF_FAILED(GPValue::Load(stream));
    for (String* text : texts()) RETURN_IF_FAILED(ReadString(stream, *text));
    for (VARIANT_BOOL* flag : {&expanded_, &described_, &metadata_})
      RETURN_IF_FAILED(KelStreamRead(stream, flag));
    RETURN_IF_FAILED(std::apply([&](auto&... number) { return each(KelStreamRead(stream, &number)...); },
                                description_.numbers()));
    RETURN_IF_FAILED(LoadObject(description_.extent, stream));
    RETURN_IF_FAILED(LoadObject(description_.reference, stream));
    RETURN_IF_FAILED(LoadObject(description_.fields, stream));
    return LoadObject(children_, stream);
  }

  HRESULT Serialize(IXMLSerializeData* data) override {
    RETURN_IF_FAILED(GPValue::Serialize(data));
    RETURN_IF_FAILED(data->AddText(L"CatalogPath", path_));
    RETURN_IF_FAILED(data->AddText(L"Name", name_));
    RETURN_IF_FAILED(data->AddText(L"OIDFieldName", description_.oidField));
    RETURN_IF_FAILED(data->AddText(L"ShapeFieldName", description_.shapeField));
    RETURN_IF_FAILED(data->AddBoolean(L"HasOID", description_.hasOid));
    RETURN_IF_FAILED(data->AddInteger(L"FeatureType", description_.featureType));
    RETURN_IF_FAILED(data->AddInteger(L"ShapeType", description_.shapeType));
    RETURN_IF_FAILED(data->AddBoolean(L"HasZ", description_.hasZ));
    RETURN_IF_FAILED(data->AddBoolean(L"HasM", description_.hasM));
    RETURN_IF_FAILED(data->AddBoolean(L"HasSpatialIndex", description_.hasSpatialIndex));
    for (const auto& [name, object] : objects()) {
      if (object) RETURN_IF_FAILED(data->AddObject(name, object.get()));
    }
    return S_OK;
  }
  HRESULT Deserialize(IXMLSerializeData* data) override {
    RETURN_IF_FAILED(GPValue::Deserialize(data));
    const std::pair<const wchar_t*, String*> textElements[] = {{L"CatalogPath", &path_},
                                                               {L"Name", &name_},
                                                               {L"OIDFieldName", &description_.oidField},
                                                               {L"ShapeFieldName", &description_.shapeField}};
    std::int32_t index = -1;
    for (const auto& [name, text] : textElements) {
      BString value;
      if (data->Find(name, &index) == S_OK) RETURN_IF_FAILED(data->GetText(index, value.out()));
      *text = value.c_str();
    }
    const std::pair<const wchar_t*, VARIANT_BOOL*> flags[] = {
        {L"HasOID", &description_.hasOid},
        {L"HasZ", &description_.hasZ},
        {L"HasM", &description_.hasM},
        {L"HasSpatialIndex", &description_.hasSpatialIndex}};
    for (const auto& [name, flag] : flags) {
      if (data->Find(name, &index) == S_OK) RETURN_IF_FAILED(data->GetBoolean(index, flag));
    }
    for (const auto& [name, number] :
         {std::pair{L"FeatureType", &description_.featureType}, {L"ShapeType", &description_.shapeType}}) {
      if (data->Find(name, &index) == S_OK) RETURN_IF_FAILED(data->GetInteger(index, number));
    }
    const auto object = [&](const wchar_t* name, auto& target) -> HRESULT {
      ComPtr<IUnknown> read;
      if (data->Find(name, &index) == S_OK)
        RETURN_IF_FAILED(data->GetObject(index, c_xml_ns_qiro, name, read.out()));
      target = query<std::remove_reference_t<decltype(*target)>>(read);
      return S_OK;
    };
    RETURN_IF_FAILED(object(L"Extent", description_.extent));
    RETURN_IF_FAILED(object(L"SpatialReference", description_.reference));
    RETURN_IF_FAILED(object(L"Fields", description_.fields));
    return object(L"Children", children_);
  }

 protected:
  template <class T>
  static HRESULT give(const T& value, T* out) {
    return out ? (*out = value, S_OK) : E_POINTER;
  }
  template <class... Results>
  static HRESULT each(Results... results) {
    HRESULT first = S_OK;
    ((first = SUCCEEDED(first) ? results : first), ...);
    return first;
  }
  std::array<String*, 4> texts() {
    return {&path_, &name_, &description_.oidField, &description_.shapeField};
  }
  std::array<std::pair<const wchar_t*, ComPtr<IUnknown>>, 4> objects() {
    return {{{L"Extent", description_.extent},
             {L"SpatialReference", description_.reference},
             {L"Fields", description_.fields},
             {L"Children", children_}}};
  }
  Description description_;

 private:
  String kind_;
  String path_;
  String name_;
  VARIANT_BOOL expanded_ = VARIANT_FALSE;
  VARIANT_BOOL described_ = VARIANT_FALSE;
  VARIANT_BOOL metadata_ = VARIANT_FALSE;
  ComPtr<IArray> children_;
  ComPtr<IName> nameObject_;
};

template <class... I, class... More>
InterfaceList<I..., More...> extended(InterfaceList<I...>, InterfaceList<More...>);

// Elements of datasets that lie on the earth.
class GeoElement : public DataElement, public IDEGeoDataset {
 public:
  using Interfaces = decltype(extended(DataElement::Interfaces{}, InterfaceList<IDEGeoDataset>{}));
  using DataElement::DataElement;
  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;
  HRESULT get_Extent(IEnvelope** extent) override { return description_.extent.copyTo(extent); }
  HRESULT putref_Extent(IEnvelope* extent) override { return description_.extent = extent, S_OK; }
  HRESULT get_SpatialReference(ISpatialReference** reference) override {
    return description_.reference.copyTo(reference);
  }
  HRESULT putref_SpatialReference(ISpatialReference* reference) override {
    return description_.reference = reference, S_OK;
  }
  HRESULT Describe(const wchar_t* name, VARIANT* value) override {
    if (String(name).CompareNoCase(L"Extent") == 0) return DescribeUnknown(description_.extent.get(), value);
    if (String(name).CompareNoCase(L"SpatialReference") == 0)
      return DescribeUnknown(description_.reference.get(), value);
    return DataElement::Describe(name, value);
  }
};

// The rows' side of an element, for tables and feature classes.
template <class Base>
class Rows : public Base, public IDETable {
 public:
  using Interfaces = decltype(extended(typename Base::Interfaces{}, InterfaceList<IDETable>{}));
  using Base::Base;
  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;
  HRESULT get_HasOID(VARIANT_BOOL* has) override { return this->give(this->description_.hasOid, has); }
  HRESULT put_HasOID(VARIANT_BOOL has) override { return this->description_.hasOid = has, S_OK; }
  HRESULT get_OIDFieldName(BSTR* name) override {
    return answerText(this->description_.oidField.view(), name);
  }
  HRESULT put_OIDFieldName(const wchar_t* name) override { return this->description_.oidField = name, S_OK; }
  HRESULT get_Fields(IFields** fields) override { return this->description_.fields.copyTo(fields); }
  HRESULT putref_Fields(IFields* fields) override { return this->description_.fields = fields, S_OK; }
  HRESULT get_Indexes(IIndexes** indexes) override { return this->description_.indexes.copyTo(indexes); }
  HRESULT putref_Indexes(IIndexes* indexes) override { return this->description_.indexes = indexes, S_OK; }
  HRESULT Describe(const wchar_t* name, VARIANT* value) override {
    const String wanted(name);
    if (wanted.CompareNoCase(L"HasOID") == 0)
      return Variant(this->description_.hasOid != VARIANT_FALSE).copyTo(value);
    if (wanted.CompareNoCase(L"OIDFieldName") == 0)
      return this->DescribeString(this->description_.oidField, value);
    if (wanted.CompareNoCase(L"Fields") == 0)
      return this->DescribeUnknown(this->description_.fields.get(), value);
    if (wanted.CompareNoCase(L"Indexes") == 0)
      return this->DescribeUnknown(this->description_.indexes.get(), value);
    return Base::Describe(name, value);
  }
};

class DETable final : public Object<Rows<DataElement>> {
 public:
  DETable() : Object(CLSID_DETable, L"DETable") {}
};

class FeatureClassElement : public Rows<GeoElement>, public IDEFeatureClass {
 public:
  using Interfaces = decltype(extended(Rows<GeoElement>::Interfaces{}, InterfaceList<IDEFeatureClass>{}));
  using Rows<GeoElement>::Rows;
  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;
  HRESULT get_FeatureType(qiroFeatureType* type) override {
    return type ? (*type = static_cast<qiroFeatureType>(description_.featureType), S_OK) : E_POINTER;
  }
  HRESULT put_FeatureType(qiroFeatureType type) override { return description_.featureType = type, S_OK; }
  HRESULT get_ShapeType(qiroGeometryType* type) override {
    return type ? (*type = static_cast<qiroGeometryType>(description_.shapeType), S_OK) : E_POINTER;
  }
  HRESULT put_ShapeType(qiroGeometryType type) override { return description_.shapeType = type, S_OK; }
  HRESULT get_ShapeFieldName(BSTR* name) override { return answerText(description_.shapeField.view(), name); }
  HRESULT put_ShapeFieldName(const wchar_t* name) override { return description_.shapeField = name, S_OK; }
  HRESULT get_HasZ(VARIANT_BOOL* has) override { return give(description_.hasZ, has); }
  HRESULT put_HasZ(VARIANT_BOOL has) override { return description_.hasZ = has, S_OK; }
  HRESULT get_HasM(VARIANT_BOOL* has) override { return give(description_.hasM, has); }
  HRESULT put_HasM(VARIANT_BOOL has) override { return description_.hasM = has, S_OK; }
  HRESULT get_HasSpatialIndex(VARIANT_BOOL* has) override { return give(description_.hasSpatialIndex, has); }
  HRESULT put_HasSpatialIndex(VARIANT_BOOL has) override { return description_.hasSpatialIndex = has, S_OK; }
  HRESULT Describe(const wchar_t* name, VARIANT* value) override {
    const String wanted(name);
    const auto is = [&](const wchar_t* property) { return wanted.CompareNoCase(property) == 0; };
    if (is(L"ShapeType")) return DescribeString(shapeName(), value);
    if (is(L"ShapeFieldName")) return DescribeString(description_.shapeField, value);
    if (is(L"HasZ")) return Variant(description_.hasZ != VARIANT_FALSE).copyTo(value);
    if (is(L"HasM")) return Variant(description_.hasM != VARIANT_FALSE).copyTo(value);
    if (is(L"HasSpatialIndex")) return Variant(description_.hasSpatialIndex != VARIANT_FALSE).copyTo(value);
    return Rows<GeoElement>::Describe(name, value);
  }

 private:
  const wchar_t* shapeName() const {
    constexpr const wchar_t* names[] = {L"", L"Point", L"Multipoint", L"Polyline", L"Polygon"};
    const std::int32_t type = description_.shapeType;
    return type == qiroGeometryMultiPatch ? L"MultiPatch" : type > 0 && type < 5 ? names[type] : L"Any";
  }
};

class DEFeatureClass final : public Object<FeatureClassElement> {
 public:
  DEFeatureClass() : Object(CLSID_DEFeatureClass, L"DEFeatureClass") {}
};
class DEShapefile final : public Object<FeatureClassElement, IDEShapefile> {
 public:
  DEShapefile() : Object(CLSID_DEShapefile, L"DEShapefile") {}
};
class DEFeatureDataset final : public Object<GeoElement> {
 public:
  DEFeatureDataset() : Object(CLSID_DEFeatureDataset, L"DEFeatureDataset") {}
};
class DEFolder final : public Object<DataElement, IDEFolder> {
 public:
  DEFolder() : Object(CLSID_DEFolder, L"DEFolder") {}
};
class DEFile final : public Object<DataElement, IDEFile> {
 public:
  DEFile() : Object(CLSID_DEFile, L"DEFile") {}
  HRESULT get_Extension(BSTR* extension) override {
    BString path;
    get_CatalogPath(path.out());
    return answerText(GPCatalogPath(path.c_str()).GetExtension(false).view(), extension);
  }
  HRESULT put_Extension(const wchar_t* extension) override {
    BString path;
    get_CatalogPath(path.out());
    GPCatalogPath named(path.c_str());
    named.SetExtension(extension);
    return put_CatalogPath(named);
  }
};
class DELayer final : public Object<DataElement> {
 public:
  DELayer() : Object(CLSID_DELayer, L"DELayer") {}
};
class DEWorkspace final : public Object<DataElement, IDEWorkspace> {
 public:
  DEWorkspace() : Object(CLSID_DEWorkspace, L"DEWorkspace") {}
  HRESULT get_WorkspaceType(qiroWorkspaceType* type) override { return give(type_, type); }
  HRESULT put_WorkspaceType(qiroWorkspaceType type) override { return type_ = type, S_OK; }
  HRESULT get_ConnectionProperties(IPropertySet** properties) override {
    return properties_.copyTo(properties);
  }
  HRESULT putref_ConnectionProperties(IPropertySet* properties) override {
    return properties_ = properties, S_OK;
  }
  HRESULT get_ConnectionString(BSTR* text) override { return answerText(connection_.view(), text); }
  HRESULT put_ConnectionString(const wchar_t* text) override { return connection_ = text, S_OK; }
  HRESULT get_WorkspaceFactoryProgID(BSTR* progId) override { return answerText(factory_.view(), progId); }
  HRESULT put_WorkspaceFactoryProgID(const wchar_t* progId) override { return factory_ = progId, S_OK; }
  HRESULT Describe(const wchar_t* name, VARIANT* value) override {
    constexpr const wchar_t* types[] = {L"FileSystem", L"LocalDatabase", L"RemoteDatabase"};
    if (String(name).CompareNoCase(L"WorkspaceType") == 0)
      return DescribeString(type_ < 3 ? types[type_] : L"InMemory", value);
    if (String(name).CompareNoCase(L"WorkspaceFactoryProgID") == 0) return DescribeString(factory_, value);
    return DataElement::Describe(name, value);
  }

 private:
  qiroWorkspaceType type_ = qiroFileSystemWorkspace;
  ComPtr<IPropertySet> properties_;
  String connection_;
  String factory_;
};

const ClassRegistration classes[] = {
    registerClass<DETable>(CLSID_DETable, L"qiro.DETable"),
    registerClass<DEFeatureClass>(CLSID_DEFeatureClass, L"qiro.DEFeatureClass"),
    registerClass<DEShapefile>(CLSID_DEShapefile, L"qiro.DEShapefile"),
    registerClass<DEFeatureDataset>(CLSID_DEFeatureDataset, L"qiro.DEFeatureDataset"),
    registerClass<DEFolder>(CLSID_DEFolder, L"qiro.DEFolder"),
    registerClass<DEFile>(CLSID_DEFile, L"qiro.DEFile"),
    registerClass<DELayer>(CLSID_DELayer, L"qiro.DELayer"),
    registerClass<DEWorkspace>(CLSID_DEWorkspace, L"qiro.DEWorkspace"),
};
const XmlTypeRegistration xmlTypes[] = {
    {L"DETable", CLSID_DETable},         {L"DEFeatureClass", CLSID_DEFeatureClass},
    {L"DEShapefile", CLSID_DEShapefile}, {L"DEFeatureDataset", CLSID_DEFeatureDataset},
    {L"DEFolder", CLSID_DEFolder},       {L"DEFile", CLSID_DEFile},
    {L"DELayer", CLSID_DELayer},         {L"DEWorkspace", CLSID_DEWorkspace},
};

}  // namespace
}  // namespace qiro
