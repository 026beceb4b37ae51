// The rows of a cursor as scripts read and write them, wherever they lie: in this process (OpenedRows), or
// with the host of the script (src/scripting/rows/hostedrows.h).
//
//   std::unique_ptr<OpenedRows> rows;
//   RETURN_IF_FAILED(openRows(RowPurpose::update, {.value = value, .where = L"POP > 5"}, utilities,
//                             environments, rows));
//   for (RowValues values; rows->next(values) == S_OK;) …
//   return rows->close();           // without it, what was written may be undone
#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "platform/com/losses.h"
#include "platform/geodatabase/table.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/utilities.h"
#include "platform/text/string.h"
#include "platform/text/variantvalue.h"
#include "qiro/copying/transactions.h"
#include "qiro/scripting/editbracket.h"

namespace qiro {

enum class RowPurpose { search, update, insert };

// Where a row is written, and how its geometries are read.
enum class RowAccess : std::int32_t {
  insert = 0,
  throughCursor = 1,
  byItself = 2,  // selected or sorted rows; geometries are projected when they are read
};

struct CursorQuery {
  ComPtr<IGPValue> value;
  String where;
  String fields;                        // separated by commas; empty for all
  String sort;                          // "NAME D;POP"
  ComPtr<ISpatialReference> reference;  // null for that of the data
  ComPtr<IEnvelope> area;               // in the system of the data; null for everywhere
};

// What all rows of a cursor have in common.
struct RowsKind {
  RowPurpose purpose = RowPurpose::search;
  ComPtr<IFields> fields;
  ComPtr<IGPFieldInfo> fieldInfo;  // of a layer; may be null
  ComPtr<ISpatialReference> reference;
  qiroGeometryType geometryType = qiroGeometryNull;
  VARIANT_BOOL hasZ = VARIANT_FALSE;
  VARIANT_BOOL hasM = VARIANT_FALSE;
  double defaultZ = 0;
  // Between datums, while rows are read and written: those of the settings when the cursor was opened.
  std::vector<std::string> transformations = {};
  // Of a layer with a join all fields: first those of the table that is changed, which are `fields` without rasters.
  ComPtr<IFields> joined = {};
};
// What the settings choose. Throws for names that are not known.
std::vector<std::string> transformationsIn(IGPEnvironmentManager* settings);

// One value a field. One that cannot be read is a message that says why. Of what is written, values that were
// not set are empty, and may be missing at the end.
using RowValues = std::vector<Variant>;

class ScriptRows {
 public:
  explicit ScriptRows(RowsKind kind) : kind_(std::move(kind)) {}
  virtual ~ScriptRows() = default;
  ScriptRows(const ScriptRows&) = delete;
  ScriptRows& operator=(const ScriptRows&) = delete;
  const RowsKind& kind() const { return kind_; }

  // Rows that were changed may still be on their way: behind the last one they are sent and kept, so that the
  // script hears of one that the data refuses.
  virtual HRESULT next(RowValues& values) = 0;  // S_FALSE behind the last one
  virtual HRESULT insert(const RowValues& values) = 0;
  virtual HRESULT update(const RowValues& changes) = 0;  // of the row that came last
  virtual HRESULT remove() = 0;                          // the row that came last
  virtual HRESULT close() = 0;                           // once; a failure: something written was not kept

  // What the script should know of the rows that have come, and behind the end of those that it wrote.
  std::vector<String> takeWarnings() { return std::exchange(warnings_, {}); }

 protected:
  void warn(std::wstring_view words) { warnings_.emplace_back(words); }

 private:
  const RowsKind kind_;
  std::vector<String> warnings_;
};

class OpenedRows final : public ScriptRows {
 public:
  struct Source {
    ComPtr<ITable> table;
    ComPtr<ICursor> cursor;
    RowAccess access = RowAccess::insert;
    ComPtr<ITransactionsObject> transactions;  // may be null
    EditBracket edits;
    std::vector<bool> asked;      // for each field, whether it is read; empty for all
    bool areChosenLater = false;  // with the first one that is wanted
    bool areKept = false;         // all of them are read with that one, and come so whatever others do
    std::wstring warning;         // of the rows; empty for none
  };
  OpenedRows(RowsKind kind, Source source);
  ~OpenedRows() override;

  HRESULT next(RowValues& values) override;
  HRESULT insert(const RowValues& values) override;
  HRESULT update(const RowValues& changes) override;
  HRESULT remove() override;
  HRESULT close() override;
  // Whether what was written is undone without it.
  bool needsClosing() const { return source_.transactions != nullptr; }

  // For hosts, which read ahead for their scripts: the row that came last, and those that are to come once more, as
  // they are by then. One that others have deleted comes as it was, as sorted ones do. E_FAIL where rows have no ids.
  struct Row {
    std::int32_t id = 0;
    RowValues values;
    std::uint32_t deletions = 0;  // that this process had made when the row was read
  };
  HRESULT lastId(std::int32_t* id) const;
  std::uint32_t deletionsHere() const;
  // `sent`: the rows that the script was given. The last `unseen` of them are to come once more.
  void comeAgain(std::span<Row> sent, std::size_t unseen);

 private:
  HRESULT nextRow();
  HRESULT fetch();
  HRESULT endIfFailed(HRESULT hr);
  HRESULT keepChanges();
  HRESULT refuseReplaced();
  HRESULT requireToldFields() const;
  std::wstring nameOfData() const;
  Variant valueAt(std::int32_t index) const;
  HRESULT countRounded(const RowValues& values, HRESULT taken);
  void tellChanged();

  Source source_;
  std::int32_t fieldCount_ = 0;
  Tally changed_;                          // what the data have made of values that were written
  std::vector<std::wstring> wholeFields_;  // by their places; empty until something is written
  std::int32_t inserted_ = 0;
  std::uint32_t toolsBegun_ = toolsBegun();
  ComPtr<IRow> current_;
  bool isAgain_ = false;  // the current one
  std::deque<Row> again_;
  std::optional<Row> gone_;  // the current one, as it was
  HRESULT failure_ = S_OK;   // of reading: the cursor goes no further
  String reason_;
};

HRESULT openRows(RowPurpose purpose, const CursorQuery& query, IGPUtilities* utilities,
                 IGPEnvironmentManager* environments, std::unique_ptr<OpenedRows>& rows);

// When `object` is a cursor's, as a script got it, it ends now. Answers whether all was kept that the script
// wrote.
HRESULT endRows(IUnknown* object);
// Whether it is a list of names or of objects that are all there already.
bool isListOfScript(IUnknown* object);

}  // namespace qiro
