/*
 * Carries schema locks between callers' COM interfaces and a WorkspaceStore. A request becomes one
 * store.lock call with a flag for exclusive or shared; a listing wraps each lock that the store
 * reports in an object of its own and hands out an enumerator over them. The objects hold copies,
 * so they show the locks as they were when listed.
 */
#include "platform/geodatabase/store/schemalock.h"

#include "platform/com/valueobject.h"

namespace qiro {
namespace {

class SchemaLockInfo final : public Object<ISchemaLockInfo> {
 public:
  explicit SchemaLockInfo(store::LockInfo lock) : lock_(std::move(lock)) {}
  HRESULT get_UserName(BSTR* user) override { return answerText(lock_.user, user); }
  HRESULT get_TableName(BSTR* table) override { return answerText(lock_.table, table); }
  HRESULT get_SchemaLockType(qiroSchemaLock* lock) override {
    return answerValue(lock_.exclusive ? qiroExclusiveSchemaLock : qiroSharedSchemaLock, lock);
  }

 private:
  store::LockInfo lock_;
};

}  // namespace

HRESULT changeSchemaLock(store::WorkspaceStore& store, std::wstring_view dataset, qiroSchemaLock lock) {
  // Any other value is refused here, as the comparison below would take it for a shared lock.
  if (lock != qiroExclusiveSchemaLock && lock != qiroSharedSchemaLock) return E_INVALIDARG;
  return answer([&] { store.lock(dataset, lock == qiroExclusiveSchemaLock); });
}

HRESULT currentSchemaLocks(store::WorkspaceStore& store, std::wstring_view dataset,
                           IEnumSchemaLockInfo** locks) {
  if (!locks) return E_POINTER;
  *locks = nullptr;
  return answer([&] {
    std::vector<ComPtr<ISchemaLockInfo>> list;
    for (const store::LockInfo& lock : store.locks(dataset)) list.emplace_back(make<SchemaLockInfo>(lock));
    return enumerate<IEnumSchemaLockInfo>(std::move(list)).copyTo(locks);
  });
}

}  // namespace qiro
