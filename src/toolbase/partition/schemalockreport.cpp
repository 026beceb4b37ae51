/*
 * Writes the schema locks held on a feature class, and on the feature dataset it lies in, to a
 * tool's messages, as one informative line per lock. The locks are just read and told, neither
 * taken nor released.
 */
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataset.h"
#include "platform/geodatabase/table.h"
#include "qiro/toolbase/gppartitionfunction.h"

namespace qiro {
namespace {

void reportLocks(ISchemaLock* dataset, IGPMessages* messages) {
  const auto service = create<IGPErrorService>(CLSID_GPUtilities);
  ComPtr<IEnumSchemaLockInfo> locks;
  ComPtr<ISchemaLockInfo> lock;
  if (!service || !dataset || FAILED(dataset->GetCurrentSchemaLocks(locks.out())) || !locks) return;
  while (locks->Next(lock.out()) == S_OK) {
    BString user, table;
    qiroSchemaLock kind = qiroSharedSchemaLock;
    lock->get_UserName(user.out());
    lock->get_TableName(table.out());
    // A lock whose type cannot be read is told as shared, the value that kind starts with.
    lock->get_SchemaLockType(&kind);
    const wchar_t* const word = kind == qiroExclusiveSchemaLock ? L"exclusive" : L"shared";
    service->AddWithText(qiroGPMessageTypeInformative, 1,
                         String::formatted(L"%s has %s lock on %s", user, word, table), messages);
  }
}

}  // namespace

HRESULT ReportSchemaLocks(IFeatureClass* featureClass, IGPMessages* messages) {
  if (!featureClass) return E_FAIL;
  ComPtr<IFeatureDataset> dataset;
  reportLocks(query<ISchemaLock>(featureClass).get(), messages);
  featureClass->get_FeatureDataset(dataset.out());
  // A class outside a feature dataset leaves the pointer null, and reportLocks then adds nothing.
  reportLocks(query<ISchemaLock>(dataset).get(), messages);
  return S_OK;
}

}  // namespace qiro
