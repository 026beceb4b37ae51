// The symbols of points, lines and areas: one colour, one shape or pattern, an outline.
#include "platform/carto/symbols.h"
#include "platform/objects/memberobject.h"

namespace qiro {
namespace {

// Makes a new object at each call, so no two symbols start with the same colour object. Nothing is
// set on it: the colour is the one with which an RgbColor begins.
ComPtr<IColor> black() { return create<IColor>(CLSID_RgbColor); }

// Its state is wholly in the fields at the end, and each of them has a line in list. A field that
// is added needs a line there too, or MemberObject does not learn of it.
class MarkerSymbol final
    : public Object<ISymbol, ISimpleMarkerSymbol, MemberObject<MarkerSymbol, CLSID_SimpleMarkerSymbol>> {
 public:
  static constexpr const wchar_t* kXmlName = L"SimpleMarkerSymbol";
  // The texts are apart from the names of the fields: a field can be renamed freely, but another
  // text here changes the name under which the member is known outside.
  void list(Members& members) {
    members.emplace_back(L"Style", style_);
    members.emplace_back(L"Color", color_);
    members.emplace_back(L"Size", size_);
    members.emplace_back(L"Angle", angle_);
    members.emplace_back(L"XOffset", xOffset_);
    members.emplace_back(L"YOffset", yOffset_);
    members.emplace_back(L"Outline", outline_);
    members.emplace_back(L"OutlineColor", outlineColor_);
    members.emplace_back(L"OutlineSize", outlineSize_);
  }

  // Colours go through answerCopy and putCopy, plain values through answerValue and put. The other
  // symbols below keep to the same split, so a new member that is an object belongs with the first
  // pair.
  HRESULT get_Color(IColor** color) override { return answerCopy(color_, color); }
  HRESULT put_Color(IColor* color) override { return putCopy(color_, color); }
  HRESULT get_Size(double* size) override { return answerValue(size_, size); }
  HRESULT put_Size(double size) override { return put(size_, size); }
  HRESULT get_Angle(double* angle) override { return answerValue(angle_, angle); }
  HRESULT put_Angle(double angle) override { return put(angle_, angle); }
  HRESULT get_XOffset(double* offset) override { return answerValue(xOffset_, offset); }
  HRESULT put_XOffset(double offset) override { return put(xOffset_, offset); }
  HRESULT get_YOffset(double* offset) override { return answerValue(yOffset_, offset); }
  HRESULT put_YOffset(double offset) override { return put(yOffset_, offset); }
  HRESULT get_Style(qiroSimpleMarkerStyle* style) override { return answerValue(style_, style); }
  HRESULT put_Style(qiroSimpleMarkerStyle style) override { return put(style_, style); }
  HRESULT get_Outline(VARIANT_BOOL* drawn) override { return answerValue(outline_, drawn); }
  HRESULT put_Outline(VARIANT_BOOL drawn) override { return put(outline_, drawn); }
  HRESULT get_OutlineColor(IColor** color) override { return answerCopy(outlineColor_, color); }
  HRESULT put_OutlineColor(IColor* color) override { return putCopy(outlineColor_, color); }
  HRESULT get_OutlineSize(double* size) override { return answerValue(outlineSize_, size); }
  HRESULT put_OutlineSize(double size) override { return put(outlineSize_, size); }

 private:
  // Held as a plain number; the enumeration has std::int32_t beneath it, so each of its values
  // fits.
  std::int32_t style_ = qiroSMSCircle;
  ComPtr<IColor> color_ = black();
  double size_ = 8, angle_ = 0, xOffset_ = 0, yOffset_ = 0;
  // Off at first, although colour and size are already there: putting VARIANT_TRUE is enough to
  // get an outline of size 1.
  VARIANT_BOOL outline_ = VARIANT_FALSE;
  ComPtr<IColor> outlineColor_ = black();
  double outlineSize_ = 1;
};

// FillSymbol makes one of these for its own outline. Changing a default here, such as the width of
// 1, therefore also changes how new areas are outlined.
class LineSymbol final
    : public Object<ISymbol, ISimpleLineSymbol, MemberObject<LineSymbol, CLSID_SimpleLineSymbol>> {
 public:
  static constexpr const wchar_t* kXmlName = L"SimpleLineSymbol";
  void list(Members& members) {
    members.emplace_back(L"Style", style_);
    members.emplace_back(L"Color", color_);
    members.emplace_back(L"Width", width_);
  }

  HRESULT get_Color(IColor** color) override { return answerCopy(color_, color); }
  HRESULT put_Color(IColor* color) override { return putCopy(color_, color); }
  HRESULT get_Width(double* width) override { return answerValue(width_, width); }
  HRESULT put_Width(double width) override { return put(width_, width); }
  HRESULT get_Style(qiroSimpleLineStyle* style) override { return answerValue(style_, style); }
  HRESULT put_Style(qiroSimpleLineStyle style) override { return put(style_, style); }

 private:
  std::int32_t style_ = qiroSLSSolid;
  ComPtr<IColor> color_ = black();
  double width_ = 1;
};

// Made under either class id it is the same.
template <const CLSID& kClassId>
class FillSymbol final
    : public Object<ISymbol, ISimpleFillSymbol, MemberObject<FillSymbol<kClassId>, kClassId>> {
 public:
  // Chosen when the template is compiled. This name and the class id handed to MemberObject are
  // what tells the two kinds of fill symbol apart; the rest of the code serves both.
  static constexpr const wchar_t* kXmlName =
      kClassId == CLSID_FillSymbol ? L"FillSymbol" : L"SimpleFillSymbol";
  void list(Members& members) {
    members.emplace_back(L"Style", style_);
    members.emplace_back(L"Color", color_);
    members.emplace_back(L"Outline", outline_);
  }

  // The base class depends on kClassId, and the compiler does not search such a base for a bare
  // name. Hence `this->` before answerCopy, putCopy and put, which the two symbols above can do
  // without.
  HRESULT get_Color(IColor** color) override { return this->answerCopy(color_, color); }
  HRESULT put_Color(IColor* color) override { return this->putCopy(color_, color); }
  HRESULT get_Outline(ILineSymbol** outline) override { return this->answerCopy(outline_, outline); }
  HRESULT put_Outline(ILineSymbol* outline) override { return this->putCopy(outline_, outline); }
  HRESULT get_Style(qiroSimpleFillStyle* style) override { return answerValue(style_, style); }
  HRESULT put_Style(qiroSimpleFillStyle style) override { return this->put(style_, style); }

 private:
  std::int32_t style_ = qiroSFSSolid;
  ComPtr<IColor> color_ = black();
  // A new area has an outline from the start, one of its own. make takes the class itself and not
  // a class id, so LineSymbol has to be defined above.
  ComPtr<ILineSymbol> outline_ = make<LineSymbol>();
};

const MemberClass<MarkerSymbol> markerSymbol;
const MemberClass<LineSymbol> lineSymbol;
// Nothing refers to these objects by name; they are there for what constructing them does at
// start-up. Each class id makes a class of its own from the template, so the fill symbol needs
// two.
const MemberClass<FillSymbol<CLSID_SimpleFillSymbol>> simpleFillSymbol;
const MemberClass<FillSymbol<CLSID_FillSymbol>> fillSymbol;

}  // namespace
}  // namespace qiro
