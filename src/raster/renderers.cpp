/*
 * Builds raster renderers for three kinds of display, classified, unique values and stretched, and
 * hands each back in a VARIANT. Each method creates its renderer, sets the options and the raster,
 * and calls Update before it asks for class or colour counts. A colour ramp is then looked up by
 * name in a style gallery, which first receives a random ramp if its default category is empty.
 * Classified and unique value renderers get one fill symbol per class, while the stretched one
 * takes the whole ramp. Without a ramp the renderer is still returned, with the colours it already
 * has.
 */
#include "platform/carto/legend.h"
#include "platform/com/classid.h"
#include "platform/com/createinstance.h"
#include "platform/raster/raster.h"
#include "platform/text/variantvalue.h"
#include "qiro/raster/gprarenderer.h"
#include "qiro/support/library.h"

namespace qiro {
namespace {

// Resource numbers of texts that are loaded from the library's own module.
enum Text { kDefaultSchemes = 1737, kDefaultRandom = 1738 };

// The second class is tried only when the first cannot be created; the result is null when both
// fail.
template <class T>
ComPtr<T> createEither(REFCLSID first, REFCLSID second) {
  const auto object = create<T>(first);
  return object ? object : create<T>(second);
}

// The name of the gallery's class of colour ramps; empty when it has none.
BString rampClassOf(IStyleGallery* gallery) {
  // Stays 0 if the call fails, and then the loop does not run.
  std::int32_t count = 0;
  gallery->get_ClassCount(&count);
  for (std::int32_t index = 0; index < count; ++index) {
    ComPtr<IStyleGalleryClass> one;
    IID items = IID_NULL;
    BString name;
    if (FAILED(gallery->get_Class(index, one.out())) || !one) continue;
    // A gallery class is recognised by the interface of its items, not by its name, and the first
    // match wins.
    if (FAILED(one->get_ItemKind(&items)) || items != IColorRamp::iid) continue;
    one->get_Name(name.out());
    return name;
  }
  return {};
}

// Null marks the end of the items, and a missing enumerator counts as an empty one.
ComPtr<IStyleGalleryItem> next(const ComPtr<IEnumStyleGalleryItem>& items) {
  ComPtr<IStyleGalleryItem> item;
  if (items) items->Next(item.out());
  return item;
}

// A gallery always has a random ramp among its default schemes.
void addDefaultRamp(IStyleGallery* gallery, const BString& rampClass) {
  const String category(kDefaultSchemes, resourceModule());
  ComPtr<IEnumStyleGalleryItem> items;
  gallery->get_Items(rampClass, category, items.out());
  // One item of any name in this category is enough, so repeated calls do not add a second ramp to
  // the same gallery.
  if (next(items)) return;
  const auto item = createEither<IStyleGalleryItem>(CLSID_StyleGalleryItem, CLSID_StyleGalleryItemPlain);
  const auto ramp = create<IRandomColorRamp>(CLSID_RandomColorRamp);
  if (!item || !ramp) return;
  item->put_Name(String(kDefaultRandom, resourceModule()));
  item->put_Category(category);
  item->put_Item(ramp.get());
  // Added last, when the item already has its name, category and ramp.
  gallery->AddItem(item.get());
}

// The ramp is given the name of its gallery item. The result is null when the item holds something
// other than a colour ramp.
ComPtr<IColorRamp> rampOf(IStyleGalleryItem* item, const BString& name) {
  ComPtr<IUnknown> object;
  item->get_Item(object.out());
  const auto ramp = query<IColorRamp>(object);
  if (ramp) ramp->put_Name(name);
  return ramp;
}

// The ramp of exactly this name, else the gallery's first one; null when there is no gallery.
ComPtr<IColorRamp> findRamp(const wchar_t* wanted) {
  const auto gallery = createEither<IStyleGallery>(CLSID_StyleGallery, CLSID_StyleGalleryPlain);
  if (!gallery) return nullptr;
  const BString rampClass = rampClassOf(gallery.get());
  // Must come before the items are listed, so that a ramp added here can be found too.
  addDefaultRamp(gallery.get(), rampClass);
  ComPtr<IEnumStyleGalleryItem> items;
  gallery->get_Items(rampClass, nullptr, items.out());
  ComPtr<IColorRamp> first;
  while (const auto item = next(items)) {
    BString name;
    item->get_Name(name.out());
    const bool isWanted = name == wanted;
    // Once there is a fallback, other items are passed over without fetching their ramps. With A,
    // B and C in the gallery and C wanted, A is kept, B is skipped and C is returned; if no name
    // fits, A is returned.
    if (first && !isWanted) continue;
    const auto ramp = rampOf(item.get(), name);
    if (isWanted) return ramp;
    // Stays null if this item held no ramp, so the next item is tried as the fallback.
    first = ramp;
  }
  return first;
}

// Gives the classes of a renderer the colours of a ramp through `putSymbol(class, symbol)`. A ramp that
// cannot be made leaves the renderer its own colours.
template <class PutSymbol>
void colorClasses(IColorRamp* ramp, std::int32_t count, bool reverse, PutSymbol putSymbol) {
  // Counts the fills in ramp order. With five classes and `reverse`, fill 0 goes to class 4, fill
  // 1 to class 3 and fill 4 to class 0.
  std::int32_t index = 0;
  for (const auto& fill : fillsOf(ramp, count)) {
    putSymbol(reverse ? count - 1 - index : index, fill.get());
    ++index;
  }
}

}  // namespace

HRESULT GPRARenderer::GetClassifiedSymbology(IRaster* raster, const wchar_t* rampName, VARIANT* out,
                                             bool reverse, std::int32_t classCount, GUID method) {
  if (!out) return E_POINTER;
  if (!raster) return E_FAIL;
  return answer([&] {
    const auto renderer = create<IRasterRenderer>(CLSID_RasterClassifiedRenderer);
    const auto classes = query<IRasterClassifiedRenderer>(renderer);
    const auto classify = query<IRasterClassify>(renderer);
    if (!classes || !classify) return E_FAIL;
    renderer->putref_Raster(raster);
    const auto methodId = makeUid(method);
    if (!methodId) return E_FAIL;
    // Method and class count are set ahead of Update, which has to work with them.
    classify->put_ClassificationMethod(methodId.get());
    classes->put_ClassCount(classCount);
    if (FAILED(renderer->Update())) return E_FAIL;
    if (const auto ramp = findRamp(rampName)) {
      std::int32_t count = 0;
      // The count is asked of the renderer after Update instead of being taken from `classCount`,
      // so the colours fit the classes that it really has.
      classes->get_ClassCount(&count);
      colorClasses(ramp.get(), count, reverse,
                   [&](std::int32_t index, ISymbol* symbol) { classes->put_Symbol(index, symbol); });
      classify->put_ColorRampName(rampName);
    }
    return Variant(renderer.get()).copyTo(out);
  });
}

HRESULT GPRARenderer::GetUniqueSymbology(IRaster* raster, const wchar_t* rampName, VARIANT* out, bool reverse,
                                         const wchar_t* field) {
  if (!out) return E_POINTER;
  return answer([&] {
    const auto renderer = create<IRasterRenderer>(CLSID_RasterUniqueValueRenderer);
    const auto classes = query<IRasterUniqueValueRenderer>(renderer);
    VARIANT_BOOL can = VARIANT_FALSE;
    // `can` starts as false, so the raster is refused unless the renderer expressly agrees to draw
    // it.
    if (!classes || FAILED(renderer->CanRender(raster, &can)) || !can) return E_FAIL;
    // With a null or empty field name the renderer keeps its own choice of field.
    if (field && *field) classes->put_Field(field);
    renderer->putref_Raster(raster);
    if (FAILED(renderer->Update())) return E_FAIL;
    if (const auto ramp = findRamp(rampName)) {
      // Classes of this renderer are grouped under headings; the count and the symbols must use
      // the same one, here the first.
      constexpr std::int32_t kHeading = 0;
      std::int32_t count = 0;
      classes->get_ClassCount(kHeading, &count);
      colorClasses(ramp.get(), count, reverse, [&](std::int32_t index, ISymbol* symbol) {
        classes->put_Symbol(kHeading, index, symbol);
      });
      classes->put_ColorRampName(rampName);
    }
    return Variant(renderer.get()).copyTo(out);
  });
}

HRESULT GPRARenderer::GetStretchSymbology(IRaster* raster, const wchar_t* rampName, VARIANT* out,
                                          qiroRasterStretchTypesEnum stretchType, bool invert) {
  if (!out) return E_POINTER;
  return answer([&]() -> HRESULT {
    const auto renderer = create<IRasterRenderer>(CLSID_RasterStretchedRenderer);
    const auto stretch = query<IRasterStretch>(renderer);
    const auto colors = query<IRasterColorCount>(renderer);
    const auto stretched = query<IRasterStretchedRenderer>(renderer);
    if (!stretch || !colors || !stretched) return E_FAIL;
    stretch->put_StretchType(stretchType);
    // Inversion is left to the renderer, so the ramp is not turned round here as it is for
    // classes.
    stretch->put_Invert(invert ? VARIANT_TRUE : VARIANT_FALSE);
    renderer->putref_Raster(raster);
    RETURN_IF_FAILED(renderer->Update());
    std::int32_t count = 0;
    VARIANT_BOOL made = VARIANT_FALSE;
    // Read after Update; it decides how many colours the ramp must make.
    colors->get_NumberOfColors(&count);
    const auto ramp = findRamp(rampName);
    // The size has to be set before CreateRamp, which makes that many colours. The call may
    // succeed and still report through `made` that there is no ramp, so both are tested.
    if (ramp && SUCCEEDED(ramp->put_Size(count)) && SUCCEEDED(ramp->CreateRamp(&made)) && made) {
      stretched->put_ColorRamp(ramp.get());
      stretched->put_ColorRampName(rampName);
    }
    return Variant(renderer.get()).copyTo(out);
  });
}

}  // namespace qiro
