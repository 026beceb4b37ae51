// The legend of a renderer: cells that look alike, each kind with its symbol and its words.
//
// It is an IArray of ILegendClass, so it is stored and copied like any list of objects.
#pragma once

#include <initializer_list>
#include <vector>

#include "platform/carto/symbols.h"
#include "platform/com/array.h"

namespace qiro {

struct ILegendClass : IUnknown {
  static constexpr GUID iid = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B511}"_guid;
  virtual HRESULT get_Value(VARIANT* value) = 0;  // of unique values
  virtual HRESULT put_Value(const VARIANT& value) = 0;
  virtual HRESULT get_Label(BSTR* label) = 0;
  virtual HRESULT put_Label(const wchar_t* label) = 0;
  virtual HRESULT get_Description(BSTR* description) = 0;
  virtual HRESULT get_Symbol(ISymbol** symbol) = 0;
  virtual HRESULT put_Symbol(ISymbol* symbol) = 0;
  virtual HRESULT put_Description(const wchar_t* description) = 0;
};
inline constexpr CLSID CLSID_LegendClass = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B512}"_guid;

// Throws E_INVALIDARG for a class that the legend has not.
ComPtr<ILegendClass> classOf(IArray* legend, std::int32_t index);
ComPtr<ILegendClass> addClass(IArray* legend, const wchar_t* label, const VARIANT& value);
void colorClasses(IArray* legend, IColorRamp* ramp);

// Fills with so many colours of a ramp; none when the ramp cannot be made.
std::vector<ComPtr<ISymbol>> fillsOf(IColorRamp* ramp, std::int32_t count);

// A ramp through colours that are written as 0xRRGGBB.
ComPtr<IColorRamp> gradient(std::initializer_list<std::uint32_t> colors);

// Colours of cells, 0xAABBGGRR. What has none is 0: it cannot be seen.
std::vector<std::uint32_t> colorsOf(const std::vector<ComPtr<ISymbol>>& fills);
std::vector<std::uint32_t> colorsOf(IArray* legend);

}  // namespace qiro
