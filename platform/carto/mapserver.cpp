// Definitions of map services, and the server that reads them. A definition is a storage with the stream
// "Map": the map's name, its layers and its standalone tables.
#include "platform/carto/mapserver.h"

#include "platform/carto/map.h"
#include "platform/carto/movedsources.h"
#include "platform/carto/publish.h"
#include "platform/com/createinstance.h"
#include "platform/objects/storagefile.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

constexpr const wchar_t* kKind = L"map service definition";
constexpr const wchar_t* kMap = L"Map";

ComPtr<IArray> newArray() {
  const auto array = create<IArray>(CLSID_Array);
  if (!array) throw E_FAIL;
  return array;
}

ComPtr<IArray> layersOf(IMap& map) {
  const auto layers = newArray();
  std::int32_t count = 0;
  check(map.get_LayerCount(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<ILayer> layer;
    check(map.get_Layer(i, layer.out()));
    check(layers->Add(layer.get()));
  }
  return layers;
}

ComPtr<IArray> tablesOf(IMap& map) {
  const auto tables = newArray();
  const auto collection = query<IStandaloneTableCollection>(&map);
  std::int32_t count = 0;
  if (collection) check(collection->get_Count(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IStandaloneTable> table;
    check(collection->get_Table(i, table.out()));
    check(tables->Add(table.get()));
  }
  return tables;
}

class DefinitionWriter final : public Object<IMapServiceDefinitionWriter> {
 public:
  HRESULT putref_Document(IMapDocument*) override { return S_OK; }                      // it has all maps;
  HRESULT SetAntialiasingOptions(std::int32_t, std::int32_t) override { return S_OK; }  // nothing is drawn
  HRESULT Convert(IArray**) override { return E_NOTIMPL; }
  HRESULT SaveAsMSD(const wchar_t*, VARIANT_BOOL, VARIANT_BOOL) override { return E_NOTIMPL; }
  HRESULT CreateMSDFile(IMap* map, const wchar_t* path) override {
    if (!map || !path) return E_POINTER;
    return answer([&] {
      BString name;
      StorageFile file(path, kKind, StorageFile::Use::Replace);
      const auto stream = file.write(kMap);
      check(map->get_Name(name.out()));
      file.check(WriteString(stream.get(), name));
      writeObjects(file, stream.get(), layersOf(*map).get());
      writeObjects(file, stream.get(), tablesOf(*map).get());
      file.commit();
    });
  }
};

class LocalMapServer final : public Object<IMapServer, ILocalMapServerInit> {
 public:
  HRESULT Init(const wchar_t* path) override {
    return answer([&] {
      const StorageFile file(path, kKind, StorageFile::Use::Read);
      const auto stream = file.read(kMap);
      if (!stream) file.refuse();
      file.check(ReadString(stream.get(), name_));
      layers_ = readObjects(file, stream.get(), ILayer::iid);
      tables_ = readObjects(file, stream.get(), IStandaloneTable::iid);
      for (const auto& list : {layers_, tables_})
        for (const auto& item : elementsOf<IUnknown>(list)) moveSources(item.get(), path);
    });
  }
  HRESULT get_MapName(BSTR* name) override { return answerText(name_.view(), name); }
  HRESULT get_Layers(IArray** layers) override { return layers_.copyTo(layers); }
  HRESULT get_StandaloneTables(IArray** tables) override { return tables_.copyTo(tables); }
  HRESULT ExportMapImage(IUnknown*, IUnknown** image) override {
    if (image) *image = nullptr;
    return reportError(E_NOTIMPL, L"The map server of this process draws no maps.");
  }

 private:
  String name_;
  ComPtr<IArray> layers_, tables_;
};

const ClassRegistration registrations[] = {
    registerClass<DefinitionWriter>(CLSID_MapServiceDefinitionWriter, L"qiro.MapServiceDefinitionWriter"),
    registerClass<LocalMapServer>(CLSID_LocalMapServer, L"qiro.LocalMapServer"),
};

}  // namespace
}  // namespace qiro
