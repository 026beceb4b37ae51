#include "src/toolbase/outputrules.h"

#include <chrono>
#include <thread>

#include "platform/com/errorinfo.h"
#include "platform/geodatabase/dataset.h"
#include "platform/geodatabase/relationship.h"
#include "platform/geodatabase/table.h"
#include "platform/geodatabase/workspace.h"
#include "platform/text/bstring.h"
#include "platform/text/errortext.h"
#include "platform/text/told.h"

namespace qiro {
namespace {

enum : std::int32_t {
  kDoesNotExist = 110,
  kOutputExists = 258,
  kNoExclusiveLock = 464,
  kMayNotBeDeleted = 600,
  kDeletionFailed = 601,
  kNameInUse = 605,
};

constexpr HRESULT kLockedByOthers = HRESULT_FROM_WIN32(33);

bool isInUse(IUnknown* dataset) {
  VARIANT_BOOL inUse = VARIANT_FALSE;
  const auto info = query<IDatasetEditInfo>(dataset);
  return info && SUCCEEDED(info->get_IsInUse(&inUse)) && inUse;
}

// Others may be asking the same at this moment. A server's lock has waited for them itself when it is
// refused.
HRESULT haveAlone(ISchemaLock& lock) {
  constexpr auto kPatience = std::chrono::milliseconds(500);
  const auto end = std::chrono::steady_clock::now() + kPatience;
  HRESULT hr = lock.ChangeSchemaLock(qiroExclusiveSchemaLock);
  while (FAILED(hr) && std::chrono::steady_clock::now() < end) {
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    hr = lock.ChangeSchemaLock(qiroExclusiveSchemaLock);
  }
  return hr;
}

// It stays when it is overwritten, and who reads it reads on.
bool isTableOfServer(IUnknown* dataset) {
  ComPtr<IWorkspace> workspace;
  qiroWorkspaceType type = qiroFileSystemWorkspace;
  const auto table = query<ITable>(dataset) ? query<IDataset>(dataset) : nullptr;
  return table && SUCCEEDED(table->get_Workspace(workspace.out())) && workspace &&
         SUCCEEDED(workspace->get_Type(&type)) && type == qiroRemoteDatabaseWorkspace;
}

// Whoever has it alone for a moment is the only one.
HRESULT proveUnused(IGPUtilities& utilities, IUnknown* dataset) {
  VARIANT_BOOL wanted = VARIANT_FALSE;
  if (const auto options = query<IGPUtilitiesOptions>(&utilities))
    options->get_ExclusiveLockBeforeDelete(&wanted);
  const auto lock = wanted && !isTableOfServer(dataset) ? query<ISchemaLock>(dataset) : nullptr;
  if (!lock) return S_OK;
  RETURN_IF_FAILED(haveAlone(*lock));
  return lock->ChangeSchemaLock(qiroSharedSchemaLock);
}

// The new table has none, whatever its fields. A server's may keep its own.
void tellOfRelationships(IUnknown* old, IGPMessages& messages) {
  const KeptError quiet;
  ComPtr<IEnumRelationshipClass> relationships;
  const auto objects = isTableOfServer(old) ? nullptr : query<IObjectClass>(old);
  if (!objects || FAILED(objects->get_RelationshipClasses(qiroRelRoleAny, relationships.out()))) return;
  ComPtr<IRelationshipClass> each;
  while (relationships && relationships->Next(each.out()) == S_OK) {
    if (told(each, &IRelationshipClass::get_IsAttachmentRelationship)) continue;
    messages.AddWarning(String::formatted(
        L"The relationship class '%s' ends when the new '%s' takes the place of the old one.",
        told(query<IDataset>(each), &IDataset::get_Name), told(query<IDataset>(old), &IDataset::get_Name)));
  }
}

}  // namespace

HRESULT OutputRules::tell(std::int32_t code, std::initializer_list<String> inserts) const {
  const auto service = messages_ ? query<IGPErrorService>(&utilities_) : nullptr;
  const String* const insert = inserts.begin();
  if (!service) return E_FAIL;
  if (inserts.size() == 0) service->AddByCode(qiroGPMessageTypeError, code, messages_);
  if (inserts.size() == 1) service->AddWithInsert(qiroGPMessageTypeError, code, insert[0], messages_);
  if (inserts.size() == 2)
    service->AddWithInserts(qiroGPMessageTypeError, code, insert[0], insert[1], messages_);
  return E_FAIL;
}

HRESULT OutputRules::tell(const Fault& fault) const {
  switch (fault.reason) {
    case Fault::noContainer:
      return tell(kDoesNotExist, {fault.subject});
    case Fault::exists:
      return tell(kOutputExists, {path_});
    case Fault::otherKind:
      return tell(kMayNotBeDeleted, {path_});
    case Fault::nameTaken:
      return tell(kNameInUse, {fault.subject, fault.words});
    case Fault::badName:
      break;
  }
  if (messages_) messages_->AddError(E_INVALIDARG, fault.words);
  return E_INVALIDARG;
}

HRESULT OutputRules::testOld(IUnknown* old) const {
  if (isInUse(old)) return tell(kMayNotBeDeleted, {path_});
  const HRESULT hr = proveUnused(utilities_, old);
  if (hr == kLockedByOthers) return tell(kNoExclusiveLock, {}), hr;
  if (FAILED(hr)) return tellThatItStays(hr);
  if (messages_) tellOfRelationships(old, *messages_);
  return hr;
}

HRESULT OutputRules::tellThatItStays(HRESULT why) const {
  const String words = takeErrorText();
  tell(kDeletionFailed, {path_});
  if (messages_ && !words.IsEmpty()) messages_->AddError(why, words);
  return why;
}

}  // namespace qiro
