/*
 * Keeps named values in an XML tree, where a name is the path of an element and the value is its
 * text. Property, element and stream calls all work on the one tree that the set holds at the
 * time. Edits change that tree in place, while InitNew, SetXml, Load and Assign put a new one in
 * its place. Elements handed out share ownership of the tree they came from, so a set accepts them
 * back only while it still holds that tree. Changes set a dirty flag, which InitNew, Load and a
 * Save that asks for it clear again.
 */
#include "platform/objects/xmlpropertyset.h"

#include <libxml/tree.h>

#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/os/files.h"
#include "platform/text/objectstream.h"
#include "platform/text/property.h"
#include "platform/xml/stylesheet.h"
#include "platform/xml/xmltree.h"

namespace qiro {
namespace {

constexpr const char* kEmptyDocument = "<metadata/>";
// In front of the length and the bytes of a document that stands among other things in a stream.
constexpr std::uint32_t kStreamMark = 0x1A4C4D58;  // "XML" and a character that no XML begins with

// Each call parses a tree of its own, so no two sets share one, and a new set has a root element
// from the start.
std::shared_ptr<XmlTree> emptyTree() {
  XmlDocument document;
  parseXml(kEmptyDocument, document);
  return std::make_shared<XmlTree>(std::move(document));
}

class Element final : public Object<IXmlElement> {
 public:
  Element(std::shared_ptr<XmlTree> tree, xmlNode* node) : tree_(std::move(tree)), node_(node) {}
  HRESULT get_Name(BSTR* name) override { return answerText(XmlTree::nameOf(node_), name); }
  HRESULT get_Text(BSTR* text) override { return answerText(XmlTree::textOf(node_).view(), text); }

  // The element's node in a tree; null for an element of another one.
  static xmlNode* nodeOf(IXmlElement* element, const std::shared_ptr<XmlTree>& tree) {
    // The cast gives null for a null pointer and for an object of another class. Comparing the
    // trees also refuses an element that was handed out before SetXml or Load replaced the
    // document.
    const auto* const own = dynamic_cast<Element*>(element);
    return own && own->tree_ == tree ? own->node_ : nullptr;
  }

 private:
  // Owns the tree together with the property set, which keeps the raw node pointer's document
  // alive after the set has moved on to another.
  std::shared_ptr<XmlTree> tree_;
  xmlNode* node_;
};

// The invariant locale makes the stored text independent of the user's settings: 1.5 becomes "1.5"
// even where a decimal comma is usual.
HRESULT textOf(const VARIANT& value, String& text) {
  Variant converted;
  RETURN_IF_FAILED(VariantChangeTypeEx(converted.out(), &value, LOCALE_INVARIANT, 0, VT_BSTR));
  text = converted.text();
  return S_OK;
}

class XmlPropertySet final : public Object<IPropertySet, IXmlPropertySet, IXmlPropertySetTree,
                                           IMetadataViewPrepare, IPersistStreamInit, IClone> {
 public:
  XmlPropertySet() : tree_(emptyTree()) {}

  HRESULT GetProperty(const wchar_t* name, VARIANT* value) override {
    if (!name || !value) return E_POINTER;
    // An unknown name leaves an empty variant beside the error. VariantInit frees nothing, so a
    // caller must clear what the variant held before.
    VariantInit(value);
    xmlNode* const element = tree_->find(name);
    return element ? Variant(XmlTree::textOf(element)).copyTo(value) : E_INVALIDARG;
  }
  HRESULT SetProperty(const wchar_t* name, const VARIANT& value) override {
    if (!name) return E_POINTER;
    String text;
    // Converted before findOrAdd, so that a value without a text form leaves no newly added
    // elements behind.
    RETURN_IF_FAILED(textOf(value, text));
    xmlNode* const element = tree_->findOrAdd(name);
    if (!element) return E_INVALIDARG;
    tree_->setText(element, text.view());
    dirty_ = true;
    return S_OK;
  }
  HRESULT RemoveProperty(const wchar_t* name) override {
    if (!name) return E_POINTER;
    xmlNode* const element = tree_->find(name);
    if (!element) return E_INVALIDARG;
    tree_->remove(element);
    dirty_ = true;
    return S_OK;
  }
  // Counts the same leaves that GetAllProperties lists.
  HRESULT get_Count(std::int32_t* count) override {
    if (!count) return E_POINTER;
    *count = static_cast<std::int32_t>(tree_->leaves().size());
    return S_OK;
  }
  HRESULT GetAllProperties(VARIANT* names, VARIANT* values) override {
    std::vector<Property> properties;
    for (const std::wstring& path : tree_->leaves())
      properties.push_back({path, XmlTree::textOf(tree_->find(path))});
    return answerProperties(properties, names, values);
  }

  HRESULT GetXml(BSTR* xml) override {
    std::string bytes;
    RETURN_IF_FAILED(xmlBytes(tree_->document(), bytes));
    return answerText(fromUtf8(bytes), xml);
  }
  HRESULT SetXml(const wchar_t* xml) override {
    // The wide text has just been turned into UTF-8, so the encoding is named here, whatever a
    // declaration inside the text says.
    return xml ? replaceDocument(toUtf8(xml), "UTF-8") : E_POINTER;
  }
  HRESULT SaveAsFile(const wchar_t* styleSheet, const wchar_t* header, const wchar_t* footer,
                     const wchar_t* path) override {
    if (!path || !*path) return E_POINTER;
    std::string bytes;
    if (styleSheet && *styleSheet) {
      RETURN_IF_FAILED(transformXml(tree_->document(), styleSheet, bytes));
      bytes = toUtf8(header ? header : L"") + bytes + toUtf8(footer ? footer : L"");
    } else {
      RETURN_IF_FAILED(xmlBytes(tree_->document(), bytes));
    }
    // The file is touched only when all bytes are ready: a style sheet that fails leaves an
    // existing file as it was.
    return writeFileWhole(path, bytes) ? S_OK : STG_E_WRITEFAULT;
  }

  HRESULT get_Root(IXmlElement** root) override { return answerElement(tree_->root(), root); }
  HRESULT SetElementValue(IXmlElement* element, const VARIANT& value) override {
    xmlNode* const node = Element::nodeOf(element, tree_);
    String text;
    if (!node) return E_INVALIDARG;
    RETURN_IF_FAILED(textOf(value, text));
    tree_->setText(node, text.view());
    dirty_ = true;
    return S_OK;
  }
  HRESULT AddElement(const wchar_t* name, IXmlElement* parent, std::int32_t index,
                     IXmlElement** element) override {
    if (!name) return E_POINTER;
    xmlNode* const node = tree_->add(Element::nodeOf(parent, tree_), name, index);
    if (!node) return E_INVALIDARG;
    dirty_ = true;
    // A caller that does not need the new element may pass null; the element is added all the
    // same.
    return element ? answerElement(node, element) : S_OK;
  }
  HRESULT SetProcessingInstruction(const wchar_t* target, const wchar_t* text) override {
    if (!target || !text) return E_POINTER;
    // XML reserves this target in any letter case. Nothing changes, so the set does not become
    // dirty either.
    if (equalNoCase(target, L"xml")) return S_OK;
    const std::string name = toUtf8(target), content = toUtf8(text);
    // The validation answers 0 for a good name and refuses one with a colon or blanks. A "?>"
    // within the content would end the instruction early.
    if (xmlValidateNCName(BAD_CAST name.c_str(), 0) != 0 || content.find("?>") != std::string::npos)
      return E_INVALIDARG;
    for (xmlNode* node = tree_->document()->children; node; node = node->next) {
      if (node->type != XML_PI_NODE || XmlTree::nameOf(node) != target) continue;
      // Only the first instruction with this target is replaced. The loop has to stop here, since
      // it cannot go on from a node that has left the list.
      tree_->remove(node);
      break;
    }
    xmlAddPrevSibling(tree_->root(),
                      xmlNewDocPI(tree_->document(), BAD_CAST name.c_str(), BAD_CAST content.c_str()));
    dirty_ = true;
    return S_OK;
  }

  // Everything that a style sheet shows is in the document itself.
  HRESULT PrepareView(const wchar_t*, VARIANT* files) override {
    if (files) VariantInit(files);
    return S_OK;
  }

  HRESULT GetClassID(CLSID* classId) override {
    if (!classId) return E_POINTER;
    *classId = CLSID_XmlPropertySet;
    return S_OK;
  }
  // S_FALSE is a success code too, so callers have to compare with S_OK instead of using
  // SUCCEEDED.
  HRESULT IsDirty() override { return dirty_ ? S_OK : S_FALSE; }
  HRESULT InitNew() override {
    tree_ = emptyTree();
    dirty_ = false;
    return S_OK;
  }
  HRESULT Load(IStream* stream) override {
    std::uint32_t mark = 0, size = 0;
    ULARGE_INTEGER left = 0, start = 0;
    std::string bytes;
    RETURN_IF_FAILED(bytesLeft(stream, &left));
    RETURN_IF_FAILED(stream->Seek(0, STREAM_SEEK_CUR, &start));
    // With fewer than four bytes left the mark stays 0, and the stream is read as a plain
    // document.
    if (left >= sizeof mark) RETURN_IF_FAILED(KelStreamRead(stream, &mark));
    if (mark == kStreamMark) {
      RETURN_IF_FAILED(KelStreamRead(stream, &size));
      // Tested before resize, so that a damaged length cannot ask for gigabytes of memory.
      if (size > left) return STG_E_READFAULT;
      bytes.resize(size);
      RETURN_IF_FAILED(KelStreamRead(stream, bytes.data(), size));
    } else {
      // The four bytes read as a mark belong to the document here. The way back leads to where
      // Load began, not to 0, as other things may stand in front.
      RETURN_IF_FAILED(stream->Seek(static_cast<LARGE_INTEGER>(start), STREAM_SEEK_SET, nullptr));
      RETURN_IF_FAILED(readRest(stream, bytes));
    }
    RETURN_IF_FAILED(replaceDocument(bytes, nullptr));
    // Has to come after replaceDocument, which marks the set as changed.
    dirty_ = false;
    return S_OK;
  }
  HRESULT Save(IStream* stream, BOOL clearDirty) override {
    std::string bytes;
    // The document is turned into bytes first, so a failure here writes nothing to the stream. For
    // 100 bytes the stream then gets 108: mark, length and document.
    RETURN_IF_FAILED(xmlBytes(tree_->document(), bytes));
    const auto size = static_cast<std::uint32_t>(bytes.size());
    RETURN_IF_FAILED(KelStreamWrite(stream, kStreamMark));
    RETURN_IF_FAILED(KelStreamWrite(stream, size));
    RETURN_IF_FAILED(KelStreamWrite(stream, bytes.data(), size));
    // Reached only when every write has succeeded; after a failed save the set still counts as
    // changed.
    if (clearDirty) dirty_ = false;
    return S_OK;
  }
  HRESULT GetSizeMax(ULARGE_INTEGER*) override { return E_NOTIMPL; }

  HRESULT Clone(IClone** clone) override {
    const ComPtr<XmlPropertySet> copy = make<XmlPropertySet>();
    // Assign marks its target as changed, so a clone is dirty even when its source is not.
    RETURN_IF_FAILED(copy->Assign(this));
    return ComPtr<IClone>(copy).copyTo(clone);
  }
  HRESULT Assign(IClone* source) override {
    const auto* const other = dynamic_cast<XmlPropertySet*>(source);
    if (!other) return source ? E_INVALIDARG : E_POINTER;
    if (other == this) return S_OK;
    // The 1 asks for a deep copy with all children, so later edits of one set do not reach the
    // other.
    XmlDocument copy(xmlCopyDoc(other->tree_->document(), 1));
    if (!copy) return E_OUTOFMEMORY;
    tree_ = std::make_shared<XmlTree>(std::move(copy));
    dirty_ = true;
    return S_OK;
  }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
    if (!equal) return E_POINTER;
    const auto* const same = dynamic_cast<XmlPropertySet*>(other);
    std::string own, others;
    // A null or an object of another class is unequal, not an error. Sets are compared by their
    // written bytes, so the same properties in another order make them unequal.
    if (same) RETURN_IF_FAILED(xmlBytes(same->tree_->document(), others));
    RETURN_IF_FAILED(xmlBytes(tree_->document(), own));
    *equal = same && own == others ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
  }
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) override {
    if (!identical) return E_POINTER;
    *identical = other == static_cast<IClone*>(this) ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
  }

 private:
  HRESULT answerElement(xmlNode* node, IXmlElement** element) const {
    // Makes a new object on each call: asking twice for the root gives two pointers to the same
    // node.
    return ComPtr<IXmlElement>(make<Element>(tree_, node)).copyTo(element);
  }
  HRESULT replaceDocument(std::string_view bytes, const char* encoding) {
    XmlDocument document;
    // Parses into a local document, so that a failure leaves the present tree and the dirty flag
    // untouched for both SetXml and Load.
    RETURN_IF_FAILED(parseXml(bytes, document, encoding));
    tree_ = std::make_shared<XmlTree>(std::move(document));
    dirty_ = true;
    return S_OK;
  }

  std::shared_ptr<XmlTree> tree_;
  bool dirty_ = false;
};

// Nothing reads this constant; its initialisation is what registers the class.
const ClassRegistration registration =
    registerClass<XmlPropertySet>(CLSID_XmlPropertySet, L"qiro.XmlPropertySet");

}  // namespace
}  // namespace qiro
