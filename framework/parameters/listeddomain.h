// The base of the framework's domains. What a domain says is kept as lists of texts, numbers and objects,
// which it copies, compares and stores; the kinds read their meaning into the lists.
#pragma once

#include <algorithm>
#include <vector>

#include "platform/com/createinstance.h"
#include "platform/gp/messages.h"
#include "platform/gp/valuetext.h"
#include "platform/text/objectstream.h"
#include "platform/text/streamversion.h"
#include "qiro/values/clonecompare.h"
#include "qiro/values/gpdomain.h"

namespace qiro {

// Holds what a domain says in three lists and does the work on them that is the same for each
// kind: testing membership, cloning, comparing, and storing in a stream or as XML. A kind fills
// the lists through its own methods and supplies admits(), which MemberOf asks after unpacking the
// value. It may also override holdsTogether(), which Load and Deserialize ask once the lists are
// read. An index can carry meaning for a kind, so order and null objects must survive every copy.
class ListedDomain : public GPDomain {
 public:
  ListedDomain(REFCLSID classId, const wchar_t* xmlType) : GPDomain(classId), xmlType_(xmlType) {}
  // Left pure, so that a kind can only be created through a class on top that supplies identity
  // and reference count.
  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  HRESULT MemberOf(IGPValue* value, IGPMessage** message) override {
    if (message) *message = nullptr;
    ComPtr<IGPValue> plain;
    RETURN_IF_FAILED(UnpackValue(value, plain.out()));
    // No value counts as a member, so admits() is never called with null.
    const bool member = !plain || admits(plain.get());
    if (message) {
      const auto made = create<IGPMessage>(CLSID_GPMessage);
      if (!made) return E_FAIL;
      // A member gets a message too, but one without type or description set here.
      if (!member) {
        BString text;
        query<IGPMessageInit>(made)->Initialise(qiroGPMessageTypeError, kNoMember);
        made->get_Description(text.out());
        // The description of the message serves as the pattern into which the text of the refused
        // value is put.
        query<IGPMessageEdit>(made)->put_Description(String::formatted(text, textOf(plain.get())));
      }
      RETURN_IF_FAILED(made.copyTo(message));
    }
    return member ? S_OK : S_FALSE;
  }

  HRESULT Assign(IClone* source) override {
    if (!source) return E_POINTER;
    const auto* const from = dynamic_cast<ListedDomain*>(source);
    CLSID mine, theirs;
    GetClassID(&mine);
    // Being a ListedDomain is not enough: the lists of a range mean nothing to a list of codes, so
    // the class ids must match.
    if (!from || FAILED(dynamic_cast<ListedDomain*>(source)->GetClassID(&theirs)) || theirs != mine)
      return E_INVALIDARG;
    if (from == this) return S_OK;
    // The clones are gathered aside, so a failure halfway leaves this domain as it was. Null
    // objects are copied as null, for a missing limit of a range is one.
    std::vector<ComPtr<IUnknown>> copies;
    for (const auto& object : from->objects_) {
      const auto copy = cloneOf(object);
      if (object && !copy) return E_FAIL;
      copies.push_back(copy);
    }
    texts_ = from->texts_, numbers_ = from->numbers_, objects_ = std::move(copies);
    SetModified();
    return S_OK;
  }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
    if (!other || !equal) return E_POINTER;
    const auto* const that = dynamic_cast<ListedDomain*>(other);
    // Order counts: the same texts in another order make a different domain. Objects are compared
    // by content, and lists of different length are unequal.
    const bool same =
        that && that->xmlType_ == xmlType_ && that->texts_ == texts_ && that->numbers_ == numbers_ &&
        std::equal(objects_.begin(), objects_.end(), that->objects_.begin(), that->objects_.end(),
                   [](const auto& a, const auto& b) { return !AreClonesDifferent(a, b); });
    *equal = same ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
  }
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) override {
    if (!identical) return E_POINTER;
    *identical = isSameObject<IClone, IClone>(this, other) ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
  }

  // Writes the version, then the texts, numbers and objects, each list led by its length in 32
  // bits. Load reads in this very order, so a change here needs the same change there.
  HRESULT Save(IStream* stream, BOOL clearDirty) override {
    const auto size = [](const auto& list) { return static_cast<std::uint32_t>(list.size()); };
    RETURN_IF_FAILED(WriteVersion(stream));
    RETURN_IF_FAILED(KelStreamWrite(stream, size(texts_)));
    for (const String& text : texts_) RETURN_IF_FAILED(WriteString(stream, text));
    RETURN_IF_FAILED(KelStreamWrite(stream, size(numbers_)));
    for (const std::int32_t number : numbers_) RETURN_IF_FAILED(KelStreamWrite(stream, number));
    RETURN_IF_FAILED(KelStreamWrite(stream, size(objects_)));
    for (const auto& object : objects_) RETURN_IF_FAILED(SaveObject(object.get(), stream, clearDirty));
    // Only after everything is written, so a failed Save leaves the domain marked as changed.
    if (clearDirty) SetModified(false);
    return S_OK;
  }
  HRESULT Load(IStream* stream) override {
    RETURN_IF_FAILED(ReadVersion(stream));
    RETURN_IF_FAILED(loadList(stream, texts_, [&](String& text) { return ReadString(stream, text); }));
    RETURN_IF_FAILED(loadList(stream, numbers_, [&](std::int32_t& n) { return KelStreamRead(stream, &n); }));
    RETURN_IF_FAILED(
        loadList(stream, objects_, [&](ComPtr<IUnknown>& object) { return LoadObject(object, stream); }));
    SetModified(false);
    // A range read with three objects, for one, fails here, though each object could be read.
    return holdsTogether() ? S_OK : E_FAIL;
  }

  HRESULT Serialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    RETURN_IF_FAILED(data->SetTypeName(xmlType_));
    RETURN_IF_FAILED(data->SetTypeNamespace(c_xml_ns_qiro));
    // The element's name tells its list. Two codes come out as Text, Text, Object, Object, and
    // pair up again by their order.
    for (const String& text : texts_) RETURN_IF_FAILED(data->AddText(L"Text", text));
    for (const std::int32_t number : numbers_) RETURN_IF_FAILED(data->AddInteger(L"Number", number));
    for (const auto& object : objects_) RETURN_IF_FAILED(data->AddObject(L"Object", object.get()));
    return S_OK;
  }
  HRESULT Deserialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    std::int32_t count = 0;
    RETURN_IF_FAILED(data->get_Count(&count));
    texts_.clear(), numbers_.clear(), objects_.clear();
    // The three sorts may come mixed, as only the order within each list matters. Any name but
    // Text and Number is read as an object.
    for (std::int32_t i = 0; i < count; ++i) {
      BString name, text;
      std::int32_t number = 0;
      ComPtr<IUnknown> object;
      RETURN_IF_FAILED(data->GetName(i, name.out()));
      if (name == L"Text") {
        RETURN_IF_FAILED(data->GetText(i, text.out()));
        texts_.push_back(text.c_str());
      } else if (name == L"Number") {
        RETURN_IF_FAILED(data->GetInteger(i, &number));
        numbers_.push_back(number);
      } else {
        RETURN_IF_FAILED(data->GetObject(i, c_xml_ns_qiro, L"Object", object.out()));
        objects_.push_back(object);
      }
    }
    return holdsTogether() ? S_OK : E_FAIL;
  }

 protected:
  // Whether a value that is there belongs to the domain.
  virtual bool admits(IGPValue* value) = 0;
  // Whether what was read makes a domain of this kind.
  virtual bool holdsTogether() const { return true; }

  template <class List>
  static HRESULT countOfList(const List& list, std::int32_t* count) {
    return count ? (*count = static_cast<std::int32_t>(list.size()), S_OK) : E_POINTER;
  }
  template <class List>
  static bool isIndex(const List& list, std::int32_t index) {
    // From 0 to one less than the size; an empty list has no valid index.
    return index >= 0 && static_cast<std::size_t>(index) < list.size();
  }

  std::vector<String> texts_;
  std::vector<std::int32_t> numbers_;
  std::vector<ComPtr<IUnknown>> objects_;

 private:
  static constexpr std::int32_t kNoMember = 192;

  template <class T, class Read>
  static HRESULT loadList(IStream* stream, std::vector<T>& list, Read read) {
    std::uint32_t count = 0;
    RETURN_IF_FAILED(KelStreamRead(stream, &count));
    list.clear();
    // The list grows with what is really read, so a count beyond the stream's content ends at the
    // first failed read and not in one large allocation.
    for (std::uint32_t i = 0; i < count; ++i) {
      T element{};
      RETURN_IF_FAILED(read(element));
      list.push_back(std::move(element));
    }
    return S_OK;
  }

  String xmlType_;
};

}  // namespace qiro
