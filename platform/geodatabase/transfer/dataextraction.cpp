// Extractions: parts of datasets, chosen by an area, into another workspace.
#include "platform/com/createinstance.h"
#include "platform/com/valueobject.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/table/filterobject.h"
#include "platform/geodatabase/transfer.h"

namespace qiro {
namespace {

class ExtractionTable final : public Object<IExtractionTable> {
 public:
  explicit ExtractionTable(ComPtr<IDatasetName> name) : name_(std::move(name)) {}
  HRESULT get_DatasetName(IDatasetName** name) override { return name_.copyTo(name); }
  HRESULT get_Excluded(VARIANT_BOOL* excluded) override { return answerBool(excluded_, excluded); }
  HRESULT put_Excluded(VARIANT_BOOL excluded) override {
    excluded_ = excluded;
    return S_OK;
  }
  HRESULT get_RowsType(qiroExtractionRows* type) override { return answerValue(rows_, type); }
  HRESULT put_RowsType(qiroExtractionRows type) override {
    rows_ = type;
    return S_OK;
  }

 private:
  ComPtr<IDatasetName> name_;
  bool excluded_ = false;
  qiroExtractionRows rows_ = qiroExtractAllRows;
};

class ExtractionDescription final : public Object<IExtractionDescription> {
 public:
  HRESULT put_IncludeRelated(VARIANT_BOOL) override { return S_OK; }  // what is wanted is listed
  HRESULT Init(IEnumName* names, IWorkspaceName* target, std::int32_t, VARIANT_BOOL) override {
    if (!names || !target) return E_POINTER;
    return answer([&] {
      tables_.clear();
      target_ = target;
      ComPtr<IName> name;
      check(names->Reset());
      while (names->Next(name.out()) == S_OK) add(query<IDatasetName>(name));
    });
  }
  HRESULT putref_SpatialReference(ISpatialReference* reference) override {
    reference_ = reference;
    return S_OK;
  }
  HRESULT put_Mode(std::int32_t) override { return S_OK; }
  HRESULT SetQueryGeometry(IGeometry* geometry, std::int32_t relation) override {
    geometry_ = geometry;
    relation_ = static_cast<qiroSpatialRelEnum>(relation);
    return S_OK;
  }
  HRESULT get_TableCount(std::int32_t* count) override { return answerValue(tables_.size(), count); }
  HRESULT get_Table(std::int32_t index, IExtractionTable** table) override {
    if (index < 0 || static_cast<std::size_t>(index) >= tables_.size()) return E_INVALIDARG;
    return tables_[static_cast<std::size_t>(index)].copyTo(table);
  }

  void extract(bool withData) {
    ComPtr<IUnknown> object;
    const auto name = query<IName>(target_);
    if (!name) throw Failure{E_UNEXPECTED, L"The extraction has no target."};
    check(name->Open(object.out()));
    const auto workspace = query<IWorkspace>(object);
    if (!workspace) throw Failure{E_INVALIDARG, L"The target is no workspace."};
    for (const ComPtr<IExtractionTable>& table : tables_) extractTable(*table, *workspace, withData);
  }

 private:
  void add(const ComPtr<IDatasetName>& name) {
    if (!name) throw Failure{E_INVALIDARG, L"Only datasets can be extracted."};
    if (const auto container = query<IDatasetContainer>(name)) {
      ComPtr<IEnumDatasetName> members;
      ComPtr<IDatasetName> member;
      check(container->get_DatasetNames(qiroDTAny, members.out()));
      while (members->Next(member.out()) == S_OK) add(member);
      return;
    }
    tables_.emplace_back(make<ExtractionTable>(name));
  }

  void extractTable(IExtractionTable& description, IWorkspace& workspace, bool withData) {
    VARIANT_BOOL excluded = VARIANT_FALSE;
    qiroExtractionRows rows = qiroExtractAllRows;
    ComPtr<IDatasetName> name;
    ComPtr<IUnknown> object;
    check(description.get_Excluded(&excluded));
    check(description.get_RowsType(&rows));
    check(description.get_DatasetName(name.out()));
    if (excluded) return;
    check(query<IName>(name)->Open(object.out()));
    const auto table = query<ITable>(object);
    if (!table) throw Failure{E_NOTIMPL, L"'" + datasetNameOf(object.get()) + L"' cannot be extracted."};
    const bool withShapes = query<IFeatureClass>(table) != nullptr;
    const auto filter = make<SpatialFilter>();
    check(filter->putref_Geometry(geometry_.get()));
    check(filter->put_SpatialRel(relation_));
    copyTable(
        *table, datasetNameOf(table.get()), workspace,
        {.schemaOnly = !withData || rows == qiroExtractSchemaOnly,
         .reference = withShapes ? reference_.get() : nullptr,
         .filter = withShapes && geometry_ && rows == qiroExtractFilteredRows ? filter.get() : nullptr});
  }

  std::vector<ComPtr<IExtractionTable>> tables_;
  ComPtr<IWorkspaceName> target_;
  ComPtr<ISpatialReference> reference_;
  ComPtr<IGeometry> geometry_;
  qiroSpatialRelEnum relation_ = qiroSpatialRelIntersects;
};
const ClassRegistration registration =
    registerClass<ExtractionDescription>(CLSID_ExtractionDescription, L"qiro.ExtractionDescription");

class DataExtraction final : public Object<IDataExtraction> {
 public:
  HRESULT Extract(IExtractionDescription* description, VARIANT_BOOL withData) override {
    auto* const own = dynamic_cast<ExtractionDescription*>(description);
    if (!own) return E_INVALIDARG;
    return answer([&] { own->extract(withData); });
  }
};
const ClassRegistration extractionRegistration =
    registerClass<DataExtraction>(CLSID_DataExtraction, L"qiro.DataExtraction");

}  // namespace
}  // namespace qiro
