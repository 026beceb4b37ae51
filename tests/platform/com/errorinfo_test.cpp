#include "platform/com/errorinfo.h"

#include <gtest/gtest.h>

#include <thread>

#include "platform/com/createinstance.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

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
  EXPECT_EQ(recorder->Chain(E_ABORT, 0, L"Copy", IErrorInfo::iid, L"The copy failed."), E_ABORT);
  EXPECT_EQ(recorder->ChainText(L"Tool", L"The tool stopped."), S_OK);
  std::thread([] { EXPECT_TRUE(takeTexts().empty()); }).join();
  EXPECT_EQ(takeTexts(),
            (std::vector<std::wstring>{L"The disk is full.", L"The copy failed.", L"The tool stopped."}));
  EXPECT_TRUE(takeTexts().empty());

  reportError(E_FAIL, L"Before.");
  EXPECT_EQ(recorder->Report(E_INVALIDARG, nullptr, L"Alone."), E_INVALIDARG);
  EXPECT_EQ(takeTexts(), (std::vector<std::wstring>{L"Alone."}));
}

}  // namespace
}  // namespace qiro
