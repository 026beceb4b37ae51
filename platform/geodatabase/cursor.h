// Rows, features and the cursors that bring them.
//
//   ComPtr<IRow> row;
//   HRESULT result;
//   while ((result = cursor->NextRow(row.out())) == S_OK) { … }
//   RETURN_IF_FAILED(result);    // S_FALSE is the end; everything else went wrong
//
// A recycling cursor hands out one row object again and again: what is to be kept is copied out.
#pragma once

#include "platform/geodatabase/fields.h"

namespace qiro {

struct IClass;
struct IEnvelope;
struct IGeometry;
struct ISpatialReference;

enum qiroFeatureType : std::int32_t {
  qiroFTUnknown = -1,
  qiroFTSimple = 1,
  qiroFTSimpleJunction = 7,
  qiroFTSimpleEdge = 8,
  qiroFTComplexJunction = 9,
  qiroFTComplexEdge = 10,
  qiroFTAnnotation = 11,
  qiroFTCoverageAnnotation = 12,
  qiroFTDimension = 13,
};

// A field that refuses null, and a shape outside what the class can hold (tested by the low half).
inline constexpr HRESULT GDB_E_FIELD_NOT_NULLABLE = detail::code(0x80040659);
inline constexpr HRESULT GDB_E_COORDS_OUT_OF_BOUNDS = detail::code(0x80040238);

struct IRowBuffer : IUnknown {
  static constexpr GUID iid = "{0185A14D-D096-456C-B709-7C7866114F65}"_guid;
  virtual HRESULT get_Fields(IFields** fields) = 0;
  // VT_NULL for no value; a geometry as VT_UNKNOWN, a copy that the caller may change. Whole numbers of 64
  // bits, which other programs store, come as the nearest double: copies hand them on unread.
  virtual HRESULT get_Value(std::int32_t index, VARIANT* value) = 0;
  // Converts to the field's type; GDB_E_FIELD_NOT_NULLABLE for a null that the field refuses.
  virtual HRESULT put_Value(std::int32_t index, const VARIANT& value) = 0;
};

struct IRow : IRowBuffer {
  using Base = IRowBuffer;
  static constexpr GUID iid = "{565101F2-8EA6-4673-B259-B49058BB84D7}"_guid;
  virtual HRESULT get_HasOID(VARIANT_BOOL* has) = 0;
  virtual HRESULT get_OID(std::int32_t* id) = 0;
  virtual HRESULT get_Table(IClass** table) = 0;
  virtual HRESULT Store() = 0;  // a new row gets its object id
  virtual HRESULT Delete() = 0;
};

struct IFeature : IRow {
  using Base = IRow;
  static constexpr GUID iid = "{019F9AC3-17FB-49B6-98A9-6B2DB8AE5D44}"_guid;
  virtual HRESULT get_Shape(IGeometry** shape) = 0;  // the row's own; may be null
  virtual HRESULT get_ShapeCopy(IGeometry** shape) = 0;
  virtual HRESULT putref_Shape(IGeometry* shape) = 0;
  virtual HRESULT get_Extent(IEnvelope** extent) = 0;
  virtual HRESULT get_FeatureType(qiroFeatureType* type) = 0;
};

struct IFeatureBuffer : IUnknown {
  static constexpr GUID iid = "{82335B39-1B74-4551-8F31-59F4D7430A3F}"_guid;
  virtual HRESULT get_Shape(IGeometry** shape) = 0;
  virtual HRESULT putref_Shape(IGeometry* shape) = 0;
};

// Takes a new geometry of an edited feature, when the class wants to see it before it is stored.
struct IFeatureShapeInput : IUnknown {
  static constexpr GUID iid = "{D97583B7-9084-11D3-818C-0080C7E20671}"_guid;
  virtual HRESULT SetShape(IGeometry* shape) = 0;
};

struct IFeatureProject : IUnknown {
  static constexpr GUID iid = "{0AD74A92-B396-4819-AC73-BB6CCC5CA326}"_guid;
  virtual HRESULT Project(ISpatialReference* reference) = 0;  // every geometry of the buffer
};

struct IRowSubtypes : IUnknown {
  static constexpr GUID iid = "{D3F18540-BF77-11D2-AAF2-00C04FA37B82}"_guid;
  virtual HRESULT get_SubtypeCode(std::int32_t* code) = 0;
  virtual HRESULT put_SubtypeCode(std::int32_t code) = 0;
  virtual HRESULT InitDefaultValues() = 0;  // those of the row's subtype
};

// For copies that keep what a table assigns itself: object ids, global ids, fields not editable. The values are stored as
// they are, without conversion or check. Where null is not allowed an empty one leaves a new row to the table's default.
struct IRowBufferDirect : IUnknown {
  static constexpr GUID iid = "{82AFB2E3-6009-47F7-9151-08F80935B93C}"_guid;
  virtual HRESULT put_RawValue(std::int32_t index, const VARIANT& value) = 0;
  // The value of a new row that its table works out, as a sequence does. S_FALSE, and no change, for others.
  virtual HRESULT LeaveToTable(std::int32_t index) = 0;
  virtual HRESULT put_ObjectID(std::int32_t id) = 0;
  virtual HRESULT put_GlobalID(std::int32_t index, const wchar_t* id) = 0;
};

struct IRowValueSetter : IUnknown {
  static constexpr GUID iid = "{A1EC2E2B-33D9-11D3-9F6A-00C04F6BDF0C}"_guid;
  virtual HRESULT SetValue(std::int32_t index, const VARIANT& value) = 0;
};

// Copies of values from row to row that leave them as they are stored. Only shapes in another coordinate
// system are decoded, to be projected.
struct FieldPair {
  std::int32_t source;
  std::int32_t target;
};
struct IRowValueTransfer : IUnknown {
  static constexpr GUID iid = "{7B0C7C44-4C0B-4C52-9A55-0E3D52D0B7A1}"_guid;
  // S_OK when a value of the source's field fits this row's field as it is, S_FALSE when it has to be
  // read, converted and put. The answer holds for all rows of the source's cursor.
  virtual HRESULT CanTakeValue(IRowBuffer* source, const FieldPair& fields) = 0;
  // Only for pairs that were asked for and fit.
  virtual HRESULT TakeValues(IRowBuffer* source, std::int32_t count, const FieldPair* fields) = 0;
};

struct ICursor : IUnknown {
  static constexpr GUID iid = "{2A66D26E-6FB2-42D9-91C5-725591C8F794}"_guid;
  virtual HRESULT get_Fields(IFields** fields) = 0;
  virtual HRESULT FindField(const wchar_t* name, std::int32_t* index) = 0;  // -1 when missing
  virtual HRESULT NextRow(IRow** row) = 0;                                  // S_FALSE and null at the end
  virtual HRESULT UpdateRow(IRow* row) = 0;
  virtual HRESULT DeleteRow() = 0;                                 // the current one
  virtual HRESULT InsertRow(IRowBuffer* buffer, VARIANT* id) = 0;  // `id` may be null
  // Writes buffered inserts. Releasing the cursor writes them too, but cannot tell of a failure.
  virtual HRESULT Flush() = 0;
};

struct IFeatureCursor : IUnknown {
  static constexpr GUID iid = "{A68142B5-5000-48A5-AE0F-B085B1EEE683}"_guid;
  virtual HRESULT get_Fields(IFields** fields) = 0;
  virtual HRESULT FindField(const wchar_t* name, std::int32_t* index) = 0;
  virtual HRESULT NextFeature(IFeature** feature) = 0;
  virtual HRESULT UpdateFeature(IFeature* feature) = 0;
  virtual HRESULT DeleteFeature() = 0;
  virtual HRESULT InsertFeature(IFeatureBuffer* buffer, VARIANT* id) = 0;
  virtual HRESULT Flush() = 0;
};

// An insert cursor that keeps the global id given in the buffer instead of making a new one.
struct IGlobalIdInsertCursor : IUnknown {
  static constexpr GUID iid = "{2A2735FA-E019-4093-A5D1-4DCD520BDE37}"_guid;
  virtual HRESULT InsertRowWithGlobalID(IRowBuffer* buffer, VARIANT* id) = 0;
};

}  // namespace qiro
