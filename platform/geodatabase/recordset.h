// Record sets: rows that travel. Either rows of their own in memory, or the rows that a filter
// selects in a table.
#pragma once

#include "platform/com/comptr.h"
#include "platform/geodatabase/table.h"

namespace qiro {

struct IWorkspace;

struct IRecordSet : IUnknown {
  static constexpr GUID iid = "{38731164-0E84-4DB5-B630-90F63BEEF419}"_guid;
  virtual HRESULT get_Fields(IFields** fields) = 0;
  virtual HRESULT get_Table(ITable** table) = 0;  // may answer IFeatureClass
  virtual HRESULT get_Cursor(VARIANT_BOOL recycling, ICursor** cursor) = 0;
  virtual HRESULT get_IsFeatureCollection(VARIANT_BOOL* is) = 0;
};

struct IRecordSetInit : IUnknown {
  static constexpr GUID iid = "{FFFF5AA3-0027-45C6-96EC-A4407A6298DA}"_guid;
  virtual HRESULT SetSourceTable(ITable* table, IQueryFilter* filter) = 0;  // `filter` may be null
  virtual HRESULT CreateTable(IFields* fields) = 0;                         // empty, in memory
  virtual HRESULT put_MaxRecordCount(std::int32_t count) = 0;               // negative: no limit
  virtual HRESULT CreateRowBuffer(IRowBuffer** buffer) = 0;
  virtual HRESULT Insert(ICursor** cursor) = 0;
};

struct IRecordSetExport : IUnknown {
  static constexpr GUID iid = "{2D6CB9CC-C6A0-437F-A431-9C9B7FDC4862}"_guid;
  virtual HRESULT SaveAsTable(IWorkspace* workspace, const wchar_t* name, IDataset** dataset) = 0;
};

// IRecordSet, IRecordSetInit, IRecordSetExport, IClone, IPersistStream, IXMLSerialize. Stored, it brings its
// rows along.
inline constexpr CLSID CLSID_RecordSet = "{B517E8C7-6EC0-46E0-80BB-D61ED691C5CE}"_guid;

// A record set with rows of its own: those that a filter selects, projected where a reference is given.
// Either may be null. It throws.
ComPtr<IRecordSet> copyRecords(ITable& table, IQueryFilter* filter, ISpatialReference* reference = nullptr);

// Appends the rows of a cursor to a table, fields matched by name.
struct IRowLoader : IUnknown {
  static constexpr GUID iid = "{A68CBD74-095E-4379-B89C-42E5892E15A2}"_guid;
  virtual HRESULT put_StopOnError(VARIANT_BOOL stop) = 0;
  virtual HRESULT put_CommitInterval(std::int32_t rows) = 0;  // 0: all rows together
  virtual HRESULT Load(ICursor* rows, ITable* table) = 0;
  virtual HRESULT Complete() = 0;
};
inline constexpr CLSID CLSID_RowLoader = "{8DCCEAC8-8EE5-4E48-9379-FD45038D216E}"_guid;

}  // namespace qiro
