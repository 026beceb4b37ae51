// The seam between the objects that callers see (Workspace, Table, Row, Cursor) and the files that
// keep the rows. A kind of workspace is a WorkspaceStore and its TableStores; everything with an
// interface id is written once, above this seam, and shared by all kinds.
//
// To add a kind: derive both classes, then write a factory that hands the store to openWorkspace
// (workspaceobject.h). Conditions and orders are SQL: a kind without a database has them evaluated by
// a RowFilter (rowfilter.h). What a kind cannot do it leaves to the base class, which refuses with words.
//
// Contracts
// - Failures are thrown (platform/com/answer.h). The end of the rows is no failure.
// - Names are found without regard to letter case, and stay as they were given.
// - Cells hold what the file holds; a value is decoded when somebody asks for it. Texts are UTF-8.
//   A date is text, as store/celldate.h tells. A GUID is text in braces.
//   A geometry is a GeoPackage geometry blob: header, envelope, well-known binary.
// - A store and what comes from it are kept alive by shared pointers: a reader outlives its table's
//   last caller.
#pragma once

#include <functional>
#include <limits>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/com/answer.h"
#include "platform/com/comptr.h"
#include "platform/geodatabase/connection.h"
#include "platform/geodatabase/cursor.h"
#include "platform/geodatabase/dataset.h"
#include "platform/geodatabase/domain.h"
#include "platform/geodatabase/name.h"
#include "platform/geometry/wks.h"
#include "platform/text/variantvalue.h"

namespace qiro {
class AsideFiles;
}
namespace qiro::store {

// One value of a row. The bytes belong to whoever made the cell: a reader's are good until its next
// row, a row buffer's until it changes.
struct Cell {
  enum class Kind : std::uint8_t { null, integer, real, text, bytes };

  Kind kind = Kind::null;
  union {
    std::int64_t integer = 0;
    double real;
  };
  std::string_view data;  // of texts and bytes
  bool isUnset = false;   // null in a new row because nobody chose a value: the store may have one

  static Cell of(std::int64_t value) { return {Kind::integer, {.integer = value}, {}}; }
  static Cell of(double value) { return {Kind::real, {.real = value}, {}}; }
  static Cell unset() { return {Kind::null, {}, {}, true}; }
  static Cell text(std::string_view value) { return {Kind::text, {}, value}; }
  static Cell bytes(std::string_view value) { return {Kind::bytes, {}, value}; }
  bool isNull() const { return kind == Kind::null; }
};

using Box = WKSEnvelope;
// As files have them: empty for sides that belong to no box.
Box boxOfSides(double xMin, double yMin, double xMax, double yMax);

// What a column says beyond the type of its field. Copies keep it.
enum class ColumnKind : std::uint8_t {
  plain,
  bigInteger,  // whole numbers of 64 bits, in a field of doubles; VT_I8 where a double would round them
  day,         // dates without a time
  boolean,     // in a field of small integers
  moment,      // dates that know their zone: their clocks are shown
  worldTime,   // the same in GeoPackages of others: shown as a clock in Greenwich
};

// What a field is; the state behind IField.
struct FieldInfo {
  std::wstring name;
  std::wstring alias;    // empty: the name
  std::wstring ownName;  // "Haus.Nr" of a join's "lots.Haus.Nr"; empty where there is no join
  qiroFieldType type = qiroFieldTypeString;
  ColumnKind column = ColumnKind::plain;
  std::int32_t length = 0;
  std::int32_t precision = 0;
  std::int32_t scale = 0;
  bool nullable = true;
  bool editable = true;
  bool required = false;
  bool domainFixed = false;
  bool filledByStore = false;  // a new row without a value gets one
  bool workedOut = false;      // by a default that is no value, where null is not allowed
  bool computed = false;       // from others of its row: nobody can put a value
  Variant defaultValue;
  // One of its texts, when they are dates like 17.01.2026: their letters have no order.
  std::wstring writtenDate;
  std::wstring defaultRule;  // a default that is worked out for each row, in the language of conditions
  ComPtr<IDomain> domain;
  ComPtr<IGeometryDef> geometry;
  ComPtr<IRasterDef> raster;
};

struct SubtypeInfo {
  struct FieldRule {
    std::wstring field;
    Variant defaultValue;
    ComPtr<IDomain> domain;
  };
  std::int32_t code = 0;
  std::wstring name;
  std::vector<FieldRule> rules;
};

struct IndexInfo {
  std::wstring name;
  std::vector<std::wstring> fields;
  bool unique = false;
  bool ascending = true;
  std::wstring condition = {};  // of the rows that it has; empty for all
};

// What a table has beside its fields and rows, and a copy of it should have too.
struct Note {
  enum class Kind : std::uint8_t { title, description, document, other };
  Kind kind = Kind::other;
  std::wstring field;          // that it is about; empty for the table itself
  std::wstring text;           // of others: what they are, "the trigger 'noted'"
  std::wstring standard = {};  // of a document: the address of the standard that it follows
  std::wstring format = {};    // of a document: its media type; empty for XML
};

// What a table is. Positions are those in `fields`; -1 for none.
struct TableInfo {
  std::int32_t id = -1;
  std::wstring name;
  std::wstring alias;
  std::vector<FieldInfo> fields;
  std::int32_t oid = -1;
  std::int32_t shape = -1;
  std::int32_t shapeReference = 0;  // the id that the blobs of its shapes carry
  qiroFeatureType featureType = qiroFTSimple;
  std::wstring featureDataset;
  GUID rowClass{};
  GUID extensionClass{};
  std::wstring subtypeField;
  std::int32_t defaultSubtype = 0;
  std::vector<SubtypeInfo> subtypes;

  std::int32_t find(std::wstring_view name) const;  // a field's position, or -1: whether a name is taken
  // The field that a name in a text means: that of this name; in a join the first that its own table calls so; either
  // with as much of the table's name before it as the writer likes, "lots.NAME", "town.dbo.lots.NAME". Never by a part
  // of a name: "Nr" is not "Haus.Nr". And databases have names for the ids of rows that no list shows. -1 for none.
  std::int32_t meant(std::wstring_view name) const;
  // Whether the numbers that fields have in `known` mean the same ones here. Others may have made the table anew since, with
  // its columns in another order.
  bool hasNumbersOf(const TableInfo& known) const;
};
TableInfo withIdField(TableInfo info);  // databases give every table ids

// An entry in a workspace's list of datasets.
struct DatasetInfo {
  std::wstring name;
  qiroDatasetType type = qiroDTTable;
  std::wstring featureDataset;
  // Of feature classes, where the list tells: see WorkspaceStore::describe.
  std::wstring shapeField = {};
  qiroGeometryType shapeType = {};
  qiroFeatureType featureType = qiroFTSimple;
};

struct RelationshipInfo {
  std::wstring name;
  std::wstring origin, destination;  // tables
  std::int32_t cardinality = 2;
  std::wstring primaryKey, foreignKey;  // a field of the origin, and one of the destination
  std::wstring forwardLabel, backwardLabel;
  bool attachments = false;
};

// Something that belongs to a table beside its rows, in its stored form: a drawing, the settings of a
// class extension.
struct KeptObject {
  std::wstring name;  // the only one of its kind in the workspace
  std::wstring table;
  std::string bytes;
  std::wstring kind = {};  // where objects of all kinds are listed
};

// A lock on a table's schema.
struct LockInfo {
  std::wstring user;
  std::wstring table;
  bool exclusive = false;
};

// The server that a workspace is connected to.
struct ServerInfo {
  DbmsKind kind = DbmsKind::none;
  std::wstring database, user;
  std::wstring owner;               // of the tables that are made: they are called "database.owner.table"
  ComPtr<IPropertySet> connection;  // as it was given, with the password encrypted
};

// Which rows, and what of them.
struct RowQuery {
  const TableInfo* table = nullptr;              // whose fields are meant; null for the table as it is now
  std::vector<std::int32_t> fields;              // wanted ones; empty for all
  std::wstring where;                            // a checked condition, empty for none
  std::wstring order;                            // "ORDER BY …", empty for none
  std::optional<Box> box;                        // only shapes whose envelope meets it
  std::optional<std::vector<std::int64_t>> ids;  // only these
  bool inOrderOfIds = false;                     // the rows come as `ids` lists them
  bool stable = false;  // rows are changed on the way: choose them all before the first one
  bool held = false;    // where rows have locks of their own, these are locked until the transaction ends
  // `ids` were found earlier. Somebody may have written the table anew since, and then they mean other rows.
  bool areKept = false;
  std::optional<std::int64_t> asOf;  // what `changesOfOthers` was when the condition found `ids`
};

// The id of a row that its table cannot tell from others: it can be read and not changed.
inline constexpr std::int64_t noId = std::numeric_limits<std::int64_t>::min();

// Goes over rows once, as they are when the first one is wanted. Rows inserted after that do not turn up, and those
// that others change meanwhile come only where they are still what was asked for.
class RowReader {
 public:
  virtual ~RowReader() = default;
  virtual bool next() = 0;  // false at the end
  // What the row is changed and deleted by; also tables without an id field have it. May be negative.
  virtual std::int64_t id() = 0;
  virtual Cell cell(std::int32_t field) = 0;  // null for a field that was not asked for
  // From now on nobody else changes these rows, which it has given: until the transaction ends or, of a kind without
  // transactions, until the answer goes. Those that others have changed before, so that they are not what was asked for
  // any more, are taken out of `rows`, and so may be those that are gone.
  virtual std::shared_ptr<void> hold(std::vector<std::int64_t>& rows);
};

// Appends rows. What is written counts for others after flush.
class RowWriter {
 public:
  virtual ~RowWriter() = default;  // flushes what is left
  // Whether `insert` must answer an id. Where nobody asks, a store may leave the choice for later.
  virtual void tellIds(bool) {}
  // One cell a field of the table; the id is the store's to choose unless one is given.
  virtual std::int64_t insert(std::span<const Cell> row, std::optional<std::int64_t> id) = 0;
  virtual void flush() = 0;
  // Removes the rows that it has inserted and no others, for kinds that cannot undo a transaction.
  virtual void takeBack();
};

class TableStore {
 public:
  virtual ~TableStore() = default;

  // What the table is now. The answer stays as it is when the schema changes: ask again.
  virtual std::shared_ptr<const TableInfo> info() = 0;
  // Whether it still has the data with which it was opened: somebody may have put a new table in its place.
  virtual bool isInPlace() { return true; }
  virtual std::unique_ptr<RowReader> read(const RowQuery& query) = 0;
  virtual std::int64_t count(const RowQuery& query) = 0;
  // Another number as soon as others have written; none where nobody can tell.
  virtual std::optional<std::int64_t> changesOfOthers() { return {}; }
  // Whether it has few rows; false when that cannot be told at once.
  static constexpr std::uint32_t kFewRows = 1000;
  virtual bool isSmall() { return false; }
  virtual Box extent() = 0;
  // Of a table that is none of its workspace's own, but made from the rows of one: what opens it again.
  virtual ComPtr<IName> derivedName() { return nullptr; }

  virtual std::unique_ptr<RowWriter> writer();
  virtual void update(std::int64_t id, std::span<const std::int32_t> fields, std::span<const Cell> values);
  // The same for callers who looked at the table before, where others may change its fields meanwhile: rows
  // have the fields of `known`, which `info` has answered.
  virtual std::unique_ptr<RowWriter> writerOf(const TableInfo& known);
  virtual void updateOf(const TableInfo& known, std::int64_t id, std::span<const std::int32_t> fields,
                        std::span<const Cell> values);
  virtual void remove(std::span<const std::int64_t> ids);
  virtual void flush() {}  // makes buffered updates and deletes count for others

  virtual void addField(const FieldInfo& field);
  virtual void deleteField(std::wstring_view name);
  // Takes over alias, default, domain, subtypes and class ids; fields stay the same.
  virtual void alter(const TableInfo& info);
  virtual void setReference(ISpatialReference* reference);  // coordinates stay
  // Where a table says nothing of a system, its shapes may have their own: the id that their blobs carry
  // then, else 0.
  virtual std::int32_t idOfReference(ISpatialReference*) { return 0; }
  virtual std::vector<IndexInfo> indexes() { return {}; }
  virtual void addIndex(const IndexInfo& index);
  virtual void deleteIndex(std::wstring_view name);
};

// What `datasetsNamed` answers, out of a list.
std::vector<DatasetInfo> onlyNamed(std::vector<DatasetInfo> datasets, std::wstring_view name);

// The names that a kind of workspace accepts.
struct NameRules {
  std::size_t fieldLength = 64;
  std::size_t fieldBytes = std::wstring::npos;  // in UTF-8
  // Names that tables with and without shapes give to fields of their own: no attribute gets them.
  std::vector<std::wstring> featureFields, rowFields;
  std::size_t tableLength = 128;
  std::vector<std::wstring> systemBeginnings;  // of names that tables of the system have
  bool digitFirst = false;
  bool reservedWords = true;
  std::wstring invalidCharacters = L" `~!@#$%^&*()-+=|\\,<>?/{}.;:'[]\"\t\r\n";

  bool isOfSystem(std::wstring_view table) const;
};

// A dataset of a folder that stepped aside for a new one of its name.
class AsideDataset {
 public:
  virtual ~AsideDataset() = default;  // without an end it comes back when somebody looks at the folder next
  virtual void drop() = 0;
  virtual void bringBack() = 0;  // the name must be free
  virtual AsideFiles& files() = 0;
};

class WorkspaceStore {
 public:
  virtual ~WorkspaceStore() = default;

  virtual std::wstring path() const = 0;
  virtual std::wstring identity() const;  // the same text for all ways that lead here
  virtual qiroWorkspaceType type() const = 0;
  virtual CLSID factory() const = 0;
  virtual bool isDatabase() const { return type() != qiroFileSystemWorkspace; }  // speaks SQL
  virtual bool canWrite() const { return true; }
  virtual NameRules nameRules() const { return {}; }
  virtual bool takes(const FieldInfo&) const { return true; }   // as a field of a new table
  virtual const ServerInfo* server() const { return nullptr; }  // null for files and folders

  virtual std::vector<DatasetInfo> datasets() = 0;
  // Those that a name means; the one that is written exactly so comes first. Quick also where there are many.
  virtual std::vector<DatasetInfo> datasetsNamed(std::wstring_view name);
  // Fills in what a feature class holds, when the list has left it out.
  virtual void describe(DatasetInfo& featureClass);
  virtual std::shared_ptr<TableStore> openTable(std::wstring_view name) = 0;  // throws when missing
  virtual void testNewName(std::wstring_view) {}  // throws when no new table can have it
  // Of databases: whether something has the name, or needs it, that need not be a dataset: an index, tiles.
  virtual bool isNameTaken(std::wstring_view) { return false; }
  // Whether a table has no rows of its own and shows those of others: then there is nothing to replace.
  virtual bool isView(std::wstring_view) { return false; }
  virtual void createTable(const TableInfo& info);
  // Whether new tables are made without their spatial indexes, until makeIndexes makes all that are missing:
  // where that costs less. Answers what held before.
  virtual bool delayIndexes(bool) { return false; }
  virtual bool delaysIndexes() const { return false; }
  virtual std::set<std::wstring> withoutIndex() { return {}; }
  virtual void makeIndexes(const std::set<std::wstring>& /*but for these*/) {}
  virtual void createFeatureDataset(std::wstring_view name, ISpatialReference* reference);
  virtual ComPtr<ISpatialReference> featureDatasetReference(std::wstring_view name);
  virtual void remove(std::wstring_view name, qiroDatasetType type);
  virtual void rename(std::wstring_view name, qiroDatasetType type, std::wstring_view newName);

  // What the table `draft` has is found under another one's name, with that one's rights and views, in one step.
  // The old data is called `aside` then; for an empty name it goes, and `draft` with it where the old table stays.
  virtual void takePlace(std::wstring_view draft, std::wstring_view name, std::wstring_view aside);
  // Of folders: others rename, and undo that with a transaction.
  virtual std::unique_ptr<AsideDataset> setAside(std::wstring_view name);
  // The same where nothing lies: until the end the name is this process's, and what it makes goes when it
  // dies.
  virtual std::unique_ptr<AsideDataset> awaitNew(std::wstring_view) { return nullptr; }

  // The one of a name, letter case aside, or all for "".
  virtual std::vector<ComPtr<IDomain>> domains(std::wstring_view) { return {}; }
  virtual std::int32_t putDomain(IDomain* domain, bool replace);  // answers its id
  virtual void deleteDomain(std::wstring_view name);

  virtual std::vector<RelationshipInfo> relationships() { return {}; }
  virtual void createRelationship(const RelationshipInfo& relationship);

  virtual std::vector<KeptObject> keptObjects(std::wstring_view) { return {}; }  // of a kind, or all for ""
  virtual void keepObject(std::wstring_view kind, const KeptObject& object);     // no bytes: it goes

  // Locks on schemas that other processes see. Whoever has a table open shares it; taking it alone
  // fails with the holder's name while others do. An empty name stands for the whole workspace.
  virtual std::vector<LockInfo> locks(std::wstring_view) { return {}; }
  virtual void lock(std::wstring_view table, bool exclusive);

  // Names that one process at a time has, until it gives them back or ends. Kinds without them refuse.
  virtual bool claim(std::wstring_view name);
  virtual void releaseClaim(std::wstring_view) {}
  virtual bool isClaimed(std::wstring_view) { return false; }

  virtual std::wstring metadata(std::wstring_view dataset);
  virtual void putMetadata(std::wstring_view dataset, std::wstring_view xml);
  // Of a table, or for "" what the workspace has beside its datasets.
  virtual std::vector<Note> notes(std::wstring_view table);
  virtual void keepNotes(std::wstring_view table, std::vector<Note>& notes);  // takes out what it keeps

  // Transactions: the first level is kept or undone as a whole, deeper ones inside it.
  virtual bool hasTransactions() const { return false; }
  virtual void begin();
  virtual void commit();
  virtual void rollback();
  virtual int depth() const { return 0; }
  // The level that has just begun ends with the run of its thread: others wait for that, also when nothing is written for long.
  virtual void endsWithRun() {}
  // Runs steps that are kept as a whole or not at all, where the kind of workspace can undo.
  void together(const std::function<void()>& steps);

  // For whoever keeps the store for later without using it: nothing of it stands in others' way, and all that
  // was written is kept. False when that cannot be.
  virtual bool rest() { return false; }
  virtual bool isInPlace() const { return true; }  // false when its path leads elsewhere by now
  virtual bool isWrittenOver() { return false; }   // since the transaction began

  virtual void execute(std::wstring_view sql);
  virtual void compact() {}
  virtual void removeAll();  // deletes the workspace itself

 protected:
  // For kinds with one document for each table.
  void keepFirstDocument(std::wstring_view table, std::vector<Note>& notes);
};

}  // namespace qiro::store
