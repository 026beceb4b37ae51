/*
 * Implements feature layers, standalone tables and group layers as COM objects, and writes and
 * reads layer files. The first two keep their data in a Source, which holds a name and opens the
 * table from it only when something needs it. Selections travel as object ids, in streams and in
 * copies, and turn back into selection sets once the table can be opened. Saving and loading must
 * go through the same fields in the same order. A group has no data of its own and passes copying,
 * saving and loading on to its child layers.
 */
#include "platform/carto/layer.h"
#include "platform/com/errorinfo.h"
#include "platform/com/persistent.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/name.h"
#include "platform/geodatabase/selection.h"
#include "platform/geodatabase/table.h"
#include "platform/gp/fieldvalues.h"
#include "platform/os/files.h"

namespace qiro {
namespace {

// What feature layers and standalone tables share: where the data lies, the opened data, the query,
// the selection and the fields. Selections are stored as object ids.
class Source {
 public:
  HRESULT name(IName** out) const { return name_.copyTo(out); }
  // Other data makes the open table and the selections on it meaningless, so all three go; the
  // definition and the field info stay.
  void setName(IName* name) {
    name_ = name;
    table_.reset();
    selection_.reset();
    definitionSelection_.reset();
  }
  void setTable(ITable* table) {
    // Comes first because it clears table_ as well. A table without IDataset leaves the name null.
    setName(nullptr);
    table_ = table;
    if (const auto dataset = query<IDataset>(table)) dataset->get_FullName(name_.out());
  }
  // Opened at the first need; null when the data is not there.
  const ComPtr<ITable>& table() {
    ComPtr<IUnknown> opened;
    // A failed opening is not remembered: table_ stays null and the next call tries again.
    if (!table_ && name_ && SUCCEEDED(name_->Open(opened.out()))) table_ = query<ITable>(opened);
    return table_;
  }

  ComPtr<ISelectionSet>& selection() { return restored(selection_, storedSelection_); }
  ComPtr<ISelectionSet>& definitionSelection() { return restored(definitionSelection_, storedDefinition_); }
  String definition;
  ComPtr<IGPFieldInfo> fieldInfo;

  // Runs the filter within the definition and merges what it finds into the current selection as
  // the method says. A failing step returns before a new selection is set, so the old one
  // survives.
  HRESULT select(IQueryFilter* filter, qiroSelectionResultEnum method, bool justOne) {
    if (!table()) return reportError(E_FAIL, L"The data of the layer cannot be opened.");
    ComPtr<ISelectionSet> found;
    const auto option = justOne ? qiroSelectionOptionOnlyOne : qiroSelectionOptionNormal;
    RETURN_IF_FAILED(
        table_->Select(within(filter).get(), qiroSelectionTypeIDSet, option, nullptr, found.out()));
    // For a new selection the old one is not even looked at. Without an old one, add and xor give
    // what was found, while subtract and and have nothing to work on and leave no selection.
    if (method == qiroSelectionResultNew || !selection()) {
      selection_ =
          method == qiroSelectionResultSubtract || method == qiroSelectionResultAnd ? nullptr : found;
      return S_OK;
    }
    // Indexed by the method, so the order must follow the values of qiroSelectionResultEnum. With
    // 1, 2 selected and 2, 3 found, union gives 1, 2, 3, difference 1, intersection 2 and
    // symmetric difference 1, 3.
    constexpr qiroSetOperation operations[] = {qiroSetUnion, qiroSetUnion, qiroSetDifference,
                                               qiroSetIntersection, qiroSetSymDifference};
    ComPtr<ISelectionSet> combined;
    RETURN_IF_FAILED(selection_->Combine(found.get(), operations[method], combined.out()));
    selection_ = combined;
    return S_OK;
  }

  // The order is the format, and load reads in the same sequence. Asking for the selections may
  // open the table, since stored ids become sets first.
  HRESULT save(IStream* stream) {
    RETURN_IF_FAILED(SaveObject(name_.get(), stream, false));
    RETURN_IF_FAILED(WriteString(stream, definition));
    RETURN_IF_FAILED(SaveObject(idsOf(selection()).get(), stream, false));
    RETURN_IF_FAILED(SaveObject(idsOf(definitionSelection()).get(), stream, false));
    return SaveObject(fieldInfo.get(), stream, false);
  }
  HRESULT load(IStream* stream) {
    RETURN_IF_FAILED(LoadObject(name_, stream));
    RETURN_IF_FAILED(ReadString(stream, definition));
    // The ids stay ids here, so loading does not open the table; restored makes the selection sets
    // at the first request.
    RETURN_IF_FAILED(LoadObject(storedSelection_, stream));
    RETURN_IF_FAILED(LoadObject(storedDefinition_, stream));
    return LoadObject(fieldInfo, stream);
  }
  // The copy shares the name object and the open table, but gets ids in place of the selection
  // sets and field info of its own, so a row selected in one does not show in the other.
  Source copy() const {
    Source result(*this);
    Source& own = const_cast<Source&>(*this);
    // Selections change: the copy's are its own.
    result.storedSelection_ = idsOf(own.selection());
    result.storedDefinition_ = idsOf(own.definitionSelection());
    // The sets that came along with the member-wise copy must go: restored uses the ids only while
    // there is no set.
    result.selection_.reset();
    result.definitionSelection_.reset();
    result.fieldInfo = cloneOf(fieldInfo);
    return result;
  }
  bool sameAs(const Source& other) const {
    const auto idsEqual = [](const ComPtr<ISelectionSet>& a, const ComPtr<ISelectionSet>& b) {
      const auto first = query<IClone>(idsOf(a)), second = query<IClone>(idsOf(b));
      VARIANT_BOOL equal = VARIANT_FALSE;
      // No selection equals only no selection: an empty id set is an object and so differs from
      // null.
      return first && second ? SUCCEEDED(first->IsEqual(second.get(), &equal)) && equal : !first && !second;
    };
    Source &mine = const_cast<Source&>(*this), &theirs = const_cast<Source&>(other);
    return definition == other.definition && textOfName(name_) == textOfName(other.name_) &&
           idsEqual(mine.selection(), theirs.selection());
  }

 private:
  static String textOfName(const ComPtr<IName>& name) {
    BString text;
    if (name) name->get_NameString(text.out());
    return text.c_str();
  }
  // Null for no selection, an empty set for one without rows; sameAs keeps the two apart.
  static ComPtr<IFIDSet> idsOf(const ComPtr<ISelectionSet>& selection) {
    ComPtr<IEnumIDs> ids;
    if (!selection || FAILED(selection->get_IDs(ids.out()))) return nullptr;
    auto set = create<IFIDSet>(CLSID_FIDSet);
    for (std::int32_t id = 0; set && ids->Next(&id) == S_OK;) set->Add(id);
    return set;
  }
  // A selection that came as ids is made once the table is there.
  ComPtr<ISelectionSet>& restored(ComPtr<ISelectionSet>& selection, ComPtr<IFIDSet>& stored) {
    // The table is asked for last, so nothing is opened unless ids are waiting. While it cannot be
    // opened, the ids stay for a later call.
    if (!selection && stored && table()) {
      // Taken out first, so that the ids are turned into a set once and do not come back after the
      // selection was cleared.
      const auto ids = std::exchange(stored, nullptr);
      if (SUCCEEDED(table_->Select(nullptr, qiroSelectionTypeIDSet, qiroSelectionOptionEmpty, nullptr,
                                   selection.out()))) {
        // The id set carries its own reading position; ids that were already passed would be
        // missing without this.
        ids->Reset();
        for (std::int32_t id = 0; ids->Next(&id) == S_OK;) selection->Add(id);
      }
    }
    return selection;
  }
  // The filter, held to the rows that the layer is about.
  ComPtr<IQueryFilter> within(IQueryFilter* filter) {
    if (definition.IsEmpty()) return filter;
    // A clone, since the caller may use the filter again and should find its own clause in it.
    auto narrowed = filter ? cloneOf(filter) : create<IQueryFilter>(CLSID_QueryFilter);
    BString clause;
    if (!narrowed) return filter;
    narrowed->get_WhereClause(clause.out());
    // The brackets hold an OR on either side together: A = 1 OR A = 2 with B = 3 becomes (A = 1 OR
    // A = 2) AND (B = 3).
    const String both =
        clause.IsEmpty() ? definition : String::formatted(L"(%s) AND (%s)", definition, clause);
    narrowed->put_WhereClause(both);
    return narrowed;
  }

  ComPtr<IName> name_;
  ComPtr<ITable> table_;
  ComPtr<ISelectionSet> selection_;
  ComPtr<ISelectionSet> definitionSelection_;
  ComPtr<IFIDSet> storedSelection_;
  ComPtr<IFIDSet> storedDefinition_;
};

// The interfaces of query and selection, which layers and tables answer under ids of their own.
template <class Definition, class Selection>
class Queried : public IDataLayer, public Definition, public Selection, public IFieldInfoHolder {
 public:
  using Interfaces = InterfaceList<IDataLayer, Definition, Selection, IFieldInfoHolder>;
  Queried() = default;
  // Goes through Source::copy, as a plain copy would share the selection sets.
  Queried(const Queried& other) : source_(other.source_.copy()) {}
  Queried& operator=(const Queried& other) { return source_ = other.source_.copy(), *this; }

  HRESULT get_DataSourceName(IName** name) override { return source_.name(name); }
  HRESULT put_DataSourceName(IName* name) override { return source_.setName(name), S_OK; }
  HRESULT get_DefinitionExpression(BSTR* text) override {
    return answerText(source_.definition.view(), text);
  }
  HRESULT put_DefinitionExpression(const wchar_t* text) override { return source_.definition = text, S_OK; }
  HRESULT get_DefinitionSelectionSet(ISelectionSet** set) override {
    return source_.definitionSelection().copyTo(set);
  }
  HRESULT putref_DefinitionSelectionSet(ISelectionSet* set) override {
    return source_.definitionSelection() = set, S_OK;
  }
  HRESULT get_SelectionSet(ISelectionSet** set) override { return source_.selection().copyTo(set); }
  HRESULT putref_SelectionSet(ISelectionSet* set) override { return source_.selection() = set, S_OK; }
  // Going through selection() uses up stored ids when the table opens; to null selection_ alone
  // would let them come back at the next call.
  HRESULT Clear() override { return source_.selection() = nullptr, S_OK; }
  HRESULT NotifySelectionChanged() override { return S_OK; }
  HRESULT get_FieldInfo(IGPFieldInfo** info) override { return source_.fieldInfo.copyTo(info); }
  HRESULT putref_FieldInfo(IGPFieldInfo* info) override { return source_.fieldInfo = info, S_OK; }

 protected:
  // Asking may open the data, as the answer is whether the table can be had.
  HRESULT valid(VARIANT_BOOL* valid) {
    return valid ? (*valid = source_.table() ? VARIANT_TRUE : VARIANT_FALSE, S_OK) : E_POINTER;
  }
  Source source_;
};

// Adds a name and visibility to what Queried does; all that concerns the data is handed to
// source_.
class FeatureLayer final : public Object<ILayer, IFeatureLayer, Queried<ILayerDefinition, ILayerSelection>,
                                         PersistentValue<FeatureLayer, CLSID_FeatureLayer>> {
 public:
  HRESULT get_Name(BSTR* name) override { return answerText(name_.view(), name); }
  HRESULT put_Name(const wchar_t* name) override { return name_ = name, S_OK; }
  HRESULT get_Valid(VARIANT_BOOL* answer) override { return valid(answer); }
  HRESULT get_Visible(VARIANT_BOOL* visible) override {
    return visible ? (*visible = visible_, S_OK) : E_POINTER;
  }
  HRESULT put_Visible(VARIANT_BOOL visible) override { return visible_ = visible, S_OK; }
  HRESULT get_FeatureClass(IFeatureClass** out) override {
    return query<IFeatureClass>(source_.table()).copyTo(out);
  }
  HRESULT putref_FeatureClass(IFeatureClass* featureClass) override {
    source_.setTable(query<ITable>(featureClass).get());
    BString name;
    const auto dataset = query<IDataset>(featureClass);
    // A name that was given stays; only a nameless layer takes that of its data.
    if (name_.IsEmpty() && dataset && SUCCEEDED(dataset->get_Name(name.out()))) name_ = name.c_str();
    return S_OK;
  }
  HRESULT SelectFeatures(IQueryFilter* filter, qiroSelectionResultEnum method,
                         VARIANT_BOOL justOne) override {
    return source_.select(filter, method, justOne != VARIANT_FALSE);
  }

  HRESULT saveState(IStream* stream) {
    RETURN_IF_FAILED(WriteString(stream, name_));
    RETURN_IF_FAILED(KelStreamWrite(stream, visible_));
    return source_.save(stream);
  }
  HRESULT loadState(IStream* stream, short) {
    RETURN_IF_FAILED(ReadString(stream, name_));
    RETURN_IF_FAILED(KelStreamRead(stream, &visible_));
    return source_.load(stream);
  }
  bool hasSameState(const FeatureLayer& other) const {
    return name_ == other.name_ && source_.sameAs(other.source_);
  }

 private:
  String name_;
  VARIANT_BOOL visible_ = VARIANT_TRUE;
};

// The counterpart for plain tables. It has no visibility, so its stream goes from the name
// straight on to the source.
class StandaloneTable final : public Object<IStandaloneTable, Queried<ITableDefinition, ITableSelection>,
                                            PersistentValue<StandaloneTable, CLSID_StandaloneTable>> {
 public:
  HRESULT get_Name(BSTR* name) override { return answerText(name_.view(), name); }
  HRESULT put_Name(const wchar_t* name) override { return name_ = name, S_OK; }
  HRESULT get_Valid(VARIANT_BOOL* answer) override { return valid(answer); }
  HRESULT get_Table(ITable** table) override { return source_.table().copyTo(table); }
  HRESULT putref_Table(ITable* table) override {
    source_.setTable(table);
    BString name;
    const auto dataset = query<IDataset>(table);
    if (name_.IsEmpty() && dataset && SUCCEEDED(dataset->get_Name(name.out()))) name_ = name.c_str();
    return S_OK;
  }

  HRESULT saveState(IStream* stream) {
    RETURN_IF_FAILED(WriteString(stream, name_));
    return source_.save(stream);
  }
  HRESULT loadState(IStream* stream, short) {
    RETURN_IF_FAILED(ReadString(stream, name_));
    return source_.load(stream);
  }
  bool hasSameState(const StandaloneTable& other) const {
    return name_ == other.name_ && source_.sameAs(other.source_);
  }

 private:
  String name_;
};

// Holds child layers in the order in which they were added. Copying is deep: the children are
// cloned, not shared.
class GroupLayer final
    : public Object<ILayer, ICompositeLayer, IGroupLayer, PersistentValue<GroupLayer, CLSID_GroupLayer>> {
 public:
  GroupLayer() = default;
  GroupLayer(const GroupLayer& other) : GroupLayer() { *this = other; }
  GroupLayer& operator=(const GroupLayer& other) {
    // Without this, clearing layers_ would lose the children before they are cloned.
    if (this == &other) return *this;
    name_ = other.name_;
    visible_ = other.visible_;
    layers_.clear();
    for (const auto& layer : other.layers_) layers_.push_back(cloneOf(layer));
    return *this;
  }

  HRESULT get_Name(BSTR* name) override { return answerText(name_.view(), name); }
  HRESULT put_Name(const wchar_t* name) override { return name_ = name, S_OK; }
  HRESULT get_Valid(VARIANT_BOOL* valid) override {
    return valid ? (*valid = VARIANT_TRUE, S_OK) : E_POINTER;
  }
  HRESULT get_Visible(VARIANT_BOOL* visible) override {
    return visible ? (*visible = visible_, S_OK) : E_POINTER;
  }
  HRESULT put_Visible(VARIANT_BOOL visible) override { return visible_ = visible, S_OK; }
  HRESULT get_Count(std::int32_t* count) override {
    return count ? (*count = static_cast<std::int32_t>(layers_.size()), S_OK) : E_POINTER;
  }
  HRESULT get_Layer(std::int32_t index, ILayer** layer) override {
    if (!layer) return E_POINTER;
    *layer = nullptr;
    if (index < 0 || static_cast<std::size_t>(index) >= layers_.size()) return E_INVALIDARG;
    return layers_[static_cast<std::size_t>(index)].copyTo(layer);
  }
  HRESULT Add(ILayer* layer) override { return layer ? (layers_.emplace_back(layer), S_OK) : E_POINTER; }
  HRESULT Delete(ILayer* layer) override {
    // Add takes the same layer more than once, and this removes all its entries together. To find
    // none is an error.
    return std::erase_if(layers_, [layer](const auto& held) { return isSameObject(held.get(), layer); })
               ? S_OK
               : E_INVALIDARG;
  }
  HRESULT Clear() override { return layers_.clear(), S_OK; }

  HRESULT saveState(IStream* stream) {
    RETURN_IF_FAILED(WriteString(stream, name_));
    RETURN_IF_FAILED(KelStreamWrite(stream, visible_));
    // The number goes ahead of the layers, as loadState has nothing else to tell it where they
    // end.
    RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::uint32_t>(layers_.size())));
    for (const auto& layer : layers_) RETURN_IF_FAILED(SaveObject(layer.get(), stream, false));
    return S_OK;
  }
  HRESULT loadState(IStream* stream, short) {
    std::uint32_t count = 0;
    RETURN_IF_FAILED(ReadString(stream, name_));
    RETURN_IF_FAILED(KelStreamRead(stream, &visible_));
    RETURN_IF_FAILED(KelStreamRead(stream, &count));
    for (std::uint32_t i = 0; i < count; ++i) {
      ComPtr<ILayer> layer;
      RETURN_IF_FAILED(LoadObject(layer, stream));
      if (layer) layers_.push_back(layer);
    }
    return S_OK;
  }
  bool hasSameState(const GroupLayer& other) const {
    return name_ == other.name_ && layers_.size() == other.layers_.size();
  }

 private:
  String name_;
  VARIANT_BOOL visible_ = VARIANT_TRUE;
  std::vector<ComPtr<ILayer>> layers_;
};

const ClassRegistration featureLayer = registerClass<FeatureLayer>(CLSID_FeatureLayer, L"qiro.FeatureLayer");
const ClassRegistration standaloneTable =
    registerClass<StandaloneTable>(CLSID_StandaloneTable, L"qiro.StandaloneTable");
const ClassRegistration groupLayer = registerClass<GroupLayer>(CLSID_GroupLayer, L"qiro.GroupLayer");

}  // namespace

HRESULT saveLayerFile(ILayer* layer, const wchar_t* path) {
  if (!layer || !path) return E_POINTER;
  ComPtr<IStream> stream;
  void* data = nullptr;
  ULONG size = 0;
  RETURN_IF_FAILED(CreateMemoryStream(stream.out()));
  // The layer is written to memory in full before the file is touched, so a failure in saving
  // leaves an existing file as it was.
  RETURN_IF_FAILED(SaveObject(layer, stream.get(), false));
  RETURN_IF_FAILED(query<IMemoryBlob>(stream)->ExportToMemory(&data, &size));
  if (writeFileWhole(path, {static_cast<const char*>(data), size})) return S_OK;
  return reportError(lastErrorCode(), L"The layer file '" + std::wstring(path) + L"' cannot be written: " +
                                          errorText(lastError()));
}

HRESULT openLayerFile(const wchar_t* path, ILayer** layer) {
  // Both pointers are checked before the answer is set to null, so a file that cannot be read
  // leaves null and no stale pointer.
  if (!layer || !path) return E_POINTER;
  *layer = nullptr;
  ComPtr<IStream> stream;
  RETURN_IF_FAILED(CreateMemoryStream(stream.out()));
  RETURN_IF_FAILED(query<IMemoryBlobFile>(stream)->LoadFromFile(path));
  return LoadObject(reinterpret_cast<void**>(layer), ILayer::iid, stream.get());
}

}  // namespace qiro
