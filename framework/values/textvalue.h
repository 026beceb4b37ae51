// TextValue: the base of values whose text says all there is to say. A value class writes how it reads
// and writes its text and offers its typed interface; emptiness, copies, comparison, stream and XML
// follow from the text.
//
//   class GPLong final : public Object<TextValue, IGPLong> {
//     GPLong() : Object(CLSID_GPLong, L"GPLong") {}
//    protected:
//     String format() const override; bool parse(const String& text) override;
#pragma once

#include "platform/gp/gpvalue.h"
#include "platform/text/numbers.h"

namespace qiro {

class TextValue : public GPValue {
 public:
  using Interfaces = GPValue::Interfaces;
  using GPValue::GPValue;

  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  HRESULT IsEmpty(VARIANT_BOOL* empty) override;
  HRESULT Empty() override;
  HRESULT GetAsText(BSTR* text) override;
  HRESULT SetAsText(const wchar_t* text, IGPMessage** message) override;
  HRESULT Assign(IClone* source) override;
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override;
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, BOOL clearDirty) override;
  HRESULT Serialize(IXMLSerializeData* data) override;
  HRESULT Deserialize(IXMLSerializeData* data) override;

 protected:
  virtual String format() const = 0;
  virtual bool parse(const String& text) = 0;  // false, and nothing changed, for a text that does not fit
  // The form that is stored: the text, unless it leaves something out.
  virtual String stored() const { return format(); }
  virtual bool restore(const String& text) { return parse(text); }

  bool isEmpty() const { return empty_; }
  void setFilled() {
    empty_ = false;
    SetModified();
  }

 private:
  bool set(const String& text);
  bool empty_ = true;
};

// The number that a text is, written with a point as ToString writes it; false when it is none.
bool numberFrom(const String& text, double& number);
// The same for stored texts: there it may also be none, or infinite.
bool storedNumberFrom(const String& text, double& number);

// A message that a text or a value does not fit.
HRESULT answerWrongValue(IGPMessage** message);

}  // namespace qiro
