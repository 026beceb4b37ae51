// A map: its layers, the topmost first, and its standalone tables.
#include "platform/carto/map.h"

#include <algorithm>

#include "platform/com/elements.h"
#include "platform/com/valueobject.h"
#include "platform/objects/persistent.h"

namespace qiro {
namespace {

template <class Item>
HRESULT itemAt(const std::vector<ComPtr<Item>>& items, std::int32_t index, Item** item) {
  if (!item) return E_POINTER;
  *item = nullptr;
  // With two items, 0 and 1 are valid; -1 and 2 are refused, and the caller's pointer is null by
  // then.
  if (index < 0 || static_cast<std::size_t>(index) >= items.size()) return E_INVALIDARG;
  return items[static_cast<std::size_t>(index)].copyTo(item);
}
template <class Item>
HRESULT add(std::vector<ComPtr<Item>>& items, Item* item) {
  // Goes to the end, which for layers is the bottom of the map. An item that is already there is
  // added once more.
  return item ? answer([&] { items.emplace_back(item); }) : E_POINTER;
}
template <class Item>
HRESULT remove(std::vector<ComPtr<Item>>& items, Item* item) {
  // Compares objects by identity, not by content, and takes out every entry of the same object.
  // E_INVALIDARG means that none was found.
  return std::erase_if(items, [&](const auto& each) { return isSameObject(each.get(), item); })
             ? S_OK
             : E_INVALIDARG;
}
template <class Item>
std::vector<ComPtr<Item>> copiesOf(const std::vector<ComPtr<Item>>& items) {
  std::vector<ComPtr<Item>> copies;
  for (const auto& item : items) copies.push_back(copyOrSame(item));
  return copies;
}
template <class Item>
bool areEqual(const std::vector<ComPtr<Item>>& a, const std::vector<ComPtr<Item>>& b) {
  // Order counts: the same items in another order are not equal, nor are lists of different
  // length.
  return std::ranges::equal(a, b,
                            [](const auto& x, const auto& y) { return isEqualObject(x.get(), y.get()); });
}

template <class Item>
HRESULT save(const std::vector<ComPtr<Item>>& items, IStream* stream) {
  // The count goes first because load has no other sign of where the list ends.
  RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::uint32_t>(items.size())));
  for (const auto& item : items) RETURN_IF_FAILED(SaveObject(item.get(), stream, false));
  return S_OK;
}
template <class Item>
HRESULT load(std::vector<ComPtr<Item>>& items, IStream* stream) {
  // Appends to what is in the list, so it has to start empty to match what was saved. After a
  // failure the items read so far stay in it.
  std::uint32_t count = 0;
  RETURN_IF_FAILED(KelStreamRead(stream, &count));
  for (; count > 0; --count) {
    ComPtr<Item> item;
    RETURN_IF_FAILED(LoadObject(item, stream));
    // An object that comes back as null is left out, but its turn is counted: three stored with
    // one null give two items.
    if (item) items.push_back(std::move(item));
  }
  return S_OK;
}

class Map final : public Object<IMap, IMapEdit, IStandaloneTableCollection, PersistentValue<Map, CLSID_Map>> {
 public:
  Map() = default;
  // Copying the vectors themselves would copy just the pointers, and both maps would then hold the
  // same layer objects.
  Map(const Map& other)
      : Object(other),
        name_(other.name_),
        referenceScale_(other.referenceScale_),
        layers_(copiesOf(other.layers_)),
        tables_(copiesOf(other.tables_)) {}
  // The copy is complete before anything here changes, so an exception while copying leaves this
  // map as it was, and assigning a map to itself works. Without std::move this operator would call
  // itself without end.
  Map& operator=(const Map& other) {
    Map copy(other);
    return *this = std::move(copy);
  }
  Map& operator=(Map&& other) {
    name_ = std::move(other.name_);
    referenceScale_ = other.referenceScale_;
    layers_ = std::move(other.layers_);
    tables_ = std::move(other.tables_);
    return *this;
  }

  HRESULT get_Name(BSTR* name) override { return answerText(name_.view(), name); }
  HRESULT put_Name(const wchar_t* name) override { return name_ = name, S_OK; }
  HRESULT get_ReferenceScale(double* scale) override { return answerValue(referenceScale_, scale); }
  HRESULT put_ReferenceScale(double scale) override { return referenceScale_ = scale, S_OK; }

  HRESULT get_LayerCount(std::int32_t* count) override { return answerValue(layers_.size(), count); }
  HRESULT get_Layer(std::int32_t index, ILayer** layer) override { return itemAt(layers_, index, layer); }
  // The enumerator gets a list of its own, so adding or removing layers later does not disturb it;
  // the layers in it are those of the map, not copies. For a group G with A and B, followed by C,
  // and no kind, it gives G, A, B, C when recursive, else G, C.
  HRESULT get_Layers(const IID* kind, VARIANT_BOOL recursive, IEnumLayer** layers) override {
    return answer([&] {
      std::vector<ComPtr<ILayer>> found;
      for (const auto& layer : layers_) collect(layer, kind, recursive != VARIANT_FALSE, found);
      return enumerate<IEnumLayer, ILayer>(std::move(found)).copyTo(layers);
    });
  }
  HRESULT AddLayer(ILayer* layer) override { return add(layers_, layer); }
  HRESULT DeleteLayer(ILayer* layer) override { return remove(layers_, layer); }
  // The index is the place that the layer has after the move, so the number of layers is already
  // too high.
  HRESULT MoveLayer(ILayer* layer, std::int32_t index) override {
    const auto found =
        std::ranges::find_if(layers_, [&](const auto& e) { return isSameObject(e.get(), layer); });
    if (found == layers_.end() || index < 0 || static_cast<std::size_t>(index) >= layers_.size())
      return E_INVALIDARG;
    const auto place = layers_.begin() + index;
    // Rotating shifts just the layers between the two places. In A B C D, moving D to 1 gives A D
    // B C, and moving A to 2 gives B C A D. A move to its own place ends in the second branch and
    // changes nothing.
    if (place < found)
      std::rotate(place, found, found + 1);
    else
      std::rotate(found, found + 1, place + 1);
    return S_OK;
  }

  HRESULT get_Count(std::int32_t* count) override { return answerValue(tables_.size(), count); }
  HRESULT get_Table(std::int32_t index, IStandaloneTable** table) override {
    return itemAt(tables_, index, table);
  }
  HRESULT Add(IStandaloneTable* table) override { return add(tables_, table); }
  HRESULT Remove(IStandaloneTable* table) override { return remove(tables_, table); }

  // loadState reads in exactly this order, and no version is written here, so the two have to
  // change together.
  HRESULT saveState(IStream* stream) {
    RETURN_IF_FAILED(WriteString(stream, name_));
    RETURN_IF_FAILED(KelStreamWrite(stream, referenceScale_));
    RETURN_IF_FAILED(save(layers_, stream));
    return save(tables_, stream);
  }
  HRESULT loadState(IStream* stream) {
    RETURN_IF_FAILED(ReadString(stream, name_));
    RETURN_IF_FAILED(KelStreamRead(stream, &referenceScale_));
    RETURN_IF_FAILED(load(layers_, stream));
    return load(tables_, stream);
  }
  bool hasSameState(const Map& other) const {
    return name_ == other.name_ && referenceScale_ == other.referenceScale_ &&
           areEqual(layers_, other.layers_) && areEqual(tables_, other.tables_);
  }

 private:
  // Depth first, with a layer before its members, so the result follows the order of the map from
  // the top down.
  static void collect(const ComPtr<ILayer>& layer, const IID* kind, bool recursive,
                      std::vector<ComPtr<ILayer>>& found) {
    ComPtr<IUnknown> other;
    // The interface is asked for just to see whether the layer has it. A group that lacks it is
    // left out, yet its members are still looked at below.
    if (!kind || SUCCEEDED(layer->QueryInterface(*kind, other.outVoid()))) found.push_back(layer);
    if (!recursive) return;
    for (const ComPtr<ILayer>& member : elementsOf(query<ICompositeLayer>(layer)))
      if (member) collect(member, kind, recursive, found);
  }

  String name_;
  double referenceScale_ = 0;  // 0: symbols have their size at every scale
  // Holds no null from add, which refuses it, or from load, which skips it; collect relies on that
  // when it calls a layer unchecked.
  std::vector<ComPtr<ILayer>> layers_;
  std::vector<ComPtr<IStandaloneTable>> tables_;
};
const ClassRegistration registration = registerClass<Map>(CLSID_Map, L"qiro.Map");

}  // namespace
}  // namespace qiro
