// Record sets and the loader that appends rows to tables.
#include "platform/geodatabase/recordset.h"

#include "platform/com/createinstance.h"
#include "platform/com/valueobject.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/filter.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

class RecordSet final : public Object<IRecordSet, IRecordSetInit, IRecordSetExport> {
 public:
  HRESULT SetSourceTable(ITable* table, IQueryFilter* filter) override {
    if (!table) return E_POINTER;
    table_ = table;
    filter_ = filter;
    selected_.reset();
    return S_OK;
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
    if (!filter_ && most_ < 0) return table_.copyTo(table);
    return answer([&] {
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

 private:
  static HRESULT notSet() {
    return reportError(E_UNEXPECTED, L"The record set is empty: it has no table yet.");
  }

  IWorkspace& memory() {
    if (!workspace_) {
      const auto factory = create<IScratchWorkspaceFactory>(CLSID_ScratchWorkspaceFactory);
      if (!factory) throw E_FAIL;
      check(factory->CreateNewScratchWorkspace(workspace_.out()));
    }
    return *workspace_;
  }

  ComPtr<ITable> newTable(IFields* fields) {
    const auto workspace = query<IFeatureWorkspace>(&memory());
    std::int32_t count = 0;
    check(fields->get_FieldCount(&count));
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IField> field;
      qiroFieldType type = qiroFieldTypeString;
      BString name;
      check(fields->get_Field(i, field.out()));
      check(field->get_Type(&type));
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
    ComPtr<ITable> result = copyTable(*table_, L"selection", memory(), {.schemaOnly = true});
    ComPtr<ICursor> rows, inserts;
    ComPtr<IRow> row;
    check(table_->Search(filter_.get(), VARIANT_TRUE, rows.out()));
    check(result->Insert(VARIANT_TRUE, inserts.out()));
    HRESULT more = S_OK;
    for (std::int32_t i = 0; (most_ < 0 || i < most_) && (more = rows->NextRow(row.out())) == S_OK; ++i) {
      check(inserts->InsertRow(row.get(), nullptr));
    }
    check(more);
    check(inserts->Flush());
    return result;
  }

  ComPtr<IWorkspace> workspace_;  // holds rows of its own
  ComPtr<ITable> table_;
  ComPtr<IQueryFilter> filter_;
  ComPtr<ITable> selected_;
  std::int32_t most_ = -1;
};
const ClassRegistration registration = registerClass<RecordSet>(CLSID_RecordSet, L"qiro.RecordSet");

class RowLoader final : public Object<IRowLoader> {
 public:
  HRESULT put_StopOnError(VARIANT_BOOL) override { return S_OK; }  // all rows or none
  HRESULT put_CommitInterval(std::int32_t) override { return S_OK; }
  HRESULT Load(ICursor* rows, ITable* table) override {
    if (!rows || !table) return E_POINTER;
    return answer([&] { appendRows(*rows, *table); });
  }
  HRESULT Complete() override { return S_OK; }
};
const ClassRegistration loaderRegistration = registerClass<RowLoader>(CLSID_RowLoader, L"qiro.RowLoader");

}  // namespace
}  // namespace qiro
