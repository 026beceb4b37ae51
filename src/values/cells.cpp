#include "src/values/cells.h"

#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "src/values/xmlelements.h"

namespace qiro {

ComPtr<IArray> ArrayOf(const Record& record) {
  const auto cells = create<IArray>(CLSID_Array);
  for (const Cell& cell : record) {
    if (cells) cells->Add(cell.get());
  }
  return cells;
}

ComPtr<IArray> TypedArray(const wchar_t* itemType) {
  const auto array = create<IArray>(CLSID_Array);
  if (const auto xml = query<IArrayXmlType>(array)) {
    xml->put_ItemTypeName(itemType);
    xml->put_ItemNamespace(c_xml_ns_qiro);
  }
  return array;
}

HRESULT CopyCell(const Cell& cell, Cell& copy) {
  copy = !cell || query<IGPVariable>(cell) ? cell : cloneOf(cell);
  return cell && !copy ? E_FAIL : S_OK;
}

Cell ResolveCell(IInlineVariableExpander* expander, const Cell& cell, IGPVariableManager* variables) {
  Cell resolved;
  if (cell && expander) expander->ResolveValue(cell.get(), variables, resolved.out());
  return resolved ? resolved : cell;
}

HRESULT AddXmlRecords(IXMLSerializeData* data, const wchar_t* recordType,
                      const std::vector<Record>& records) {
  const auto all = TypedArray(recordType);
  if (!all) return E_FAIL;
  for (const Record& record : records) {
    const auto cells = TypedArray(L"GPValue");
    if (!cells) return E_FAIL;
    for (const Cell& cell : record) RETURN_IF_FAILED(cells->Add(cell.get()));
    RETURN_IF_FAILED(all->Add(cells.get()));
  }
  return data->AddObject(L"Records", all.get());
}

HRESULT ReadXmlRecords(IXMLSerializeData* data, std::vector<Record>& records) {
  ComPtr<IArray> all;
  const HRESULT hr = ReadXmlObject(data, L"Records", L"ArrayOfArrayOfGPValue", all);
  RETURN_IF_FAILED(hr);
  records.clear();
  for (const auto& cells : elementsOf<IArray>(all)) {
    Record record;
    for (const Cell& cell : elementsOf<IGPValue>(cells)) record.push_back(cell);
    records.push_back(std::move(record));
  }
  return hr;
}

}  // namespace qiro
