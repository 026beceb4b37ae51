// GPValue: the base of every parameter value. A value class derives from it through Object and adds
// its state; what it adds to stream, XML and description it does in the overrides, after the base.
//
//   class GPCity final : public Object<GPValue, ICity> {
//    public:
//     GPCity() : Object(CLSID_GPCity, L"GPCity") {}
//     HRESULT IsEmpty(VARIANT_BOOL*) override; … GetAsText, SetAsText, Empty
//     HRESULT Assign(IClone* source) override; HRESULT IsEqual(IClone*, VARIANT_BOOL*) override;
//     HRESULT Load(IStream*) override; HRESULT Save(IStream*, BOOL) override; …
//   };
#pragma once

#include "platform/com/clone.h"
#include "platform/com/object.h"
#include "platform/gp/datatype.h"
#include "platform/gp/value.h"
#include "platform/text/objectstream.h"
#include "platform/xml/xmlserialize.h"

namespace qiro {

class GPValue : public IGPValue,
                public IGPDescribe,
                public IClone,
                public IPersistStream,
                public IXMLSerialize {
 public:
  using Interfaces = InterfaceList<IGPValue, IGPDescribe, IClone, IPersistStream, IXMLSerialize>;

  // `dataType`: the name of the value's data type; it is also its XML type name.
  explicit GPValue(REFCLSID classId, const wchar_t* dataType = L"")
      : classId_(classId), dataType_(dataType) {}
  GPValue(const GPValue&) = default;
  GPValue& operator=(const GPValue&) = default;

  // One count for all interfaces, kept by the class that derives.
  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  HRESULT get_DataType(IGPDataType** type) override;
  HRESULT Empty() override;

  HRESULT Describe(const wchar_t* name, VARIANT* value) override;  // S_FALSE: it knows no names

  HRESULT Clone(IClone** clone) override;  // a new object of the same class, then Assign
  HRESULT Assign(IClone* source) override;
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override;  // of the same class
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) override;

  HRESULT GetClassID(CLSID* classId) override;
  HRESULT IsDirty() override { return dirty_ ? S_OK : S_FALSE; }
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, BOOL clearDirty) override;
  HRESULT GetSizeMax(ULARGE_INTEGER*) override { return S_OK; }

  HRESULT Serialize(IXMLSerializeData* data) override;
  HRESULT Deserialize(IXMLSerializeData* data) override;

  // What was meant: the words as somebody wrote them, and the layer or table view where one was given, so
  // that no other one of that name is ever taken for it. It goes along with copies; what is stored has its
  // text alone. A value that came from another process has the number by which that knows the layer
  // (travellinglayers.h).
  //
  // What a client from outside has written means nothing but itself: it names no data and no variable.
  struct Meant {
    String words;
    ComPtr<IUnknown> layer;
    std::int32_t number = 0;
    bool isForeign = false;
    bool isNamed = false;  // a layer of the user's: rows that he selects there later are meant, too
  };
  const Meant& meant() const { return meant_; }
  void keepMeant(Meant meant) {  // under a new name it is as foreign as before
    meant.isForeign = meant.isForeign || meant_.isForeign;
    meant_ = std::move(meant);
  }

 protected:
  void SetModified() { dirty_ = true; }
  void SetOwnRows() { meant_.isNamed = false, SetModified(); }
  void SetClean() { dirty_ = false; }
  static HRESULT DescribeString(const String& text, VARIANT* value);
  static HRESULT DescribeUnknown(IUnknown* object, VARIANT* value);

  // While set, derived classes write and read no XML elements of their own.
  bool WritesOwnXml() const { return xmlFlag_ == 0; }
  void SetXmlFlag(short flag) { xmlFlag_ = flag; }

 private:
  CLSID classId_;
  String dataType_;
  bool dirty_ = false;
  short xmlFlag_ = 0;
  Meant meant_;
};

// The same of any value. Without words of its own it has those of its text.
ComPtr<IUnknown> layerObjectOf(IGPValue* value);
String wordsOf(IGPValue* value);
void keepLayerObject(IGPValue* value, IUnknown* layer);
void keepWords(IGPValue* value, const String& words);
bool isForeign(IGPValue* value);
void keepForeign(IGPValue* value, bool withParts = false);

}  // namespace qiro
