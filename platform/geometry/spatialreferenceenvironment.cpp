/*
 * Process-wide projection defaults and a factory for references, units, projections and
 * parameters, behind one class whose objects hold no state of their own. What they share sits in a
 * single Defaults instance, so a change made through one object shows through the others. Putting
 * a transformation set reads its names out first, then replaces the stored set and passes the
 * parsed names to ChosenTransformations. The factory methods hand the work to functions declared
 * elsewhere, apart from units, which come from a table here.
 */
#include "platform/geometry/spatialreferenceenvironment.h"

#include <atomic>
#include <mutex>
#include <vector>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geometry/chosentransformations.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/projection.h"
#include "platform/text/bstring.h"

namespace qiro {

namespace {

class TransformationSet final : public Object<IGeoTransformationOperationSet> {
 public:
  HRESULT get_Count(std::int32_t* count) override {
    return count ? (*count = static_cast<std::int32_t>(names_.size()), S_OK) : E_POINTER;
  }
  HRESULT get_Transformation(std::int32_t index, BSTR* name) override {
    // Checked while still signed: a negative index cast to size_t would turn into a huge one. An
    // empty set refuses every index.
    if (index < 0 || index >= static_cast<std::int32_t>(names_.size())) return E_INVALIDARG;
    return answerText(names_[static_cast<std::size_t>(index)].view(), name);
  }
  HRESULT Add(const wchar_t* name) override { return names_.emplace_back(name), S_OK; }

 private:
  std::vector<String> names_;
};

struct Defaults {
  // Guards the set pointer and keeps it in step with the names given to ChosenTransformations. The
  // heights switch is atomic and needs no lock.
  std::mutex mutex;
  ComPtr<IGeoTransformationOperationSet> transformations = make<TransformationSet>();
  std::atomic<bool> transformsHeights = false;
};

Defaults& defaults() {
  // Made on first use and never deleted, so it stays valid for calls that arrive while other
  // statics are being destroyed.
  static auto* const instance = new Defaults;
  return *instance;
}

struct UnitRow {
  std::int32_t code;
  const wchar_t* name;
  double metres;
};
// The two feet differ by about two millionths: 1200/3937 is 0.3048006, which over a million feet
// comes to some 0.6 m.
constexpr UnitRow kUnits[] = {
    {9001, L"Meter", 1},
    {9002, L"Foot", 0.3048},
    {9003, L"Foot_US", 1200.0 / 3937},
    {9012, L"Yard_Clarke", 0.9143917962},
    {9030, L"Nautical_Mile", 1852},
    {9036, L"Kilometer", 1000},
    {9093, L"Statute_Mile", 1609.344},
    {9096, L"Yard", 0.9144},
};

class Environment final
    : public Object<IDefaultTransformations, ITransformationDefaults, ISpatialReferenceFactory> {
 public:
  HRESULT get_GeoTransformationDefaults(IGeoTransformationOperationSet** set) override {
    const std::lock_guard lock(defaults().mutex);
    return defaults().transformations.copyTo(set);
  }
  // They hold as they are now: a name that is added later counts when the set is put again.
  HRESULT putref_GeoTransformationDefaults(IGeoTransformationOperationSet* set) override {
    return answer([&] {
      // Read before locking, because these are calls into the caller's object: one that asked for
      // the defaults in turn would wait forever on the mutex.
      std::vector<std::string> names = namesIn(set);
      const std::lock_guard lock(defaults().mutex);
      defaults().transformations = set;
      ChosenTransformations::setForProcess(std::move(names));
    });
  }
  HRESULT get_TransformHeights(VARIANT_BOOL* on) override {
    return answerBool(defaults().transformsHeights, on);
  }
  HRESULT put_TransformHeights(VARIANT_BOOL on) override {
    // Any value but VARIANT_FALSE switches it on, so 1 counts as well as VARIANT_TRUE, which is
    // -1.
    return defaults().transformsHeights = on != VARIANT_FALSE, S_OK;
  }

  // The way between two datums is part of every projection: none has to be named.
  HRESULT GetDefaultTransformation(ISpatialReference* from, ISpatialReference* to,
                                   IGeoTransformation** transformation) override {
    if (!transformation) return E_POINTER;
    *transformation = nullptr;
    return from && to ? S_FALSE : E_INVALIDARG;
  }

  HRESULT CreateSpatialReference(std::int32_t code, ISpatialReference** reference) override {
    return found(spatialReferenceOf(code), reference);
  }
  HRESULT CreateFromText(const wchar_t* text, ISpatialReference** reference) override {
    // A wstring cannot be built from a null pointer, so null is looked up as empty text.
    return found(spatialReferenceOf(std::wstring(text ? text : L"")), reference);
  }
  HRESULT CreateUnit(std::int32_t code, ILinearUnit** unit) override {
    if (!unit) return E_POINTER;
    *unit = nullptr;
    for (const UnitRow& row : kUnits) {
      if (row.code == code) return makeLinearUnit(row.name, row.code, row.metres).copyTo(unit);
    }
    return E_INVALIDARG;
  }
  HRESULT CreateProjection(std::int32_t code, IProjection** projection) override {
    return makeProjection(code).copyTo(projection);
  }
  HRESULT CreateParameter(std::int32_t code, IProjectionParameter** parameter) override {
    const auto made = makeProjectionParameter(code);
    RETURN_IF_FAILED(made.copyTo(parameter));
    return made ? S_OK : E_INVALIDARG;
  }

 private:
  // Joins the names with a semicolon after each, the last included: A and B become "A;B;". A null
  // set leaves the count at 0 and yields an empty list.
  static std::vector<std::string> namesIn(IGeoTransformationOperationSet* set) {
    std::int32_t count = 0;
    std::wstring list;
    if (set) check(set->get_Count(&count));
    for (std::int32_t i = 0; i < count; ++i) {
      BString name;
      check(set->get_Transformation(i, name.out()));
      list.append(name.view()) += L';';
    }
    return transformationsNamed(list);
  }
  static HRESULT found(const ComPtr<ISpatialReference>& reference, ISpatialReference** out) {
    // The copy comes first, so a failure there is reported ahead of E_INVALIDARG for an unknown
    // code or text.
    RETURN_IF_FAILED(reference.copyTo(out));
    return reference ? S_OK : E_INVALIDARG;
  }
};

const ClassRegistration environment =
    registerClass<Environment>(CLSID_SpatialReferenceEnvironment, L"qiro.SpatialReferenceEnvironment");
const ClassRegistration transformationSet = registerClass<TransformationSet>(
    CLSID_GeoTransformationOperationSet, L"qiro.GeoTransformationOperationSet");

}  // namespace
}  // namespace qiro
