// Colours, colour ramps, symbols, and the gallery that keeps them by name.
#pragma once

#include "platform/com/variant.h"

namespace qiro {

// Here as in the other interfaces, the order and the signatures of the methods belong to the iid,
// because compiled callers reach a method by its place. Adding or moving one calls for a new
// interface with a new iid.
struct IColor : IUnknown {
  static constexpr GUID iid = "{F81D4D84-3592-4957-81BC-848655120951}"_guid;
  // The other way round from the 0xRRGGBB of the ramps in stylegallery.cpp: pure red is 0x0000FF
  // here, and 0xE8833A there is 0x3A83E8 here.
  virtual HRESULT get_RGB(std::uint32_t* colour) = 0;  // red in the lowest byte
  virtual HRESULT put_RGB(std::uint32_t colour) = 0;
};
// Names its parent as Base, as each derived interface in this header does. The symbol classes list
// only the derived interface, yet the gallery asks them for the iid of the parent, so a new
// derived interface should have this line too.
struct IHsvColor : IColor {
  using Base = IColor;
  static constexpr GUID iid = "{A3D084B1-CA99-4892-8369-12734E61543F}"_guid;
  virtual HRESULT get_Hue(std::int32_t* hue) = 0;  // 0 to 360, the others 0 to 100
  virtual HRESULT put_Hue(std::int32_t hue) = 0;
  virtual HRESULT get_Saturation(std::int32_t* saturation) = 0;
  virtual HRESULT put_Saturation(std::int32_t saturation) = 0;
  virtual HRESULT get_Value(std::int32_t* value) = 0;
  virtual HRESULT put_Value(std::int32_t value) = 0;
};

inline constexpr CLSID CLSID_RgbColor = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B501}"_guid;  // IColor
inline constexpr CLSID CLSID_HsvColor = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B502}"_guid;  // IHsvColor

// A new colour between the bounds, each of them included.
HRESULT CreateRandomColor(IHsvColor** colour, int hueMin, int hueMax, int saturationMin, int saturationMax,
                          int valueMin, int valueMax);

// Set the size, create the ramp, then ask for its colours. Copies have the same ones.
struct IColorRamp : IUnknown {
  static constexpr GUID iid = "{BEB87091-C0B4-11D0-8379-080009B996CC}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT put_Name(const wchar_t* name) = 0;
  // The size is state of the ramp itself, so two users who share a ramp but need different sizes
  // would disturb each other. StretchedRenderer therefore goes through copyOrSame first.
  virtual HRESULT put_Size(std::int32_t colours) = 0;
  // The outcome is told in `made` as well as in the HRESULT, so a caller should look at both.
  virtual HRESULT CreateRamp(VARIANT_BOOL* made) = 0;
  virtual HRESULT get_Color(std::int32_t index, IColor** colour) = 0;
};
// Adds no methods; its iid alone tells a random ramp from the others.
struct IRandomColorRamp : IColorRamp {
  using Base = IColorRamp;
  static constexpr GUID iid = "{BEB87095-C0B4-11D0-8379-080009B996CC}"_guid;
};
inline constexpr CLSID CLSID_RandomColorRamp = "{BEB87094-C0B4-11D0-8379-080009B996CC}"_guid;
// From the first of its colours over the others, evenly spaced, to the last.
struct IGradientColorRamp : IColorRamp {
  using Base = IColorRamp;
  static constexpr GUID iid = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B503}"_guid;
  // The order of the calls is the order along the ramp. With three colours added and a size of 5,
  // the second one added falls on the middle of the five.
  virtual HRESULT AddColor(IColor* colour) = 0;
};
inline constexpr CLSID CLSID_GradientColorRamp = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B504}"_guid;

// Has no methods and is not a base of the symbol interfaces below, which come straight from
// IUnknown. A symbol class therefore has to list it beside its own interface, and whoever holds an
// ISymbol has to query for a particular one to do anything with it.
struct ISymbol : IUnknown {  // what all symbols answer
  static constexpr GUID iid = "{F3435802-5779-11D0-98BF-00805F7CED21}"_guid;
};

struct IMarkerSymbol : IUnknown {
  static constexpr GUID iid = "{3D729149-A4C3-4A38-BE96-AED84F033815}"_guid;
  virtual HRESULT get_Color(IColor** colour) = 0;
  virtual HRESULT put_Color(IColor* colour) = 0;
  virtual HRESULT get_Size(double* size) = 0;
  virtual HRESULT put_Size(double size) = 0;
  virtual HRESULT get_Angle(double* angle) = 0;
  virtual HRESULT put_Angle(double angle) = 0;
  virtual HRESULT get_XOffset(double* offset) = 0;
  virtual HRESULT put_XOffset(double offset) = 0;
  virtual HRESULT get_YOffset(double* offset) = 0;
  virtual HRESULT put_YOffset(double offset) = 0;
};
// The symbol classes keep these numbers and list them as "Style", so a number in use should not
// get another meaning. The same goes for the styles of lines and fills.
enum qiroSimpleMarkerStyle : std::int32_t {
  qiroSMSCircle = 0,
  qiroSMSSquare = 1,
  qiroSMSCross = 2,
  qiroSMSX = 3,
  qiroSMSDiamond = 4,
};
struct ISimpleMarkerSymbol : IMarkerSymbol {
  using Base = IMarkerSymbol;
  static constexpr GUID iid = "{A9360290-5828-11D0-98BF-00805F7CED21}"_guid;
  virtual HRESULT get_Style(qiroSimpleMarkerStyle* style) = 0;
  virtual HRESULT put_Style(qiroSimpleMarkerStyle style) = 0;
  // A marker describes its outline by three plain values, not by an ILineSymbol as areas do.
  // Colour and size can be set while the outline is not drawn.
  virtual HRESULT get_Outline(VARIANT_BOOL* drawn) = 0;
  virtual HRESULT put_Outline(VARIANT_BOOL drawn) = 0;
  virtual HRESULT get_OutlineColor(IColor** colour) = 0;  // may be null
  virtual HRESULT put_OutlineColor(IColor* colour) = 0;
  virtual HRESULT get_OutlineSize(double* size) = 0;
  virtual HRESULT put_OutlineSize(double size) = 0;
};
inline constexpr CLSID CLSID_SimpleMarkerSymbol = "{7914E5FE-C892-11D0-8BB6-080009EE4E41}"_guid;

// Also the type of the outline of an IFillSymbol, which can thus be any line symbol and not just a
// simple one.
struct ILineSymbol : IUnknown {
  static constexpr GUID iid = "{72BA258E-4BC6-4089-A8C0-9417F1F1F0B1}"_guid;
  virtual HRESULT get_Color(IColor** colour) = 0;  // may be null
  virtual HRESULT put_Color(IColor* colour) = 0;
  virtual HRESULT get_Width(double* width) = 0;
  virtual HRESULT put_Width(double width) = 0;
};
enum qiroSimpleLineStyle : std::int32_t {
  qiroSLSSolid = 0,
  qiroSLSDash = 1,
  qiroSLSDot = 2,
  qiroSLSDashDot = 3,
  qiroSLSDashDotDot = 4,
};
struct ISimpleLineSymbol : ILineSymbol {
  using Base = ILineSymbol;
  static constexpr GUID iid = "{A9360291-5828-11D0-98BF-00805F7CED21}"_guid;
  virtual HRESULT get_Style(qiroSimpleLineStyle* style) = 0;
  virtual HRESULT put_Style(qiroSimpleLineStyle style) = 0;
};
inline constexpr CLSID CLSID_SimpleLineSymbol = "{7914E5F9-C892-11D0-8BB6-080009EE4E41}"_guid;

struct IFillSymbol : IUnknown {
  static constexpr GUID iid = "{E6BDAA7E-4D35-11D0-98BE-00805F7CED21}"_guid;
  virtual HRESULT get_Color(IColor** colour) = 0;  // may be null
  virtual HRESULT put_Color(IColor* colour) = 0;
  // Test the answer before asking it for a width or colour; the colour of the line may be null in
  // turn.
  virtual HRESULT get_Outline(ILineSymbol** outline) = 0;  // may be null
  virtual HRESULT put_Outline(ILineSymbol* outline) = 0;
};
enum qiroSimpleFillStyle : std::int32_t {
  qiroSFSSolid = 0,
  qiroSFSHollow = 1,
  qiroSFSHorizontal = 2,
  qiroSFSVertical = 3,
  qiroSFSForwardDiagonal = 4,
  qiroSFSBackwardDiagonal = 5,
  qiroSFSCross = 6,
  qiroSFSDiagonalCross = 7,
};
struct ISimpleFillSymbol : IFillSymbol {
  using Base = IFillSymbol;
  static constexpr GUID iid = "{A9360292-5828-11D0-98BF-00805F7CED21}"_guid;
  virtual HRESULT get_Style(qiroSimpleFillStyle* style) = 0;
  virtual HRESULT put_Style(qiroSimpleFillStyle style) = 0;
};
inline constexpr CLSID CLSID_SimpleFillSymbol = "{7914E603-C892-11D0-8BB6-080009EE4E41}"_guid;
// Answers the same interfaces as CLSID_SimpleFillSymbol; both are made from one template in
// simplesymbols.cpp.
inline constexpr CLSID CLSID_FillSymbol = "{B81F9AE0-026E-11D3-9C1F-00C04F5AA6ED}"_guid;

// Does not say to which class of the gallery it belongs. That follows from the object in it, so
// put_Item can move an item to another class.
struct IStyleGalleryItem : IUnknown {
  static constexpr GUID iid = "{AC0E9825-91CB-11D1-8813-080009EC732A}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT put_Name(const wchar_t* name) = 0;
  virtual HRESULT get_Category(BSTR* category) = 0;
  virtual HRESULT put_Category(const wchar_t* category) = 0;
  virtual HRESULT get_Item(IUnknown** item) = 0;
  virtual HRESULT put_Item(IUnknown* item) = 0;
};
struct IEnumStyleGalleryItem : IUnknown {
  static constexpr GUID iid = "{904A3FF3-B1D0-421B-97C0-0CEE738DA52B}"_guid;
  // S_FALSE passes SUCCEEDED, so a loop has to compare with S_OK or test the item for null to stop
  // at the end.
  virtual HRESULT Next(IStyleGalleryItem** item) = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() = 0;
};
struct IStyleGalleryClass : IUnknown {
  static constexpr GUID iid = "{7A960117-EE5F-4185-891D-4B30C379130A}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  // With this a caller can find out, before AddItem, whether an object fits a class: it does if
  // QueryInterface for this iid succeeds.
  virtual HRESULT get_ItemKind(IID* kind) = 0;  // the interface that its items answer
};
struct IStyleGallery : IUnknown {
  static constexpr GUID iid = "{AC0E9826-91CB-11D1-8813-080009EC732A}"_guid;
  virtual HRESULT get_ClassCount(std::int32_t* count) = 0;
  // Indexes run from 0 to one below the count. The name of the class found here is what get_Items
  // takes as `className`.
  virtual HRESULT get_Class(std::int32_t index, IStyleGalleryClass** galleryClass) = 0;
  // There is no such wildcard for `className`: to see everything, go through the classes and ask
  // for the items of each.
  virtual HRESULT get_Items(const wchar_t* className, const wchar_t* category,  // null for all categories
                            IEnumStyleGalleryItem** items) = 0;
  virtual HRESULT AddItem(IStyleGalleryItem* item) = 0;
};
// The second class of each serves where the first is not installed.
inline constexpr CLSID CLSID_StyleGallery = "{AC0E9827-91CB-11D1-8813-080009EC732A}"_guid;
inline constexpr CLSID CLSID_StyleGalleryPlain = "{9CDCF7DA-63B8-4F23-B769-1DB1BCEADD35}"_guid;
inline constexpr CLSID CLSID_StyleGalleryItem = "{AC0E9829-91CB-11D1-8813-080009EC732A}"_guid;
inline constexpr CLSID CLSID_StyleGalleryItemPlain = "{0B93A220-FA16-4B88-BC91-7F413B7CA433}"_guid;

}  // namespace qiro
