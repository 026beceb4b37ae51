// A geometry as scripts see it: plain texts and numbers, and its coordinates as points and lists of points.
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
  HRESULT centroid(IPoint** point) const;
  HRESULT vertex(bool last, IPoint** point) const;

  ComPtr<IGeometry> geometry_;
};

// The numbers with single blanks between them, as scripts get extents and points.
String joinNumbers(std::initializer_list<double> numbers);
HRESULT describeEnvelope(IEnvelope* envelope, BSTR* text);  // "xmin ymin xmax ymax"

}  // namespace qiro
