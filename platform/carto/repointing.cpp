/*
 * Points names and layers at data in another place and carries a layer's rows along. changeTables
 * splits a name into the tables of its joins and points, and changeNames and changeSource hand it
 * clones, which reach the layer only when something changed. repointName gives a name another
 * workspace and undoes that when nothing opens there. repointLayer puts a name into a layer,
 * between reading its row selections and making them again on the new table.
 * LayerRepointer::Repoint chains them: clone, repointName, repointLayer.
 */
#include "platform/carto/repointing.h"

#include "platform/carto/joins.h"
#include "platform/carto/layersource.h"
#include "platform/carto/map.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/errorinfo.h"
#include "platform/text/bstring.h"
#include "platform/text/told.h"

namespace qiro {
namespace {

// S_OK alone is not enough: the object must be there too. It is released on return, as only the
// answer counts.
bool opens(IName* name) {
  ComPtr<IUnknown> opened;
  return name->Open(opened.out()) == S_OK && opened;
}

using NameChange = std::function<HRESULT(IName*)>;

// S_OK when `change` has changed one of them, S_FALSE when none. The first failure ends it.
template <class Items, class Change>
HRESULT changeEach(const Items& items, const Change& change) {
  // A later S_FALSE does not undo an earlier S_OK: S_FALSE, S_OK, S_FALSE give S_OK. Changes made
  // before a failure are not rolled back here.
  HRESULT result = S_FALSE;
  for (const auto& item : items) {
    const HRESULT changed = change(item);
    RETURN_IF_FAILED(changed);
    if (changed == S_OK) result = S_OK;
  }
  return result;
}

// Of a list. `replace` puts a changed copy into the place of one.
HRESULT changeNames(IArray* names, const NameChange& change,
                    const std::function<HRESULT(std::int32_t, IName*)>& replace) {
  std::int32_t index = 0;
  return changeEach(elementsOf<IName>(names), [&](const ComPtr<IName>& name) {
    // Counts unchanged names too, so that place stays the position in the list: if only the second
    // of three changes, replace gets 1.
    const std::int32_t place = index++;
    const auto moved = cloneOf(name);
    const HRESULT changed = changeTables(moved.get(), change);
    return changed == S_OK ? replace(place, moved.get()) : changed;
  });
}

// Layers that nothing can be joined to have one name, or a list.
HRESULT changeSource(const ComPtr<IDataLayer>& layer, const NameChange& change) {
  const auto name = told(layer, &IDataLayer::get_DataSourceName);
  // Each name of a list is replaced singly; a lone name is cloned and put back only after a
  // change, so that S_FALSE leaves the layer's data source alone.
  if (const auto several = query<IArrayEdit>(name))
    return changeNames(query<IArray>(name).get(), change,
                       [&](std::int32_t index, IName* other) { return several->Replace(index, other); });
  const auto moved = cloneOf(name);
  const HRESULT changed = changeTables(moved.get(), change);
  return changed == S_OK ? layer->put_DataSourceName(moved.get()) : changed;
}

// The selections of a layer or table by their ids, which the same rows have elsewhere.
template <class Holder, HRESULT (Holder::*Get)(ISelectionSet**), HRESULT (Holder::*Put)(ISelectionSet*)>
class SameRows {
 public:
  // Must run while the layer still has its old data. Without the interface, or with no selection,
  // any_ stays false and putBack does nothing.
  explicit SameRows(IUnknown* layer) : holder_(query<Holder>(layer)) {
    ComPtr<ISelectionSet> selection;
    if (holder_ && SUCCEEDED((holder_.get()->*Get)(selection.out())) && selection) {
      rows_ = KeptSelection(selection.get()).inOtherData();
      any_ = true;
    }
  }
  HRESULT putBack(IUnknown* layer) {
    if (!any_) return S_OK;
    // The table is asked for only now, because the rows must be selected in the data that the
    // layer has got since the constructor ran.
    const auto table = told(layer, &IDisplayTable::get_DisplayTable);
    const auto selection = rows_.makeOn(table.get());
    return selection ? (holder_.get()->*Put)(selection.get()) : E_FAIL;
  }

 private:
  ComPtr<Holder> holder_;
  KeptSelection rows_;
  bool any_ = false;
};
using DefiningRows = SameRows<ITableDefinition, &ITableDefinition::get_DefinitionSelectionSet,
                              &ITableDefinition::putref_DefinitionSelectionSet>;
using SelectedFeatures =
    SameRows<ILayerSelection, &ILayerSelection::get_SelectionSet, &ILayerSelection::putref_SelectionSet>;
using SelectedRows =
    SameRows<ITableSelection, &ITableSelection::get_SelectionSet, &ITableSelection::putref_SelectionSet>;

// Some layers do not keep what was selected when they get other data.
bool keepsSelection(IUnknown* layer) {
  // Layers without ISelectionKeeping count as keeping their selection.
  VARIANT_BOOL keeps = VARIANT_TRUE;
  if (const auto choice = query<ISelectionKeeping>(layer)) choice->get_KeepsSelection(&keeps);
  return keeps != VARIANT_FALSE;
}

// Puts a new text at the beginning of the workspace's path.
HRESULT replaceBeginning(IWorkspaceName2& workspace, const String& old, const String& other) {
  BString path;
  RETURN_IF_FAILED(workspace.get_PathName(path.out()));
  // For the old path C:\data, C:\data\a.gdb leaves \a.gdb and gets the new beginning, while
  // C:\database leaves base, which starts with no separator, and is refused. The min keeps substr
  // from throwing when the path is shorter than the old one; StartsWith then refuses it.
  const std::wstring_view rest = path.view().substr(std::min(path.view().size(), old.view().size()));
  const bool isBelow = rest.empty() || rest.front() == L'/' || rest.front() == L'\\';
  if (!String(path).StartsWith(old.view()) || !isBelow) return E_INVALIDARG;
  RETURN_IF_FAILED(workspace.putref_ConnectionProperties(nullptr));  // they say the old path
  return workspace.put_PathName(other + String(rest));
}

class LayerRepointer final : public Object<ILayerRepointer> {
 public:
  HRESULT Repoint(ILayer* layer, const wchar_t* oldPath, const wchar_t* newPath, VARIANT_BOOL) override {
    const auto data = query<IDataLayer>(layer);
    if (!data || !oldPath || !newPath) return E_INVALIDARG;
    ComPtr<IName> name;
    RETURN_IF_FAILED(data->get_DataSourceName(name.out()));
    if (!name) return E_FAIL;
    // repointName works on a clone, so a wrong path or data that do not open leave the layer as it
    // was.
    const auto moved = cloneOf(name);
    RETURN_IF_FAILED(repointName(moved.get(), [&](IWorkspaceName2& workspace) {
      return replaceBeginning(workspace, oldPath, newPath);
    }));
    return repointLayer(layer, moved.get());
  }
};
const ClassRegistration registration =
    registerClass<LayerRepointer>(CLSID_LayerRepointer, L"qiro.LayerRepointer");

}  // namespace

HRESULT changeTables(IName* name, const NameChange& change) {
  // Joins can nest, so each side goes through changeTables again, down to single tables. A failure
  // on the second side can leave the first changed; callers that need all or nothing pass a clone,
  // as changeSource does.
  if (const auto join = query<IJoinedName>(name)) {
    const ComPtr<IDatasetName> tables[] = {told(join, &IJoinedName::get_FirstName),
                                           told(join, &IJoinedName::get_SecondName)};
    return changeEach(tables,
                      [&](const auto& table) { return changeTables(query<IName>(table).get(), change); });
  }
  if (const auto points = query<IXYEventSourceName>(name)) {
    const auto table = cloneOf(told(points, &IXYEventSourceName::get_EventTableName));  // copies share it
    const HRESULT changed = changeTables(table.get(), change);
    return changed == S_OK ? points->putref_EventTableName(table.get()) : changed;
  }
  return name ? change(name) : S_FALSE;
}

// A feature dataset lies where its members do.
HRESULT putWorkspace(IDatasetName& dataset, IWorkspaceName* workspace) {
  RETURN_IF_FAILED(dataset.putref_WorkspaceName(workspace));
  ComPtr<IDatasetName> container;
  const auto member = query<IFeatureClassName>(&dataset);
  if (!member || FAILED(member->get_FeatureDatasetName(container.out())) || !container) return S_OK;
  // The container's name is cloned so that another holder of it does not move along.
  const auto moved = cloneOf(container);
  RETURN_IF_FAILED(moved->putref_WorkspaceName(workspace));
  return member->putref_FeatureDatasetName(moved.get());
}

HRESULT repointNames(IUnknown* layer, const DataNameChange& change) {
  const auto links = query<IDataLinks>(layer);
  if (!links)
    return changeSource(query<IDataLayer>(layer), [&](IName* name) { return change(name, qiroDataLinkOwn); });
  constexpr qiroDataLink all[] = {qiroDataLinkOwn, qiroDataLinkJoin, qiroDataLinkRelate};
  return changeEach(all, [&](qiroDataLink link) {
    ComPtr<IArray> names;
    RETURN_IF_FAILED(links->get_LinkedNames(link, names.out()));
    return changeNames(
        names.get(), [&](IName* name) { return change(name, link); },
        [&](std::int32_t index, IName* name) { return links->ReplaceLinkedName(link, index, name); });
  });
}

ComPtr<IWorkspaceName> workspaceBehind(IName* name) {
  ComPtr<IWorkspaceName> workspace = query<IWorkspaceName>(name);
  if (const auto dataset = query<IDatasetName>(name)) dataset->get_WorkspaceName(workspace.out());
  return workspace;
}

HRESULT repointName(IName* name, const std::function<HRESULT(IWorkspaceName2&)>& change) {
  const auto workspace = query<IWorkspaceName2>(workspaceBehind(name));
  if (!workspace) return E_FAIL;
  // This copy has two uses: for a workspace's own name it is the backup to return to, for a
  // dataset's name it is the one that change edits, so that other names sharing the workspace
  // stay.
  const auto other = cloneOf(workspace);
  const auto dataset = query<IDatasetName>(name);
  if (!dataset) {
    // The name of the workspace itself is changed in place.
    RETURN_IF_FAILED(change(*workspace));
    if (opens(name)) return S_OK;
    query<IClone>(workspace)->Assign(query<IClone>(other).get());
    return E_FAIL;
  }
  RETURN_IF_FAILED(change(*other));
  putWorkspace(*dataset, other.get());
  if (opens(name)) return S_OK;
  putWorkspace(*dataset, workspace.get());
  return E_FAIL;
}

HRESULT repointLayer(IUnknown* layer, IName* name) {
  const auto data = query<IDataLayer>(layer);
  if (!data) return E_FAIL;
  // All three must be read before put_DataSourceName. The defining rows go back in any case, the
  // selected ones only if the layer keeps its selection.
  DefiningRows defining(layer);
  SelectedFeatures features(layer);
  SelectedRows rows(layer);
  RETURN_IF_FAILED(data->put_DataSourceName(name));
  RETURN_IF_FAILED(defining.putBack(layer));
  if (!keepsSelection(layer)) return S_OK;
  RETURN_IF_FAILED(features.putBack(layer));
  return rows.putBack(layer);
}

}  // namespace qiro
