/*
 * Checks how error texts gather on a thread and which of them remain when exceptions pass through
 * a KeptError. Errors are reported or chained, then takeTexts fetches the texts and thereby clears
 * them, so that the next step starts empty. In the KeptError tests, answer turns what a lambda
 * throws into a result code.
 */
#include "platform/com/errorinfo.h"

#include <gtest/gtest.h>

#include <thread>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

// GetErrorInfo takes the error off the thread, so a second call finds nothing and returns an empty
// list.
std::vector<std::wstring> takeTexts() {
  ComPtr<IErrorInfo> error;
  std::vector<std::wstring> texts;
  if (GetErrorInfo(0, error.out()) != S_OK) return texts;
  const auto list = query<IErrorTextList>(error);
  std::int32_t count = 0;
  EXPECT_EQ(list->get_Count(&count), S_OK);
  for (std::int32_t i = 0; i < count; ++i) {
    BString text;
    EXPECT_EQ(list->get_Text(i, text.out()), S_OK);
    texts.emplace_back(text.view());
  }
  return texts;
}

TEST(ErrorRecorder, PutsEachTextBehindTheOnesBefore) {
  const auto recorder = create<IErrorRecorder>(CLSID_ErrorRecorder);
  reportError(E_FAIL, L"The disk is full.");
  // Chain hands back the code it was given, so a caller can return it directly, and adds its text
  // behind the earlier one.
  EXPECT_EQ(recorder->Chain(E_ABORT, 0, L"Copy", IErrorInfo::iid, L"The copy failed."), E_ABORT);
  EXPECT_EQ(recorder->ChainText(L"Tool", L"The tool stopped."), S_OK);
  // Error information belongs to a thread. This runs before the texts are taken here, as they must
  // exist for the other thread's empty list to mean something.
  std::thread([] { EXPECT_TRUE(takeTexts().empty()); }).join();
  EXPECT_EQ(takeTexts(),
            (std::vector<std::wstring>{L"The disk is full.", L"The copy failed.", L"The tool stopped."}));
  EXPECT_TRUE(takeTexts().empty());

  reportError(E_FAIL, L"Before.");
  // Report starts afresh where Chain adds: "Before." is gone.
  EXPECT_EQ(recorder->Report(E_INVALIDARG, nullptr, L"Alone."), E_INVALIDARG);
  EXPECT_EQ(takeTexts(), (std::vector<std::wstring>{L"Alone."}));
}

using Texts = std::vector<std::wstring>;

TEST(KeptError, LeavesTheWordsOfWhatIsThrownThroughIt) {
  const auto failing = [] {
    const KeptError quiet;
    // The exception begins after the guard was made, so its words stay and "Before." does not
    // return.
    check(reportError(E_FAIL, L"The disk is full."));
  };
  reportError(E_FAIL, L"Before.");
  EXPECT_EQ(answer(failing), E_FAIL);
  EXPECT_EQ(takeTexts(), Texts{L"The disk is full."});

  const auto silent = [] {
    const KeptError quiet;
    // Nothing is reported with this exception, so the guard has no newer words to leave and the
    // earlier text stays.
    throw E_ABORT;
  };
  reportError(E_FAIL, L"Before.");
  EXPECT_EQ(answer(silent), E_ABORT);
  EXPECT_EQ(takeTexts(), Texts{L"Before."});
}

TEST(KeptError, HidesWhatFailsWhileAFailureIsCleanedUp) {
  const auto inHandler = [] {
    try {
      check(reportError(E_FAIL, L"The disk is full."));
    } catch (...) {
      // This guard is also left by an exception, but by one that was already caught when it was
      // made. The text to keep is therefore the one from before the guard, not the one reported
      // under it.
      const KeptError why;
      reportError(E_FAIL, L"Nothing to undo.");
      throw;
    }
  };
  struct CleansUp {
    // Runs while the exception is on its way out; the guard ends normally inside and puts the
    // disk's text back.
    ~CleansUp() {
      const KeptError why;
      reportError(E_FAIL, L"Nothing to undo.");
    }
  };
  const auto onTheWay = [] {
    const CleansUp end;
    check(reportError(E_FAIL, L"The disk is full."));
  };
  EXPECT_EQ(answer(inHandler), E_FAIL);
  EXPECT_EQ(takeTexts(), Texts{L"The disk is full."});
  EXPECT_EQ(answer(onTheWay), E_FAIL);
  EXPECT_EQ(takeTexts(), Texts{L"The disk is full."});
}

}  // namespace
}  // namespace qiro
