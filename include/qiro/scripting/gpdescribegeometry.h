// GpDescribeGeometry: a geometry as scripts see it: plain texts and numbers, and its coordinates as points
// and lists of points. Libraries get the points themselves.
//
//   const auto described = make<GpDescribeGeometry>(geometry, false);
//   described->labelpoint(point.out());
#pragma once

#include "platform/geometry/geometry.h"
#include "platform/gp/scripting.h"
#include "platform/text/bstring.h"
#include "qiro/support/dispatch.h"

namespace qiro {

class GpDescribeGeometry final : public DispatchObject<IGpDescribeGeometry> {
 public:
  GpDescribeGeometry(IGeometry* geometry, bool copy) { setGeometry(geometry, copy); }
  void setGeometry(IGeometry* geometry, bool copy);
  IGeometry* geometry() const { return geometry_.get(); }

  // Without a geometry these answer E_POINTER.
  HRESULT extent(IEnvelope** extent) const;
  HRESULT centroid(IPoint** point) const;  // inside an area; on the line nearest to the middle
  HRESULT truecentroid(IPoint** point) const;
  HRESULT labelpoint(IPoint** point) const;
  HRESULT firstpoint(IPoint** point) const;
  HRESULT lastpoint(IPoint** point) const;
  bool ismultipart() const;
  double length3d() const;  // in the plane where heights are missing

  const wchar_t* GetClassNameW() override { return L"GpDescribeGeometry"; }
  DispatchClass& GetClass() override { return s_class; }
  static DispatchClass s_class;

  // Without a geometry all of them answer E_POINTER, but GetGeometry S_FALSE. Points come as "x y".
  HRESULT get_Type(BSTR* name) override;
  HRESULT get_Extent(BSTR* extent) override;
  HRESULT get_Centroid(VARIANT* unused, BSTR* point) override;
  HRESULT get_TrueCentroid(BSTR* point) override;
  HRESULT get_LabelPoint(BSTR* point) override;
  HRESULT get_FirstPoint(BSTR* point) override;
  HRESULT get_LastPoint(BSTR* point) override;
  HRESULT get_Area(double* area) override;
  HRESULT get_Length(double* length) override;
  HRESULT get_IsMultipart(BSTR* answer) override;
  HRESULT get_PartCount(std::int32_t* count) override;
  HRESULT GetPart(VARIANT* index, IDispatch** part) override;
  HRESULT GetGeometry(IGeometry** geometry) override;
  HRESULT get_HullRectangle(BSTR* corners) override;
  HRESULT get_PointCount(std::int32_t* count) override;

 private:
  HRESULT vertex(bool last, IPoint** point) const;

  ComPtr<IGeometry> geometry_;
};

}  // namespace qiro
