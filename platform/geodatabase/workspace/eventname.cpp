// The name of points made from the coordinates in a table. Opened, they are a feature class of the table's
// workspace that is in none of its lists.
#include "platform/com/clone.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/table/eventtable.h"
#include "platform/geodatabase/table/tableobject.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/objects/persistent.h"

namespace qiro {
namespace {

// The order matters: coordinateFields() copies the property at each position here into the same
// position of store::CoordinateFields, so both must list X, Y and Z alike and this array may not
// be the shorter one.
constexpr const wchar_t* kCoordinates[] = {L"XField", L"YField", L"ZField"};

// Holds a table's name, the properties that say which fields carry the coordinates, and a spatial
// reference. Setters only store what they get and mark the name as changed; whether a table stands
// behind it is found out in Open.
class XYEventSourceName final : public Object<IXYEventSourceName, IName, IDatasetName,
                                              PersistentValue<XYEventSourceName, CLSID_XYEventSourceName>> {
 public:
  HRESULT get_EventTableName(IName** table) override { return table_.copyTo(table); }
  // The comma expression assigns, marks the name as changed and returns S_OK. Null is accepted and
  // empties the name, after which Open fails.
  HRESULT putref_EventTableName(IName* table) override { return table_ = table, setDirty(), S_OK; }
  HRESULT get_EventProperties(IPropertySet** fields) override { return fields_.copyTo(fields); }
  HRESULT putref_EventProperties(IPropertySet* fields) override { return fields_ = fields, setDirty(), S_OK; }
  HRESULT get_SpatialReference(ISpatialReference** reference) override {
    return reference_.copyTo(reference);
  }
  HRESULT putref_SpatialReference(ISpatialReference* reference) override {
    return reference_ = reference, setDirty(), S_OK;
  }

  HRESULT Open(IUnknown** object) override {
    if (!object) return E_POINTER;
    *object = nullptr;
    if (!table_) return reportError(E_FAIL, L"Points of a table need the table's name.");
    ComPtr<IUnknown> opened;
    RETURN_IF_FAILED(table_->Open(opened.out()));
    return answer([&] {
      // The pointer queried for is released at the end of this statement; the object lives on
      // because `opened` holds it until Open returns. The cast refuses tables that are not this
      // library's own, since openEvents needs a TableObject.
      auto* const table = dynamic_cast<TableObject*>(query<ITable>(opened).get());
      if (!table) throw Failure{E_INVALIDARG, L"Points can be made from the rows of a table alone."};
      const auto events =
          table->workspace().openEvents(*table, coordinateFields(), reference_, nameOfThese());
      return ComPtr<ITable>(events.get()).copyTo(object);
    });
  }
  HRESULT put_NameString(const wchar_t*) override { return E_NOTIMPL; }
  HRESULT get_NameString(BSTR* text) override { return table_ ? table_->get_NameString(text) : E_FAIL; }

  HRESULT get_Name(BSTR* name) override {
    return answer([&] {
      BString own;
      // Without a dataset name to ask, `own` stays empty and the answer is an empty text instead
      // of an error.
      if (const auto table = query<IDatasetName>(table_)) check(table->get_Name(own.out()));
      return answerText(own.IsEmpty() ? std::wstring() : store::EventTable::nameFor(own.view()), name);
    });
  }
  HRESULT put_Name(const wchar_t*) override { return E_NOTIMPL; }  // that of the table
  HRESULT get_Type(qiroDatasetType* type) override { return answerValue(qiroDTFeatureClass, type); }
  HRESULT get_Category(BSTR* category) override {
    return answerText(categoryOf(qiroDTFeatureClass), category);
  }
  HRESULT put_Category(const wchar_t*) override { return E_NOTIMPL; }
  HRESULT get_WorkspaceName(IWorkspaceName** workspace) override {
    if (!workspace) return E_POINTER;
    const auto table = query<IDatasetName>(table_);
    // A name without a table answers null and succeeds. Setting the workspace fails in that case,
    // because it is kept in the table's name alone.
    return table ? table->get_WorkspaceName(workspace) : (*workspace = nullptr, S_OK);
  }
  HRESULT putref_WorkspaceName(IWorkspaceName* workspace) override {
    const auto table = query<IDatasetName>(table_);
    return table ? table->putref_WorkspaceName(workspace) : E_FAIL;
  }
  HRESULT get_SubsetNames(IEnumDatasetName** names) override {
    return enumerate<IEnumDatasetName, IDatasetName>({}).copyTo(names);
  }

  // loadState reads the three parts back in this order, so a change to one must be made to the
  // other.
  HRESULT saveState(IStream* stream) const {
    RETURN_IF_FAILED(SaveObject(table_.get(), stream, 0));
    RETURN_IF_FAILED(SaveObject(fields_.get(), stream, 0));
    return SaveObject(reference_.get(), stream, 0);
  }
  HRESULT loadState(IStream* stream) {
    RETURN_IF_FAILED(LoadObject(table_, stream));
    RETURN_IF_FAILED(LoadObject(fields_, stream));
    return LoadObject(reference_, stream);
  }
  // The field names are compared, not the property sets they come from, so other properties in a
  // set make no difference.
  bool hasSameState(const XYEventSourceName& other) const {
    return isEqualObject(table_.get(), other.table_.get()) &&
           coordinateFields() == other.coordinateFields() &&
           hasSystem() == other.hasSystem() &&  // one without any fits all others
           store::sameReference(reference_.get(), other.reference_.get());
  }

 private:
  bool hasSystem() const { return coordinateSystemOf(reference_.get()) != nullptr; }
  // A property that is missing, or a missing set, leaves its entry as it was constructed and is no
  // error. Z may thus be left out.
  store::CoordinateFields coordinateFields() const {
    store::CoordinateFields fields;
    for (std::size_t i = 0; i < fields.size(); ++i) {
      Variant name;
      if (fields_ && SUCCEEDED(fields_->GetProperty(kCoordinates[i], name.out())))
        fields[i] = name.text().str();
    }
    return fields;
  }
  // The points outlive this name, and whoever gets theirs may change it.
  std::function<ComPtr<IName>()> nameOfThese() const {
    // `this` is not captured. The table's name and the properties are cloned now, so later changes
    // here do not reach the points, and again at each call, so that callers do not share them. The
    // spatial reference is shared by all.
    return [table = cloneOf(table_), fields = cloneOf(fields_), reference = reference_] {
      const auto name = make<XYEventSourceName>();
      name->table_ = cloneOf(table), name->fields_ = cloneOf(fields), name->reference_ = reference;
      return ComPtr<IName>(name.get());
    };
  }

  ComPtr<IName> table_;
  ComPtr<IPropertySet> fields_;
  ComPtr<ISpatialReference> reference_;
};

const ClassRegistration registration =
    registerClass<XYEventSourceName>(CLSID_XYEventSourceName, L"qiro.XYEventSourceName");

}  // namespace
}  // namespace qiro
