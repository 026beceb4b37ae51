// Points, and lists of objects, as scripts make them and get them.
#include <vector>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/scripting.h"
#include "platform/objects/typelibrary.h"
#include "qiro/support/dispatch.h"

namespace qiro {
namespace {

// Getter and putter of a property share one number, as COM wants it for a property that can be
// read and set: X is 1 for both. A new property needs a number that is still free.
constexpr TypeMember kPointMembers[] = {
    getterOf<&IGpPointObject::get_X>(L"X", 1).says(L"To the east; can be set, as the others."),
    putterOf<&IGpPointObject::put_X>(L"X", 1),
    getterOf<&IGpPointObject::get_Y>(L"Y", 2).says(L"To the north."),
    putterOf<&IGpPointObject::put_Y>(L"Y", 2),
    getterOf<&IGpPointObject::get_Z>(L"Z", 3).says(L"The height."),
    putterOf<&IGpPointObject::put_Z>(L"Z", 3),
    getterOf<&IGpPointObject::get_M>(L"M", 4).says(L"The measure."),
    putterOf<&IGpPointObject::put_M>(L"M", 4),
    getterOf<&IGpPointObject::get_ID>(L"ID", 5).says(L"A number of the user."),
    putterOf<&IGpPointObject::put_ID>(L"ID", 5),
};
const TypeRegistration pointMembers =
    describeInterface<IGpPointObject>(scriptingLibrary, kPointMembers, L"Point");

constexpr TypeMember kArrayMembers[] = {
    methodOf<&IGpObjectArray::Add>(L"Add", 1, 1)
        .says(L"Adds a point as it is now, or another array.", L"item"),
    getterOf<&IGpObjectArray::get_Count>(L"Count", 2).says(L"How many there are."),
    methodOf<&IGpObjectArray::GetObject>(L"GetObject", 3).says(L"One of them; the first is 0.", L"index"),
    methodOf<&IGpObjectArray::Reset>(L"Reset", 4).says(L"Begins anew."),
    methodOf<&IGpObjectArray::Next>(L"Next", 5).says(L"The next one, or nothing."),
};
const TypeRegistration arrayMembers =
    describeInterface<IGpObjectArray>(scriptingLibrary, kArrayMembers, L"Array");

// A point of plain values that a script can change at will. Nothing is checked when a value is
// set.
class GpPointObject final : public DispatchObject<IGpPointObject> {
 public:
  DispatchClass& GetClass() override {
    static DispatchClass type{L"GpPointObject", scriptingLibrary.id, IGpPointObject::iid};
    return type;
  }
  HRESULT get_X(double* x) override { return answerValue(x_, x); }
  HRESULT put_X(double x) override { return x_ = x, S_OK; }
  HRESULT get_Y(double* y) override { return answerValue(y_, y); }
  HRESULT put_Y(double y) override { return y_ = y, S_OK; }
  HRESULT get_Z(double* z) override { return answerValue(z_, z); }
  HRESULT put_Z(double z) override { return z_ = z, S_OK; }
  HRESULT get_M(double* m) override { return answerValue(m_, m); }
  HRESULT put_M(double m) override { return m_ = m, S_OK; }
  HRESULT get_ID(std::int32_t* id) override { return answerValue(id_, id); }
  HRESULT put_ID(std::int32_t id) override { return id_ = id, S_OK; }
  // Takes the values over and keeps no reference to `point`, so later changes to that geometry do
  // not reach this object.
  HRESULT SetPoint(IPoint* point) override {
    if (!point) return E_POINTER;
    point->QueryCoords(&x_, &y_);
    point->get_Z(&z_), point->get_M(&m_), point->get_ID(&id_);
    return S_OK;
  }
  // GpObjectArray::Add relies on this being complete: a field that is added to the class must be
  // copied here too, or points lose it when they are put into an array.
  ComPtr<GpPointObject> copy() const {
    const auto made = make<GpPointObject>();
    made->x_ = x_, made->y_ = y_, made->z_ = z_, made->m_ = m_, made->id_ = id_;
    return made;
  }

 private:
  // Z and M begin as kNoValue and not as 0, so that a point without a height differs from one at
  // height 0.
  double x_ = 0, y_ = 0, z_ = kNoValue, m_ = kNoValue;
  std::int32_t id_ = 0;
};

// A list with one cursor of its own. Next moves the cursor; GetObject and Add leave it where it
// is.
class GpObjectArray final : public DispatchObject<IGpObjectArray> {
 public:
  DispatchClass& GetClass() override {
    static DispatchClass type{L"GpObjectArray", scriptingLibrary.id, IGpObjectArray::iid};
    return type;
  }
  // Points as they are now: scripts move one and add it again.
  HRESULT Add(IDispatch* item) override {
    const auto point = query<IGpPointObject>(item);
    // Only points of this class are copied. Anything else, such as an inner array, is kept by
    // reference, so what is added to that array later shows up here as well.
    const auto* const own = dynamic_cast<GpPointObject*>(point.get());
    // A script may set X to 1, add the point, set X to 2 and add it again: the array then holds 1
    // and 2. Without the copy both entries would be the same object and show 2.
    items_.push_back(own ? query<IDispatch>(own->copy()) : ComPtr<IDispatch>(item));
    return S_OK;
  }
  HRESULT get_Count(std::int32_t* count) override {
    return answerValue(static_cast<std::int32_t>(items_.size()), count);
  }
  HRESULT GetObject(std::int32_t index, IDispatch** item) override {
    if (!item) return E_POINTER;
    *item = nullptr;
    // With three items 0 to 2 are valid, and 3 or -1 gives E_INVALIDARG.
    if (index < 0 || static_cast<std::size_t>(index) >= items_.size()) return E_INVALIDARG;
    return copy(items_[static_cast<std::size_t>(index)], item);
  }
  // Moves only the cursor back to the first item; the items stay.
  HRESULT Reset() override { return next_ = 0, S_OK; }
  HRESULT Next(IDispatch** item) override {
    if (!item) return E_POINTER;
    *item = nullptr;
    // At the end the answer is S_FALSE with a null item, and the cursor stays there: further calls
    // answer the same until Reset is called or another item is added, which is then the next one.
    return next_ < items_.size() ? copy(items_[next_++], item) : S_FALSE;
  }

 private:
  static HRESULT copy(const ComPtr<IDispatch>& item, IDispatch** out) {
    // An entry can be null. It is answered with S_OK and a null item, so only S_FALSE tells the
    // end of the list.
    return item ? item.copyTo(out) : S_OK;
  }

  std::vector<ComPtr<IDispatch>> items_;
  std::size_t next_ = 0;
};

const ClassRegistration pointClass =
    registerClass<GpPointObject>(CLSID_GpPointObject, L"qiroGeoprocessing.Point");
const ClassRegistration arrayClass =
    registerClass<GpObjectArray>(CLSID_GpObjectArray, L"qiroGeoprocessing.Array");

}  // namespace
}  // namespace qiro
