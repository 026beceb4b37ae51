/*
 * Stands for a dataset by its workspace's name, its own name and its type, so that lists can be
 * shown and stored without opening data. Open goes through the workspace's name to the workspace
 * and from there to the dataset; the listing methods go the same way and then ask the opened
 * object. What a name tells of its shape field is a shared, unchanging record, given by the list
 * that made it, read from a stream, or looked up in the store at the first question.
 * makeDatasetName builds such names from the store's descriptions.
 */
#include "platform/geodatabase/datasetname.h"

#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/com/foundonce.h"
#include "platform/com/stream.h"
#include "platform/com/valueobject.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/relationship.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/text/objectstream.h"
#include "platform/text/streamversion.h"

namespace qiro {
namespace {

struct NameKind {
  qiroDatasetType type;
  CLSID classId;
  const wchar_t* progId;
  const wchar_t* category;
};
// registrations refers to these rows by index, and kindOf falls back on the last one, so qiroDTAny
// must stay at the end and a new row needs its registration below.
constexpr NameKind kinds[] = {
    {qiroDTTable, CLSID_TableName, L"qiro.TableName", L"Table"},
    {qiroDTFeatureClass, CLSID_FeatureClassName, L"qiro.FeatureClassName", L"Feature Class"},
    {qiroDTFeatureDataset, CLSID_FeatureDatasetName, L"qiro.FeatureDatasetName", L"Feature Dataset"},
    {qiroDTRelationshipClass, CLSID_RelationshipClassName, L"qiro.RelationshipClassName",
     L"Relationship Class"},
    {qiroDTRasterDataset, CLSID_RasterDatasetName, L"qiro.RasterDatasetName", L"Raster Dataset"},
    {qiroDTRasterCatalog, CLSID_RasterCatalogName, L"qiro.RasterCatalogName", L"Raster Catalog"},
    {qiroDTRasterBand, CLSID_RasterBandName, L"qiro.RasterBandName", L"Raster Band"},
    {qiroDTAny, CLSID_OtherDatasetName, L"qiro.OtherDatasetName", L""},
};
// Types without a row of their own get the last one, with its class id and its empty category.
const NameKind& kindOf(qiroDatasetType type) {
  for (const NameKind& kind : kinds) {
    if (kind.type == type) return kind;
  }
  return std::end(kinds)[-1];
}

// One class for all kinds; each answers the interfaces of its own kind only.
class DatasetName final
    : public ValueObject<DatasetName, IDatasetName, IName, IFeatureClassName, ITableName, IDatasetContainer,
                         IRelationshipClassName, IRasterDatasetName, IRasterCatalogName, IPersistStream> {
 public:
  // The type stays for the object's whole life; Load does not change it.
  explicit DatasetName(qiroDatasetType type) : type_(type) {}

  // Category, shape and raster field do not count. Workspaces are the same if IsEqual says so or
  // if both names hold the same object, which also covers two names without a workspace.
  bool equals(const DatasetName& other) const {
    VARIANT_BOOL sameWorkspace = VARIANT_FALSE;
    if (const auto workspace = query<IClone>(workspace_)) {
      workspace->IsEqual(query<IClone>(other.workspace_).get(), &sameWorkspace);
    }
    return type_ == other.type_ && equalNoCase(name_, other.name_) &&
           (sameWorkspace || workspace_ == other.workspace_);
  }

  // The class inherits the interfaces of all kinds, so the base alone would hand out each of them.
  // A table's name asked for IFeatureClassName must answer E_NOINTERFACE, because callers tell the
  // kinds apart by that. Raster bands and other datasets have none of the six.
  HRESULT QueryInterface(REFIID id, void** out) override {
    const bool foreign = (id == IFeatureClassName::iid && type_ != qiroDTFeatureClass) ||
                         (id == ITableName::iid && type_ != qiroDTTable) ||
                         (id == IDatasetContainer::iid && type_ != qiroDTFeatureDataset) ||
                         (id == IRelationshipClassName::iid && type_ != qiroDTRelationshipClass) ||
                         (id == IRasterDatasetName::iid && type_ != qiroDTRasterDataset) ||
                         (id == IRasterCatalogName::iid && type_ != qiroDTRasterCatalog);
    if (foreign && out) {
      *out = nullptr;
      return E_NOINTERFACE;
    }
    return Object::QueryInterface(id, out);
  }

  HRESULT get_Name(BSTR* name) override { return answerText(name_, name); }
  HRESULT put_Name(const wchar_t* name) override {
    return answer([&] { name_ = name ? name : L""; });
  }
  HRESULT get_Type(qiroDatasetType* type) override { return answerValue(type_, type); }
  HRESULT get_Category(BSTR* category) override {
    // An empty category means the usual one of the kind, so putting null or an empty text brings
    // that back.
    return answerText(category_.empty() ? kindOf(type_).category : category_, category);
  }
  HRESULT put_Category(const wchar_t* category) override {
    return answer([&] { category_ = category ? category : L""; });
  }
  HRESULT get_WorkspaceName(IWorkspaceName** workspace) override { return workspace_.copyTo(workspace); }
  HRESULT putref_WorkspaceName(IWorkspaceName* workspace) override {
    workspace_ = workspace;
    return S_OK;
  }
  // For a dataset that can hold no others this is an empty list, not an error.
  HRESULT get_SubsetNames(IEnumDatasetName** names) override { return get_DatasetNames(qiroDTAny, names); }

  // This and the other questions about the shape may open the workspace, if the list that made the
  // name knew no shape field. The record stays alive until the answer is copied.
  HRESULT get_FeatureType(qiroFeatureType* type) override { return answerValue(features()->type, type); }
  HRESULT put_FeatureType(qiroFeatureType type) override { return put(&Features::type, type); }
  HRESULT get_ShapeType(qiroGeometryType* type) override { return answerValue(features()->shape, type); }
  HRESULT put_ShapeType(qiroGeometryType type) override { return put(&Features::shape, type); }
  HRESULT get_ShapeFieldName(BSTR* name) override { return answerText(features()->field, name); }
  HRESULT put_ShapeFieldName(const wchar_t* name) override {
    return put(&Features::field, name ? name : L"");
  }
  HRESULT get_FeatureDatasetName(IDatasetName** dataset) override { return featureDataset_.copyTo(dataset); }
  HRESULT putref_FeatureDatasetName(IDatasetName* dataset) override {
    featureDataset_ = dataset;
    return S_OK;
  }

  HRESULT get_RasterFieldName(BSTR* name) override {
    // The name found in the data is not kept in rasterField_, so each question without a name of
    // its own looks again.
    return answer([&] { return answerText(rasterField_.empty() ? findRasterField() : rasterField_, name); });
  }
  HRESULT put_RasterFieldName(const wchar_t* name) override {
    return answer([&] { rasterField_ = name ? name : L""; });
  }

  HRESULT get_Members(IEnumDataset** datasets) override { return get_Datasets(qiroDTAny, datasets); }
  // Opens the dataset itself, so a failure of Open is the answer here.
  HRESULT get_Datasets(qiroDatasetType type, IEnumDataset** datasets) override {
    return ofOpenContainer(
        datasets, [&](IDatasetContainer& container) { return container.get_Datasets(type, datasets); });
  }
  HRESULT get_DatasetNames(qiroDatasetType type, IEnumDatasetName** names) override {
    return ofOpenContainer(
        names, [&](IDatasetContainer& container) { return container.get_DatasetNames(type, names); });
  }

  HRESULT put_NameString(const wchar_t* text) override { return put_Name(text); }
  HRESULT get_NameString(BSTR* text) override {
    return answer([&] {
      BString path;
      // The path stays empty without a workspace. With "C:/town.gdb" and "roads" the result is
      // "file:C:/town.gdb/roads".
      if (workspace_) workspace_->get_PathName(path.out());
      return answerText(L"file:" + std::wstring(path.view()) + L"/" + name_, text);
    });
  }
  HRESULT Open(IUnknown** object) override;

  // Lists of names open no data: what they do not know of a feature class is read when somebody asks.
  void describe(const store::DatasetInfo& dataset) {
    // A feature class without a shape field is one the list knew too little about: null makes
    // features look it up later. Other types without one keep the empty record they began with, so
    // asking them opens nothing.
    if (type_ == qiroDTFeatureClass || !dataset.shapeField.empty())
      features_.put(dataset.shapeField.empty() ? nullptr : featuresOf(dataset));
  }

  // The class id carries the kind when a name is stored: the stream has no type, and whoever loads
  // it makes the object from this id.
  HRESULT GetClassID(CLSID* classId) override { return answerValue(kindOf(type_).classId, classId); }
  HRESULT IsDirty() override { return S_FALSE; }
  HRESULT Save(IStream* stream, BOOL clearDirty) override;
  HRESULT Load(IStream* stream) override;
  HRESULT GetSizeMax(ULARGE_INTEGER*) override { return E_NOTIMPL; }

 private:
  ComPtr<WorkspaceObject> openWorkspace() const {  // null for one that is not of ours
    ComPtr<IUnknown> opened;
    if (const auto name = query<IName>(workspace_)) name->Open(opened.out());
    // The cast reaches our own class behind the interface. The queried pointer lives until the end
    // of the statement, by which time the result holds the object.
    return ComPtr<WorkspaceObject>(dynamic_cast<WorkspaceObject*>(query<IWorkspace>(opened).get()));
  }

  struct Features {
    qiroFeatureType type = qiroFTUnknown;
    qiroGeometryType shape = qiroGeometryNull;
    std::wstring field;
  };
  using Known = std::shared_ptr<const Features>;
  // Without a shape field the other two values are not taken over either, so a plain table shows
  // no geometry type.
  static Known featuresOf(const store::DatasetInfo& dataset) {
    return std::make_shared<const Features>(
        dataset.shapeField.empty() ? Features()
                                   : Features{dataset.featureType, dataset.shapeType, dataset.shapeField});
  }
  // Gives a record that does not change any more; put replaces it by another. A caller can thus go
  // on reading while somebody sets a value.
  Known features() {
    return features_.get([&] {
      store::DatasetInfo dataset{name_, type_, L""};
      // A failure ends in answer and is dropped: a question about the shape then gets what is
      // known. Without a workspace of ours the shape field stays empty, and the result is an empty
      // record.
      if (const auto workspace = openWorkspace()) answer([&] { workspace->store().describe(dataset); });
      return featuresOf(dataset);
    });
  }
  template <class Value, class Given>
  HRESULT put(Value Features::*member, const Given& value) {
    return answer([&] {
      // Starts from all that is known, which may mean a look into the data; otherwise setting the
      // shape type alone would wipe out the field name and the feature type.
      Features changed = *features();
      changed.*member = value;
      features_.put(std::make_shared<const Features>(std::move(changed)));
    });
  }
  // A catalog that is still to be made gets the usual name.
  std::wstring findRasterField() const {
    const KeptError quiet;
    std::wstring found = L"Raster";
    const auto workspace = openWorkspace();
    if (workspace && type_ == qiroDTRasterCatalog) {
      // A table that does not exist yet throws here; answer catches that, and "Raster" remains.
      // Among several raster fields the last one counts.
      answer([&] {
        const auto info = workspace->store().openTable(name_)->info();
        for (const store::FieldInfo& field : info->fields)
          if (field.type == qiroFieldTypeRaster) found = field.name;
      });
    }
    return found;
  }

  // Opens the dataset and lets the call fill the list. An object that is no container gives an
  // empty list and success, so callers can walk through names of any kind. The opened object is
  // held until the call returns.
  template <class Enum, class Call>
  HRESULT ofOpenContainer(Enum** list, Call call) {
    if (!list) return E_POINTER;
    *list = nullptr;
    ComPtr<IUnknown> object;
    RETURN_IF_FAILED(Open(object.out()));
    const auto container = query<IDatasetContainer>(object);
    return container ? call(*container) : enumerateNothing(list);
  }
  // Two overloads, so that ofOpenContainer gets the empty list that fits its own list type.
  static HRESULT enumerateNothing(IEnumDataset** list) {
    return enumerate<IEnumDataset, IDataset>({}).copyTo(list);
  }
  static HRESULT enumerateNothing(IEnumDatasetName** list) {
    return enumerate<IEnumDatasetName, IDatasetName>({}).copyTo(list);
  }

  qiroDatasetType type_;
  std::wstring name_;
  std::wstring category_;
  std::wstring rasterField_;  // empty for the one that the data has
  // Begins as a known, empty record: a name made by its class id opens no data for these questions
  // until describe puts null here.
  FoundOnce<Known> features_{std::make_shared<const Features>()};
  ComPtr<IWorkspaceName> workspace_;
  ComPtr<IDatasetName> featureDataset_;
};

// The index is a template argument because the registration takes a plain function, which has
// nowhere else to keep its kind. If the new object refuses the interface, it goes away with the
// temporary pointer.
template <std::size_t kind>
HRESULT makeName(REFIID id, void** out) {
  return answer([&] { return make<DatasetName>(kinds[kind].type)->QueryInterface(id, out); });
}
// The number must be the same three times in each entry, or a class id would make names of another
// kind.
const ClassRegistration registrations[] = {
    {kinds[0].classId, kinds[0].progId, makeName<0>}, {kinds[1].classId, kinds[1].progId, makeName<1>},
    {kinds[2].classId, kinds[2].progId, makeName<2>}, {kinds[3].classId, kinds[3].progId, makeName<3>},
    {kinds[4].classId, kinds[4].progId, makeName<4>}, {kinds[5].classId, kinds[5].progId, makeName<5>},
    {kinds[6].classId, kinds[6].progId, makeName<6>}, {kinds[7].classId, kinds[7].progId, makeName<7>},
};

// A name without a workspace, or with one that holds no tables, fails with a message that tells
// the dataset's name; failures of the calls in between are passed on unchanged.
HRESULT DatasetName::Open(IUnknown** object) {
  if (!object) return E_POINTER;
  *object = nullptr;
  const auto workspaceName = query<IName>(workspace_);
  if (!workspaceName) return reportError(E_FAIL, L"The name '" + name_ + L"' belongs to no workspace.");
  ComPtr<IUnknown> opened;
  RETURN_IF_FAILED(workspaceName->Open(opened.out()));
  const auto workspace = query<IFeatureWorkspace>(opened);
  if (!workspace) return reportError(E_FAIL, L"The workspace of '" + name_ + L"' holds no tables.");
  switch (type_) {
    case qiroDTFeatureDataset: {
      ComPtr<IFeatureDataset> dataset;
      RETURN_IF_FAILED(workspace->OpenFeatureDataset(name_.c_str(), dataset.out()));
      return dataset.copyTo(object);
    }
    case qiroDTRelationshipClass: {
      ComPtr<IRelationshipClass> relationship;
      RETURN_IF_FAILED(workspace->OpenRelationshipClass(name_.c_str(), relationship.out()));
      return relationship.copyTo(object);
    }
    case qiroDTRasterDataset:
    case qiroDTRasterBand:
    case qiroDTRasterCatalog: {
      // Rasters are opened by our own workspace class, not through IFeatureWorkspace, so a
      // workspace of another make is refused.
      auto* const own = dynamic_cast<WorkspaceObject*>(workspace.get());
      if (!own) return E_INVALIDARG;
      return answer([&] { return own->openDataset({name_, type_, L""}).copyTo(object); });
    }
    // Feature classes come this way too, like tables and datasets of other types; the caller asks
    // the opened table for the interface it needs.
    default: {
      ComPtr<ITable> table;
      RETURN_IF_FAILED(workspace->OpenTable(name_.c_str(), table.out()));
      return table.copyTo(object);
    }
  }
}

// Load reads in exactly this order, so a new value must be added to both, and streams already
// written must still be readable.
HRESULT DatasetName::Save(IStream* stream, BOOL clearDirty) {
  // Asked before the first write, as it may have to open the data. The stream then has the shape,
  // and the loaded name need not look for it.
  const Known features = this->features();
  RETURN_IF_FAILED(WriteVersion(stream));
  RETURN_IF_FAILED(WriteString(stream, name_.c_str()));
  RETURN_IF_FAILED(WriteString(stream, category_.c_str()));
  RETURN_IF_FAILED(WriteString(stream, features->field.c_str()));
  RETURN_IF_FAILED(KelStreamWrite(stream, features->type));
  RETURN_IF_FAILED(KelStreamWrite(stream, features->shape));
  RETURN_IF_FAILED(SaveObject(workspace_.get(), stream, clearDirty));
  RETURN_IF_FAILED(SaveObject(featureDataset_.get(), stream, clearDirty));
  // An empty name is stored empty, so the loaded one still takes the field from the data.
  return WriteString(stream, rasterField_.c_str());
}

HRESULT DatasetName::Load(IStream* stream) {
  // Read into variables first: if the stream ends early, the name, category, shape and raster
  // field are still the old ones. The two objects are read straight into their members.
  BString name, category, shapeField, rasterField;
  Features features;
  RETURN_IF_FAILED(ReadVersion(stream));
  RETURN_IF_FAILED(ReadString(stream, name));
  RETURN_IF_FAILED(ReadString(stream, category));
  RETURN_IF_FAILED(ReadString(stream, shapeField));
  RETURN_IF_FAILED(KelStreamRead(stream, &features.type));
  RETURN_IF_FAILED(KelStreamRead(stream, &features.shape));
  RETURN_IF_FAILED(LoadObject(workspace_, stream));
  RETURN_IF_FAILED(LoadObject(featureDataset_, stream));
  RETURN_IF_FAILED(ReadString(stream, rasterField));
  // Copying the texts may throw, which must not leave a COM method; answer makes a result of it.
  return answer([&] {
    name_ = name.view(), category_ = category.view();
    features.field = shapeField.view(), rasterField_ = rasterField.view();
    features_.put(std::make_shared<const Features>(std::move(features)));
  });
}

}  // namespace

// Throws if a step fails. The name of the feature dataset gets no more than its own name and the
// same workspace name, which is enough to open it.
ComPtr<IDatasetName> makeDatasetName(IWorkspaceName* workspace, const store::DatasetInfo& dataset) {
  const auto name = make<DatasetName>(dataset.type);
  check(name->put_Name(dataset.name.c_str()));
  check(name->putref_WorkspaceName(workspace));
  name->describe(dataset);
  if (!dataset.featureDataset.empty()) {
    const auto container = make<DatasetName>(qiroDTFeatureDataset);
    check(container->put_Name(dataset.featureDataset.c_str()));
    check(container->putref_WorkspaceName(workspace));
    check(name->putref_FeatureDatasetName(container.get()));
  }
  return name;
}

// Empty, not null, for types without a row in kinds. The text is a constant that nobody frees.
const wchar_t* categoryOf(qiroDatasetType type) { return kindOf(type).category; }

// Empty for an object that is no dataset; a failure of get_Name is not reported.
std::wstring datasetNameOf(IUnknown* object) {
  BString name;
  if (const auto dataset = query<IDataset>(object)) dataset->get_Name(name.out());
  return std::wstring(name.view());
}
// Null for an object that is no dataset, so callers must test the result.
ComPtr<IWorkspace> workspaceOf(IUnknown* object) {
  ComPtr<IWorkspace> workspace;
  if (const auto dataset = query<IDataset>(object)) dataset->get_Workspace(workspace.out());
  return workspace;
}

}  // namespace qiro
