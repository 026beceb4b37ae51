#include "platform/carto/layersource.h"

#include <vector>

#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/idset.h"
#include "platform/text/objectstream.h"

namespace qiro {
namespace {

// The filter, held to the rows that a definition admits.
ComPtr<IQueryFilter> narrowed(IQueryFilter* filter, const String& definition) {
  if (definition.IsEmpty()) return filter;
  auto narrow = filter ? cloneOf(filter) : create<IQueryFilter>(CLSID_QueryFilter);
  BString clause;
  if (!narrow || FAILED(narrow->get_WhereClause(clause.out()))) return nullptr;
  narrow->put_WhereClause(clause.IsEmpty() ? definition
                                           : String::formatted(L"(%s) AND (%s)", definition, clause));
  return narrow;
}

}  // namespace

KeptSelection& KeptSelection::operator=(KeptSelection other) noexcept {
  std::swap(selection_, other.selection_);
  std::swap(ids_, other.ids_);
  return *this;
}

void KeptSelection::set(ISelectionSet* selection) {
  selection_ = selection;
  ids_.reset();
}

const ComPtr<ISelectionSet>& KeptSelection::on(ITable* table) {
  if (selection_ || !ids_ || !table) return selection_;
  std::vector<std::int32_t> ids;
  ids_->Reset();
  for (std::int32_t id = 0; ids_->Next(&id) == S_OK;) ids.push_back(id);
  ComPtr<ISelectionSet> made;
  const HRESULT hr =
      table->Select(nullptr, qiroSelectionTypeIDSet, qiroSelectionOptionEmpty, nullptr, made.out());
  if (SUCCEEDED(hr) && made && SUCCEEDED(made->AddList(static_cast<std::int32_t>(ids.size()), ids.data()))) {
    set(made.get());
  }
  return selection_;
}

ComPtr<IFIDSet> KeptSelection::ids() const { return selection_ ? idSetOf(selection_.get()) : cloneOf(ids_); }

HRESULT KeptSelection::save(IStream* stream) const { return SaveObject(ids().get(), stream, false); }
HRESULT KeptSelection::load(IStream* stream) {
  selection_.reset();
  return LoadObject(ids_, stream);
}
bool operator==(const KeptSelection& a, const KeptSelection& b) {
  const auto first = a.ids(), second = b.ids();
  return first && second ? isEqualObject(first.get(), second.get()) : !first && !second;
}

LayerSource::LayerSource(const LayerSource& other)
    : definition(other.definition),
      relativeBase(other.relativeBase),
      fieldInfo(cloneOf(other.fieldInfo)),
      name_(copyOrSame(other.name_)),  // whoever moves a copy changes its name in place
      table_(other.table_),
      selection_(other.selection_),
      definitionSelection_(other.definitionSelection_) {}

LayerSource& LayerSource::operator=(LayerSource other) noexcept {
  std::swap(definition, other.definition);
  std::swap(relativeBase, other.relativeBase);
  std::swap(fieldInfo, other.fieldInfo);
  std::swap(name_, other.name_);
  std::swap(table_, other.table_);
  std::swap(selection_, other.selection_);
  std::swap(definitionSelection_, other.definitionSelection_);
  return *this;
}

void LayerSource::setName(IName* name) {
  name_ = name;
  table_.reset();
  selection_.set(nullptr);
  definitionSelection_.set(nullptr);
}

void LayerSource::setTable(ITable* table) {
  ComPtr<IName> name;
  if (const auto dataset = query<IDataset>(table)) dataset->get_FullName(name.out());
  setName(name.get());
  table_ = table;
}

const ComPtr<ITable>& LayerSource::table() {
  ComPtr<IUnknown> opened;
  if (!table_ && name_ && SUCCEEDED(name_->Open(opened.out()))) table_ = query<ITable>(opened);
  return table_;
}

HRESULT LayerSource::find(IQueryFilter* filter, bool justOne, ISelectionSet** found) {
  const auto option = justOne ? qiroSelectionOptionOnlyOne : qiroSelectionOptionNormal;
  const auto rows = narrowed(filter, definition);
  if (!definition.IsEmpty() && !rows) return E_FAIL;
  if (const auto& among = definitionSelection()) {
    return among->Select(rows.get(), qiroSelectionTypeIDSet, option, nullptr, found);
  }
  return table()->Select(rows.get(), qiroSelectionTypeIDSet, option, nullptr, found);
}

HRESULT LayerSource::search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** rows) {
  if (!table()) return reportError(E_FAIL, L"The data of the layer cannot be opened.");
  const auto narrow = narrowed(filter, definition);
  if (!definition.IsEmpty() && !narrow) return E_FAIL;
  const auto& among = definitionSelection();
  return among ? among->Search(narrow.get(), recycling, rows)
               : table()->Search(narrow.get(), recycling, rows);
}

HRESULT LayerSource::select(IQueryFilter* filter, qiroSelectionResultEnum method, bool justOne) {
  constexpr qiroSetOperation operations[] = {qiroSetUnion, qiroSetUnion, qiroSetDifference,
                                             qiroSetIntersection, qiroSetSymDifference};
  if (method < qiroSelectionResultNew || method > qiroSelectionResultXOR) return E_INVALIDARG;
  if (!table()) return reportError(E_FAIL, L"The data of the layer cannot be opened.");
  const auto before = method == qiroSelectionResultNew ? nullptr : selection();
  const bool takesAway = method == qiroSelectionResultSubtract || method == qiroSelectionResultAnd;
  if (!before && takesAway) return S_OK;
  ComPtr<ISelectionSet> found, combined;
  RETURN_IF_FAILED(find(filter, justOne, found.out()));
  if (before) RETURN_IF_FAILED(before->Combine(found.get(), operations[method], combined.out()));
  setSelection(before ? combined.get() : found.get());
  return S_OK;
}

HRESULT LayerSource::save(IStream* stream) const {
  RETURN_IF_FAILED(SaveObject(name_.get(), stream, false));
  RETURN_IF_FAILED(WriteString(stream, relativeBase));
  RETURN_IF_FAILED(WriteString(stream, definition));
  RETURN_IF_FAILED(selection_.save(stream));
  RETURN_IF_FAILED(definitionSelection_.save(stream));
  return SaveObject(fieldInfo.get(), stream, false);
}

HRESULT LayerSource::load(IStream* stream) {
  RETURN_IF_FAILED(LoadObject(name_, stream));
  RETURN_IF_FAILED(ReadString(stream, relativeBase));
  RETURN_IF_FAILED(ReadString(stream, definition));
  RETURN_IF_FAILED(selection_.load(stream));
  RETURN_IF_FAILED(definitionSelection_.load(stream));
  return LoadObject(fieldInfo, stream);
}

bool operator==(const LayerSource& a, const LayerSource& b) {
  return a.definition == b.definition && a.relativeBase == b.relativeBase &&
         isEqualObject(a.name_.get(), b.name_.get()) && isEqualObject(a.fieldInfo.get(), b.fieldInfo.get()) &&
         a.selection_ == b.selection_ && a.definitionSelection_ == b.definitionSelection_;
}

}  // namespace qiro
