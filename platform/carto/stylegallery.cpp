// The gallery of styles: colour ramps and symbols by name. All gallery objects of a process show one
// collection; what they hand out are copies, so nobody disturbs another.
#include <algorithm>
#include <iterator>
#include <mutex>

#include "platform/carto/legend.h"
#include "platform/com/valueobject.h"
#include "platform/objects/memberobject.h"

namespace qiro {
namespace {

class StyleGalleryItem final
    : public Object<IStyleGalleryItem, MemberObject<StyleGalleryItem, CLSID_StyleGalleryItem>> {
 public:
  static constexpr const wchar_t* kXmlName = L"StyleGalleryItem";
  void list(Members& members) {
    members.emplace_back(L"Name", name_);
    members.emplace_back(L"Category", category_);
    members.emplace_back(L"Item", item_);
  }
  HRESULT get_Name(BSTR* name) override { return answerText(name_.view(), name); }
  HRESULT put_Name(const wchar_t* name) override { return put(name_, name); }
  HRESULT get_Category(BSTR* category) override { return answerText(category_.view(), category); }
  HRESULT put_Category(const wchar_t* category) override { return put(category_, category); }
  HRESULT get_Item(IUnknown** item) override { return answerCopy(item_, item); }
  HRESULT put_Item(IUnknown* item) override { return putCopy(item_, item); }

 private:
  String name_, category_;
  // May be of any type. The class to which the item belongs is not stored; kindOf asks this object
  // for it.
  ComPtr<IUnknown> item_;
};

// A class of the gallery: the name callers ask for, and the interface that an object has to answer
// to belong to it.
struct Kind {
  const wchar_t* name;
  const IID& items;
};
// The order gives the indexes of get_Class. It also decides in kindOf, where the first match wins,
// should an object answer more than one of these interfaces.
constexpr Kind kKinds[] = {
    {L"Color Ramps", IColorRamp::iid},
    {L"Marker Symbols", IMarkerSymbol::iid},
    {L"Line Symbols", ILineSymbol::iid},
    {L"Fill Symbols", IFillSymbol::iid},
};

class StyleGalleryClass final : public Object<IStyleGalleryClass> {
 public:
  explicit StyleGalleryClass(const Kind& kind) : kind_(kind) {}
  HRESULT get_Name(BSTR* name) override { return answerText(kind_.name, name); }
  HRESULT get_ItemKind(IID* items) override { return answerValue(kind_.items, items); }

 private:
  // A reference, so the Kind has to outlive this object; get_Class passes an element of kKinds,
  // which is static.
  const Kind& kind_;
};

// The ramps that are there from the start.
struct Gradient {
  const wchar_t* name;
  // An initializer_list does not own its numbers. They last here because kGradients is itself
  // static; a Gradient put together in a function would lose them with it.
  std::initializer_list<std::uint32_t> colors;  // 0xRRGGBB
};
const Gradient kGradients[] = {
    {L"Grays", {0x1A1A1A, 0xFFFFFF}},
    {L"Elevation", {0x2E7D4F, 0xA6C96A, 0xF2E6A0, 0xC58F4E, 0x8C5A3C, 0xB5ADB0}},
    {L"Slope", {0x2C7A3F, 0xF7F2A8, 0xE8833A, 0xA31621}},
    {L"Temperature", {0x2B4C9B, 0x8FC3E0, 0xFBF7D5, 0xF29A5B, 0xB2182B}},
    {L"Water", {0xE8F4FA, 0x6BAED6, 0x08306B}},
    {L"Vegetation", {0xF4EFD3, 0x9CCB76, 0x1B5E20}},
    {L"Heat", {0xFFF5C4, 0xFDAE4B, 0xD7301F, 0x4A0A12}},
    {L"Spectrum", {0x5E4FA2, 0x3F96B7, 0x88CFA4, 0xF5F7A8, 0xFBA15C, 0xD53E4F, 0x9E0142}},
};

ComPtr<IStyleGalleryItem> itemOf(const Gradient& known) {
  const auto ramp = gradient(known.colors);
  const auto item = make<StyleGalleryItem>();
  // The ramp gets its name before put_Item takes it through putCopy, so that the object in the
  // item has the name in any case.
  check(ramp->put_Name(known.name));
  check(item->put_Name(known.name));
  check(item->put_Category(L"Gradients"));
  check(item->put_Item(ramp.get()));
  return item;
}

// Hold the mutex while reading or changing `items`, as get_Items and AddItem do.
struct Collection {
  std::mutex mutex;
  std::vector<ComPtr<IStyleGalleryItem>> items;
};
Collection& collection() {
  // The initialiser runs once, even when several threads arrive together. The collection is never
  // deleted, so it can still be used while other static objects are destroyed at the end of the
  // process.
  static auto* const all = [] {
    auto* const made = new Collection;
    // Needs no lock, since no other thread can reach the collection before it is returned.
    std::ranges::transform(kGradients, std::back_inserter(made->items), itemOf);
    return made;
  }();
  return *all;
}

ComPtr<IUnknown> objectOf(IStyleGalleryItem* item) {
  ComPtr<IUnknown> object;
  check(item->get_Item(object.out()));
  return object;
}
// Tries the interfaces of kKinds in turn and answers the first class that fits. Null means that
// the item holds no object, or one that is neither a ramp nor a symbol of these kinds.
const Kind* kindOf(IStyleGalleryItem* item) {
  const auto object = objectOf(item);
  const auto* const found = std::ranges::find_if(kKinds, [&](const Kind& kind) {
    ComPtr<IUnknown> as;
    return object && SUCCEEDED(object->QueryInterface(kind.items, as.outVoid()));
  });
  return found == std::end(kKinds) ? nullptr : found;
}
// Null stands for all categories. An item whose category cannot be read belongs to no named one.
bool isIn(IStyleGalleryItem* item, const wchar_t* category) {
  BString own;
  return !category || (SUCCEEDED(item->get_Category(own.out())) && own == category);
}

// Has no fields, so releasing a gallery loses none of the items added through it.
class StyleGallery final : public Object<IStyleGallery> {
 public:
  HRESULT get_ClassCount(std::int32_t* count) override { return answerValue(std::size(kKinds), count); }
  HRESULT get_Class(std::int32_t index, IStyleGalleryClass** galleryClass) override {
    if (!galleryClass) return E_POINTER;
    *galleryClass = nullptr;
    if (index < 0 || static_cast<std::size_t>(index) >= std::size(kKinds)) return E_INVALIDARG;
    return answer([&] { return make<StyleGalleryClass>(kKinds[index]).copyTo(galleryClass); });
  }
  HRESULT get_Items(const wchar_t* className, const wchar_t* category,
                    IEnumStyleGalleryItem** items) override {
    if (!items) return E_POINTER;
    *items = nullptr;
    return answer([&] {
      Collection& all = collection();
      // Covers both the search and the cloning, so that an AddItem in another thread cannot move
      // the items meanwhile. The enumeration gets its own vector, and items added later do not
      // turn up in it.
      const std::lock_guard lock(all.mutex);
      std::vector<ComPtr<IStyleGalleryItem>> found;
      for (const auto& item : all.items) {
        // Relies on each stored item having a class, as kindOf is used without a test for null. A
        // class name that fits nothing gives an empty enumeration, not an error.
        if (String(className) == kindOf(item.get())->name && isIn(item.get(), category))
          found.push_back(cloneOf(item));
      }
      return enumerate<IEnumStyleGalleryItem>(std::move(found)).copyTo(items);
    });
  }
  // The item goes to the class whose items are like its object.
  HRESULT AddItem(IStyleGalleryItem* item) override {
    if (!item) return E_POINTER;
    return answer([&] {
      // Refuses at the door what get_Items could not assign to a class.
      if (!kindOf(item)) throw Failure{E_INVALIDARG, L"The gallery holds colour ramps and symbols only."};
      Collection& all = collection();
      const std::lock_guard lock(all.mutex);
      all.items.push_back(copyOrSame(item));
    });
  }
};

const ClassRegistration gallery = registerClass<StyleGallery>(CLSID_StyleGallery, L"qiro.StyleGallery");
const MemberClass<StyleGalleryItem> galleryItem;

}  // namespace
}  // namespace qiro
