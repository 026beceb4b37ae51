// The page of a document, with the pictures on it.
#include "platform/carto/map.h"
#include "platform/com/array.h"
#include "platform/objects/persistent.h"
#include "platform/text/documentplace.h"

namespace qiro {
namespace {

// Keeps the path and never opens the picture. Two elements are equal when their paths are,
// whatever the files hold.
class PictureElement final
    : public Object<IPageElement, IPictureElement, PersistentValue<PictureElement, CLSID_PictureElement>> {
 public:
  HRESULT get_FilePath(BSTR* path) override { return answerText(path_.view(), path); }
  HRESULT put_FilePath(const wchar_t* path) override { return path_ = path, S_OK; }
  // Paths have their own pair of functions, apart from plain strings, because a relative one
  // counts from where the document lies. Change both sides together.
  HRESULT saveState(IStream* stream) { return WritePath(stream, path_); }
  HRESULT loadState(IStream* stream) { return ReadPath(stream, path_); }
  bool hasSameState(const PictureElement& other) const { return path_ == other.path_; }

 private:
  String path_;
};

// A list of elements with one reading position, which all users of the same page share: whoever
// starts to read calls Reset first.
class PageLayout final
    : public Object<IElementContainer, IElementContainerEdit, PersistentValue<PageLayout, CLSID_PageLayout>> {
 public:
  PageLayout() : elements_(create<IArray>(CLSID_Array)) {}
  PageLayout(const PageLayout& other) : Object(other), elements_(copyOrSame(other.elements_)) {}
  // The position is not taken over. A page made by copying starts at its first element, and one
  // that is assigned to keeps its own position.
  PageLayout& operator=(const PageLayout& other) {
    elements_ = copyOrSame(other.elements_);
    return *this;
  }

  HRESULT Reset() override { return next_ = 0, S_OK; }
  HRESULT Next(IPageElement** element) override {
    if (!element) return E_POINTER;
    *element = nullptr;
    const auto found = elementAt<IPageElement>(elements_.get(), next_);
    // The position moves only when an element was found. With two elements the third call gives
    // S_FALSE and next_ stays 2, so an element added after that is returned by the next call
    // without a Reset.
    return found ? (++next_, found.copyTo(element)) : S_FALSE;
  }
  HRESULT AddElement(IPageElement* element) override { return element ? elements_->Add(element) : E_POINTER; }

  HRESULT saveState(IStream* stream) { return SaveObject(elements_.get(), stream, false); }
  HRESULT loadState(IStream* stream) {
    RETURN_IF_FAILED(LoadObject(elements_, stream));
    // A stream may hold a null object. Refusing it here keeps elements_ usable for AddElement,
    // which calls it unchecked.
    return elements_ ? S_OK : E_FAIL;
  }
  bool hasSameState(const PageLayout& other) const {
    return isEqualObject(elements_.get(), other.elements_.get());
  }

 private:
  ComPtr<IArray> elements_;
  std::int32_t next_ = 0;
};

const ClassRegistration registrations[] = {
    registerClass<PictureElement>(CLSID_PictureElement, L"qiro.PictureElement"),
    registerClass<PageLayout>(CLSID_PageLayout, L"qiro.PageLayout"),
};

}  // namespace
}  // namespace qiro
