/*
 * Keeps one pending error for each thread and builds the objects that describe it. An error is a
 * list of texts: Chain copies those of the pending error into a new object, adds its own and makes
 * that one pending, so that the list leads from the cause outwards. GetErrorInfo takes the pending
 * error away, and KeptError sets it aside for as long as a scope lasts.
 */
#include "platform/com/errorinfo.h"

#include <exception>
#include <utility>
#include <vector>

#include "platform/com/createinstance.h"
#include "platform/com/shownnames.h"
#include "platform/text/bstring.h"
#include "platform/text/withoutpasswords.h"

namespace qiro {
namespace {

// An error and, behind its description, the separate texts that it was made of.
class ErrorInfo final : public Object<IErrorInfo, ICreateErrorInfo, IErrorTextList> {
 public:
  HRESULT GetGUID(GUID* source) override {
    if (!source) return E_POINTER;
    *source = guid_;
    return S_OK;
  }
  HRESULT GetSource(BSTR* source) override { return source_.copyTo(source); }
  HRESULT GetDescription(BSTR* description) override {
    String all;
    for (const BString& text : texts_) {
      // The break goes before a text and not behind it, so that none is left at the end.
      if (!all.IsEmpty()) all += L'\n';
      all += text.c_str();
    }
    return answerText(all.view(), description);
  }
  HRESULT GetHelpFile(BSTR* file) override { return helpFile_.copyTo(file); }
  HRESULT GetHelpContext(DWORD* context) override {
    if (!context) return E_POINTER;
    *context = helpContext_;
    return S_OK;
  }

  HRESULT SetGUID(REFGUID source) override { return guid_ = source, S_OK; }
  HRESULT SetSource(const wchar_t* source) override { return source_ = source, S_OK; }
  HRESULT SetDescription(const wchar_t* description) override {
    // Replaces the whole list, chained texts included; only `append` adds to it.
    texts_.assign(1, shown(description));
    return S_OK;
  }
  HRESULT SetHelpFile(const wchar_t* file) override { return helpFile_ = file, S_OK; }
  HRESULT SetHelpContext(DWORD context) override { return helpContext_ = context, S_OK; }

  HRESULT get_Count(std::int32_t* count) override {
    if (!count) return E_POINTER;
    *count = static_cast<std::int32_t>(texts_.size());
    return S_OK;
  }
  HRESULT get_Text(std::int32_t index, BSTR* text) override {
    if (index < 0 || index >= static_cast<std::int32_t>(texts_.size())) return E_INVALIDARG;
    return texts_[static_cast<std::size_t>(index)].copyTo(text);
  }

  void append(const wchar_t* text) { texts_.push_back(shown(text)); }

 private:
  // SetDescription and `append` both pass their texts through here, so the list holds them only
  // after withoutPasswords has seen them. Texts copied from an earlier error pass a second time.
  // Null becomes an empty text.
  static BString shown(const wchar_t* text) {
    return BString(withoutPasswords(ShownName::in(text ? text : L"")).c_str());
  }

  GUID guid_;
  BString source_;
  BString helpFile_;
  DWORD helpContext_ = 0;
  std::vector<BString> texts_;
};

// Being separate for each thread it needs no lock, and an error must be fetched on the thread that
// reported it.
thread_local ComPtr<IErrorInfo> pending;

class ErrorRecorder final : public Object<IErrorRecorder> {
 public:
  HRESULT Chain(HRESULT code, std::int32_t helpContext, const wchar_t* source, REFIID id,
                const wchar_t* text) override {
    // A new object, because the pending one may still be held by whoever set it.
    const ComPtr<ErrorInfo> chained = make<ErrorInfo>();
    // Has to come before `append`, so that the cause stands first, and before SetErrorInfo, which
    // replaces the error that is copied here.
    copyPendingTexts(*chained);
    chained->append(text);
    chained->SetSource(source);
    chained->SetGUID(id);
    chained->SetHelpContext(static_cast<DWORD>(helpContext));
    SetErrorInfo(0, chained.get());
    return code;
  }
  HRESULT Report(HRESULT code, const GUID* source, const wchar_t* description) override {
    // Starts afresh: unlike in Chain, the texts of the pending error are dropped.
    const ComPtr<ErrorInfo> error = make<ErrorInfo>();
    error->SetDescription(description);
    if (source) error->SetGUID(*source);
    SetErrorInfo(0, error.get());
    return code;
  }
  HRESULT ChainText(const wchar_t* source, const wchar_t* text) override {
    // Chain hands back the code it is given, so this answers S_OK.
    return Chain(S_OK, 0, source, GUID_NULL, text);
  }
  HRESULT Clear() override { return SetErrorInfo(0, nullptr); }

 private:
  static void copyPendingTexts(ErrorInfo& into) {
    // An error with a list gives its texts one by one. Any other kind has only its description,
    // which then counts as a single text.
    if (const auto list = query<IErrorTextList>(pending)) {
      std::int32_t count = 0;
      list->get_Count(&count);
      for (std::int32_t i = 0; i < count; ++i) {
        BString text;
        if (SUCCEEDED(list->get_Text(i, text.out()))) into.append(text);
      }
    } else if (pending) {
      BString text;
      if (SUCCEEDED(pending->GetDescription(text.out()))) into.append(text);
    }
  }
};

const ClassRegistration recorder = registerClass<ErrorRecorder>(CLSID_ErrorRecorder, L"qiro.ErrorRecorder");

}  // namespace

HRESULT CreateErrorInfo(ICreateErrorInfo** error) {
  return ComPtr<ICreateErrorInfo>(make<ErrorInfo>()).copyTo(error);
}

HRESULT SetErrorInfo(ULONG, IErrorInfo* error) {
  pending = error;
  return S_OK;
}

// Hands the reference over to the caller and leaves nothing pending, so that a second call in a
// row answers null and S_FALSE.
HRESULT GetErrorInfo(ULONG, IErrorInfo** error) {
  if (!error) return E_POINTER;
  *error = pending.detach();
  return *error ? S_OK : S_FALSE;
}

HRESULT reportError(HRESULT code, std::wstring_view description) {
  const ComPtr<ErrorInfo> error = make<ErrorInfo>();
  error->SetDescription(String(description));
  SetErrorInfo(0, error.get());
  return code;
}

// Leaves nothing pending for the scope that follows. The count of exceptions under way is noted
// because the scope may itself be part of an unwinding, where the count is above zero from the
// start.
KeptError::KeptError()
    : error_(std::exchange(pending, nullptr)),
      thrownBefore_(std::uncaught_exceptions()),
      isInHandler_(std::current_exception() != nullptr) {}

KeptError::~KeptError() {
  // One exception at the start and one at the end means that the scope ended normally; two mean
  // that a new one is leaving it. In that case an error reported meanwhile stays, as it belongs to
  // the new exception. Otherwise the kept one comes back, even if it is null. A KeptError made
  // inside a handler puts its error back in either case.
  const bool isThrownThrough = !isInHandler_ && std::uncaught_exceptions() > thrownBefore_;
  if (!isThrownThrough || !pending) pending = std::move(error_);
}

}  // namespace qiro
