// Definitions of map services, and the server that reads them. A definition is a map document without a page.
#include "platform/carto/mapserver.h"
#include "platform/com/elements.h"

#include "platform/carto/map.h"
#include "platform/carto/publish.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

ComPtr<IArray> newArray() {
  const auto array = create<IArray>(CLSID_Array);
  if (!array) throw E_FAIL;
  return array;
}

// Makes a new list at each call, so a caller may add to it or remove from it without changing the
// map.
ComPtr<IArray> layersOf(IMap& map) {
  const auto layers = newArray();
  for (const ComPtr<ILayer>& layer : elementsOf(&map)) {
    check(layers->Add(layer.get()));
  }
  return layers;
}

// Standalone tables are no layers, so the map has to be asked for its other interface to reach
// them.
ComPtr<IArray> tablesOf(IMap& map) {
  const auto tables = newArray();
  const auto collection = query<IStandaloneTableCollection>(&map);
  for (const ComPtr<IStandaloneTable>& table : elementsOf(collection)) {
    check(tables->Add(table.get()));
  }
  return tables;
}

// A map that can be stored, of the layers of any other one.
ComPtr<IMap> storedForm(IMap& map) {
  BString name;
  double scale = 0;
  // The map given may be any implementation of IMap, and those need not know how to store
  // themselves. One of CLSID_Map does, so the contents move into a new one.
  const auto stored = create<IMap>(CLSID_Map);
  check(map.get_Name(name.out()));
  check(stored->put_Name(name));
  // A map that can't tell its scale is stored with the scale of a new map. Once it has told one,
  // failing to set it is an error.
  if (SUCCEEDED(map.get_ReferenceScale(&scale))) check(query<IMapEdit>(stored)->put_ReferenceScale(scale));
  // AddLayer puts a layer below those that are there, so going from first to last keeps the order:
  // of A, B, C, A goes in first and stays on top, and C ends at the bottom.
  for (const auto& layer : elementsOf<ILayer>(layersOf(map).get())) check(stored->AddLayer(layer.get()));
  const auto tables = query<IStandaloneTableCollection>(stored);
  for (const auto& table : elementsOf<IStandaloneTable>(tablesOf(map).get())) check(tables->Add(table.get()));
  return stored;
}

// putref_Document only keeps the document. Its maps are read when SaveAsMSD is called, so changes
// made in between go into the definition. CreateMSDFile is given its map and needs no document.
class DefinitionWriter final : public Object<IMapServiceDefinitionWriter> {
 public:
  HRESULT putref_Document(IMapDocument* document) override { return document_ = document, S_OK; }
  HRESULT SetAntialiasingOptions(std::int32_t, std::int32_t) override { return S_OK; }  // nothing is drawn
  // Every kind of layer goes into a definition as it is.
  HRESULT Convert(IArray** results) override {
    if (!document_) return noDocument();
    // The list is empty, as no layer has to be converted. A caller that passes null still learns
    // from the result whether there is a document.
    return answer([&] { return results ? newArray().copyTo(results) : S_OK; });
  }
  HRESULT SaveAsMSD(const wchar_t* path, VARIANT_BOOL relativePaths, VARIANT_BOOL) override {
    if (!path) return E_POINTER;
    if (!document_) return noDocument();
    return answer([&] {
      std::vector<ComPtr<IMap>> maps;
      for (const ComPtr<IMap>& map : elementsOf(document_)) maps.push_back(map);
      write(maps, path, relativePaths);
    });
  }
  HRESULT CreateMSDFile(IMap* map, const wchar_t* path) override {
    if (!map || !path) return E_POINTER;
    return answer([&] { write({ComPtr<IMap>(map)}, path, VARIANT_FALSE); });
  }

 private:
  static HRESULT noDocument() {
    return reportError(E_FAIL, L"There is no map document to make the definition of.");
  }
  // Builds a map document at `path` from stored forms, so the maps of the caller's document are
  // not moved out of it.
  static void write(const std::vector<ComPtr<IMap>>& maps, const wchar_t* path, VARIANT_BOOL relativePaths) {
    const auto definition = create<IMapDocument>(CLSID_MapDocument);
    const auto edit = query<IMapDocumentEdit>(definition);
    ComPtr<IMap> empty;
    check(definition->New(path));
    check(definition->get_Map(0, empty.out()));
    // New has put a map of its own at index 0. Left there, two maps would make three, and
    // LocalMapServer, which takes index 0, would show the empty one.
    check(edit->DeleteMap(empty.get()));
    for (const auto& map : maps) check(edit->AddMap(storedForm(*map).get()));
    // Save takes no path: it uses the one that New was given.
    check(definition->Save(relativePaths, VARIANT_FALSE));
  }

  ComPtr<IMapDocument> document_;
};

// Serves one map, the one Init found. Before Init there is no map: get_MapName fails, and the
// methods for layers and tables have no list to give.
class LocalMapServer final : public Object<IMapServer, ILocalMapServerInit> {
 public:
  HRESULT Init(const wchar_t* path) override {
    return answer([&] {
      const auto definition = create<IMapDocument>(CLSID_MapDocument);
      check(definition->Open(path, L""));
      // Of several maps only the first is served; a definition with none makes Init fail, since
      // index 0 is then out of range. map_ keeps the map after the document object is gone at the
      // end of this block.
      check(definition->get_Map(0, map_.out()));
    });
  }
  HRESULT get_MapName(BSTR* name) override { return map_ ? map_->get_Name(name) : E_FAIL; }
  HRESULT get_Layers(IArray** layers) override {
    return answer([&] { return (map_ ? layersOf(*map_) : nullptr).copyTo(layers); });
  }
  HRESULT get_StandaloneTables(IArray** tables) override {
    return answer([&] { return (map_ ? tablesOf(*map_) : nullptr).copyTo(tables); });
  }
  HRESULT ExportMapImage(IUnknown*, IUnknown** image) override {
    if (image) *image = nullptr;
    return reportError(E_NOTIMPL, L"The map server of this process draws no maps.");
  }

 private:
  ComPtr<IMap> map_;
};

const ClassRegistration registrations[] = {
    registerClass<DefinitionWriter>(CLSID_MapServiceDefinitionWriter, L"qiro.MapServiceDefinitionWriter"),
    registerClass<LocalMapServer>(CLSID_LocalMapServer, L"qiro.LocalMapServer"),
};

}  // namespace
}  // namespace qiro
