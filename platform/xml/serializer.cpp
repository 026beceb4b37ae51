/*
 * Turns a graph of COM objects into an XML document and back. objectToXmlBytes and
 * objectFromXmlBytes start at the root element and call writeObject or readObject, which wrap the
 * element in an ElementData and pass it to the object's own Serialize or Deserialize. When that
 * object adds or asks for another one, ElementData calls the same functions for the child element,
 * so the recursion follows the objects. One Context per document goes through all these calls: it
 * remembers the objects met, so that a repeated one becomes a reference, and counts the depth.
 */
#include "platform/xml/serializer.h"

#include <libxml/tree.h>

#include <charconv>
#include <cstring>
#include <map>
#include <memory>
#include <vector>

#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/com/varianttext.h"
#include "platform/os/files.h"
#include "platform/text/variantvalue.h"
#include "platform/xml/document.h"
#include "platform/xml/typetable.h"
#include "platform/xml/xmlletters.h"

namespace qiro {

namespace {

constexpr const char* kSchemaInstance = "http://www.w3.org/2001/XMLSchema-instance";
constexpr int kDeepest = 200;

// The pointer lasts only as long as the string. A temporary, as in bytes(toUtf8(name)), works
// because it lives to the end of the call and libxml2 copies the text.
const xmlChar* bytes(const std::string& text) { return reinterpret_cast<const xmlChar*>(text.c_str()); }
std::string textOf(const xmlChar* text) { return text ? reinterpret_cast<const char*>(text) : ""; }

// An attribute's text; empty when there is none.
std::string attributeOf(xmlNode* element, const char* name, const char* uri = nullptr) {
  xmlChar* const text =
      uri ? xmlGetNsProp(element, BAD_CAST name, BAD_CAST uri) : xmlGetNoNsProp(element, BAD_CAST name);
  std::string result = textOf(text);
  xmlFree(text);
  return result;
}

// Characters that no XML document can hold, written so that they come back: \xHHHHHH;
std::string encoded(std::wstring_view text) {
  std::wstring safe;
  for (const wchar_t c : text) {
    // The backslash is escaped too, so that text which already holds \x00000D is not mistaken for
    // an escape on reading. A carriage return becomes \x00000D, with six digits from the highest
    // four bits down.
    if (isForbiddenInXml(c) || c == L'\r' || c == L'\\') {  // readers take "\r" for "\n"
      safe += L"\\x";
      for (int shift = 20; shift >= 0; shift -= 4) safe += L"0123456789ABCDEF"[(c >> shift) & 15];
    } else {
      safe += c;
    }
  }
  return toUtf8(safe);
}

std::wstring decoded(const std::string& text) {
  const std::wstring wide = fromUtf8(text);
  std::wstring result;
  for (std::size_t i = 0; i < wide.size(); ++i) {
    // An escape takes eight characters, so its last one is at i + 7 and must still be inside the
    // text. The loop then skips seven and its own ++i the eighth. A backslash that starts no such
    // group stays as it is.
    if (wide[i] == L'\\' && i + 7 < wide.size() && wide[i + 1] == L'x') {
      result += static_cast<wchar_t>(std::wcstoul(wide.substr(i + 2, 6).c_str(), nullptr, 16));
      i += 7;
    } else {
      result += wide[i];
    }
  }
  return result;
}

// Dates are written as their number, which every locale reads the same.
VARTYPE plainType(VARTYPE type) { return type == VT_DATE ? VARTYPE{VT_R8} : type; }

// to_chars without a precision gives the shortest digits that read back as the same double, with a
// point in every locale: 0.1 becomes "0.1". This fits into 64 characters for every double, so the
// error code is not looked at.
std::string realText(double value) {
  char buffer[64];
  return std::string(buffer, std::to_chars(buffer, buffer + sizeof buffer, value).ptr);
}

// What all elements of one document share: the objects that were met already.
struct Context {
  // Keys are identity pointers without a reference of their own; keptAlive holds the references.
  // Were an object freed while the document is still being written, a new one could get its
  // address and be written as a reference to the old.
  std::map<IUnknown*, std::string> written;
  std::map<std::string, ComPtr<IUnknown>> read;
  std::vector<ComPtr<IUnknown>> keptAlive;
  xmlNs* schemaInstance = nullptr;
  int depth = 0;
};

// Counts one level for as long as it lives, so that each early return gives the level back. With
// kDeepest at 200, the 200th nested object still passes and the 201st is refused.
class DepthGuard {
 public:
  explicit DepthGuard(Context& context) : context_(context) { ++context_.depth; }
  ~DepthGuard() { --context_.depth; }
  bool tooDeep() const { return context_.depth > kDeepest; }

 private:
  Context& context_;
};

HRESULT writeObject(Context& context, xmlNode* element, IUnknown* object);
HRESULT readObject(Context& context, xmlNode* element, const wchar_t* typeNamespace, const wchar_t* typeName,
                   IUnknown** object);

// One element: children are added in call order, or read by index.
class ElementData final : public Object<IXMLSerializeData> {
 public:
  // Elements already there become the children that reading counts; text and comments between them
  // get no index. Context and element are borrowed, so whoever receives this data must not use it
  // after the call for the document has ended.
  ElementData(Context& context, xmlNode* element) : context_(context), element_(element) {
    for (xmlNode* child = element->children; child; child = child->next) {
      if (child->type == XML_ELEMENT_NODE) children_.push_back(child);
    }
  }

  HRESULT SetTypeName(const wchar_t* name) override {
    if (!name) return E_POINTER;
    typeName_ = name;
    return writeType();
  }
  HRESULT SetTypeNamespace(const wchar_t* uri) override {
    if (!uri) return E_POINTER;
    typeNamespace_ = uri;
    return writeType();
  }

  HRESULT AddText(const wchar_t* name, const wchar_t* value) override {
    return add(name, encoded(value ? value : L""));
  }
  HRESULT AddInteger(const wchar_t* name, std::int32_t value) override {
    return add(name, std::to_string(value));
  }
  HRESULT AddDouble(const wchar_t* name, double value) override { return add(name, realText(value)); }
  HRESULT AddBoolean(const wchar_t* name, VARIANT_BOOL value) override {
    return add(name, value ? "true" : "false");
  }
  HRESULT AddObject(const wchar_t* name, IUnknown* object) override {
    xmlNode* const child = addElement(name);
    return child ? writeObject(context_, child, object) : E_OUTOFMEMORY;
  }
  HRESULT AddVariant(const wchar_t* name, const VARIANT& value) override {
    Variant plain;
    RETURN_IF_FAILED(VariantCopyInd(plain.out(), &value));
    xmlNode* const child = addElement(name);
    if (!child) return E_OUTOFMEMORY;
    // The type is noted before any conversion, since readVariant needs the first one: the date 2.5
    // gets vt="7" and, by way of VT_R8, the text "2.5".
    xmlNewProp(child, BAD_CAST "vt", bytes(std::to_string(plain.vt)));
    if (plain.vt == VT_UNKNOWN || plain.vt == VT_DISPATCH) return writeObject(context_, child, plain.punkVal);
    if (plain.vt & VT_ARRAY) return writeArray(child, plain.parray);
    if (plain.isEmpty()) return S_OK;
    if (plain.vt != VT_BSTR)
      RETURN_IF_FAILED(VariantChangeTypeEx(&plain, &plain, LOCALE_INVARIANT, 0, plainType(plain.vt)));
    if (plain.vt != VT_BSTR)
      RETURN_IF_FAILED(VariantChangeTypeEx(&plain, &plain, LOCALE_INVARIANT, 0, VT_BSTR));
    return setText(child, encoded(qiro::textOf(plain.bstrVal)));
  }

  HRESULT Find(const wchar_t* name, std::int32_t* index) override {
    if (!name || !index) return E_POINTER;
    *index = -1;
    const std::string wanted = toUtf8(name);
    for (std::size_t i = 0; i < children_.size(); ++i) {
      if (textOf(children_[i]->name) == wanted) return *index = static_cast<std::int32_t>(i), S_OK;
    }
    return S_FALSE;
  }
  HRESULT get_Count(std::int32_t* count) override {
    if (!count) return E_POINTER;
    *count = static_cast<std::int32_t>(children_.size());
    return S_OK;
  }
  HRESULT GetName(std::int32_t index, BSTR* name) override {
    xmlNode* const child = at(index);
    return child ? answerText(fromUtf8(textOf(child->name)), name) : E_INVALIDARG;
  }
  HRESULT GetText(std::int32_t index, BSTR* value) override {
    xmlNode* const child = at(index);
    return child ? answerText(decoded(content(child)), value) : E_INVALIDARG;
  }
  HRESULT GetInteger(std::int32_t index, std::int32_t* value) override { return number(index, value); }
  HRESULT GetDouble(std::int32_t index, double* value) override { return number(index, value); }
  HRESULT GetBoolean(std::int32_t index, VARIANT_BOOL* value) override {
    xmlNode* const child = at(index);
    if (!child || !value) return E_INVALIDARG;
    const auto truth = variant::truthIn(fromUtf8(content(child)));
    if (!truth) return DISP_E_TYPEMISMATCH;
    *value = *truth ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
  }
  HRESULT GetObject(std::int32_t index, const wchar_t* typeNamespace, const wchar_t* typeName,
                    IUnknown** object) override {
    if (!object) return E_POINTER;
    *object = nullptr;
    xmlNode* const child = at(index);
    return child ? readObject(context_, child, typeNamespace, typeName, object) : E_INVALIDARG;
  }
  HRESULT GetVariant(std::int32_t index, VARIANT* value) override {
    if (!value) return E_POINTER;
    VariantInit(value);
    xmlNode* const child = at(index);
    return child ? readVariant(child, value) : E_INVALIDARG;
  }

  // The type that the object gave; an object without one cannot be read back.
  bool hasType() const { return !typeName_.IsEmpty(); }

 private:
  xmlNode* at(std::int32_t index) const {
    return index >= 0 && index < static_cast<std::int32_t>(children_.size())
               ? children_[static_cast<std::size_t>(index)]
               : nullptr;
  }
  static std::string content(xmlNode* node) {
    xmlChar* const text = xmlNodeGetContent(node);
    std::string result = textOf(text);
    xmlFree(text);
    return result;
  }
  static HRESULT setText(xmlNode* element, const std::string& text) {
    xmlNode* const node = xmlNewText(bytes(text));
    return node && xmlAddChild(element, node) ? S_OK : E_OUTOFMEMORY;
  }
  xmlNode* addElement(const wchar_t* name) {
    // xmlNewChild would look for entity references in its content, so it gets none; setText adds
    // the text as a node of its own, in which "&" is an ordinary character.
    xmlNode* const child = xmlNewChild(element_, nullptr, bytes(toUtf8(name ? name : L"")), nullptr);
    if (child) children_.push_back(child);
    return child;
  }
  HRESULT add(const wchar_t* name, const std::string& text) {
    xmlNode* const child = addElement(name);
    return child ? setText(child, text) : E_OUTOFMEMORY;
  }
  // Both setters end here, so name and namespace may come in either order; without a name nothing
  // is written yet. The system's own namespace is left out, because classOfXmlType takes an empty
  // one for it.
  HRESULT writeType() {
    if (typeName_.IsEmpty()) return S_OK;
    xmlSetNsProp(element_, context_.schemaInstance, BAD_CAST "type", bytes(toUtf8(typeName_.view())));
    if (!typeNamespace_.IsEmpty() && typeNamespace_ != c_xml_ns_qiro) {
      xmlSetProp(element_, BAD_CAST "typens", bytes(toUtf8(typeNamespace_.view())));
    }
    return S_OK;
  }
  template <class T>
  static bool readNumber(const std::string& text, T& value) {
    // from_chars ignores the locale and has to use up the whole text: "12" is read, while "12 ",
    // "+12" and "12abc" are refused, as is a number outside the range of T.
    const auto result = std::from_chars(text.data(), text.data() + text.size(), value);
    return result.ec == std::errc() && result.ptr == text.data() + text.size();
  }
  template <class T>
  HRESULT number(std::int32_t index, T* value) {
    xmlNode* const child = at(index);
    if (!child || !value) return E_INVALIDARG;
    return readNumber(content(child), *value) ? S_OK : DISP_E_TYPEMISMATCH;
  }
  HRESULT writeArray(xmlNode* element, SAFEARRAY* array) {
    if (!array || SafeArrayGetDim(array) != 1) return DISP_E_BADVARTYPE;
    VARTYPE type = VT_EMPTY;
    std::int32_t low = 0, high = -1;
    SafeArrayGetVartype(array, &type);
    SafeArrayGetLBound(array, 1, &low);
    SafeArrayGetUBound(array, 1, &high);
    const ComPtr<ElementData> items = make<ElementData>(context_, element);
    for (std::int32_t i = low; i <= high; ++i) {
      Variant item;
      // For an array of variants, SafeArrayGetElement fills the whole variant, which must be empty
      // before. For others it writes only the value into the union, so the type has to be set
      // here.
      item.vt = type == VT_VARIANT ? VARTYPE{VT_EMPTY} : type;
      RETURN_IF_FAILED(
          SafeArrayGetElement(array, &i, type == VT_VARIANT ? static_cast<void*>(&item) : &item.llVal));
      RETURN_IF_FAILED(items->AddVariant(L"Item", item));
    }
    return S_OK;
  }
  // Builds the array anew from index 0: the lower bound is not stored, so an array from 1 to 3
  // comes back as 0 to 2.
  HRESULT readArray(xmlNode* element, VARTYPE type, VARIANT* value) {
    const ComPtr<ElementData> items = make<ElementData>(context_, element);
    Variant result;
    result.parray = SafeArrayCreateVector(type, 0, static_cast<std::uint32_t>(items->children_.size()));
    if (!result.parray) return DISP_E_BADVARTYPE;
    result.vt = VT_ARRAY | type;
    for (std::int32_t i = 0; i < static_cast<std::int32_t>(items->children_.size()); ++i) {
      Variant item;
      RETURN_IF_FAILED(items->GetVariant(i, item.out()));
      if (type != VT_VARIANT && item.vt != type) return DISP_E_TYPEMISMATCH;
      // SafeArrayPutElement takes strings and interfaces as the pointer itself and everything else
      // by address. It stores a copy or a reference of its own, so the item can be released after
      // each round.
      const bool itself = type == VT_BSTR || type == VT_UNKNOWN || type == VT_DISPATCH;
      const void* const from = type == VT_VARIANT ? static_cast<const void*>(&item)
                               : itself           ? static_cast<const void*>(item.punkVal)
                                                  : &item.llVal;
      RETURN_IF_FAILED(SafeArrayPutElement(result.parray, &i, from));
    }
    *value = result.detach();
    return S_OK;
  }
  HRESULT readVariant(xmlNode* child, VARIANT* value) {
    // atoi makes 0, which is VT_EMPTY, of a missing vt. An array of VT_I4 has 8195, that is 8192
    // for VT_ARRAY plus 3, and the mask leaves the 3 for readArray.
    const auto type = static_cast<VARTYPE>(std::atoi(attributeOf(child, "vt").c_str()));
    if (type & VT_ARRAY) return readArray(child, type & VT_TYPEMASK, value);
    if (type == VT_EMPTY || type == VT_NULL) return value->vt = type, S_OK;
    if (type == VT_UNKNOWN || type == VT_DISPATCH) {
      ComPtr<IUnknown> object;
      RETURN_IF_FAILED(readObject(context_, child, L"", L"", object.out()));
      Variant held(object.get());
      held.vt = VT_UNKNOWN;
      *value = held.detach();
      return S_OK;
    }
    const std::string written = content(child);
    // Conversions refuse "nan" and "inf", which nobody means who types them.
    const bool isRead = type == VT_R4              ? readNumber(written, value->fltVal)
                        : plainType(type) == VT_R8 ? readNumber(written, value->dblVal)
                                                   : false;
    // The type is set only once the number is read in full, so a failure further down leaves the
    // caller an empty variant.
    if (isRead) return value->vt = type, S_OK;
    Variant text(std::wstring_view(decoded(written)));
    if (type != VT_BSTR) {
      // For VT_DATE the number is tried first; text such as "2024-01-31" is no number, so the
      // second call converts it as a date. After the first, only the label is missing, as VT_DATE
      // and VT_R8 hold the same double.
      const VARTYPE plain = plainType(type);
      const bool isPlain = SUCCEEDED(VariantChangeTypeEx(&text, &text, LOCALE_INVARIANT, 0, plain));
      if (!isPlain) RETURN_IF_FAILED(VariantChangeTypeEx(&text, &text, LOCALE_INVARIANT, 0, type));
      text.vt = type;
    }
    *value = text.detach();
    return S_OK;
  }

  Context& context_;
  xmlNode* element_;
  std::vector<xmlNode*> children_;
  String typeName_;
  String typeNamespace_;
};

HRESULT writeObject(Context& context, xmlNode* element, IUnknown* object) {
  if (!object) {
    xmlSetNsProp(element, context.schemaInstance, BAD_CAST "nil", BAD_CAST "true");
    return S_OK;
  }
  const DepthGuard guard(context);
  if (guard.tooDeep()) return reportError(E_FAIL, L"Objects are nested too deeply to be written as XML.");
  // COM guarantees one IUnknown pointer per object, so two different interfaces of the same object
  // are recognised as one.
  const auto identity = query<IUnknown>(object);
  if (const auto known = context.written.find(identity.get()); known != context.written.end()) {
    xmlNewProp(element, BAD_CAST "href", bytes("#" + known->second));
    return S_OK;
  }
  const auto serialize = query<IXMLSerialize>(object);
  if (!serialize)
    return reportError(E_NOINTERFACE, L"An object that has no XML form was to be written as XML.");
  // Ids count up from "id1" and stay unique because nothing leaves the map. The entry has to be
  // there before Serialize: an object that reaches itself then writes an href instead of
  // recursing.
  const std::string id = "id" + std::to_string(context.written.size() + 1);
  context.written.emplace(identity.get(), id);
  context.keptAlive.push_back(identity);
  xmlNewProp(element, BAD_CAST "id", bytes(id));
  const ComPtr<ElementData> data = make<ElementData>(context, element);
  RETURN_IF_FAILED(serialize->Serialize(data.get()));
  return data->hasType() ? S_OK : reportError(E_FAIL, L"An object gave no type name for its XML element.");
}

// The class of an element: of the type that it names, else of the one that the reader expects.
HRESULT classOfElement(xmlNode* element, const wchar_t* typeNamespace, const wchar_t* typeName,
                       CLSID& classId) {
  const std::string type = attributeOf(element, "type", kSchemaInstance);
  if (type.empty())
    return classOfXmlType(typeNamespace ? typeNamespace : L"", typeName ? typeName : L"", classId);
  const std::wstring uri = fromUtf8(attributeOf(element, "typens"));
  // Drops a prefix: "qiro:Point" gives "Point". Without a colon find returns npos, and npos + 1 is
  // 0, so the whole name stays.
  return classOfXmlType(uri, fromUtf8(type.substr(type.find(':') + 1)), classId);
}

HRESULT readObject(Context& context, xmlNode* element, const wchar_t* typeNamespace, const wchar_t* typeName,
                   IUnknown** object) {
  const DepthGuard guard(context);
  if (guard.tooDeep()) return reportError(E_FAIL, L"The XML document is nested too deeply.");
  // The callers have set the result to null already, so nil succeeds with a null object.
  if (!attributeOf(element, "nil", kSchemaInstance).empty()) return S_OK;
  if (const std::string reference = attributeOf(element, "href"); !reference.empty()) {
    // Looks up "#id1" as "id1". The map holds only objects that were read before, so the element
    // with the id has to be read ahead of one that refers to it.
    const auto found = context.read.find(reference.substr(1));
    if (found == context.read.end())
      return reportError(E_FAIL, L"The XML document refers to an object that it does not hold.");
    return found->second.copyTo(object);
  }
  CLSID classId;
  RETURN_IF_FAILED(classOfElement(element, typeNamespace, typeName, classId));
  const ComPtr<IXMLSerialize> made = create<IXMLSerialize>(classId);
  if (!made) return REGDB_E_CLASSNOTREG;
  const ComPtr<ElementData> data = make<ElementData>(context, element);
  RETURN_IF_FAILED(made->Deserialize(data.get()));
  if (const std::string id = attributeOf(element, "id"); !id.empty()) context.read.emplace(id, made);
  return ComPtr<IUnknown>(query<IUnknown>(made)).copyTo(object);
}

}  // namespace

HRESULT objectToXmlBytes(IUnknown* object, const wchar_t* elementName, std::string& result) {
  const XmlDocument document(xmlNewDoc(BAD_CAST "1.0"));
  xmlNode* const root = xmlNewNode(nullptr, bytes(toUtf8(elementName ? elementName : L"Object")));
  if (!document || !root) return E_OUTOFMEMORY;
  xmlDocSetRootElement(document.get(), root);
  xmlNewNs(root, bytes(toUtf8(c_xml_ns_qiro)), BAD_CAST "qiro");
  Context context;
  context.schemaInstance = xmlNewNs(root, BAD_CAST kSchemaInstance, BAD_CAST "xsi");
  RETURN_IF_FAILED(writeObject(context, root, object));
  return xmlBytes(document.get(), result);
}

HRESULT objectFromXmlBytes(std::string_view text, IUnknown** object, const char* encoding) {
  if (!object) return E_POINTER;
  *object = nullptr;
  XmlDocument document;
  RETURN_IF_FAILED(parseXml(text, document, encoding));
  Context context;
  // No type is expected here, so the root has to name its own in xsi:type, unless it is nil.
  return readObject(context, xmlDocGetRootElement(document.get()), L"", L"", object);
}

HRESULT objectToXml(IUnknown* object, const wchar_t* elementName, String& xml) {
  std::string text;
  RETURN_IF_FAILED(objectToXmlBytes(object, elementName, text));
  xml = fromUtf8(text);
  return S_OK;
}

HRESULT objectFromXml(const String& xml, IUnknown** object) {
  // The text has just been made UTF-8, so this overrides whatever encoding its declaration names,
  // such as UTF-16.
  return objectFromXmlBytes(toUtf8(xml.view()), object, "UTF-8");
}

}  // namespace qiro
