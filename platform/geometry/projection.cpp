/*
 * Translates map projections between three forms: objects with parameters, the numbered methods
 * and parameters of a coordinate system, and a "+proj=" text. Two constant tables carry the
 * translation, and every function here looks up its rows in them. makeProjection() fills a
 * projection with starting values, projectionOf() fills one from a coordinate system, and
 * describeProjection() writes the text from a projection's code and a separate list of parameters.
 * A new projection or parameter therefore starts with a row in these tables.
 */
#include "platform/geometry/projection.h"

#include <array>
#include <charconv>
#include <vector>

#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

struct ParameterRow {
  std::int32_t code;
  const wchar_t* name;
  const char* definition;
  bool isLength;
  // Unused places are 0, so a search for code 0 would match them; projectionOf() guards against
  // that.
  std::array<std::int32_t, 4> registered;  // what the register calls it, by projection
};
// The last row has no code and can be found by name only. It writes the same option as
// Latitude_Of_Origin, and isTaken() keeps it out of new projections.
constexpr ParameterRow kParameters[] = {
    {100001, L"False_Easting", "x_0", true, {8806, 8826, 8816}},
    {100002, L"False_Northing", "y_0", true, {8807, 8827, 8817}},
    {100003, L"Scale_Factor", "k_0", false, {8805, 8815}},
    {100010, L"Central_Meridian", "lon_0", false, {8802, 8822, 8812, 8833}},
    {100021, L"Latitude_Of_Origin", "lat_0", false, {8801, 8821, 8811}},
    {100025, L"Standard_Parallel_1", "lat_1", false, {8823, 8832}},
    {100026, L"Standard_Parallel_2", "lat_2", false, {8824}},
    {0, L"Central_Parallel", "lat_0", false, {}},
};

// Bits to be combined, so each value has to be a power of two.
enum Takes { scale = 1, latitude = 2, parallel1 = 4, parallel2 = 8 };
struct ProjectionRow {
  std::int32_t code;
  std::int32_t method;  // of the register
  const char* definition;
  int takes;             // beside the central meridian and the false origin
  // Replaces the `definition` of parameter 100025 when the text is written: "lat_ts" for some
  // projections, "lat_1" for the others.
  const char* parallel;  // its own name for the first standard parallel
};
constexpr ProjectionRow kProjections[] = {
    {43006, 9807, "tmerc", scale | latitude, "lat_1"},
    {43033, 9820, "laea", latitude, "lat_1"},
    {43007, 9822, "aea", latitude | parallel1 | parallel2, "lat_1"},
    {43020, 9802, "lcc", latitude | parallel1 | parallel2, "lat_1"},
    {43002, 1028, "eqc", parallel1, "lat_ts"},
    {43034, 9835, "cea", parallel1, "lat_ts"},
};

template <class Test>
const ParameterRow* parameterRow(Test test) {
  for (const ParameterRow& row : kParameters) {
    if (test(row)) return &row;
  }
  return nullptr;
}

// Parameters without a case of their own, the false origin and the central meridian, belong to
// every projection.
bool isTaken(const ProjectionRow& projection, const ParameterRow& parameter) {
  switch (parameter.code) {
    case 0:
      return false;
    case 100003:
      return projection.takes & scale;
    case 100021:
      return projection.takes & latitude;
    case 100025:
      return projection.takes & parallel1;
    case 100026:
      return projection.takes & parallel2;
    default:
      return true;
  }
}

class Parameter final : public Object<IProjectionParameter> {
 public:
  Parameter() = default;
  explicit Parameter(const ParameterRow& row, double value = 0)
      : code_(row.code), name_(row.name), value_(value) {}
  HRESULT get_Name(BSTR* name) override { return answerText(name_.view(), name); }
  HRESULT put_Name(const wchar_t* name) override {
    if (!name) return E_POINTER;
    name_ = name;
    // The code follows the name, ignoring case. A name that is not in the table is accepted and
    // kept, with code 0; describeProjection() is where it gets refused.
    const ParameterRow* const row =
        parameterRow([&](const auto& each) { return name_.CompareNoCase(each.name) == 0; });
    code_ = row ? row->code : 0;
    return S_OK;
  }
  HRESULT get_FactoryCode(std::int32_t* code) override { return code ? (*code = code_, S_OK) : E_POINTER; }
  HRESULT get_Value(double* value) override { return value ? (*value = value_, S_OK) : E_POINTER; }
  HRESULT put_Value(double value) override { return value_ = value, S_OK; }

 private:
  std::int32_t code_ = 0;
  String name_;
  double value_ = 0;
};

class Projection final : public Object<IProjection> {
 public:
  explicit Projection(std::int32_t code) : code_(code) {}
  // Keeps a pointer to the row, so the row has to outlive the projection, as those of the constant
  // table do.
  void take(const ParameterRow& row, double value) { values_.push_back({&row, value}); }

  HRESULT get_FactoryCode(std::int32_t* code) override { return code ? (*code = code_, S_OK) : E_POINTER; }
  HRESULT get_Parameters(IArray** parameters) override {
    if (!parameters) return E_POINTER;
    const auto list = create<IArray>(CLSID_Array);
    if (!list) return E_FAIL;
    // Every call makes new parameter objects, so changing one of them does not change the
    // projection.
    for (const auto& [row, value] : values_) RETURN_IF_FAILED(list->Add(make<Parameter>(*row, value).get()));
    return list.copyTo(parameters);
  }

 private:
  std::int32_t code_;
  std::vector<std::pair<const ParameterRow*, double>> values_;
};

const ClassRegistration parameterClass =
    registerClass<Parameter>(CLSID_ProjectionParameter, L"qiro.ProjectionParameter");

// Digits that read back to the same number, whatever the process's locale.
std::string numberText(double value) {
  // The shortest text that reads back to the same double has at most 24 characters, so the result
  // of the conversion needs no check.
  char digits[32];
  return {digits, std::to_chars(digits, std::end(digits), value).ptr};
}

}  // namespace

ComPtr<IProjection> makeProjection(std::int32_t code) {
  const ComPtr<Projection> projection = make<Projection>(code);
  for (const ProjectionRow& row : kProjections) {
    if (row.code != code) continue;
    for (const ParameterRow& parameter : kParameters) {
      // A scale factor starts at 1, which leaves sizes as they are; the others start at 0. A code
      // that is not in the table gives a projection without parameters, not null.
      if (isTaken(row, parameter)) projection->take(parameter, parameter.code == 100003 ? 1 : 0);
    }
  }
  return projection;
}

ComPtr<IProjection> projectionOf(const CoordinateSystem& system) {
  // Stays 0 when no row has the system's method; the parameters are still taken.
  std::int32_t code = 0;
  for (const ProjectionRow& row : kProjections) {
    if (row.method == system.method()) code = row.code;
  }
  const ComPtr<Projection> projection = make<Projection>(code);
  for (const CoordinateSystem::Parameter& parameter : system.parameters()) {
    const ParameterRow* const row = parameterRow([&](const ParameterRow& each) {
      // Several register codes lead to one row: 8802 and 8822 both become Central_Meridian.
      // Parameters that no row lists are left out.
      return std::find(each.registered.begin(), each.registered.end(), parameter.code) !=
             each.registered.end();
    });
    if (row && parameter.code) projection->take(*row, parameter.value);
  }
  return projection;
}

ComPtr<IProjectionParameter> makeProjectionParameter(std::int32_t code) {
  // Without the test for 0, that code would find the row that has none.
  const ParameterRow* const row =
      parameterRow([&](const ParameterRow& each) { return code && each.code == code; });
  return row ? ComPtr<IProjectionParameter>(make<Parameter>(*row)) : nullptr;
}

HRESULT describeProjection(IProjection* projection, IArray* parameters, double metresPerUnit,
                           std::string& definition) {
  // The code alone chooses the projection; the values come from `parameters`, not from the
  // projection's own list.
  std::int32_t code = 0;
  if (!projection || FAILED(projection->get_FactoryCode(&code))) return E_INVALIDARG;
  const ProjectionRow* known = nullptr;
  for (const ProjectionRow& row : kProjections) {
    if (row.code == code) known = &row;
  }
  if (!known) return reportError(E_INVALIDARG, L"The projection is not known.");
  // From here on the caller's text is overwritten, and an error in a later parameter leaves it
  // half written.
  definition = std::string("+proj=") + known->definition;
  for (const auto& parameter : elementsOf<IProjectionParameter>(parameters)) {
    if (!parameter) continue;
    BString name;
    double value = 0;
    RETURN_IF_FAILED(parameter->get_Name(name.out()));
    RETURN_IF_FAILED(parameter->get_Value(&value));
    // Searched by name and not by code, so that the row without a code is found as well.
    const ParameterRow* const row = parameterRow(
        [&](const ParameterRow& each) { return String(name.view()).CompareNoCase(each.name) == 0; });
    if (!row || !std::isfinite(value)) {
      return reportError(E_INVALIDARG,
                         L"The projection has no parameter '" + std::wstring(name.view()) + L"'.");
    }
    // Lengths are written in metres: with 0.3048 metres per unit, a false easting of 1,000,000
    // becomes 304800. Angles and the scale factor stay as they are.
    if (row->isLength) value *= metresPerUnit;
    // A first parallel of 30 gives "+lat_ts=30" for "eqc" but "+lat_1=30" for "lcc".
    const char* const option = row->code == 100025 ? known->parallel : row->definition;
    definition += std::string(" +") + option + "=" + numberText(value);
  }
  return S_OK;
}

}  // namespace qiro
