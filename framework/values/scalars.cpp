// Texts, numbers, dates, booleans and other single values.
#include "framework/values/extendedinterfaces.h"
#include "framework/values/membervalue.h"
#include "framework/values/textvalue.h"
#include "framework/values/valueregistration.h"
#include "platform/com/varianttext.h"

namespace qiro {
namespace {

// The pointer to member picks the VARIANT field to read once the text is converted, so it must fit
// the type: VT_R8 goes with dblVal, VT_I4 with lVal. The comma makes the expression true whatever
// number was assigned, so "0" is read as well as "7". A text that does not convert leaves value as
// it was.
template <class T>
bool readNumber(const String& text, VARTYPE type, T VARIANT::*field, T& value) {
  Variant number(text);
  return SUCCEEDED(number.ChangeType(type)) && (value = number.*field, true);
}

// A text that says itself: plain ones, and conditions over the fields of a table.
class PlainText : public Object<TextValue, IGPString> {
 public:
  using Object::Object;
  // An empty value answers with an empty text, whatever value_ still holds from before.
  HRESULT get_Value(BSTR* value) override {
    return answerText(isEmpty() ? std::wstring_view() : value_.view(), value);
  }
  HRESULT put_Value(const wchar_t* value) override { return SetAsText(value, nullptr); }

 protected:
  String format() const override { return value_; }
  // No text is refused here; the comma only turns the assignment into true.
  bool parse(const String& text) override { return value_ = text, true; }

 private:
  String value_;
};
// Holds the text for GPString and GPSQLExpression. The three IUnknown methods stay pure, so this
// class serves as a base alone, and Object, wrapped around it by the two final classes, has to
// supply them.
class TextHolder : public TextValue, public IGPString {
 public:
  using Interfaces = ExtendedInterfaces<TextValue, IGPString>;
  using TextValue::TextValue;
  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;
  HRESULT get_Value(BSTR* value) override { return GetAsText(value); }
  HRESULT put_Value(const wchar_t* value) override { return SetAsText(value, nullptr); }

 protected:
  String format() const override { return value_; }
  bool parse(const String& text) override { return value_ = text, true; }

 private:
  String value_;
};
class GPString final : public Object<TextHolder> {
 public:
  GPString() : Object(CLSID_GPString, L"GPString") {}
};
// Differs from GPString in its class id and name alone; the expression is not checked.
class GPSQLExpression final : public Object<TextHolder> {
 public:
  GPSQLExpression() : Object(CLSID_GPSQLExpression, L"GPSQLExpression") {}
};

class GPLong final : public Object<TextValue, IGPLong> {
 public:
  GPLong() : Object(CLSID_GPLong, L"GPLong") {}
  HRESULT get_Value(std::int32_t* value) override {
    // value_ can outlive the state of being filled, so an empty value answers 0 instead of the old
    // number.
    return value ? (*value = isEmpty() ? 0 : value_, S_OK) : E_POINTER;
  }
  HRESULT put_Value(std::int32_t value) override { return value_ = value, setFilled(), S_OK; }

 protected:
  String format() const override { return std::to_wstring(value_); }
  // "1.5" is a number, but no whole one.
  bool parse(const String& text) override {
    // The text is converted twice, and the two results must agree. "7" gives 7.0 and 7 and is
    // taken. "1.5" gives 1.5, which no whole number equals, and "3000000000" lies beyond 32 bits,
    // so both are refused. The locals keep value_ unchanged until the last check has passed.
    double real = 0;
    std::int32_t whole = 0;
    if (!readNumber(text, VT_R8, &VARIANT::dblVal, real) || !readNumber(text, VT_I4, &VARIANT::lVal, whole))
      return false;
    if (real != whole) return false;
    value_ = whole;
    return true;
  }

 private:
  std::int32_t value_ = 0;
};

class GPDouble final : public Object<TextValue, IGPDouble> {
 public:
  GPDouble() : Object(CLSID_GPDouble, L"GPDouble") {}
  HRESULT get_Value(double* value) override {
    return value ? (*value = isEmpty() ? 0 : value_, S_OK) : E_POINTER;
  }
  HRESULT put_Value(double value) override { return value_ = value, setFilled(), S_OK; }

 protected:
  String format() const override { return ToString(value_); }
  bool parse(const String& text) override { return readNumber(text, VT_R8, &VARIANT::dblVal, value_); }
  // The stored form is tried first; a text that is not in that form is still read as if it had
  // been typed.
  bool restore(const String& text) override { return storedNumberFrom(text, value_) || parse(text); }

 private:
  double value_ = 0;
};

class GPBoolean final : public Object<TextValue, IGPBoolean> {
 public:
  GPBoolean() : Object(CLSID_GPBoolean, L"GPBoolean") {}
  HRESULT get_Value(VARIANT_BOOL* value) override {
    return value ? (*value = isEmpty() ? VARIANT_FALSE : value_, S_OK) : E_POINTER;
  }
  HRESULT put_Value(VARIANT_BOOL value) override {
    // Any value but zero becomes VARIANT_TRUE, which is -1, so a caller that passes 1 reads back
    // -1.
    return value_ = value ? VARIANT_TRUE : VARIANT_FALSE, setFilled(), S_OK;
  }

 protected:
  String format() const override { return value_ ? L"true" : L"false"; }
  bool parse(const String& text) override {
    // There are three outcomes: true, false, and no truth value at all. The last makes parse fail
    // and leaves value_ alone, while a text that means false is still a success.
    const auto truth = variant::truthIn(text.view());
    if (truth) value_ = *truth ? VARIANT_TRUE : VARIANT_FALSE;
    return truth.has_value();
  }

 private:
  VARIANT_BOOL value_ = VARIANT_FALSE;
};

class GPDate final : public Object<TextValue, IGPDate> {
 public:
  GPDate() : Object(CLSID_GPDate, L"GPDate") {}
  HRESULT get_Value(DATE* value) override {
    // Zero stands for an empty date here, but as a DATE it is also midnight of 30 December 1899;
    // the number alone does not tell the two apart.
    return value ? (*value = isEmpty() ? 0 : value_, S_OK) : E_POINTER;
  }
  HRESULT put_Value(DATE value) override { return value_ = value, setFilled(), S_OK; }

 protected:
  String format() const override { return Variant::date(value_).text(); }
  bool parse(const String& text) override {
    Variant date(text);
    if (FAILED(date.ChangeType(VT_DATE))) return false;
    // Variant has a function called date, which hides the field of that name; the cast to VARIANT
    // reaches the field.
    value_ = static_cast<const VARIANT&>(date).date;
    return true;
  }
  // Stored as the bare number of days, not as the date text that format gives. 2.25, for example,
  // is 1 January 1900, 6:00.
  String stored() const override { return ToString(value_); }
  // Unlike GPDouble, this does not fall back on parse, so a text must be in the stored form of a
  // number.
  bool restore(const String& text) override { return storedNumberFrom(text, value_); }

 private:
  DATE value_ = 0;
};

// A value of any type that a script hands over, objects and arrays included.
class GPVariant final : public Object<MemberValue, IGPVariant> {
 public:
  GPVariant() : Object(CLSID_GPVariant, L"GPVariant") {}
  HRESULT IsEmpty(VARIANT_BOOL* empty) override {
    // Emptiness is that of the held variant itself; this class sets no separate mark for it.
    return answerValue(value_.isEmpty() ? VARIANT_TRUE : VARIANT_FALSE, empty);
  }
  HRESULT GetAsText(BSTR* text) override {
    // An object that is itself a parameter value gives its own text; anything else is turned into
    // text by the variant.
    if (const auto inner = query<IGPValue>(value_.object())) return inner->GetAsText(text);
    return answerText(value_.text().view(), text);
  }
  HRESULT SetAsText(const wchar_t* text, IGPMessage** message) override {
    // The message is cleared before anything can fail, so the caller never reads a stale pointer.
    // A null text and "" both store an empty variant, not an empty string.
    if (message) *message = nullptr;
    return put(value_, text && *text ? Variant(text) : Variant());
  }
  HRESULT get_Value(VARIANT* value) override { return value_.copyTo(value); }
  HRESULT put_Value(const VARIANT& value) override { return put(value_, Variant(value)); }

 protected:
  void list(Members& members) override { members.emplace_back(L"Value", value_); }

 private:
  Variant value_;
};

// These objects register their classes from their constructors, which run when the module is
// loaded. Each id and name repeats the pair that the class hands to its own Object base, so a
// change to one belongs in both places.
const ValueRegistration<GPString> string(CLSID_GPString, L"GPString");
const ValueRegistration<GPSQLExpression> expression(CLSID_GPSQLExpression, L"GPSQLExpression");
const ValueRegistration<GPLong> whole(CLSID_GPLong, L"GPLong");
const ValueRegistration<GPDouble> real(CLSID_GPDouble, L"GPDouble");
const ValueRegistration<GPBoolean> boolean(CLSID_GPBoolean, L"GPBoolean");
const ValueRegistration<GPDate> date(CLSID_GPDate, L"GPDate");
const ValueRegistration<GPVariant> variant(CLSID_GPVariant, L"GPVariant");

}  // namespace
}  // namespace qiro
