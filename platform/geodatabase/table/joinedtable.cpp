/*
 * Shows two related tables as one read-only table and lets such a join be named, stored and opened
 * again. joinTables finds out which end of the relationship the source table is, builds a
 * JoinStore over both stores and wraps it in a TableObject, whose JoinPart answers for the join.
 * JoinPart::fullName makes a JoinedTableName, whose Open leads back to joinTables. As a source may
 * be a join itself, the helpers here walk down chains of joins, always with the tables of the
 * source before those of the partner.
 */
#include "platform/geodatabase/joinedtable.h"

#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/valueobject.h"
#include "platform/geodatabase/schema/fieldobject.h"
#include "platform/geodatabase/store/joinstore.h"
#include "platform/geodatabase/table/tableobject.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/text/objectstream.h"
#include "platform/text/streamversion.h"
#include "platform/text/told.h"

namespace qiro {
namespace {

// The name of a join: those of its two tables, and how they belong together.
class JoinedTableName final
    : public ValueObject<JoinedTableName, IDatasetName, IJoinedName, IName, IPersistStream> {
 public:
  JoinedTableName() = default;
  // The first table is the side of the relationship that is left open.
  JoinedTableName(ComPtr<IName> first, KeptRelationship relationship, qiroJoinType type)
      : first_(std::move(first)), relationship_(std::move(relationship)), type_(type) {}
  // Names are objects that could be changed through another pointer, so a copy takes its own where
  // copyOrSame can make one. The relationship does the same for its ends.
  JoinedTableName(const JoinedTableName& other)
      : ValueObject(other),
        first_(copyOrSame(other.first_)),
        relationship_(other.relationship_),
        type_(other.type_) {}
  JoinedTableName& operator=(const JoinedTableName& other) {
    first_ = copyOrSame(other.first_);
    relationship_ = other.relationship_;
    type_ = other.type_;
    return *this;
  }
  bool equals(const JoinedTableName& other) const {
    return isEqualObject(first_.get(), other.first_.get()) && relationship_ == other.relationship_ &&
           type_ == other.type_;
  }

  HRESULT get_FirstName(IDatasetName** name) override { return query<IDatasetName>(first_).copyTo(name); }
  HRESULT get_SecondName(IDatasetName** name) override { return query<IDatasetName>(second()).copyTo(name); }

  HRESULT get_Name(BSTR* name) override {
    BString first, other;
    // A side that is missing or has no dataset name adds an empty text rather than an error.
    const auto a = query<IDatasetName>(first_), b = query<IDatasetName>(second());
    if (a) a->get_Name(first.out());
    if (b) b->get_Name(other.out());
    return answerText(store::joinedName(first.c_str(), other.c_str()), name);
  }
  HRESULT put_Name(const wchar_t*) override { return refuse(); }
  // Type, category, workspace and subset names are those of the first table; ask passes the
  // question on.
  HRESULT get_Type(qiroDatasetType* type) override { return ask(&IDatasetName::get_Type, type); }
  HRESULT get_Category(BSTR* category) override { return ask(&IDatasetName::get_Category, category); }
  HRESULT put_Category(const wchar_t*) override { return refuse(); }
  HRESULT get_WorkspaceName(IWorkspaceName** workspace) override {
    return ask(&IDatasetName::get_WorkspaceName, workspace);
  }
  HRESULT putref_WorkspaceName(IWorkspaceName*) override { return refuse(); }
  HRESULT get_SubsetNames(IEnumDatasetName** names) override {
    return ask(&IDatasetName::get_SubsetNames, names);
  }
  HRESULT put_NameString(const wchar_t*) override { return refuse(); }
  HRESULT get_NameString(BSTR* text) override { return get_Name(text); }

  HRESULT Open(IUnknown** object) override {
    if (!object) return E_POINTER;
    *object = nullptr;
    return answer([&] {
      ComPtr<IUnknown> opened;
      ComPtr<ITable> joined;
      if (!first_) throw Failure{E_FAIL, L"The name of the join names no table."};
      check(first_->Open(opened.out()));
      const auto first = query<ITable>(opened);
      // The stored relationship lacks the end where the first table belongs. open fills it with
      // the table just opened, so joinTables meets that same table again as one of the two ends.
      check(joinTables(first.get(), relationship_.open(first.get()).get(), type_, joined.out()));
      return joined.copyTo(object);
    });
  }

  HRESULT GetClassID(CLSID* classId) override { return answerValue(CLSID_JoinedTableName, classId); }
  HRESULT IsDirty() override { return S_FALSE; }
  // Load reads in exactly this order: version, first name, relationship, join type.
  HRESULT Save(IStream* stream, BOOL) override {
    RETURN_IF_FAILED(WriteVersion(stream));
    RETURN_IF_FAILED(SaveObject(first_.get(), stream, false));
    RETURN_IF_FAILED(relationship_.save(stream));
    return KelStreamWrite(stream, type_);
  }
  HRESULT Load(IStream* stream) override {
    RETURN_IF_FAILED(ReadVersion(stream));
    RETURN_IF_FAILED(LoadObject(first_, stream));
    RETURN_IF_FAILED(relationship_.load(stream));
    return KelStreamRead(stream, &type_);
  }
  HRESULT GetSizeMax(ULARGE_INTEGER*) override { return E_NOTIMPL; }

 private:
  static HRESULT refuse() { return reportError(E_NOTIMPL, L"The name of a join follows from its tables."); }
  // One end of the relationship is left open for the first table, so the end that still has a name
  // is the second table. The origin is preferred if both have one.
  const ComPtr<IName>& second() const {
    return relationship_.origin ? relationship_.origin : relationship_.destination;
  }
  template <class Answer>
  HRESULT ask(HRESULT (IDatasetName::*question)(Answer*), Answer* answer) {
    const auto first = query<IDatasetName>(first_);
    // Calls the given member on the first name; without one the answer is E_FAIL.
    return first ? (first.get()->*question)(answer) : E_FAIL;
  }

  ComPtr<IName> first_;
  KeptRelationship relationship_;
  qiroJoinType type_ = qiroLeftOuterJoin;
};
const ClassRegistration registration =
    registerClass<JoinedTableName>(CLSID_JoinedTableName, L"qiro.JoinedTableName");

// What a table answers as a join.
class JoinPart final : public TablePart, public IRelQueryTable, public IRelQueryTableInfo {
 public:
  JoinPart(TableObject& table, ITable* source, ITable* partner, IRelationshipClass* relationship,
           qiroJoinType type)
      : table_(table), source_(source), partner_(partner), relationship_(relationship), type_(type) {}

  // Identity and lifetime are the table's, so the part and its table are one COM object to
  // callers. The table owns this part, which is why table_ is a plain reference: a counted one
  // would keep both alive forever.
  HRESULT QueryInterface(REFIID id, void** out) override { return table_.QueryInterface(id, out); }
  ULONG AddRef() override { return table_.AddRef(); }
  ULONG Release() override { return table_.Release(); }
  void* ask(REFIID id) override {
    // The casts matter: each interface is a base at its own address, and a void pointer cannot be
    // adjusted later. No reference is added here.
    if (id == IRelQueryTable::iid) return static_cast<IRelQueryTable*>(this);
    return id == IRelQueryTableInfo::iid ? static_cast<IRelQueryTableInfo*>(this) : nullptr;
  }
  bool isRasterCatalog() override { return false; }
  void describe(std::vector<store::FieldInfo>&) override {}
  std::string take(TablePart&, std::int64_t, std::string_view value) override { return std::string(value); }
  bool isReadOnly() const override { return true; }
  ComPtr<IName> fullName() override {
    ComPtr<IName> first;
    // Starts with both ends named, then drops the end that is the source, because the first name
    // already stands for it. If the partner is the origin, the destination is dropped.
    // JoinedTableName::second relies on this.
    KeptRelationship relationship(*relationship_);
    check(query<IDataset>(source_)->get_FullName(first.out()));
    (isOrigin(*relationship_, partner_.get()) ? relationship.destination : relationship.origin).reset();
    return query<IName>(make<JoinedTableName>(std::move(first), std::move(relationship), type_));
  }

  std::vector<FieldOrigin> origins() {
    // The cast holds because joinTables gives each JoinPart a table over a JoinStore.
    const auto layout = static_cast<store::JoinStore&>(table_.store()).layout();
    const auto first = originsOfFields(source_.get()), second = originsOfFields(partner_.get());
    const std::size_t tables = tablesIn(source_).size();
    std::vector<FieldOrigin> origins;
    for (const std::int32_t place : layout->fieldsOfFirst)
      origins.push_back(first.at(static_cast<std::size_t>(place)));
    for (const std::int32_t place : layout->fieldsOfSecond) {
      origins.push_back(second.at(static_cast<std::size_t>(place)));
      // Places count the tables in the order of tablesIn. If the source is a join of two tables,
      // the partner's places move up by 2, past those of the source.
      origins.back().place += tables;
    }
    return origins;
  }

  HRESULT get_SourceTable(ITable** source) override { return source_.copyTo(source); }
  HRESULT get_DestinationTable(ITable** destination) override { return partner_.copyTo(destination); }
  HRESULT get_RelationshipClass(IRelationshipClass** relationship) override {
    return relationship_.copyTo(relationship);
  }
  HRESULT get_JoinType(std::int32_t* type) override { return answerValue(type_, type); }

  static bool isOrigin(IRelationshipClass& relationship, ITable* side) {
    ComPtr<IObjectClass> origin;
    check(relationship.get_OriginClass(origin.out()));
    return isSameObject(origin.get(), side);
  }

 private:
  TableObject& table_;
  const ComPtr<ITable> source_, partner_;
  const ComPtr<IRelationshipClass> relationship_;
  const qiroJoinType type_;
};

// Whether two tables show the same rows first of all: a table and a join that begins with it do.
bool beginsWith(ComPtr<ITable> table, ITable* wanted) {
  for (;;) {
    ComPtr<IName> a, b;
    // Goes down the source side only. For a join of A and B, joined with C, the search for A
    // passes the inner join and succeeds, while B is never reached and gives false.
    if (isSameObject(table.get(), wanted)) return true;
    const auto first = query<IDataset>(table), second = query<IDataset>(wanted);
    // Two objects may stand for the same table, so equal full names count as well as the same
    // object.
    if (first && second && SUCCEEDED(first->get_FullName(a.out())) &&
        SUCCEEDED(second->get_FullName(b.out())) && isEqualObject(a.get(), b.get()))
      return true;
    // Holds the join before table is reset, as it is still needed to ask for the next source.
    const auto join = query<IRelQueryTable>(table);
    table.reset();
    if (!join || FAILED(join->get_SourceTable(table.out())) || !table) return false;
  }
}

TableObject& ownTable(ITable* table) {
  auto* const own = dynamic_cast<TableObject*>(table);
  if (!own) throw Failure{E_INVALIDARG, L"Only tables of workspaces can be joined."};
  return *own;
}

// In the letters that it has there: another table of a join may have such a field in others.
String keyIn(IObjectClass& objects, const BString& key) {
  std::int32_t index = -1;
  ComPtr<IField> field;
  check(objects.FindField(key.c_str(), &index));
  // A key that is no field here is passed on as it came.
  if (index < 0) return key.c_str();
  check(told(&objects, &IObjectClass::get_Fields)->get_Field(index, field.out()));
  return told(field, &IField::get_Name);
}

store::JoinStore::Side sideOf(ITable* table, const String& key) {
  // Captured by the deleter below, which deletes nothing: the store belongs to the table, and the
  // capture keeps that table alive as long as any copy of the pointer.
  const auto own = ComPtr<TableObject>(&ownTable(table));
  // The store lives as long as its table, with its workspace.
  std::shared_ptr<store::TableStore> store(&own->store(), [own](store::TableStore*) {});
  // The last two values tell whether this side is a join itself and whether its workspace is
  // something other than a remote database.
  return {std::move(store), key.str(), static_cast<bool>(query<IRelQueryTable>(table)),
          own->workspace().store().type() != qiroRemoteDatabaseWorkspace};
}

}  // namespace

std::vector<FieldOrigin> originsOfFields(ITable* table) {
  auto* const own = dynamic_cast<TableObject*>(table);
  // A join answers with the origins of its parts, which ask this function again, so each field is
  // traced down to a table that is no join.
  if (auto* const join = own ? dynamic_cast<JoinPart*>(own->part()) : nullptr) return join->origins();
  std::vector<FieldOrigin> origins;
  if (own) {  // without a copy of all fields
    const auto info = own->info();
    for (const store::FieldInfo& field : info->fields)
      origins.push_back({ComPtr<ITable>(table), field.name.c_str()});
    return origins;
  }
  ComPtr<IFields> fields;
  check(table->get_Fields(fields.out()));
  for (const ComPtr<IField>& field : elementsOf(fields))
    origins.push_back({ComPtr<ITable>(table), nameOf(field.get()).c_str()});
  return origins;
}

String nameInOwnTable(IField* field) {
  // Null and foreign fields give an empty name.
  const auto* const own = dynamic_cast<Field*>(field);
  return own ? String(own->info().ownName) : String();
}

ComPtr<IField> fieldInJoin(IField* field, const String& table) {
  store::FieldInfo info = infoOf(field);
  // Must be kept before the name is overwritten. CITY of the table owners becomes owners.CITY,
  // with CITY as its own name, which nameInOwnTable reads back.
  info.ownName = info.name;
  info.name = table.str() + L"." + info.ownName;
  return query<IField>(make<Field>(std::move(info)));
}

// Follows the sources down to the first table that is no join; for A with B, then with C, that is
// A. Null if what is shown is no table.
ComPtr<ITable> firstTableOf(IUnknown* shown) {
  auto table = query<ITable>(shown);
  ComPtr<ITable> source;
  for (auto join = query<IRelQueryTable>(table);
       join && SUCCEEDED(join->get_SourceTable(source.out())) && source; join = query<IRelQueryTable>(table))
    table = source;
  return table;
}

// The order is a rule that JoinPart::origins counts on: source tables first, then the partner's. A
// with B, then with C, gives A, B, C; null gives an empty list.
std::vector<ComPtr<ITable>> tablesIn(const ComPtr<ITable>& shown) {
  const auto join = query<IRelQueryTable>(shown);
  if (!join) return shown ? std::vector{shown} : std::vector<ComPtr<ITable>>();
  ComPtr<ITable> source, partner;
  check(join->get_SourceTable(source.out()));
  check(join->get_DestinationTable(partner.out()));
  std::vector<ComPtr<ITable>> tables = tablesIn(source);
  for (const auto& table : tablesIn(partner)) tables.push_back(table);
  return tables;
}

HRESULT joinTables(ITable* source, IRelationshipClass* relationship, qiroJoinType type, ITable** joined) {
  if (!source || !relationship || !joined) return E_POINTER;
  *joined = nullptr;
  // Refused here because the choice of Unmatched below knows only these two.
  if (type != qiroLeftOuterJoin && type != qiroLeftInnerJoin) return E_INVALIDARG;
  return answer([&] {
    ComPtr<IObjectClass> origin, destination;
    BString originKey, destinationKey;
    check(relationship->get_OriginClass(origin.out()));
    check(relationship->get_DestinationClass(destination.out()));
    check(relationship->get_OriginPrimaryKey(originKey.out()));
    // Despite the name, this key is a field of the destination, the one that refers to the
    // origin's primary key.
    check(relationship->get_OriginForeignKey(destinationKey.out()));
    // Where both sides are the same table, the destination is the one that gets partners.
    const auto first = query<ITable>(origin), second = query<ITable>(destination);
    // The destination is tried first, which settles the case of a table related to itself. The
    // origin counts only if this fails.
    const bool isDestination = beginsWith(source, second.get());
    if (!isDestination && !beginsWith(source, first.get()))
      throw Failure{E_INVALIDARG, L"The relationship does not lead to the table that is to be joined."};
    const auto& partner = isDestination ? first : second;

    // Each side gets the key that lies in its own table, so the keys change places along with the
    // sides. Rows without a partner stay in an outer join and go in an inner one.
    auto store = std::make_shared<store::JoinStore>(
        sideOf(source, isDestination ? keyIn(*destination, destinationKey) : keyIn(*origin, originKey)),
        sideOf(partner.get(),
               isDestination ? keyIn(*origin, originKey) : keyIn(*destination, destinationKey)),
        type == qiroLeftInnerJoin ? store::JoinStore::Unmatched::go : store::JoinStore::Unmatched::stay);
    // The join lives in the source's workspace, whichever one the partner comes from.
    const auto table = make<TableObject>(ComPtr<WorkspaceObject>(&ownTable(source).workspace()), store);
    // Set afterwards because the part needs a reference to the finished table.
    table->setPart(std::make_unique<JoinPart>(*table, source, partner.get(), relationship, type));
    return table.copyTo(joined);
  });
}

}  // namespace qiro
