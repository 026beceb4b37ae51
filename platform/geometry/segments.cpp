/*
 * A straight segment kept in two forms: clones of its end points, which the point getters clone
 * again, and bare coordinates, from which angle, length and extent are computed. PutCoords sets
 * both, so it comes before the other calls.
 */
#include "platform/geometry/segments.h"

#include "platform/com/createinstance.h"
#include "platform/com/object.h"

namespace qiro {
namespace {

class Line final : public Object<ILine> {
 public:
  HRESULT PutCoords(IPoint* from, IPoint* to) override {
    if (!from || !to) return E_POINTER;
    from_ = cloneOf(from), to_ = cloneOf(to);
    RETURN_IF_FAILED(from->QueryCoords(&a_.X, &a_.Y));
    return to->QueryCoords(&b_.X, &b_.Y);
  }
  HRESULT get_FromPoint(IPoint** point) override { return cloneOf(from_).copyTo(point); }
  HRESULT get_ToPoint(IPoint** point) override { return cloneOf(to_).copyTo(point); }
  HRESULT get_Angle(double* radians) override {
    // From (0, 0) to (0, 2) this is atan2(2, 0), about 1.57; results lie between -pi and pi.
    return radians ? (*radians = std::atan2(b_.Y - a_.Y, b_.X - a_.X), S_OK) : E_POINTER;
  }
  HRESULT get_Length(double* length) override {
    return length ? (*length = std::hypot(b_.X - a_.X, b_.Y - a_.Y), S_OK) : E_POINTER;
  }
  HRESULT get_Envelope(IEnvelope** envelope) override {
    WKSEnvelope box;
    // Without end points nothing is added to the box.
    if (from_) box.Union(a_.X, a_.Y), box.Union(b_.X, b_.Y);
    return makeEnvelope(box).copyTo(envelope);
  }

 private:
  ComPtr<IPoint> from_, to_;
  WKSPoint a_, b_;
};

const ClassRegistration lineClass = registerClass<Line>(CLSID_Line, L"qiro.Line");

}  // namespace
}  // namespace qiro
