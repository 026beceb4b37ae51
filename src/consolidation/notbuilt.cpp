// What is declared and not built yet. Who builds a function takes its line away; who calls one before is
// told.
#include "src/consolidation/notbuilt.h"

#include "platform/com/answer.h"

namespace qiro::consolidation {
namespace {

[[noreturn]] void notBuilt(const wchar_t* things) {
  throw Failure{E_NOTIMPL, std::wstring(things) + L" cannot be packaged yet."};
}

}  // namespace

void needToolboxes() { notBuilt(L"Tasks and toolboxes of services"); }

}  // namespace qiro::consolidation
