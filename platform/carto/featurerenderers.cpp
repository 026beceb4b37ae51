// The renderers of features: all alike, a symbol for each value of a field, a symbol for each class of its
// numbers.
#include <algorithm>
#include <string>

#include "platform/carto/legend.h"
#include "platform/carto/renderer.h"
#include "platform/carto/rowvalue.h"
#include "platform/carto/textplaces.h"
#include "platform/com/classid.h"
#include "platform/objects/memberobject.h"

namespace qiro {
namespace {

// Sorts rows into classes and keeps a symbol for each. ClassOf answers with an index: 0 for any
// row in the simple renderer, the class of a text made from up to three fields in the second, the
// class of a range of numbers in the third, with -1 for a row that has none. The last two keep
// their labels, descriptions and symbols in arrays of ILegendClass and reach them through helpers
// that first find the class. Symbols held directly go in and out as copies. MemberObject works on
// the fields through each list.
class SimpleRenderer final : public Object<IFeatureRenderer, ISimpleRenderer, IFeatureClassifier,
                                           MemberObject<SimpleRenderer, CLSID_SimpleRenderer>> {
 public:
  static constexpr const wchar_t* kXmlName = L"SimpleRenderer";
  void list(Members& members) {
    members.emplace_back(L"Symbol", symbol_);
    members.emplace_back(L"Label", label_);
    members.emplace_back(L"Description", description_);
  }
  HRESULT ClassOf(IRowBuffer*, std::int32_t* index) override { return answerValue(0, index); }
  HRESULT get_Symbol(ISymbol** symbol) override { return answerCopy(symbol_, symbol); }
  HRESULT put_Symbol(ISymbol* symbol) override { return putCopy(symbol_, symbol); }
  HRESULT get_Label(BSTR* label) override { return answerText(label_.view(), label); }
  HRESULT put_Label(const wchar_t* label) override { return put(label_, label); }
  HRESULT get_Description(BSTR* text) override { return answerText(description_.view(), text); }
  HRESULT put_Description(const wchar_t* text) override { return put(description_, text); }

 private:
  ComPtr<ISymbol> symbol_;
  String label_, description_;
};

// The classes stand in values_ in the order they were added; places_ is an index from the text of
// a value to its position there. find brings the index up to date before it looks, so code that
// changes values_ must keep the positions in step or put another array in its place.
class UniqueValueRenderer final
    : public Object<IFeatureRenderer, IUniqueValueRenderer, IUniqueValueFields, IFeatureClassifier,
                    MemberObject<UniqueValueRenderer, CLSID_UniqueValueRenderer>> {
 public:
  static constexpr const wchar_t* kXmlName = L"UniqueValueRenderer";
  void list(Members& members) {
    members.emplace_back(L"Field1", fields_[0], Member::name);
    members.emplace_back(L"Field2", fields_[1], Member::name);
    members.emplace_back(L"Field3", fields_[2], Member::name);
    members.emplace_back(L"DefaultSymbol", defaultSymbol_);
    members.emplace_back(L"DefaultLabel", defaultLabel_);
    members.emplace_back(L"Values", values_);
  }

  HRESULT ClassOf(IRowBuffer* row, std::int32_t* index) override {
    return answer([&] {
      String text;
      for (const String& field : fields_) {
        // The first empty name ends the key: with the fields A, empty and C only A counts, as in
        // get_FieldCount.
        if (field.IsEmpty()) break;
        const Variant value = valueByName(row, field);
        // Only the first field has no separator before it. The values Oak and Old give "Oak, Old",
        // and an empty second value gives "Oak, " with its separator, so AddValue must be given
        // texts built in just this way.
        text += (&field == fields_ ? L"" : L", ") + (value.isEmpty() ? String() : value.text());
      }
      return answerValue(values_ ? find(text) : -1, index);
    });
  }

  HRESULT get_FieldCount(std::int32_t* count) override {
    std::int32_t filled = 0;
    while (filled < kMostFields && !fields_[filled].IsEmpty()) ++filled;
    return answerValue(filled, count);
  }
  HRESULT get_Field(std::int32_t index, BSTR* name) override {
    return isField(index) ? answerText(fields_[index].view(), name) : E_INVALIDARG;
  }
  HRESULT put_Field(std::int32_t index, const wchar_t* name) override {
    return isField(index) ? put(fields_[index], name) : E_INVALIDARG;
  }

  HRESULT get_ValueCount(std::int32_t* count) override { return answerValue(countOf(values_.get()), count); }
  HRESULT get_Value(std::int32_t index, BSTR* value) override {
    return answer([&] { return answerText(textAt(index).view(), value); });
  }
  HRESULT get_Label(const wchar_t* value, BSTR* label) override {
    return ofValue(value, [&](ILegendClass& one) { return one.get_Label(label); });
  }
  HRESULT get_Description(const wchar_t* value, BSTR* description) override {
    return ofValue(value, [&](ILegendClass& one) { return one.get_Description(description); });
  }
  HRESULT put_Description(const wchar_t* value, const wchar_t* description) override {
    return ofValue(value, [&](ILegendClass& one) { return setDirty(), one.put_Description(description); });
  }
  HRESULT get_Symbol(const wchar_t* value, ISymbol** symbol) override {
    return ofValue(value, [&](ILegendClass& one) { return one.get_Symbol(symbol); });
  }
  HRESULT AddValue(const wchar_t* value, const wchar_t* label, ISymbol* symbol) override {
    return answer([&] {
      // Must come first: it also brings places_ level with values_, which the add at the end
      // depends on.
      const std::int32_t at = find(value);
      setDirty();
      // A known value keeps its place and its description; only the label and the symbol are
      // renewed.
      if (at >= 0) {
        const auto one = classOf(values_.get(), at);
        check(one->put_Label(label));
        return one->put_Symbol(symbol);
      }
      // Both pointers are set to the new array, or the next find would take places_ for outdated
      // and build it again.
      if (!values_) placesOf_ = values_ = create<IArray>(CLSID_Array);
      const auto one = addClass(values_.get(), label, Variant(value));
      // Comes after addClass, so that position n in places_ is element n of values_. If addClass
      // fails, no place has been added for a class that is not there.
      places_.add(String(value).view());
      return one->put_Symbol(symbol);
    });
  }

  HRESULT get_DefaultSymbol(ISymbol** symbol) override { return answerCopy(defaultSymbol_, symbol); }
  HRESULT put_DefaultSymbol(ISymbol* symbol) override { return putCopy(defaultSymbol_, symbol); }
  HRESULT get_DefaultLabel(BSTR* label) override { return answerText(defaultLabel_.view(), label); }
  HRESULT put_DefaultLabel(const wchar_t* label) override { return put(defaultLabel_, label); }
  HRESULT get_UsesStyle(VARIANT_BOOL* uses) override { return answerBool(false, uses); }
  HRESULT get_LookupStyle(BSTR* style) override { return answerText({}, style); }

 private:
  // The list names each of the three fields by hand, so a higher number needs more lines there.
  static constexpr std::int32_t kMostFields = 3;
  static bool isField(std::int32_t index) { return index >= 0 && index < kMostFields; }

  String textAt(std::int32_t index) const {
    Variant value;
    check(classOf(values_.get(), index)->get_Value(value.out()));
    return value.text();
  }
  // -1 for a value without a class of its own.
  std::int32_t find(const wchar_t* value) {
    // If values_ has become another array, the old places are worthless and start from nothing;
    // otherwise only the missing tail is added. With 5 places and 8 elements, the elements 5, 6
    // and 7 are read. Elements read once are not read again.
    if (placesOf_ != values_) places_ = {}, placesOf_ = values_;
    while (places_.size() < countOf(values_.get())) places_.add(textAt(places_.size()).view());
    return places_.find(String(value).view());
  }
  template <class Step>
  HRESULT ofValue(const wchar_t* value, Step step) {
    // The value is looked up before the step, so the step is not run for an unknown one, and the
    // failure carries E_INVALIDARG and names the value.
    return answer([&] {
      const std::int32_t at = find(value);
      if (at < 0) throw Failure{E_INVALIDARG, L"The renderer has no value '" + String(value).str() + L"'."};
      return step(*classOf(values_.get(), at));
    });
  }

  String fields_[kMostFields];
  ComPtr<ISymbol> defaultSymbol_;
  String defaultLabel_;
  ComPtr<IArray> values_;  // of ILegendClass; null for none
  TextPlaces places_;      // of the values, as far as somebody has looked for one
  // The array that places_ was built from, for find to compare with values_. Holding a reference
  // keeps its address from being used again for a new array, which would pass for the old one.
  ComPtr<IArray> placesOf_;
};

// Class i takes the numbers above breaks_[i - 1] up to and including breaks_[i]; class 0 begins at
// minimum_, which belongs to it. breaks_ and classes_ run side by side, one legend class for each
// break, and put_BreakCount is where their lengths are changed together.
class ClassBreaksRenderer final
    : public Object<IFeatureRenderer, IClassBreaksRenderer, IClassBreaksFields, IClassificationMethod,
                    INormalizationField, IFeatureClassifier,
                    MemberObject<ClassBreaksRenderer, CLSID_ClassBreaksRenderer>> {
 public:
  static constexpr const wchar_t* kXmlName = L"ClassBreaksRenderer";
  void list(Members& members) {
    members.emplace_back(L"Field", field_, Member::name);
    members.emplace_back(L"NormalizationField", normalization_, Member::name);
    members.emplace_back(L"NormalizationTotal", total_);
    members.emplace_back(L"Method", method_);
    members.emplace_back(L"MinimumBreak", minimum_);
    members.emplace_back(L"Breaks", breaks_);
    members.emplace_back(L"Classes", classes_);
    members.emplace_back(L"BackgroundSymbol", background_);
  }

  HRESULT ClassOf(IRowBuffer* row, std::int32_t* index) override {
    return answer([&] {
      const Variant value = valueByName(row, field_);
      // A normalization field goes before the total. With neither, part is 0, and isNormalized
      // keeps it from being used as a divisor.
      const double part = normalization_.IsEmpty() ? total_ : valueByName(row, normalization_).number();
      const bool isNormalized = !normalization_.IsEmpty() || total_ != 0;
      const double number = isNormalized ? value.number() / part : value.number();
      // Tested before the search, since lower_bound alone would give 0 for a number below the
      // minimum and the number of breaks for one above the last.
      const bool hasClass =
          !value.isEmpty() && number >= minimum_ && !breaks_.empty() && number <= breaks_.back();
      if (!hasClass) return answerValue(-1, index);
      // Finds the first break that is not less than the number, which needs the breaks in
      // ascending order. With a minimum of 0 and the breaks 10, 20 and 30, the number 10 gives 0,
      // 10.5 gives 1 and 30 gives 2, while 30.1 has already been answered with -1.
      return answerValue(std::ranges::lower_bound(breaks_, number) - breaks_.begin(), index);
    });
  }

  HRESULT get_Field(BSTR* name) override { return answerText(field_.view(), name); }
  HRESULT put_Field(const wchar_t* name) override { return put(field_, name); }
  HRESULT get_SecondField(BSTR* name) override { return get_NormalizationField(name); }
  HRESULT put_SecondField(const wchar_t* name) override { return put_NormalizationField(name); }
  HRESULT get_NormalizationField(BSTR* name) override { return answerText(normalization_.view(), name); }
  HRESULT put_NormalizationField(const wchar_t* name) override { return put(normalization_, name); }
  HRESULT get_NormalizationTotal(double* total) override { return answerValue(total_, total); }
  HRESULT get_Method(IUID** method) override { return answerCopy(method_, method); }
  HRESULT putref_Method(IUID* method) override { return putCopy(method_, method); }

  HRESULT get_MinimumBreak(double* value) override { return answerValue(minimum_, value); }
  HRESULT put_MinimumBreak(double value) override { return put(minimum_, value); }
  HRESULT get_BreakCount(std::int32_t* count) override { return answerValue(breaks_.size(), count); }
  HRESULT put_BreakCount(std::int32_t count) override {
    if (count < 0) return E_INVALIDARG;
    return answer([&] {
      setDirty();
      // Breaks and classes come and go at the end: a change from 3 to 5 keeps the first three and
      // adds two breaks of 0 and two classes with empty labels. The caller must then set the new
      // breaks, or they are out of order for ClassOf.
      breaks_.resize(static_cast<std::size_t>(count));
      if (!classes_) classes_ = create<IArray>(CLSID_Array);
      while (countOf(classes_.get()) > count) check(classes_->Remove(countOf(classes_.get()) - 1));
      while (countOf(classes_.get()) < count) addClass(classes_.get(), L"", Variant());
    });
  }
  HRESULT get_Break(std::int32_t index, double* value) override {
    return ofClass(index, [&](ILegendClass&) { return answerValue(breaks_[at(index)], value); });
  }
  HRESULT put_Break(std::int32_t index, double value) override {
    return ofClass(index, [&](ILegendClass&) { return put(breaks_[at(index)], value); });
  }
  HRESULT get_Label(std::int32_t index, BSTR* label) override {
    return ofClass(index, [&](ILegendClass& one) { return one.get_Label(label); });
  }
  HRESULT put_Label(std::int32_t index, const wchar_t* label) override {
    return ofClass(index, [&](ILegendClass& one) { return setDirty(), one.put_Label(label); });
  }
  HRESULT get_Description(std::int32_t index, BSTR* description) override {
    return ofClass(index, [&](ILegendClass& one) { return one.get_Description(description); });
  }
  HRESULT put_Description(std::int32_t index, const wchar_t* description) override {
    return ofClass(index, [&](ILegendClass& one) { return setDirty(), one.put_Description(description); });
  }
  HRESULT get_Symbol(std::int32_t index, ISymbol** symbol) override {
    return ofClass(index, [&](ILegendClass& one) { return one.get_Symbol(symbol); });
  }
  HRESULT put_Symbol(std::int32_t index, ISymbol* symbol) override {
    return ofClass(index, [&](ILegendClass& one) { return setDirty(), one.put_Symbol(symbol); });
  }
  HRESULT get_BackgroundSymbol(IFillSymbol** symbol) override { return answerCopy(background_, symbol); }
  HRESULT put_BackgroundSymbol(IFillSymbol* symbol) override { return putCopy(background_, symbol); }

 private:
  static std::size_t at(std::int32_t index) { return static_cast<std::size_t>(index); }
  template <class Step>
  HRESULT ofClass(std::int32_t index, Step step) {
    return answer([&] {
      const auto one = classOf(classes_.get(), index);
      // A damaged stream may have fewer breaks than classes.
      if (at(index) >= breaks_.size()) throw Failure{E_FAIL, L"The renderer has lost its breaks."};
      // The index has been held against both arrays by now, so a step may use breaks_[at(index)]
      // without a test of its own.
      return step(*one);
    });
  }

  String field_, normalization_;
  double total_ = 0;
  ComPtr<IUID> method_;
  double minimum_ = 0;
  std::vector<double> breaks_;
  ComPtr<IArray> classes_;  // of ILegendClass; null for none
  ComPtr<IFillSymbol> background_;
};

const MemberClass<SimpleRenderer> simpleRenderer;
const MemberClass<UniqueValueRenderer> uniqueValueRenderer;
const MemberClass<ClassBreaksRenderer> classBreaksRenderer;

}  // namespace
}  // namespace qiro
