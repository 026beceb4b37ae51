// Lengths and areas with their units: "10 Kilometers", "2.5 SquareMiles".

#include "framework/values/textvalue.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"

namespace qiro {
namespace {

struct UnitName {
  qiroUnits code;
  const wchar_t* name;
};
// The names serve both reading and writing, and areas reuse them behind "Square". A row added here
// is accepted by put_Units of lengths at once, but converts only where metresOf gives something
// other than 0 for it.
constexpr UnitName kLengths[] = {
    {qiroUnknownUnits, L"Unknown"},
    {qiroInches, L"Inches"},
    {qiroPoints, L"Points"},
    {qiroFeet, L"Feet"},
    {qiroYards, L"Yards"},
    {qiroMiles, L"Miles"},
    {qiroNauticalMiles, L"NauticalMiles"},
    {qiroMillimeters, L"Millimeters"},
    {qiroCentimeters, L"Centimeters"},
    {qiroMeters, L"Meters"},
    {qiroKilometers, L"Kilometers"},
    {qiroDecimalDegrees, L"DecimalDegrees"},
    {qiroDecimeters, L"Decimeters"},
};

const UnitName* lengthUnit(std::int32_t code) {
  for (const UnitName& row : kLengths) {
    if (row.code == code) return &row;
  }
  return nullptr;
}

// Square metres of one areal unit; 0 for an unknown one.
double squareMetres(std::int32_t code) {
  // These two are not squares of a length in the table, so they are answered before the lookup.
  if (code == qiroAcres) return 4046.8564224;
  if (code == qiroHectares) return 10000;
  const UnitName* const side = lengthUnit(code);
  const double metres = side ? metresOf(side->code) : 0;
  return metres * metres;
}

String areaName(std::int32_t code) {
  if (code == qiroAcres) return L"Acres";
  if (code == qiroHectares) return L"Hectares";
  const UnitName* const side = lengthUnit(code);
  // The unknown code is tested before the prefix is added, so it reads "Unknown" even when the
  // table has a row with that code.
  return code == qiroUnknownAreaUnits || !side ? String(L"Unknown") : String(L"Square") + side->name;
}

// "12.5 Name": the number, and what stands behind it; a bare number has the unknown unit.
using NumberReader = bool(const String& text, double& number);
bool split(const String& text, NumberReader& readNumber, double& number, String& unit) {
  // For "2.5 SquareMiles" the blank is at 3: Left(3) is "2.5" and Mid(4) is "SquareMiles". "7" has
  // no blank, so all of it is the number.
  const int blank = text.Find(L' ');
  if (!readNumber(blank < 0 ? text : text.Left(blank), number)) return false;
  unit = blank < 0 ? String(L"Unknown") : text.Mid(blank + 1);
  unit.Trim();
  return true;
}

String join(double number, const String& unit) { return ToString(number) + L" " + unit; }

class GPLinearUnit final : public Object<TextValue, IGPLinearUnit> {
 public:
  GPLinearUnit() : Object(CLSID_GPLinearUnit, L"GPLinearUnit") {}
  HRESULT get_Value(double* value) override { return answerValue(number(), value); }
  HRESULT put_Value(double value) override { return value_ = value, setFilled(), S_OK; }
  HRESULT get_Units(qiroUnits* units) override { return units ? (*units = units_, S_OK) : E_POINTER; }
  HRESULT put_Units(qiroUnits units) override {
    // Only codes with a row get into units_, here and in read; format relies on this when it takes
    // the name without a null check.
    if (!lengthUnit(units)) return E_INVALIDARG;
    // number() has to run before setFilled: an emptied value that still holds 12 gives 0 here, but
    // would give 12 afterwards. The number is not converted, so 5 Feet set to qiroMeters becomes 5
    // Meters.
    value_ = number(), units_ = units;
    setFilled();
    return S_OK;
  }
  HRESULT ConvertTo(qiroUnits units, double* value) override {
    if (!value) return E_POINTER;
    if (metresOf(units_) == 0 || metresOf(units) == 0) return E_FAIL;
    *value = ConvertUnits(number(), units_, units);
    return S_OK;
  }

 protected:
  String format() const override { return join(value_, lengthUnit(units_)->name); }
  bool parse(const String& text) override { return read(text, numberFrom); }
  bool restore(const String& text) override { return read(text, storedNumberFrom); }

 private:
  double number() const { return isEmpty() ? 0 : value_; }  // what an emptied value held does not count
  bool read(const String& text, NumberReader& readNumber) {
    double value = 0;
    String unit;
    if (!split(text, readNumber, value, unit)) return false;
    // The members change only once number and name have both fitted, as parse promises. Case does
    // not matter: "10 kilometers" is taken, and its unit is written back as "Kilometers".
    for (const UnitName& row : kLengths) {
      if (unit.CompareNoCase(row.name) != 0) continue;
      value_ = value;
      units_ = static_cast<qiroUnits>(row.code);
      return true;
    }
    return false;
  }

  double value_ = 0;
  qiroUnits units_ = qiroUnknownUnits;
};

class GPArealUnit final : public Object<TextValue, IGPArealUnit> {
 public:
  GPArealUnit() : Object(CLSID_GPArealUnit, L"GPArealUnit") {}
  HRESULT get_Value(double* value) override { return answerValue(number(), value); }
  HRESULT put_Value(double value) override { return value_ = value, setFilled(), S_OK; }
  HRESULT get_Units(std::int32_t* units) override { return units ? (*units = units_, S_OK) : E_POINTER; }
  HRESULT put_Units(std::int32_t units) override {
    // The unknown unit is let through by its code, whatever its size; other codes need a size in
    // square metres.
    if (units != qiroUnknownAreaUnits && squareMetres(units) == 0) return E_INVALIDARG;
    value_ = number(), units_ = units;
    setFilled();
    return S_OK;
  }
  HRESULT ConvertTo(std::int32_t units, double* value) override {
    if (!value) return E_POINTER;
    // Goes by way of square metres: 5 Hectares in Acres are 5 * 10000 / 4046.8564224, about 12.36.
    // The same unit gives the number back untouched, so no rounding creeps in, yet a unit of size
    // 0 fails even then.
    const double from = squareMetres(units_), to = squareMetres(units);
    if (from == 0 || to == 0) return E_FAIL;
    *value = units == units_ ? number() : number() * from / to;
    return S_OK;
  }

 protected:
  String format() const override { return join(value_, areaName(units_)); }
  bool parse(const String& text) override { return read(text, numberFrom); }
  bool restore(const String& text) override { return read(text, storedNumberFrom); }

 private:
  double number() const { return isEmpty() ? 0 : value_; }  // what an emptied value held does not count
  bool read(const String& text, NumberReader& readNumber) {
    double value = 0;
    String unit;
    if (!split(text, readNumber, value, unit)) return false;
    // Compares with the name that format would write, so both directions share areaName. Nothing
    // is stored unless the name matches.
    const auto take = [&](std::int32_t code) {
      if (unit.CompareNoCase(areaName(code)) != 0) return false;
      value_ = value;
      units_ = code;
      return true;
    };
    if (take(qiroAcres) || take(qiroHectares)) return true;
    for (const UnitName& row : kLengths) {
      if (take(row.code)) return true;
    }
    return false;
  }

  double value_ = 0;
  std::int32_t units_ = qiroUnknownAreaUnits;
};

const ClassRegistration linearClass = registerClass<GPLinearUnit>(CLSID_GPLinearUnit, L"qiro.GPLinearUnit");
const ClassRegistration arealClass = registerClass<GPArealUnit>(CLSID_GPArealUnit, L"qiro.GPArealUnit");
const XmlTypeRegistration linearXml(L"GPLinearUnit", CLSID_GPLinearUnit);
const XmlTypeRegistration arealXml(L"GPArealUnit", CLSID_GPArealUnit);

}  // namespace
}  // namespace qiro
