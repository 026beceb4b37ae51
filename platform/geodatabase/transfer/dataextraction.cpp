// Extractions: parts of datasets, chosen by an area, into another workspace.
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/valueobject.h"
#include "platform/geodatabase/table/filterobject.h"
#include "platform/geodatabase/transfer/datasettransfer.h"

namespace qiro {
namespace {

// One entry of the list that a caller sees. It only keeps choices, which the description reads
// back when it extracts. A new entry is not excluded and takes all rows, so a caller who changes
// nothing gets the whole table.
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

// Gathers what to copy, where to and which rows, until DataExtraction calls extract. A mapping
// must be set first, through Init or putref_NameMapping, or extract fails with E_UNEXPECTED; only
// Init sets the target. The tables are listed anew with each mapping, while geometry and reference
// stay as they were.
class ExtractionDescription final : public Object<IExtractionDescription> {
 public:
  HRESULT put_IncludeRelated(VARIANT_BOOL) override { return S_OK; }  // what is wanted is listed
  HRESULT Init(IEnumName* names, IName* target, std::int32_t, VARIANT_BOOL) override {
    if (!names || !target) return E_POINTER;
    return answer([&] {
      ComPtr<IEnumNameMapping> mappings;
      target_ = target;
      const auto transfer = create<IGeoDataTransfer>(CLSID_GeoDataTransfer);
      check(transfer->GenerateNameMapping(names, target, mappings.out(), nullptr));
      check(putref_NameMapping(mappings.get()));
    });
  }
  HRESULT putref_NameMapping(IEnumNameMapping* mappings) override {
    if (!mappings) return E_POINTER;
    return answer([&] {
      mappings_ = mappings;
      // Choices made on the tables of an earlier mapping end here: the new entries start with
      // their defaults.
      tables_.clear();
      listTables(*mappings);
    });
  }
  HRESULT putref_SpatialReference(ISpatialReference* reference) override {
    reference_ = reference;
    return S_OK;
  }
  HRESULT put_Mode(std::int32_t) override { return S_OK; }
  // The geometry alone leaves out nothing. It counts only for tables whose RowsType is
  // qiroExtractFilteredRows, and the default is all rows.
  HRESULT SetQueryGeometry(IGeometry* geometry, std::int32_t relation) override {
    geometry_ = geometry;
    relation_ = static_cast<qiroSpatialRelEnum>(relation);
    return S_OK;
  }
  HRESULT get_TableCount(std::int32_t* count) override { return answerValue(tables_.size(), count); }
  HRESULT get_Table(std::int32_t index, IExtractionTable** table) override {
    if (index < 0 || static_cast<std::size_t>(index) >= tables_.size()) return E_INVALIDARG;
    return tables_[static_cast<std::size_t>(index)].table.copyTo(table);
  }

  bool extract(bool withData) {  // whether nothing was left out
    if (!mappings_) throw Failure{E_UNEXPECTED, L"The extraction does not know yet what to copy."};
    // Has to come before the copy, which goes through the same mappings.
    leaveOutExcluded();
    const auto filter = make<SpatialFilter>();
    check(filter->putref_Geometry(geometry_.get()));
    check(filter->put_SpatialRel(relation_));
    // Settles per dataset what the transfer copies. With data wanted, a table set to
    // qiroExtractSchemaOnly still comes empty; without data, all do. A plain table set to filtered
    // rows gets no filter, since only feature classes and raster catalogs have shapes to compare,
    // and so it comes with all its rows.
    const auto chooseRows = [&](IDatasetName& source, CopyOptions& options) {
      const qiroExtractionRows rows = rowsOf(source);
      options.schemaOnly = !withData || rows == qiroExtractSchemaOnly;
      const qiroDatasetType type = typeOf(&source);
      const bool withShapes = type == qiroDTFeatureClass || type == qiroDTRasterCatalog;
      if (withShapes && geometry_ && rows == qiroExtractFilteredRows) options.filter = filter.get();
    };
    // The transfer gets bare pointers to the filter and the reference. Both outlive it, for it is
    // a temporary that ends with this statement.
    return DatasetTransfer(target_.get(), {.reference = reference_.get(), .chooseRows = chooseRows})
        .copy(*mappings_);
  }

 private:
  struct Entry {
    ComPtr<IExtractionTable> table;
    ComPtr<INameMapping> mapping;
    ComPtr<IEnumNameMapping> list;  // that the mapping stands in
  };

  // Goes down into whatever has children, so a feature dataset is represented by its classes and
  // not by an entry of its own. Relationship classes get no entry and cannot be excluded, but they
  // stay in the mappings that go to the transfer.
  void listTables(IEnumNameMapping& mappings) {
    check(mappings.Reset());
    for (const ComPtr<INameMapping>& mapping : elementsOf(&mappings)) {
      const auto source = sourceOf(*mapping);
      ComPtr<IEnumNameMapping> children;
      check(mapping->get_Children(children.out()));
      if (children)
        listTables(*children);
      else if (typeOf(source.get()) != qiroDTRelationshipClass)
        tables_.push_back({make<ExtractionTable>(source), mapping, ComPtr<IEnumNameMapping>(&mappings)});
    }
    check(mappings.Reset());
  }

  void leaveOutExcluded() {
    for (const Entry& entry : tables_) {
      VARIANT_BOOL excluded = VARIANT_FALSE;
      check(entry.table->get_Excluded(&excluded));
      // A class of a feature dataset stands in the list of that dataset and not in the outer one,
      // which is why each entry remembers its list. The mappings are shared with whoever set them,
      // so the removal outlasts the extraction.
      if (excluded) check(query<IEnumNameMappingEdit>(entry.list)->Remove(entry.mapping.get()));
    }
  }

  qiroExtractionRows rowsOf(IDatasetName& source) {
    qiroExtractionRows rows = qiroExtractAllRows;
    for (const Entry& entry : tables_) {
      ComPtr<IDatasetName> name;
      check(entry.table->get_DatasetName(name.out()));
      // Compared as objects and not by their names. A source that has no entry, such as a
      // relationship class, keeps all rows.
      if (isSameObject(name.get(), &source)) check(entry.table->get_RowsType(&rows));
    }
    return rows;
  }

  ComPtr<IEnumNameMapping> mappings_;
  std::vector<Entry> tables_;
  ComPtr<IName> target_;
  ComPtr<ISpatialReference> reference_;
  ComPtr<IGeometry> geometry_;
  qiroSpatialRelEnum relation_ = qiroSpatialRelIntersects;
};
const ClassRegistration registration =
    registerClass<ExtractionDescription>(CLSID_ExtractionDescription, L"qiro.ExtractionDescription");

class DataExtraction final : public Object<IDataExtraction> {
 public:
  HRESULT Extract(IExtractionDescription* description, VARIANT_BOOL withData) override {
    // The settings are read from the class itself and not through its interface, so another
    // implementation of IExtractionDescription is refused, as is null.
    auto* const own = dynamic_cast<ExtractionDescription*>(description);
    if (!own) return E_INVALIDARG;
    return answer([&] { return own->extract(withData) ? S_OK : S_FALSE; });
  }
};
const ClassRegistration extractionRegistration =
    registerClass<DataExtraction>(CLSID_DataExtraction, L"qiro.DataExtraction");

}  // namespace
}  // namespace qiro
