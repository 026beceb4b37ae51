// A layer that holds others: the very objects that were added.
#include "platform/carto/layer.h"
#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/objects/persistent.h"

namespace qiro {
namespace {

// Keeps an ordered list of layers and passes them out as the same objects, while a copy of the
// group gets copies of the layers where they can be copied. Add refuses a layer that would close a
// circle: saving and the search in holds go down through the layers and would not end in one. Null
// is kept out of the list by Add and by loadState. The group's own flags are stored apart from
// those of its members.
class GroupLayer final
    : public Object<ILayer, ICompositeLayer, IGroupLayer, PersistentValue<GroupLayer, CLSID_GroupLayer>> {
 public:
  GroupLayer() = default;
  GroupLayer(const GroupLayer& other) : Object(other) { copyState(other); }
  GroupLayer& operator=(const GroupLayer& other) {
    Object::operator=(other);
    copyState(other);
    return *this;
  }

  HRESULT get_Name(BSTR* name) override { return answerText(name_.view(), name); }
  HRESULT put_Name(const wchar_t* name) override { return name_ = name, S_OK; }
  // Says nothing of the members, which may be invalid.
  HRESULT get_Valid(VARIANT_BOOL* valid) override { return answerValue(VARIANT_TRUE, valid); }
  HRESULT get_Visible(VARIANT_BOOL* visible) override { return answerValue(visible_, visible); }
  HRESULT put_Visible(VARIANT_BOOL visible) override { return visible_ = visible, S_OK; }
  HRESULT get_Expanded(VARIANT_BOOL* expanded) override { return answerValue(expanded_, expanded); }
  HRESULT put_Expanded(VARIANT_BOOL expanded) override { return expanded_ = expanded, S_OK; }

  HRESULT get_Count(std::int32_t* count) override {
    return count ? (*count = static_cast<std::int32_t>(layers_.size()), S_OK) : E_POINTER;
  }
  HRESULT get_Layer(std::int32_t index, ILayer** layer) override {
    if (!layer) return E_POINTER;
    *layer = nullptr;
    if (index < 0 || static_cast<std::size_t>(index) >= layers_.size()) return E_INVALIDARG;
    return layers_[static_cast<std::size_t>(index)].copyTo(layer);
  }
  HRESULT Add(ILayer* layer) override {
    if (!layer) return E_POINTER;
    // With B inside A, adding A to B is refused, since holds finds B among the members of A. A
    // layer that is already in the list is not refused.
    if (holds(layer, this)) return E_INVALIDARG;  // a group cannot stand in itself
    return layers_.emplace_back(layer), S_OK;
  }
  HRESULT Delete(ILayer* layer) override {
    // Takes out each entry of the same object, so a layer added twice goes with one call; a layer
    // that is not in the list is a bad argument.
    const auto gone =
        std::erase_if(layers_, [&](const auto& held) { return isSameObject(held.get(), layer); });
    return gone ? S_OK : E_INVALIDARG;
  }
  HRESULT Clear() override { return layers_.clear(), S_OK; }

  HRESULT saveState(IStream* stream) {
    RETURN_IF_FAILED(WriteString(stream, name_));
    RETURN_IF_FAILED(KelStreamWrite(stream, visible_));
    RETURN_IF_FAILED(KelStreamWrite(stream, expanded_));
    // The number goes before the layers, since loadState needs it to know how many objects to
    // read.
    RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::uint32_t>(layers_.size())));
    for (const auto& layer : layers_) RETURN_IF_FAILED(SaveObject(layer.get(), stream, false));
    return S_OK;
  }
  HRESULT loadState(IStream* stream) {
    std::uint32_t count = 0;
    RETURN_IF_FAILED(ReadString(stream, name_));
    RETURN_IF_FAILED(KelStreamRead(stream, &visible_));
    RETURN_IF_FAILED(KelStreamRead(stream, &expanded_));
    RETURN_IF_FAILED(KelStreamRead(stream, &count));
    for (std::uint32_t i = 0; i < count; ++i) {
      ComPtr<ILayer> layer;
      RETURN_IF_FAILED(LoadObject(layer, stream));
      // An object that loads as null is left out, so the group may end with fewer layers than were
      // counted.
      if (layer) layers_.push_back(layer);
    }
    return S_OK;
  }
  // The order of the layers counts, and lists of different lengths are not equal.
  bool hasSameState(const GroupLayer& other) const {
    return name_ == other.name_ && visible_ == other.visible_ && expanded_ == other.expanded_ &&
           std::equal(layers_.begin(), layers_.end(), other.layers_.begin(), other.layers_.end(),
                      [](const auto& a, const auto& b) { return isEqualObject(a.get(), b.get()); });
  }

 private:
  // Whether a layer is the group, or has it somewhere among its layers.
  static bool holds(ILayer* layer, ILayer* group) {
    if (isSameObject(layer, group)) return true;
    // Goes down into any composite layer, not just groups of this class.
    const auto members = query<ICompositeLayer>(layer);
    for (const ComPtr<ILayer>& member : elementsOf(members)) {
      if (member && holds(member.get(), group)) return true;
    }
    return false;
  }
  void copyState(const GroupLayer& other) {
    // If a group were assigned to itself, the clear below would empty the very list that is to be
    // copied.
    if (this == &other) return;
    name_ = other.name_;
    visible_ = other.visible_;
    expanded_ = other.expanded_;
    layers_.clear();
    for (const auto& layer : other.layers_) layers_.push_back(copyOrSame(layer));
  }

  String name_;
  VARIANT_BOOL visible_ = VARIANT_TRUE;
  VARIANT_BOOL expanded_ = VARIANT_TRUE;
  std::vector<ComPtr<ILayer>> layers_;
};

const ClassRegistration groupLayer = registerClass<GroupLayer>(CLSID_GroupLayer, L"qiro.GroupLayer");

}  // namespace
}  // namespace qiro
