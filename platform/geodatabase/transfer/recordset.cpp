// Record sets and the loader that appends rows to tables.
#include "platform/geodatabase/recordset.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/datasetname.h"

#include "platform/com/createinstance.h"
#include "platform/com/valueobject.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/keptids.h"
#include "platform/geodatabase/rowinserts.h"
#include "platform/geodatabase/transaction.h"
#include "platform/geodatabase/transfer/recordstream.h"
#include "platform/os/utf8.h"
#include "platform/text/base64.h"
#include "platform/text/bstring.h"
#include "platform/text/objectstream.h"
#include "platform/text/streamversion.h"
#include "platform/xml/xmlserialize.h"

namespace qiro {
namespace {

// A record set is a table with an optional filter and an optional limit of rows. The table may
// belong to somebody else, so that the set is a view of it, or lie in a scratch workspace that the
// set makes for itself when it first needs one. Reading goes through get_Cursor and get_Table,
// which apply filter and limit; saving, comparing and cloning build on these and on the private
// helpers.
class RecordSet final
    : public Object<IRecordSet, IRecordSetInit, IRecordSetExport, IClone, IPersistStream, IXMLSerialize>,
      private RecordTarget {
 public:
  HRESULT SetSourceTable(ITable* table, IQueryFilter* filter) override {
    if (!table) return E_POINTER;
    table_ = table;
    filter_ = filter;
    // These rows were chosen from the former table with the former filter.
    selected_.reset();
    return S_OK;
  }

  void copyFrom(ITable& table, IQueryFilter* filter, ISpatialReference* reference) {
    // The filter is used up in making the copy, so the new table is set without one.
    SetSourceTable(copyTable(table, L"records", memory(),
                             {.reference = reference,
                              .filter = filter,
                              .mayLackValues = true,
                              .mayLoseShapes = reference != nullptr})  // some have no place there
                       .get(),
                   nullptr);
  }

  HRESULT CreateTable(IFields* fields) override {
    if (!fields) return E_POINTER;
    return answer([&] { SetSourceTable(newTable(fields).get(), nullptr); });
  }

  HRESULT put_MaxRecordCount(std::int32_t count) override {
    most_ = count;
    return S_OK;
  }
  HRESULT CreateRowBuffer(IRowBuffer** buffer) override {
    return table_ ? table_->CreateRowBuffer(buffer) : notSet();
  }
  HRESULT Insert(ICursor** cursor) override {
    return table_ ? table_->Insert(VARIANT_TRUE, cursor) : notSet();
  }

  HRESULT get_Fields(IFields** fields) override { return table_ ? table_->get_Fields(fields) : notSet(); }
  HRESULT get_Cursor(VARIANT_BOOL recycling, ICursor** cursor) override {
    if (!table_) return notSet();
    // Without a limit the table can apply the filter itself. A limit needs the selected rows,
    // which are filtered already and are therefore searched without a filter.
    if (most_ < 0) return table_->Search(filter_.get(), recycling, cursor);
    ComPtr<ITable> rows;
    RETURN_IF_FAILED(get_Table(rows.out()));
    return rows->Search(nullptr, recycling, cursor);
  }
  // The whole table, or a table of the selected rows alone.
  HRESULT get_Table(ITable** table) override {
    if (!table) return E_POINTER;
    *table = nullptr;
    if (!table_) return notSet();
    // With nothing to select this is the source table itself and no copy, so whatever is written
    // to it changes the source.
    if (!filter_ && most_ < 0) return table_.copyTo(table);
    return answer([&] {
      // Selected once and then reused until another table is set; later changes in the source do
      // not show in it.
      if (!selected_) selected_ = selectedRows();
      return selected_.copyTo(table);
    });
  }
  HRESULT get_IsFeatureCollection(VARIANT_BOOL* is) override {
    return answerBool(query<IFeatureClass>(table_) != nullptr, is);
  }

  HRESULT SaveAsTable(IWorkspace* workspace, const wchar_t* name, IDataset** dataset) override {
    if (!workspace || !name || !dataset) return E_POINTER;
    *dataset = nullptr;
    ComPtr<ITable> rows;
    RETURN_IF_FAILED(get_Table(rows.out()));
    return answer([&] { return query<IDataset>(copyTable(*rows, name, *workspace)).copyTo(dataset); });
  }

  // A view stays one of the same table; rows of its own are copied, for either may get more.
  HRESULT Clone(IClone** clone) override {
    return answer([&] { return copy().copyTo(clone); });
  }
  HRESULT Assign(IClone* source) override {
    auto* const other = dynamic_cast<RecordSet*>(source);
    if (!other) return source ? E_INVALIDARG : E_POINTER;
    return answer([&] {
      // Takes over a copy, so that rows of the other's own are not shared by both.
      if (other != this) take(*other->copy());
    });
  }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
    if (!equal) return E_POINTER;
    auto* const that = dynamic_cast<RecordSet*>(other);
    // Sets are equal when they would be stored as the same bytes, which means reading all rows of
    // both; the same object needs no such reading.
    return answer([&] { return answerBool(that && (that == this || bytes() == that->bytes()), equal); });
  }
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) override {
    return answerBool(dynamic_cast<RecordSet*>(other) == this, identical);
  }

  // What is stored are the rows, wherever they lie.
  HRESULT GetClassID(CLSID* classId) override { return answerValue(CLSID_RecordSet, classId); }
  HRESULT IsDirty() override { return S_FALSE; }
  HRESULT GetSizeMax(ULARGE_INTEGER*) override { return E_NOTIMPL; }
  HRESULT Save(IStream* stream, BOOL) override {
    if (!stream) return E_POINTER;
    return answer([&] {
      check(WriteVersion(stream));
      // This byte tells Load whether records follow; an empty set ends here.
      check(KelStreamWrite(stream, static_cast<std::uint8_t>(table_ ? 1 : 0)));
      if (!table_) return;
      ComPtr<IFields> fields;
      ComPtr<ICursor> rows;
      check(get_Fields(fields.out()));
      // The cursor has filter and limit applied, so just the rows that the set shows are stored,
      // and a loaded set has neither of the two.
      check(get_Cursor(VARIANT_TRUE, rows.out()));
      saveRecords(*stream, *fields, *rows);
    });
  }
  HRESULT Load(IStream* stream) override {
    return answer([&] {
      std::uint8_t filled = 0;
      check(ReadVersion(stream));
      check(KelStreamRead(stream, &filled));
      const auto loaded = make<RecordSet>();  // a damaged stream leaves this one as it was
      if (filled) loadRecords(*stream, *loaded);
      take(*loaded);
    });
  }

  HRESULT Serialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    RETURN_IF_FAILED(data->SetTypeName(L"RecordSet"));
    RETURN_IF_FAILED(data->SetTypeNamespace(c_xml_ns_qiro));
    return answer([&] {
      const std::vector<std::uint8_t> stored = bytes();
      // The text holds the same bytes that Save writes, so Deserialize can decode them and leave
      // the rest to Load.
      return data->AddText(L"Records", fromUtf8(toBase64(stored.data(), stored.size())).c_str());
    });
  }
  HRESULT Deserialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    return answer([&]() -> HRESULT {
      std::int32_t index = -1;
      BString text;
      std::vector<std::uint8_t> stored;
      ComPtr<IStream> stream;
      if (data->Find(L"Records", &index) != S_OK) return E_FAIL;
      RETURN_IF_FAILED(data->GetText(index, text.out()));
      if (!fromBase64(toUtf8(text.view()), stored)) return E_FAIL;
      RETURN_IF_FAILED(CreateMemoryStream(stream.out()));
      RETURN_IF_FAILED(query<IMemoryBlob>(stream)->ImportFromMemory(
          stored.data(), static_cast<ULONG>(stored.size()), false));
      return Load(stream.get());
    });
  }

 private:
  // Called on the set as a RecordTarget, to give it the table that the records go into.
  ComPtr<ITable> makeTable(IFields& fields) override {
    SetSourceTable(newTable(&fields).get(), nullptr);
    return table_;
  }
  // Shares the table and does not copy rows. The workspace goes along, as it holds the table when
  // the rows are the set's own.
  void take(const RecordSet& other) {
    workspace_ = other.workspace_, table_ = other.table_, filter_ = other.filter_;
    selected_ = other.selected_, most_ = other.most_;
  }
  ComPtr<RecordSet> copy() {
    const auto made = make<RecordSet>();
    made->take(*this);
    // The clone selects its rows anew when asked, so that the two do not hand out one table.
    made->selected_.reset();
    const auto dataset = query<IDataset>(table_);
    ComPtr<IWorkspace> place;
    if (dataset) check(dataset->get_Workspace(place.out()));
    // Having a workspace does not make the rows the set's own: it may hold just a selection from a
    // table that lies elsewhere. Such a clone stays a view, and gives up the shared workspace so
    // that it makes its own when needed.
    if (!workspace_ || !isSameObject(place.get(), workspace_.get())) return made->workspace_.reset(), made;
    // Must come before the call of memory(), which would otherwise answer the workspace of the
    // original and put the copied rows there.
    made->workspace_.reset();
    made->table_ = copyTable(*table_, L"records", made->memory());
    return made;
  }
  std::vector<std::uint8_t> bytes() {
    ComPtr<IStream> stream;
    void* data = nullptr;
    ULONG size = 0;
    check(CreateMemoryStream(stream.out()));
    check(Save(stream.get(), false));
    check(query<IMemoryBlob>(stream)->ExportToMemory(&data, &size));
    const auto* const first = static_cast<const std::uint8_t*>(data);
    return {first, first + size};
  }

  static HRESULT notSet() {
    return reportError(E_UNEXPECTED, L"The record set is empty: it has no table yet.");
  }

  IWorkspace& memory() {
    // Made at the first need and then kept, so tables and selections of this set lie together.
    if (!workspace_) {
      const auto factory = create<IScratchWorkspaceFactory>(CLSID_ScratchWorkspaceFactory);
      if (!factory) throw E_FAIL;
      check(factory->CreateNewScratchWorkspace(workspace_.out()));
    }
    return *workspace_;
  }

  ComPtr<ITable> newTable(IFields* fields) {
    const auto workspace = query<IFeatureWorkspace>(&memory());
    for (const ComPtr<IField>& field : elementsOf(fields)) {
      qiroFieldType type = qiroFieldTypeString;
      BString name;
      check(field->get_Type(&type));
      // The first geometry field decides: with one the table becomes a feature class on that
      // field, and without any the loop runs out and a plain table is made.
      if (type != qiroFieldTypeGeometry) continue;
      ComPtr<IFeatureClass> features;
      check(field->get_Name(name.out()));
      check(workspace->CreateFeatureClass(L"records", fields, nullptr, nullptr, qiroFTSimple, name, L"",
                                          features.out()));
      return query<ITable>(features);
    }
    ComPtr<ITable> table;
    check(workspace->CreateTable(L"records", fields, nullptr, nullptr, L"", table.out()));
    return table;
  }

  ComPtr<ITable> selectedRows() {
    // Only the fields are copied here; the loop below brings the rows, as it can stop at the
    // limit.
    ComPtr<ITable> result = copyTable(*table_, L"selection", memory(), {.schemaOnly = true});
    ComPtr<ICursor> rows, inserts;
    ComPtr<IRow> row;
    // Has to live until the rows are flushed, since its destructor ends the keeping of ids.
    const KeptIds ids(*result);
    check(table_->Search(filter_.get(), VARIANT_TRUE, rows.out()));
    check(result->Insert(VARIANT_TRUE, inserts.out()));
    HRESULT more = S_OK;
    // The limit is tested before a row is fetched: with most_ at 2 two rows are read and no third,
    // and with 0 none. When the limit ends the loop, more is still S_OK.
    for (std::int32_t i = 0; (most_ < 0 || i < most_) && (more = rows->NextRow(row.out())) == S_OK; ++i) {
      check(inserts->InsertRow(row.get(), nullptr));
    }
    // Tells a failed read from the end of the rows, as both end the loop.
    check(more);
    check(inserts->Flush());
    return result;
  }

  ComPtr<IWorkspace> workspace_;  // holds rows of its own
  ComPtr<ITable> table_;
  ComPtr<IQueryFilter> filter_;
  // The result of selectedRows, empty until get_Table first needs it.
  ComPtr<ITable> selected_;
  // Below zero there is no limit; zero is a limit that lets no row through.
  std::int32_t most_ = -1;
};
const ClassRegistration registration = registerClass<RecordSet>(CLSID_RecordSet, L"qiro.RecordSet");
const XmlTypeRegistration xmlRegistration(L"RecordSet", CLSID_RecordSet);

// Appends the rows of a cursor to a table in one transaction. The settings for errors and commits
// are accepted and change nothing, and Load leaves no work for Complete.
class RowLoader final : public Object<IRowLoader> {
 public:
  HRESULT put_StopOnError(VARIANT_BOOL) override { return S_OK; }  // all rows or none
  HRESULT put_CommitInterval(std::int32_t) override { return S_OK; }
  HRESULT Load(ICursor* rows, ITable* table) override {
    if (!rows || !table) return E_POINTER;
    return answer([&] {
      inTransaction(workspaceOf(table).get(), [&] {
        ComPtr<ICursor> inserts;
        check(table->Insert(VARIANT_TRUE, inserts.out()));
        // Each row is inserted as it comes, with no buffer between.
        insertRows(*rows, *inserts, {.fill = [](IRow& row) { return &row; }});
        // Flushed inside the transaction, so that a failure here undoes the rows as well.
        check(inserts->Flush());
      });
    });
  }
  HRESULT Complete() override { return S_OK; }
};
const ClassRegistration loaderRegistration = registerClass<RowLoader>(CLSID_RowLoader, L"qiro.RowLoader");

}  // namespace

// The result has rows of its own in a scratch workspace, so later changes in the table do not
// reach it.
ComPtr<IRecordSet> copyRecords(ITable& table, IQueryFilter* filter, ISpatialReference* reference) {
  const auto records = make<RecordSet>();
  records->copyFrom(table, filter, reference);
  return records;
}

}  // namespace qiro
