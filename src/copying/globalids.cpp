// Shapefiles have no type for global identifiers: a copy into one keeps them in a text field. A new output
// has it from the start; one that was there before gets it after the rows.
#include <algorithm>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/workspace.h"
#include "platform/gp/utilities.h"
#include "platform/text/variantvalue.h"
#include "qiro/copying/transactions.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/copying/copiedids.h"
#include "src/outputs/workspaces.h"

namespace qiro {
namespace {

constexpr wchar_t kFieldName[] = L"GlobalID";
// 32 hex digits, 4 hyphens and 2 braces make 38 characters.
constexpr std::int32_t kFieldLength = 38;  // in braces
enum : std::int32_t { kNotWritten = 224, kFieldLeftOut = 592 };

// Looks the field up by name once it is added, to learn its place. `index` may still be -1 after a
// success, so CopyGlobalIDs tests it.
HRESULT addField(ITable* output, std::int32_t* index) {
  const auto field = create<IFieldEdit>(CLSID_Field);
  if (!field) return E_FAIL;
  field->put_Name(kFieldName);
  field->put_Type(qiroFieldTypeString);
  field->put_Length(kFieldLength);
  field->put_IsNullable(VARIANT_FALSE);
  RETURN_IF_FAILED(output->AddField(query<IField>(field).get()));
  return output->FindField(kFieldName, index);
}

// Rows that were in the output before are passed over.
HRESULT writeIds(ITable* input, std::int32_t source, ITable* output, std::int32_t target,
                 const CopiedIds& ids) {
  ComPtr<ICursor> rows;
  ComPtr<IRow> from, to;
  RETURN_IF_FAILED(output->Update(nullptr, VARIANT_FALSE, rows.out()));
  HRESULT next = S_OK;
  while ((next = rows->NextRow(to.out())) == S_OK) {
    std::int32_t id = -1;
    Variant value;
    RETURN_IF_FAILED(to->get_OID(&id));
    // The search is binary and needs `ids` sorted by output ID. With the pairs (7, 1) and (9, 3),
    // output row 3 takes its value from input row 9; row 2 also lands on (9, 3), but 3 is not 2,
    // so it is skipped.
    const auto pair = std::ranges::lower_bound(ids, id, {}, &CopiedIds::value_type::second);
    if (pair == ids.end() || pair->second != id) continue;
    RETURN_IF_FAILED(input->GetRow(pair->first, from.out()));
    RETURN_IF_FAILED(from->get_Value(source, value.out()));
    RETURN_IF_FAILED(to->put_Value(target, value));
    RETURN_IF_FAILED(rows->UpdateRow(to.get()));
  }
  // The loop ends after the last row as well as on an error; only an error returns here, before
  // the flush.
  RETURN_IF_FAILED(next);
  return rows->Flush();
}

}  // namespace

HRESULT IsInShapefileWorkspace(IUnknown* dataset, VARIANT_BOOL* answer) {
  if (!answer) return E_POINTER;
  *answer = VARIANT_FALSE;
  const auto workspace = workspaceOf(dataset);
  if (!workspace) return E_FAIL;
  if (outputs::isShapefileWorkspace(workspace.get())) *answer = VARIANT_TRUE;
  return S_OK;
}

// The name of the input's field, or empty where there is nothing to carry: the output is in no
// shapefile workspace or has a GlobalID field already, or the input has no global IDs. A failed
// workspace test leaves the flag false and so gives an empty name too.
String globalIdFieldToCarry(ITable* input, ITable* output) {
  VARIANT_BOOL toShapefile = VARIANT_FALSE, has = VARIANT_FALSE;
  BString name;
  std::int32_t present = -1;
  IsInShapefileWorkspace(output, &toShapefile);
  if (!toShapefile || FAILED(output->FindField(kFieldName, &present)) || present >= 0) return {};
  const auto description = query<IGlobalIdDescription>(input);
  if (description && SUCCEEDED(description->get_HasGlobalID(&has)) && has)
    description->get_GlobalIDFieldName(name.out());
  return name.c_str();
}

HRESULT CopyGlobalIDs(ITable* input, const String& field, ITable* output, const CopiedIds& ids,
                      IGPMessages* messages, IGPEnvironmentManager* environments) {
  std::int32_t source = -1, target = -1;
  RETURN_IF_FAILED(output->FindField(kFieldName, &target));
  if (target >= 0) return S_OK;
  // A field that cannot be added costs only a warning, and the copy goes on; failures further down
  // are returned.
  if (FAILED(addField(output, &target))) {
    GPFunctionBase::AddMessageArgs(qiroGPMessageTypeWarning, kFieldLeftOut, messages, field);
    return S_OK;
  }
  RETURN_IF_FAILED(input->FindField(field, &source));
  if (source < 0 || target < 0) return E_FAIL;

  // The caller's pairs are const and may come in another order, so a copy is sorted for writeIds.
  CopiedIds sorted(ids);
  std::ranges::sort(sorted, {}, &CopiedIds::value_type::second);
  const auto transaction = startTransaction(query<IDataset>(output).get(), environments);
  HRESULT written = writeIds(input, source, output, target, sorted);
  // Commits only when writeIds got through all rows. The first failure is what the caller gets,
  // even if no message can be made.
  if (SUCCEEDED(written)) written = transaction->Commit();
  const auto service = FAILED(written) ? create<IGPErrorService>(CLSID_GPUtilities) : nullptr;
  if (service) service->AddByCode(qiroGPMessageTypeError, kNotWritten, messages);
  return written;
}

}  // namespace qiro
