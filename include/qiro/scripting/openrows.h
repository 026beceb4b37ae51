// Cursors as scripts ask for them: rows of whatever a value stands for, limited, sorted and projected.
//
//   OpenedRows rows;
//   RETURN_IF_FAILED(openRows(RowPurpose::update, {.value = value, .where = L"POP > 5"}, utilities,
//                             environments, rows));
//   rows.cursor->NextRow(…) …
//   return closeRows(rows);         // without it, what was written may be undone
#pragma once

#include "platform/geodatabase/table.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/utilities.h"
#include "platform/text/string.h"
#include "qiro/copying/transactions.h"
#include "qiro/scripting/editbracket.h"

namespace qiro {

enum class RowPurpose { search, update, insert };

// Where a row is written, and how its geometries are read.
enum class RowAccess : std::int32_t {
  insert = 0,  // and everything behind a host
  throughCursor = 1,
  byItself = 2,  // selected or sorted rows; geometries are projected when they are read
};

struct RowQuery {
  ComPtr<IGPValue> value;
  String where;
  String fields;                        // separated by commas; empty for all
  String sort;                          // "NAME D;POP"
  ComPtr<ISpatialReference> reference;  // null for that of the data
  ComPtr<IEnvelope> area;               // null for everywhere
};

struct OpenedRows {
  ComPtr<ITable> table;
  ComPtr<ICursor> cursor;
  ComPtr<IFields> fields;
  ComPtr<IGPFieldInfo> fieldInfo;  // of a layer; may be null
  ComPtr<ISpatialReference> reference;
  RowPurpose purpose = RowPurpose::search;
  RowAccess access = RowAccess::insert;
  qiroGeometryType geometryType = qiroGeometryNull;
  VARIANT_BOOL hasZ = VARIANT_FALSE;
  VARIANT_BOOL hasM = VARIANT_FALSE;
  double defaultZ = 0;
  ComPtr<ITransactionsObject> transactions;
  EditBracket edits;
  std::int32_t message = 0;  // that tells more of a failure; 0 for none
};

HRESULT openRows(RowPurpose purpose, const RowQuery& query, IGPUtilities* utilities,
                 IGPEnvironmentManager* environments, OpenedRows& rows);
// The next row. Rows that were written may still be on their way: behind the last one they are sent and kept,
// so that the script hears of one that the data refuses.
HRESULT nextRow(ICursor& cursor, bool writes, ComPtr<ITransactionsObject>& transactions, IRow** row);
HRESULT closeRows(OpenedRows& rows);
// The same for a cursor whose rows belong to somebody else. Answers the first failure.
HRESULT endCursor(ICursor& cursor, RowPurpose purpose, ComPtr<ITransactionsObject> transactions,
                  EditBracket& edits);

// When `object` is a cursor's, as a script got it, it ends now. Answers whether all was kept that the script
// wrote.
HRESULT endRows(IUnknown* object);
// Whether it is a list of names or of objects that are all there already.
bool isListOfScript(IUnknown* object);

}  // namespace qiro
