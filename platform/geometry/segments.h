// The straight pieces between the vertices of lines and rings, one by one.
#pragma once

#include "platform/geometry/geometry.h"

namespace qiro {

// A straight segment. Those handed out are copies.
struct ILine : IUnknown {
  static constexpr GUID iid = "{6403C0A6-082F-4053-A3EC-7FF399A85CD8}"_guid;
  virtual HRESULT PutCoords(IPoint* from, IPoint* to) = 0;
  virtual HRESULT get_FromPoint(IPoint** point) = 0;
  virtual HRESULT get_ToPoint(IPoint** point) = 0;
  virtual HRESULT get_Angle(double* radians) = 0;  // of the way from the first to the second point
  virtual HRESULT get_Length(double* length) = 0;
  virtual HRESULT get_Envelope(IEnvelope** envelope) = 0;
};
inline constexpr CLSID CLSID_Line = "{505E0D81-086C-468A-8F67-D65064977A91}"_guid;

// Answered by lines, polygons and their parts.
struct ISegmentCollection : IUnknown {
  static constexpr GUID iid = "{8BD16337-C65A-49D3-9A60-BFDA461029C6}"_guid;
  virtual HRESULT get_SegmentCount(std::int32_t* count) = 0;  // of all parts together
  virtual HRESULT get_Segment(std::int32_t index, ILine** segment) = 0;
  // Goes on from the last vertex, or begins a part where the segment begins elsewhere.
  virtual HRESULT AddSegment(ILine* segment) = 0;
  virtual HRESULT HasNonLinearSegments(VARIANT_BOOL* has) = 0;  // curves are kept as straight pieces
};

}  // namespace qiro
