// Cells in classes, each with a colour.
#include "platform/carto/classbreaks.h"
#include "platform/carto/rasterrenderer.h"
#include "platform/com/classid.h"
#include "platform/text/numbers.h"

namespace qiro {
namespace {

// The settings (method, wanted count) and the results (breaks, classes) are kept apart: update()
// works out the results from the settings and the raster's values, and the other methods only read
// or drop them. Class i reaches from breaks_[i] to breaks_[i + 1], so a filled renderer has one
// break more than classes.
class ClassifiedRenderer final
    : public Object<IRasterClassifiedRenderer, IRasterClassify, IClassificationMethod, INormalizationField,
                    RasterRenderer<ClassifiedRenderer, CLSID_RasterClassifiedRenderer>> {
 public:
  static constexpr const wchar_t* kXmlName = L"RasterClassifiedRenderer";
  void list(Members& members) {
    listRaster(members);
    members.emplace_back(L"Method", method_);
    members.emplace_back(L"ClassCount", wanted_);
    members.emplace_back(L"ColorRampName", rampName_);
    members.emplace_back(L"Breaks", breaks_);
    members.emplace_back(L"Classes", classes_);
  }

  void update() {
    // Assigned before the classes are touched: when this throws, the former breaks and classes
    // both stay.
    breaks_ = classBreaks(guidOf(method_.get()), distributionOf(raster()), wanted_);
    classes_ = create<IArray>(CLSID_Array);
    // Begins at 1, as break 0 is only the minimum: breaks 0, 12, 20 make two classes, from 0 to 12
    // and from 12 to 20.
    for (std::size_t i = 1; i < breaks_.size(); ++i)
      addClass(classes_.get(), rounded(breaks_[i - 1]) + L" - " + rounded(breaks_[i]), Variant());
    // From dark grey to pale grey. The classes are new ones, so symbols set through put_Symbol do
    // not outlive an update.
    colorClasses(classes_.get(), gradient({0x404040, 0xF0F0F0}).get());
  }
  CellColors cellColors() { return colorsByBreaks(breaks_, colorsOf(classes_.get()), false); }

  HRESULT get_ClassField(BSTR* name) override { return answerText(L"VALUE", name); }
  // As many as were asked for, and those that there are after an update.
  HRESULT get_ClassCount(std::int32_t* count) override {
    return answerValue(classes_ ? countOf(classes_.get()) : wanted_, count);
  }
  HRESULT put_ClassCount(std::int32_t count) override {
    // Results for the former count go at once: until the next update get_ClassCount tells the
    // wanted number and get_Break refuses every index.
    classes_ = nullptr;
    breaks_.clear();
    return put(wanted_, count);
  }
  HRESULT get_Break(std::int32_t index, double* value) override {
    // One index more than there are classes is valid: five classes have breaks 0 to 5.
    if (index < 0 || static_cast<std::size_t>(index) >= breaks_.size())
      return reportError(E_INVALIDARG, L"The renderer has no break " + std::to_wstring(index) + L".");
    return answerValue(breaks_[static_cast<std::size_t>(index)], value);
  }
  HRESULT get_Label(std::int32_t index, BSTR* label) override {
    return answer([&] { return classOf(classes_.get(), index)->get_Label(label); });
  }
  HRESULT get_Description(std::int32_t index, BSTR* description) override {
    return answer([&] { return classOf(classes_.get(), index)->get_Description(description); });
  }
  HRESULT get_Symbol(std::int32_t index, ISymbol** symbol) override {
    return answer([&] { return classOf(classes_.get(), index)->get_Symbol(symbol); });
  }
  HRESULT put_Symbol(std::int32_t index, ISymbol* symbol) override {
    setDirty();
    return answer([&] { return classOf(classes_.get(), index)->put_Symbol(symbol); });
  }

  // Counts from the next update on; unlike put_ClassCount it leaves the present breaks and classes
  // as they are.
  HRESULT put_ClassificationMethod(IUID* method) override { return putCopy(method_, method); }
  HRESULT get_Method(IUID** method) override { return answerCopy(method_, method); }
  HRESULT put_ColorRampName(const wchar_t* name) override { return put(rampName_, name); }

  // Cells are classified by their values alone.
  HRESULT get_NormalizationField(BSTR* name) override { return answerText({}, name); }
  HRESULT put_NormalizationField(const wchar_t*) override { return E_NOTIMPL; }
  HRESULT get_NormalizationTotal(double* total) override { return answerValue(0, total); }

 private:
  // For labels only. Cells are compared with the full breaks, so one very near a break may seem to
  // lie outside its label.
  static String rounded(double value) { return ToString(GetRounded(value, 6)); }

  ComPtr<IUID> method_ = makeUid(CLSID_NaturalBreaks);
  std::int32_t wanted_ = 5;
  String rampName_;
  std::vector<double> breaks_;
  ComPtr<IArray> classes_;  // null before the first update
};

const MemberClass<ClassifiedRenderer> classifiedRenderer;

}  // namespace
}  // namespace qiro
