/*
 * Implements the COM objects for spatial references with their units, datums, ranges and
 * tolerances, on top of coordinate systems that are shared and never changed. One class serves all
 * kinds of systems and answers only the interfaces that suit the one it holds at the moment.
 * Beside the system it keeps a range, a resolution and a tolerance for the axes, which are stored
 * with it but do not count when references are compared. The functions at the end make references
 * from codes and texts, get the system back out of them, and adapt them: a different start of the
 * longitudes goes to a clone, while takeHeightsOf() changes the reference it is given.
 */
#include "platform/geometry/spatialreference.h"
#include "platform/com/answer.h"

#include <numbers>

#include "platform/com/errorinfo.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/projection.h"
#include "platform/geometry/spatialreferenceenvironment.h"
#include "platform/objects/persistent.h"
#include "platform/os/utf8.h"
#include "platform/text/encodedtext.h"
#include "platform/xml/xmlserialize.h"

namespace qiro {
namespace {

// What a coordinate system does not say is not a number, and an error.
HRESULT answerNumber(double value, double* out) {
  // The number is handed out before it is judged, so a missing one reaches the caller as not a
  // number together with E_FAIL.
  RETURN_IF_FAILED(answerValue(value, out));
  return std::isnan(value) ? E_FAIL : S_OK;
}

using System = std::shared_ptr<const CoordinateSystem>;

// The shapes of a table bring the same system with them, one after the other: each thread remembers the last
// one with its text.
struct StoredSystem {
  // The two have to be replaced together: saveState() finds the text by its system, loadState()
  // the system by its text.
  EncodedText text;
  System system;
};

// Carries its own values and needs no coordinate system, so makeLinearUnit() can make one from any
// name and factor.
class LinearUnit final : public Object<ILinearUnit> {
 public:
  LinearUnit(std::wstring name, std::int32_t code, double metres)
      : name_(std::move(name)), code_(code), metres_(metres) {}
  HRESULT get_Name(BSTR* name) override { return answerText(name_, name); }
  HRESULT get_FactoryCode(std::int32_t* code) override { return code ? (*code = code_, S_OK) : E_POINTER; }
  HRESULT get_MetersPerUnit(double* metres) override {
    return metres ? (*metres = metres_, S_OK) : E_POINTER;
  }

 private:
  std::wstring name_;
  std::int32_t code_;
  double metres_;
};

class AngularUnit final : public Object<IAngularUnit> {
 public:
  // Shares the system, which stays alive as long as the unit does. It must not be null, as the
  // getters do not test it.
  explicit AngularUnit(System system) : system_(std::move(system)) {}
  HRESULT get_Name(BSTR* name) override { return answerText(fromUtf8(system_->unitName()), name); }
  HRESULT get_RadiansPerUnit(double* radians) override {
    return radians ? (*radians = system_->unit(), S_OK) : E_POINTER;
  }

 private:
  System system_;
};

// Datum and spheroid in one object: both read from the same system, so get_Spheroid() only hands
// out another interface of itself.
class Datum final : public Object<IDatum, ISpheroid> {
 public:
  explicit Datum(System system) : system_(std::move(system)) {}
  HRESULT get_Name(BSTR* name) override { return answerText(fromUtf8(system_->datumName()), name); }
  HRESULT get_Spheroid(ISpheroid** spheroid) override { return ComPtr<ISpheroid>(this).copyTo(spheroid); }
  HRESULT get_SemiMajorAxis(double* metres) override {
    return answerNumber(system_->semiMajorAxis(), metres);
  }
  HRESULT get_SemiMinorAxis(double* metres) override {
    return answerNumber(system_->semiMinorAxis(), metres);
  }
  HRESULT get_Flattening(double* flattening) override {
    // Axes of 6378137 and 6356752.314 give about 0.0033528. If either axis is not stated, the
    // result is not a number and thus E_FAIL.
    return answerNumber((system_->semiMajorAxis() - system_->semiMinorAxis()) / system_->semiMajorAxis(),
                        flattening);
  }

 private:
  System system_;
};

// A range of coordinates with the size of a step in it; not a number while unset.
struct Axis {
  // saveState() writes these four as they lie in memory, so their order, type and number are part
  // of the stored format.
  double low = kNoValue;
  double high = kNoValue;
  double resolution = kNoValue;
  double tolerance = kNoValue;
};

// One class for every kind: which interfaces of a kind it answers follows from its system.
class SpatialReference final
    : public Object<ISpatialReference, ISpatialReferenceResolution, ISpatialReferenceTolerance,
                    ISpatialReferencePrecision, ISpatialReferenceDatum, IProjectedCoordinateSystemEdit,
                    PersistentValue<SpatialReference, CLSID_SpatialReference>, IXMLSerialize>,
      public IGeographicCoordinateSystem,
      public IGeographicHorizon,
      public IProjectedCoordinateSystem,
      public IUnknownCoordinateSystem {
  using Self = Object<ISpatialReference, ISpatialReferenceResolution, ISpatialReferenceTolerance,
                      ISpatialReferencePrecision, ISpatialReferenceDatum, IProjectedCoordinateSystemEdit,
                      PersistentValue<SpatialReference, CLSID_SpatialReference>, IXMLSerialize>;

 public:
  // Without a system and with all axes unset: this is an unknown reference until it is defined,
  // loaded or given a range.
  SpatialReference() = default;
  // The system has to be in place first, because the default range and steps are calculated from
  // its unit.
  explicit SpatialReference(System system) : system_(std::move(system)) { ConstructFromHorizon(); }

  // The interfaces outside the list share this object's identity and count.
  HRESULT QueryInterface(REFIID id, void** out) override { return Self::QueryInterface(id, out); }
  ULONG AddRef() override { return Self::AddRef(); }
  ULONG Release() override { return Self::Release(); }

  const System& system() const { return system_; }
  void take(System system) { system_ = std::move(system), setDirty(); }  // range and tolerance stay

  HRESULT get_Name(BSTR* name) override {
    return answerText(system_ ? fromUtf8(system_->name()) : L"Unknown", name);
  }
  HRESULT get_FactoryCode(std::int32_t* code) override {
    if (!code) return E_POINTER;
    *code = system_ ? system_->code() : 0;
    return S_OK;
  }
  HRESULT get_IsUnknown(VARIANT_BOOL* unknown) override { return answerBool(!system_, unknown); }

  HRESULT GetDomain(double* xMin, double* xMax, double* yMin, double* yMax) override {
    RETURN_IF_FAILED(range(x_, xMin, xMax));
    return range(y_, yMin, yMax);
  }
  HRESULT SetDomain(double xMin, double xMax, double yMin, double yMax) override {
    // Written as a negation so that a limit that is no number is refused, too, along with empty
    // and reversed ranges.
    if (!(xMin < xMax && yMin < yMax)) return E_INVALIDARG;
    x_.low = xMin, x_.high = xMax, y_.low = yMin, y_.high = yMax;
    // A resolution that was set earlier is kept; only a missing one gets the default.
    if (std::isnan(x_.resolution)) SetDefaultXYResolution();
    setDirty();
    return S_OK;
  }
  HRESULT GetZDomain(double* low, double* high) override { return range(z_, low, high); }
  // The last number is the resolution for an axis that has none yet; the tolerance then becomes
  // ten times as much.
  HRESULT SetZDomain(double low, double high) override { return setRange(z_, low, high, 0.0001); }
  HRESULT GetMDomain(double* low, double* high) override { return range(m_, low, high); }
  HRESULT SetMDomain(double low, double high) override { return setRange(m_, low, high, 0.0001); }
  // The lower end stands for the whole range, as both ends are set together.
  HRESULT HasXYPrecision(VARIANT_BOOL* has) override { return answerBool(!std::isnan(x_.low), has); }
  HRESULT HasZPrecision(VARIANT_BOOL* has) override { return answerBool(!std::isnan(z_.low), has); }
  HRESULT HasMPrecision(VARIANT_BOOL* has) override { return answerBool(!std::isnan(m_.low), has); }
  HRESULT GetFalseOriginAndUnits(double* falseX, double* falseY, double* xyUnits) override {
    // All three are needed, so none is written if one pointer is missing. The units are steps per
    // unit of the map: a resolution of 0.0001 gives 10000.
    if (!falseX || !falseY || !xyUnits) return E_POINTER;
    *falseX = x_.low, *falseY = y_.low, *xyUnits = 1 / x_.resolution;
    return std::isnan(x_.low) || std::isnan(x_.resolution) ? E_FAIL : S_OK;
  }
  HRESULT ExportToText(BSTR* text) override {
    return answerText(system_ ? fromUtf8(system_->entry().text) : std::wstring(), text);
  }

  HRESULT get_XYResolution(VARIANT_BOOL, double* value) override {
    // x and y share one resolution and one tolerance, those kept in `x_`.
    return answerNumber(x_.resolution, value);
  }
  HRESULT put_XYResolution(VARIANT_BOOL, double value) override { return setStep(x_.resolution, value); }
  HRESULT get_ZResolution(VARIANT_BOOL, double* value) override { return answerNumber(z_.resolution, value); }
  HRESULT put_ZResolution(VARIANT_BOOL, double value) override { return setStep(z_.resolution, value); }
  HRESULT get_MResolution(double* value) override { return answerNumber(m_.resolution, value); }
  HRESULT put_MResolution(double value) override { return setStep(m_.resolution, value); }
  HRESULT ConstructFromHorizon() override {
    // Room for the whole earth and a good deal around it, in steps of a tenth of a millimetre.
    const bool degrees = system_ && system_->kind() == CoordinateSystem::Kind::geographic;
    // The 450,000,000 are metres: for a projected system in feet of 0.3048 metres they become
    // about 1,476,000,000. For degrees, 400 on either side of zero leaves room for longitudes
    // counted beyond 180.
    const double reach = degrees ? 400 : 450000000 / unit();
    x_.low = y_.low = -reach;
    x_.high = y_.high = reach;
    SetDefaultXYResolution();
    return SetDefaultXYTolerance();
  }
  // A tenth of a millimetre on the ground, expressed in the system's unit; for degrees that is
  // about 0.0000000009.
  HRESULT SetDefaultXYResolution() override { return x_.resolution = metre() * 0.0001, S_OK; }
  HRESULT SetDefaultZResolution() override { return z_.resolution = 0.0001, S_OK; }
  HRESULT SetDefaultMResolution() override { return m_.resolution = 0.0001, S_OK; }

  HRESULT get_XYTolerance(double* value) override { return answerNumber(x_.tolerance, value); }
  HRESULT put_XYTolerance(double value) override { return setStep(x_.tolerance, value); }
  HRESULT get_ZTolerance(double* value) override { return answerNumber(z_.tolerance, value); }
  HRESULT put_ZTolerance(double value) override { return setStep(z_.tolerance, value); }
  HRESULT get_MTolerance(double* value) override { return answerNumber(m_.tolerance, value); }
  HRESULT put_MTolerance(double value) override { return setStep(m_.tolerance, value); }
  // Ten times the default resolution, so one millimetre on the ground.
  HRESULT SetDefaultXYTolerance() override { return x_.tolerance = metre() * 0.001, S_OK; }
  HRESULT SetDefaultZTolerance() override { return z_.tolerance = 0.001, S_OK; }
  HRESULT SetDefaultMTolerance() override { return m_.tolerance = 0.001, S_OK; }

  HRESULT get_IsHighPrecision(VARIANT_BOOL* high) override { return answerBool(highPrecision_, high); }
  HRESULT put_IsHighPrecision(VARIANT_BOOL high) override {
    return highPrecision_ = high != VARIANT_FALSE, S_OK;
  }

  HRESULT SameDatum(ISpatialReference* reference, VARIANT_BOOL* same) override {
    // Null for a missing reference, for one of another class and for an unknown one; the answer is
    // no in each case, even between two unknown references.
    const System theirs = coordinateSystemOf(reference);
    if (!system_ || !theirs) return answerBool(false, same);
    if (system_->datumName() == theirs->datumName()) return answerBool(true, same);
    // One datum has several names: the systems on it tell.
    const System mine = system_->geographic(), other = theirs->geographic();
    return answerBool(mine && other && mine->sameAs(*other), same);
  }

  // Geographic.
  HRESULT get_CoordinateUnit(IAngularUnit** unitOut) override {
    // The overload for ILinearUnit further down belongs to the projected interface; only the type
    // of the argument tells them apart. `system_` is used untested, as QueryExtra() gives out the
    // geographic interface only while there is such a system.
    return ComPtr<IAngularUnit>(make<AngularUnit>(system_)).copyTo(unitOut);
  }
  HRESULT get_Datum(IDatum** datum) override { return ComPtr<IDatum>(make<Datum>(system_)).copyTo(datum); }
  HRESULT GetHorizon(double* longitude, double* latitude) override {
    // Half a turn in the system's own unit, and half of that for the latitude: 180 and 90 for
    // degrees, 200 and 100 for gons.
    if (!longitude || !latitude) return E_POINTER;
    *longitude = std::numbers::pi / system_->unit();
    *latitude = *longitude / 2;
    return S_OK;
  }
  // Projected.
  HRESULT get_CoordinateUnit(ILinearUnit** unitOut) override {
    // For a projected system the unit is in metres, where a geographic one has radians.
    return makeLinearUnit(fromUtf8(system_->unitName()), system_->unitCode(), system_->unit())
        .copyTo(unitOut);
  }
  HRESULT get_Projection(IProjection** projection) override {
    return projectionOf(*system_).copyTo(projection);
  }
  HRESULT get_StandardParallel1(double* latitude) override { return parameter(8823, latitude); }
  HRESULT get_StandardParallel2(double* latitude) override { return parameter(8824, latitude); }
  HRESULT get_GeographicCoordinateSystem(IGeographicCoordinateSystem** system) override {
    if (!system) return E_POINTER;
    *system = nullptr;
    // The geographic system gets a new reference with the default range, not the one of this
    // object. If there is none, the caller gets E_FAIL and a null pointer.
    const System below = system_->geographic();
    return below ? query<IGeographicCoordinateSystem>(make<SpatialReference>(below)).copyTo(system) : E_FAIL;
  }
  HRESULT Define(const wchar_t* name, const wchar_t*, const wchar_t*, const wchar_t*, const wchar_t*,
                 IGeographicCoordinateSystem* geographic, ILinearUnit* unitOf, IProjection* projection,
                 IArray* parameters) override;

  HRESULT Serialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    RETURN_IF_FAILED(data->SetTypeName(L"SpatialReference"));
    RETURN_IF_FAILED(data->SetTypeNamespace(c_xml_ns_qiro));
    // An unknown reference writes an empty text, which setSystem() turns back into an unknown one.
    RETURN_IF_FAILED(data->AddText(L"WKT", fromUtf8(system_ ? system_->whole() : std::string()).c_str()));
    RETURN_IF_FAILED(data->AddBoolean(L"HighPrecision", highPrecision_ ? VARIANT_TRUE : VARIANT_FALSE));
    for (const auto& [axisName, axis] : axes()) {
      // Unset values are left out instead of being written as something that is no number;
      // Deserialize() takes a missing element as unset.
      if (!std::isnan(axis->low)) RETURN_IF_FAILED(data->AddDouble((axisName + L"Min").c_str(), axis->low));
      if (!std::isnan(axis->high)) RETURN_IF_FAILED(data->AddDouble((axisName + L"Max").c_str(), axis->high));
      if (!std::isnan(axis->resolution)) {
        RETURN_IF_FAILED(data->AddDouble((axisName + L"Resolution").c_str(), axis->resolution));
      }
      if (!std::isnan(axis->tolerance)) {
        RETURN_IF_FAILED(data->AddDouble((axisName + L"Tolerance").c_str(), axis->tolerance));
      }
    }
    return S_OK;
  }
  HRESULT Deserialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    std::int32_t index = -1;
    // The element has to be there even for an unknown reference; empty is allowed, missing is not.
    if (data->Find(L"WKT", &index) != S_OK) return E_FAIL;
    BString text;
    RETURN_IF_FAILED(data->GetText(index, text.out()));
    RETURN_IF_FAILED(setSystem(toUtf8(text.view())));
    // Where the element is missing, the flag keeps the value it had.
    if (VARIANT_BOOL high = VARIANT_TRUE; data->Find(L"HighPrecision", &index) == S_OK) {
      RETURN_IF_FAILED(data->GetBoolean(index, &high));
      highPrecision_ = high != VARIANT_FALSE;
    }
    for (const auto& [axisName, axis] : axes()) {
      const std::pair<const wchar_t*, double*> parts[] = {{L"Min", &axis->low},
                                                          {L"Max", &axis->high},
                                                          {L"Resolution", &axis->resolution},
                                                          {L"Tolerance", &axis->tolerance}};
      // Each value is unset before it is looked for, so nothing of an earlier state remains where
      // the data is silent.
      for (const auto& [part, value] : parts) {
        *value = kNoValue;
        if (data->Find((axisName + part).c_str(), &index) == S_OK)
          RETURN_IF_FAILED(data->GetDouble(index, value));
      }
    }
    return S_OK;
  }

  HRESULT saveState(IStream* stream) {
    // Encoding the text again for each shape is spared while the system stays the same object. The
    // cache holds on to that system, so its address cannot pass to another one and be mistaken for
    // it.
    thread_local StoredSystem last;
    if (system_ != last.system) last = {EncodedText(fromUtf8(system_ ? system_->whole() : "")), system_};
    // Text, flag and the four axes, in the order in which loadState() reads them.
    RETURN_IF_FAILED(last.text.write(stream));
    RETURN_IF_FAILED(KelStreamWrite(stream, VARIANT_BOOL(highPrecision_ ? VARIANT_TRUE : VARIANT_FALSE)));
    for (const auto& [axisName, axis] : axes()) RETURN_IF_FAILED(KelStreamWrite(stream, axis, sizeof(Axis)));
    return S_OK;
  }
  HRESULT loadState(IStream* stream) {
    // Another cache than the one in saveState(). Shapes read one after the other with the same
    // text end up sharing one system, which saves reading the text again and lets later
    // comparisons stop at equal pointers.
    thread_local StoredSystem last;
    EncodedText text;
    VARIANT_BOOL high = VARIANT_TRUE;
    RETURN_IF_FAILED(text.read(stream));
    if (text != last.text) {
      // A text that cannot be understood returns here, before the cache is touched, so its text
      // and system still belong together.
      RETURN_IF_FAILED(setSystem(toUtf8(text.decoded())));
      last = {std::move(text), system_};
    }
    // Whether the text was new or known, the cache has the matching system by now.
    system_ = last.system;
    RETURN_IF_FAILED(KelStreamRead(stream, &high));
    highPrecision_ = high != VARIANT_FALSE;
    for (const auto& [axisName, axis] : axes()) RETURN_IF_FAILED(KelStreamRead(stream, axis, sizeof(Axis)));
    return S_OK;
  }
  // References are equal when their systems are: range and tolerance are a matter of storage.
  bool hasSameState(const SpatialReference& other) const {
    // Either both have a system or neither. Two unknown ones are equal by their null pointers, so
    // sameAs() is reached only when both systems exist.
    return !system_ == !other.system_ &&
           (system_ == other.system_ ||
            (system_->sameAs(*other.system_) && system_->hasSameHeights(*other.system_)));
  }

 protected:
  bool QueryExtra(REFIID id, void** out) override {
    // Without a system the kind is one that fits neither the geographic nor the projected
    // interface, which leaves only the unknown one.
    const auto kind = system_ ? system_->kind() : CoordinateSystem::Kind::other;
    // Each interface has its own place within the object, so the cast has to name it before the
    // pointer loses its type. `*out` must be null on entry, since the result is read from it.
    if (id == IGeographicCoordinateSystem::iid && kind == CoordinateSystem::Kind::geographic) {
      *out = static_cast<IGeographicCoordinateSystem*>(this);
    } else if (id == IGeographicHorizon::iid && kind == CoordinateSystem::Kind::geographic) {
      *out = static_cast<IGeographicHorizon*>(this);
    } else if (id == IProjectedCoordinateSystem::iid && kind == CoordinateSystem::Kind::projected) {
      *out = static_cast<IProjectedCoordinateSystem*>(this);
    } else if (id == IUnknownCoordinateSystem::iid && !system_) {
      *out = static_cast<IUnknownCoordinateSystem*>(this);
    }
    return *out != nullptr;
  }

 private:
  // The names begin the XML elements, as in XMin or ZTolerance, and the order is that of the axes
  // in the stream: changing either makes stored references unreadable.
  std::array<std::pair<std::wstring, Axis*>, 4> axes() {
    return {{{L"X", &x_}, {L"Y", &y_}, {L"Z", &z_}, {L"M", &m_}}};
  }
  HRESULT setSystem(const std::string& text) {
    // An empty text means unknown and succeeds. A text that is not understood also leaves the
    // reference without a system, but reports an error.
    system_ = text.empty() ? nullptr : CoordinateSystem::fromText(text);
    return text.empty() || system_ ? S_OK
                                   : reportError(E_FAIL, L"The coordinate system in the data is not known.");
  }
  // Metres per unit of a projected system, and 1 for all others; metre() deals with geographic
  // ones itself.
  double unit() const {
    return system_ && system_->kind() == CoordinateSystem::Kind::projected ? system_->unit() : 1;
  }
  // A metre on the ground in the system's own unit.
  double metre() const {
    if (!system_ || system_->kind() != CoordinateSystem::Kind::geographic) return 1 / unit();
    // Without a stated axis the usual radius of the earth steps in; otherwise the default
    // resolution and tolerance would not be numbers.
    const double radius = std::isnan(system_->semiMajorAxis()) ? 6378137.0 : system_->semiMajorAxis();
    // The radius times the radians per unit is the length of one unit along the equator: about
    // 111,319 metres for a degree, so a metre is about 0.000008983 degrees.
    return 1 / (radius * system_->unit());
  }
  HRESULT parameter(std::int32_t code, double* value) const {
    // Found by its code, not by its name. A projection without that parameter gives not a number
    // and E_FAIL.
    for (const CoordinateSystem::Parameter& each : system_->parameters()) {
      if (each.code == code) return answerNumber(each.value, value);
    }
    return answerNumber(kNoValue, value);
  }
  static HRESULT range(const Axis& axis, double* low, double* high) {
    // Both pointers are tested before either is written. An unset range is still handed out, as
    // not a number, together with E_FAIL.
    if (!low || !high) return E_POINTER;
    *low = axis.low, *high = axis.high;
    return std::isnan(axis.low) ? E_FAIL : S_OK;
  }
  HRESULT setRange(Axis& axis, double low, double high, double resolution) {
    if (!(low < high)) return E_INVALIDARG;
    axis.low = low, axis.high = high;
    // Fills only what is missing, so a new range never overrides steps that were chosen before.
    if (std::isnan(axis.resolution)) axis.resolution = resolution;
    if (std::isnan(axis.tolerance)) axis.tolerance = resolution * 10;
    setDirty();
    return S_OK;
  }
  HRESULT setStep(double& step, double value) {
    // Refuses zero, negative values and what is no number; GetFalseOriginAndUnits() divides by the
    // resolution.
    if (!(value > 0)) return E_INVALIDARG;
    step = value;
    setDirty();
    return S_OK;
  }

  // Null stands for unknown. Other references may share the same system, so a change replaces the
  // pointer and never the system behind it.
  System system_;
  bool highPrecision_ = true;
  Axis x_, y_, z_, m_;
};

HRESULT SpatialReference::Define(const wchar_t* name, const wchar_t*, const wchar_t*, const wchar_t*,
                                 const wchar_t*, IGeographicCoordinateSystem* geographic, ILinearUnit* unitOf,
                                 IProjection* projection, IArray* parameters) {
  // The base must be an object of this class, because its system is read directly; a null pointer
  // or another implementation ends in E_INVALIDARG.
  const auto* const base = dynamic_cast<SpatialReference*>(geographic);
  double metres = 1;
  std::string definition;
  if (!base) return E_INVALIDARG;
  // Without a unit the map is in metres, as `metres` stays 1.
  if (unitOf) RETURN_IF_FAILED(unitOf->get_MetersPerUnit(&metres));
  RETURN_IF_FAILED(describeProjection(projection, parameters, metres, definition));
  // Kept apart until it has succeeded: parts that make no system leave the reference as it was.
  const System defined = CoordinateSystem::projectedOn(
      *base->system_, toUtf8(name && *name ? name : L"Unnamed"), definition, metres);
  if (!defined) return reportError(E_INVALIDARG, L"The parts given make no coordinate system.");
  system_ = defined;
  setDirty();
  // The unit may be another one now, so the range, resolution and tolerance for x and y are
  // calculated anew.
  return ConstructFromHorizon();
}

class ToleranceCalculator final : public Object<IToleranceCalculator> {
 public:
  // Two steps of the resolution: nearer places may be stored as one.
  HRESULT GetMinimumTolerance(ISpatialReference* reference, double* tolerance) override {
    if (!tolerance) return E_POINTER;
    *tolerance = kNoValue;
    const auto resolution = query<ISpatialReferenceResolution>(reference);
    if (!resolution) return E_INVALIDARG;
    // With the usual 0.0001 the answer is 0.0002. A reference whose resolution is unset passes on
    // its error.
    RETURN_IF_FAILED(resolution->get_XYResolution(VARIANT_FALSE, tolerance));
    *tolerance *= 2;
    return S_OK;
  }
};

// Made empty, to be defined or loaded.
const ClassRegistration general =
    registerClass<SpatialReference>(CLSID_SpatialReference, L"qiro.SpatialReference");
// The same class under another identifier. What kind an object is depends on the system it is
// given later, not on the identifier it was made by.
const ClassRegistration unknown =
    registerClass<SpatialReference>(CLSID_UnknownCoordinateSystem, L"qiro.UnknownCoordinateSystem");
const ClassRegistration projected =
    registerClass<SpatialReference>(CLSID_ProjectedCoordinateSystem, L"qiro.ProjectedCoordinateSystem");
const ClassRegistration calculator =
    registerClass<ToleranceCalculator>(CLSID_ToleranceCalculator, L"qiro.ToleranceCalculator");
// The name has to be the one that Serialize() sets as the type, so that reading finds the class
// for it.
const XmlTypeRegistration xmlType(L"SpatialReference", CLSID_SpatialReference);

// No system gives a null pointer and not an unknown reference, so callers can tell a code or text
// that was not understood.
ComPtr<ISpatialReference> referenceOf(System system) {
  return system ? ComPtr<ISpatialReference>(make<SpatialReference>(std::move(system))) : nullptr;
}

}  // namespace

ComPtr<ISpatialReference> spatialReferenceOf(std::int32_t code) {
  return referenceOf(CoordinateSystem::fromCode(code));
}
ComPtr<ISpatialReference> spatialReferenceOf(const std::wstring& text) {
  // A text counts as a code only if the number, written out again, is the same text: "4326" does,
  // while "04326" and "4326 m" are read as definitions.
  const std::int32_t code = String(text).AsLong();
  return code > 0 && std::to_wstring(code) == text ? spatialReferenceOf(code)
                                                   : referenceOf(CoordinateSystem::fromText(toUtf8(text)));
}
ComPtr<ISpatialReference> unknownSpatialReference() { return make<SpatialReference>(); }

std::shared_ptr<const CoordinateSystem> coordinateSystemOf(ISpatialReference* reference) {
  // Asked for every shape that is projected; a dynamic_cast walks all the interfaces of the class.
  if (!reference || typeid(*reference) != typeid(SpatialReference)) return nullptr;
  // The comparison of types makes this cast valid; as the class is final, it misses no derived
  // one.
  return static_cast<const SpatialReference*>(reference)->system();
}

bool isSameSystem(ISpatialReference* a, ISpatialReference* b) {
  const auto first = coordinateSystemOf(a), second = coordinateSystemOf(b);
  // An unknown or missing reference counts as the same as any other here. The comparison of states
  // in the class is stricter: there, unknown equals only unknown.
  return !first || !second || first == second || (first->sameAs(*second) && first->hasSameHeights(*second));
}

// Works on a clone, so the caller's reference and all who share it stay as they are. The cast
// needs an object of this class, which both callers make sure of by getting a system from it
// first.
static ComPtr<ISpatialReference> with(const System& system, const ComPtr<ISpatialReference>& reference) {
  ComPtr<ISpatialReference> changed = cloneOf(reference);
  static_cast<SpatialReference*>(changed.get())->take(system);
  return changed;
}

ComPtr<ISpatialReference> asItLies(ISpatialReference* reference, const WKSEnvelope& extent) {
  ComPtr<ISpatialReference> same(reference);
  const auto system = coordinateSystemOf(reference);
  if (!system || system->kind() != CoordinateSystem::Kind::geographic || system->isTurned() ||
      extent.IsEmpty())
    return same;
  // `half` is half a turn in the system's unit. The slack, 0.00000018 for degrees, lets an extent
  // that ends at 180 but for rounding pass as usual.
  const double half = std::numbers::pi / system->unit(), slack = half * 1e-9;
  const double middle = (extent.XMin + extent.XMax) / 2;
  const bool isUsual = extent.XMin >= -half - slack && extent.XMax <= half + slack;
  // A grid that is aligned to another one may be a little wider than the earth. Around a place that is no number
  // nobody knows where it begins.
  if (isUsual || !(extent.Width() <= 2.5 * half)) return same;
  // Puts the middle of the extent in the middle of the turn: longitudes from 0 to 360 have 180
  // there, so the system begins at 0 instead of -180.
  return with(system->beginningAt(middle - half), same);
}

ComPtr<ISpatialReference> lyingLike(ISpatialReference* reference, ISpatialReference* other) {
  ComPtr<ISpatialReference> same(reference);
  const auto own = coordinateSystemOf(reference), theirs = coordinateSystemOf(other);
  if (!own || !theirs || !theirs->isTurned() || own->kind() != CoordinateSystem::Kind::geographic)
    return same;
  // The two may count in different units, so the start goes through radians: 200 gons there become
  // 180 degrees here.
  return with(own->beginningAt(theirs->west() * theirs->unit() / own->unit()), same);
}

void takeHeightsOf(ISpatialReference* input, ISpatialReference* reference) {
  const auto own = coordinateSystemOf(reference), given = coordinateSystemOf(input);
  // Changes the given reference itself, and only if both have systems that can be combined;
  // otherwise it stays as it is.
  if (const System both = own && given ? own->withHeightsOf(*given) : nullptr)
    static_cast<SpatialReference*>(reference)->take(both);
}

ComPtr<ILinearUnit> makeLinearUnit(std::wstring name, std::int32_t code, double metres) {
  return make<LinearUnit>(std::move(name), code, metres);
}

}  // namespace qiro
