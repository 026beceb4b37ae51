/*
 * Turns the exception being handled into an HRESULT, for answer() to return. It is thrown again
 * and sorted by type; a Failure or a system error also passes its words to reportError. This works
 * only while an exception is being handled: with none, the rethrow ends the program.
 */
#include "platform/com/answer.h"

#include <locale>
#include <new>
#include <system_error>

namespace qiro {
namespace {

// What the standard library says is UTF-8 here, for it names files.
std::wstring wordsOf(const std::exception& error) {
  const std::string text = error.what();
  // One place per byte is enough, as a UTF-8 character takes at least one byte. Conversion stops
  // at a malformed byte, and the words end there.
  std::u32string wide(text.size(), U'\0');
  const auto* const from = reinterpret_cast<const char8_t*>(text.data());
  const char8_t* read = from;
  char32_t* written = wide.data();
  std::mbstate_t state{};
  std::use_facet<std::codecvt<char32_t, char8_t, std::mbstate_t>>(std::locale::classic())
      .in(state, from, from + text.size(), read, wide.data(), wide.data() + wide.size(), written);
  return {wide.data(), written};
}

HRESULT codeOf(const std::error_code& error) {
  if (error == std::errc::permission_denied || error == std::errc::operation_not_permitted ||
      error == std::errc::read_only_file_system)
    return E_ACCESSDENIED;
  if (error == std::errc::no_space_on_device) return HRESULT_FROM_WIN32(112);
  if (error == std::errc::filename_too_long) return HRESULT_FROM_WIN32(206);
  return error == std::errc::no_such_file_or_directory ? STG_E_FILENOTFOUND : E_FAIL;
}

}  // namespace

HRESULT answerException() noexcept {
  try {
    throw;
  } catch (const Failure& failure) {
    // A success code must not hide a thrown failure, so it becomes E_FAIL.
    return reportError(FAILED(failure.code) ? failure.code : E_FAIL, failure.words);
  } catch (const HRESULT code) {
    return FAILED(code) ? code : E_FAIL;
  } catch (const std::system_error& error) {
    return reportError(codeOf(error.code()), wordsOf(error));
  } catch (const std::bad_alloc&) {
    return E_OUTOFMEMORY;
  } catch (...) {
    return E_UNEXPECTED;
  }
}

}  // namespace qiro
