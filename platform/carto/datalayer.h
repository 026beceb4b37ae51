// DataLayer: the interfaces that layers of features and standalone tables have in common, over one
// LayerSource. Query and selection come under ids of their own for each of the two; layers answer the query
// under both.
//
//   class FeatureLayer final : public Object<ILayer, …, DataLayer<ILayerSelection, ILayerDefinition, …>, …>
//
// As a dataset a layer tells of its data under its own name. It does not change, copy or delete it.
#pragma once

#include "platform/carto/joins.h"
#include "platform/carto/layer.h"
#include "platform/carto/layerkinds.h"
#include "platform/carto/layersource.h"
#include "platform/carto/layerwords.h"
#include "platform/carto/renderer.h"
#include "platform/carto/selectedrows.h"
#include "platform/carto/shownfields.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/object.h"
#include "platform/com/valueobject.h"
#include "platform/text/bstring.h"

namespace qiro {

// Nearly all state lies in source_, and most methods only pass a call on to it. The class built on
// this one supplies get_Name, which is not defined here, and hands over its data through setTable.
// Calls that may throw are wrapped in answer(), so that no exception leaves a COM method.
template <class Selection, class... Definitions>
class DataLayer : public IDataLayer,
                  public Definitions...,
                  public Selection,
                  public IFieldInfoHolder,
                  public IFieldInfoSetHolder,
                  public IDisplayTable,
                  public IJoinHost,
                  public IRelateCollection,
                  public IRelateEdit,
                  public IDataLinks,
                  public ILabelField,
                  public IHandledLayer,
                  public IDataset,
                  public ILayerWords {
 public:
  using Interfaces =
      InterfaceList<IDataLayer, Definitions..., Selection, IFieldInfoHolder, IFieldInfoSetHolder,
                    IDisplayTable, IJoinHost, IRelateCollection, IRelateEdit, IDataLinks, ILabelField,
                    IHandledLayer, IDataset, ILayerWords>;

  HRESULT get_DataSourceName(IName** name) override { return source_.name().copyTo(name); }
  // The setters of the source give nothing back; the comma turns the call into S_OK. The same form
  // recurs below.
  HRESULT put_DataSourceName(IName* name) override { return source_.setName(name), S_OK; }
  HRESULT get_RelativeBase(BSTR* folder) override {
    return answerText(source_.relativeBase().view(), folder);
  }
  HRESULT put_RelativeBase(const wchar_t* folder) override { return source_.setRelativeBase(folder), S_OK; }

  HRESULT get_Words(BSTR* words) override { return answerText(words_.view(), words); }
  HRESULT put_Words(const wchar_t* words) override {
    // Any words make the source close when idle, and empty ones end that, so the two must change
    // together.
    return words_ = words, source_.closeWhenIdle(!words_.IsEmpty()), S_OK;
  }
  HRESULT LetGoOfData() override { return source_.letGo(), S_OK; }
  HRESULT LetGoOfMemory() override { return source_.letGoOfMemory(), S_OK; }

  HRESULT get_DefinitionExpression(BSTR* text) override {
    return answerText(source_.definition().view(), text);
  }
  HRESULT put_DefinitionExpression(const wchar_t* text) override { return source_.setDefinition(text), S_OK; }
  HRESULT get_DefinitionSelectionSet(ISelectionSet** set) override {
    return source_.definitionSelection().copyTo(set);
  }
  HRESULT putref_DefinitionSelectionSet(ISelectionSet* set) override {
    return source_.setDefinitionSelection(set), S_OK;
  }
  HRESULT get_SelectionSet(ISelectionSet** set) override { return source_.selection().copyTo(set); }
  HRESULT putref_SelectionSet(ISelectionSet* set) override {
    // The source takes the selection first, so that SelectedRows finds the new one; if that
    // throws, nothing is noted. The cast settles which of the many bases stands for the layer, as
    // a bare `this` would not say.
    return answer([&] { source_.setSelection(set), SelectedRows::note(static_cast<IDataLayer*>(this)); });
  }
  // Goes through the setter, so that SelectedRows hears of a cleared selection too.
  HRESULT Clear() override { return putref_SelectionSet(nullptr); }
  HRESULT NotifySelectionChanged() override { return S_OK; }  // nobody draws it

  HRESULT get_FieldInfo(IGPFieldInfo** info) override { return source_.fieldInfo().copyTo(info); }
  HRESULT putref_FieldInfo(IGPFieldInfo* info) override { return source_.setFieldInfo(info), S_OK; }
  HRESULT get_FieldInfoSet(IFieldInfoSet** set) override {
    // The source keeps only a field info. The set is made from it at each call and turned back
    // into one by putref_FieldInfoSet, so both pairs of methods work on the same state.
    return answer([&] { return fieldInfoSetOf(source_.fieldInfo().get()).copyTo(set); });
  }
  HRESULT putref_FieldInfoSet(IFieldInfoSet* set) override {
    return answer([&] { source_.setFieldInfo(fieldInfoOf(set)); });
  }
  HRESULT get_LabelField(BSTR* name) override { return answerText(source_.labelField().view(), name); }
  HRESULT put_LabelField(const wchar_t* name) override { return source_.setLabelField(name), S_OK; }

  HRESULT get_DisplayTable(ITable** table) override {
    if (!table) return E_POINTER;
    *table = nullptr;
    // The caller's pointer is already null here, so a failure while the table is worked out leaves
    // nothing stale in it.
    return answer([&] { return source_.shown().copyTo(table); });
  }
  HRESULT AddJoin(IRelationshipClass* relationship, qiroJoinType type) override {
    // Null is a request, not an error: it removes all joins, and the type is then ignored.
    // AddRelationshipClass, by contrast, refuses null.
    return answer([&] { relationship ? source_.join(relationship, type) : source_.removeJoins(); });
  }
  HRESULT get_RelationshipClasses(IEnumRelationshipClass** relates) override {
    if (!relates) return E_POINTER;
    *relates = nullptr;
    return answer([&] { return enumerate<IEnumRelationshipClass>(source_.relates()).copyTo(relates); });
  }
  HRESULT AddRelationshipClass(IRelationshipClass* relationship) override {
    if (!relationship) return E_POINTER;
    return answer([&] { source_.relate(relationship); });
  }
  // Ends the relates alone; joins are ended by AddJoin with null.
  HRESULT RemoveAll() override { return source_.removeRelates(), S_OK; }

  HRESULT get_LinkedNames(qiroDataLink link, IArray** names) override {
    if (!names) return E_POINTER;
    *names = nullptr;
    return answer([&] {
      const auto list = create<IArray>(CLSID_Array);
      // A name that cannot be added fails the whole call, so the caller never gets a shortened
      // list.
      for (const auto& name : source_.linkedNames(link)) check(list->Add(name.get()));
      return list.copyTo(names);
    });
  }
  HRESULT ReplaceLinkedName(qiroDataLink link, std::int32_t index, IName* name) override {
    // Tested before the cast below, which would turn -1 into a huge place. An index the source
    // does not accept comes back as false and gives the same error.
    if (!name || index < 0) return E_INVALIDARG;
    return answer([&] {
      return source_.putLinkedName(link, static_cast<std::size_t>(index), name) ? S_OK : E_INVALIDARG;
    });
  }

  // A virtual call, answered by the finished layer: this is the layer's name, not that of its
  // data.
  HRESULT get_BrowseName(BSTR* name) override { return this->get_Name(name); }
  HRESULT put_BrowseName(const wchar_t*) override { return refuse(); }
  // Comes from the source, unlike the four answers below, which are asked of the opened table and
  // fail without it.
  HRESULT get_FullName(IName** name) override { return source_.name().copyTo(name); }
  HRESULT get_Type(qiroDatasetType* type) override { return ask(&IDataset::get_Type, type); }
  HRESULT get_Category(BSTR* category) override { return ask(&IDataset::get_Category, category); }
  HRESULT get_Workspace(IWorkspace** workspace) override { return ask(&IDataset::get_Workspace, workspace); }
  HRESULT get_Subsets(IEnumDataset** subsets) override { return ask(&IDataset::get_Subsets, subsets); }
  HRESULT CanCopy(VARIANT_BOOL* can) override { return answerNo(can); }
  HRESULT CanDelete(VARIANT_BOOL* can) override { return answerNo(can); }
  HRESULT CanRename(VARIANT_BOOL* can) override { return answerNo(can); }
  HRESULT Copy(const wchar_t*, IWorkspace*, IDataset** copy) override {
    // Clears the caller's pointer before refusing; a missing pointer is reported as such rather
    // than as a refusal.
    return copy ? (*copy = nullptr, refuse()) : E_POINTER;
  }
  HRESULT Delete() override { return refuse(); }
  HRESULT Rename(const wchar_t*) override { return refuse(); }

 protected:
  DataLayer() = default;

  // The name of the layer, at first that of its data.
  void setTable(ITable* table, String& layerName) {
    // The table is set whatever happens to the name. Only an empty layer name is filled, so a name
    // once given survives a change of table, and data that does not tell its name leaves it empty.
    source_.setTable(table);
    BString name;
    const auto dataset = query<IDataset>(table);
    if (layerName.IsEmpty() && dataset && SUCCEEDED(dataset->get_Name(name.out()))) layerName = name.c_str();
  }
  // Puts one question to the dataset behind the layer. `question` is a pointer to a method of
  // IDataset, and Answer is deduced from it, so one body serves enums, strings and interface
  // pointers alike.
  template <class Answer>
  HRESULT ask(HRESULT (IDataset::*question)(Answer*), Answer* answer) {
    if (!answer) return E_POINTER;
    *answer = Answer();
    // Null both when there is no table and when the table is no dataset. The answer has been set
    // to zero or null by then.
    const auto data = query<IDataset>(source_.table());
    return data ? (data.get()->*question)(answer)
                : reportError(E_FAIL, L"The data of the layer cannot be opened.");
  }

  // Open to the derived layers, which share this one source with the methods above.
  LayerSource source_;
  String words_;

 private:
  // The question itself succeeds: callers get S_OK and must look at the value.
  static HRESULT answerNo(VARIANT_BOOL* can) { return can ? (*can = VARIANT_FALSE, S_OK) : E_POINTER; }
  // Shared end of the methods that would change the data. It leaves a message for the caller
  // besides the code.
  static HRESULT refuse() {
    return reportError(E_NOTIMPL, L"Data cannot be changed through a layer: open the dataset itself.");
  }
};

}  // namespace qiro
