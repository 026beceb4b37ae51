#include "platform/com/answer.h"

#include <new>

namespace qiro {

HRESULT answerException() noexcept {
  try {
    throw;
  } catch (const Failure& failure) {
    return reportError(FAILED(failure.code) ? failure.code : E_FAIL, failure.words);
  } catch (const HRESULT code) {
    return FAILED(code) ? code : E_FAIL;
  } catch (const std::bad_alloc&) {
    return E_OUTOFMEMORY;
  } catch (...) {
    return E_UNEXPECTED;
  }
}

}  // namespace qiro
