/*
 * Opens a store through a function looked up by name in a shared library, and returns it with the
 * database and user that the store itself reports.
 */
#include "platform/geodatabase/store/servergeodatabase.h"

#include "platform/os/module.h"

namespace qiro::store {
namespace {

OpenServerStore load() {
  std::wstring reason;
  const auto open =
      reinterpret_cast<OpenServerStore>(functionBeside(L"servergeodatabase.so", kOpenServerStore, reason));
  if (!open) throw Failure{TYPE_E_CANTLOADLIBRARY, L"No server can be reached: " + reason};
  return open;
}

}  // namespace

OpenedServer openServerGeodatabase(const ServerLogin& login) {
  // Looked up once and then kept; when load throws, the static stays unset and the next call tries
  // again.
  static const OpenServerStore open = load();
  const auto store = open(login);
  return {store, store->server()->database, store->server()->user};
}

}  // namespace qiro::store
