#include <algorithm>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/joinedtable.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/copying/copiedids.h"

namespace qiro {
namespace {

constexpr std::int32_t kOutputTakesNone = 1177;
// The attachments of so many rows are in memory at a time.
constexpr std::size_t kRowsAtOnce = 1000;

// Files belong to the rows of the first table, whose ids the rows of a join have.
ComPtr<ITableAttachments> attachmentsOf(ITable* table) {
  return query<ITableAttachments>(firstTableOf(table));
}

HRESULT openOutput(ITable* output, IAttachmentManager** manager) {
  const auto attachments = query<ITableAttachments>(output);
  if (!attachments) return E_NOINTERFACE;
  RETURN_IF_FAILED(attachments->AddAttachments());
  return GetAttachmentManager(output, manager);
}

HRESULT copyOne(IAttachment& attachment, const CopiedIds& ids, IAttachmentManager& target) {
  std::int32_t parent = -1;
  RETURN_IF_FAILED(attachment.get_ParentID(&parent));
  const auto pair = std::ranges::lower_bound(ids, parent, {}, &CopiedIds::value_type::first);
  if (pair == ids.end() || pair->first != parent) return S_OK;
  if (const auto edit = query<IAttachmentEdit>(&attachment)) edit->put_ParentID(pair->second);
  return target.AddAttachment(pair->second, &attachment, nullptr);
}

}  // namespace

bool hasAttachments(ITable* table) {
  const auto attachments = attachmentsOf(table);
  VARIANT_BOOL has = VARIANT_FALSE;
  return attachments && SUCCEEDED(attachments->get_HasAttachments(&has)) && has;
}

HRESULT GetAttachmentManager(ITable* table, IAttachmentManager** manager) {
  if (!table) return E_INVALIDARG;
  if (!manager) return E_POINTER;
  *manager = nullptr;
  if (!hasAttachments(table)) return E_FAIL;
  return SUCCEEDED(attachmentsOf(table)->get_AttachmentManager(manager)) && *manager ? S_OK : E_FAIL;
}

HRESULT CopyAttachments(ITable* input, ITable* output, IGPMessages* messages, const CopiedIds& ids) {
  ComPtr<IAttachmentManager> source, target;
  if (FAILED(GetAttachmentManager(input, source.out()))) return S_OK;
  if (FAILED(openOutput(output, target.out()))) {
    if (messages) GPFunctionBase::AddMessageArgs(qiroGPMessageTypeWarning, kOutputTakesNone, messages);
    return S_OK;
  }
  CopiedIds sorted(ids);
  std::ranges::stable_sort(sorted, {}, &CopiedIds::value_type::first);
  HRESULT result = S_OK;
  for (std::size_t start = 0; start < sorted.size(); start += kRowsAtOnce) {
    const auto parents = create<IFIDSet>(CLSID_FIDSet);
    if (!parents) return E_OUTOFMEMORY;
    for (std::size_t i = start; i < std::min(start + kRowsAtOnce, sorted.size()); ++i)
      RETURN_IF_FAILED(parents->Add(sorted[i].first));
    ComPtr<IEnumAttachment> attachments;
    RETURN_IF_FAILED(source->GetAttachmentsByParentIDs(parents.get(), VARIANT_TRUE, attachments.out()));
    ComPtr<IAttachment> attachment;
    HRESULT next = S_FALSE;
    while (attachments && (next = attachments->Next(attachment.out())) == S_OK) {
      const HRESULT copied = copyOne(*attachment, sorted, *target);
      if (SUCCEEDED(result) && FAILED(copied)) result = copied;
    }
    RETURN_IF_FAILED(next);
  }
  return result;
}

}  // namespace qiro
