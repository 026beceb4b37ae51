#include "platform/os/module.h"

#include <gtest/gtest.h>

#include "platform/os/files.h"

namespace qiro {
namespace {

// Toolboxes begin as copies of one another: the same names are in both.
TEST(Modules, CallTheirOwnFunctions) {
  for (const auto& [path, name] : {std::pair{FIRST_TWIN, "first"}, {SECOND_TWIN, "second"}}) {
    std::wstring reason;
    const HINSTANCE twin = loadModule(fromUtf8(path), &reason);
    const auto ask = reinterpret_cast<const char* (*)()>(functionIn(twin, "askTwin"));
    ASSERT_TRUE(ask) << toUtf8(reason);
    EXPECT_STREQ(ask(), name);
  }
}

}  // namespace
}  // namespace qiro
