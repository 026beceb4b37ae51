#include "platform/os/vouching.h"

#include <fcntl.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <pwd.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstdint>
#include <cstdlib>
#include <span>

#include "platform/com/answer.h"
#include "platform/os/descriptor.h"
#include "platform/os/files.h"
#include "platform/os/folders.h"
#include "platform/os/unfinished.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

constexpr std::size_t kKeySize = 32;

std::string newKey() {
  std::string key(kKeySize, '\0');
  if (::getrandom(key.data(), key.size(), 0) != std::ssize(key))
    throw Failure{E_FAIL, L"The system gives no random numbers."};
  return key;
}

// Empty where there is none that only this user can read and write. Who cannot open it at this moment, as he has too
// many files open, must not take another one.
std::string readKey(const fs::path& file) {
  const Opened opened(::open(file.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  const bool isNone = !opened && (errno == ENOENT || errno == ENOTDIR || errno == EACCES || errno == ELOOP);
  if (isNone) return {};
  struct stat status = {};
  std::string key(kKeySize, '\0');
  const ssize_t size =
      opened && ::fstat(opened.get(), &status) == 0 ? ::read(opened.get(), key.data(), key.size()) : -1;
  if (size < 0) throw unfinished::Unreadable(file, errno);
  const bool isPrivate = status.st_uid == ::geteuid() && (status.st_mode & (S_IRWXG | S_IRWXO)) == 0;
  return isPrivate && size == std::ssize(key) ? key : std::string();
}

// It gets its name when it is whole. Of several processes that make one at a moment, the first has made it for all.
void makeKey(const fs::path& file) {
  const std::string key = newKey();
  std::string part = file.string() + ".XXXXXX";
  const Opened made(::mkostemp(part.data(), O_CLOEXEC));  // for nobody else to read
  if (!made) return;
  const bool isWhole =
      ::write(made.get(), key.data(), key.size()) == std::ssize(key) && ::fsync(made.get()) == 0;
  if (isWhole && ::link(part.c_str(), file.c_str()) != 0 && errno != EEXIST)  // not all disks know links
    ::rename(part.c_str(), file.c_str());
  ::unlink(part.c_str());
}

std::string keyIn(const std::wstring& folder) {
  if (folder.empty()) return {};
  const fs::path file = toUtf8(folder + L"/records.key");
  if (std::string key = readKey(file); !key.empty()) return key;
  CreateDirectories(folder);
  makeKey(file);
  return readKey(file);
}

// In his home as the system knows it: the environment may say something else to each of his programs. Empty for none.
std::wstring folderOfUser() {
  errno = 0;
  const passwd* const user = ::getpwuid(::geteuid());
  if (!user && (errno == EMFILE || errno == ENFILE || errno == ENOMEM))
    throw unfinished::Unreadable("/etc/passwd", errno);
  return user && user->pw_dir ? fromUtf8(user->pw_dir) + L"/.config/qiro" : std::wstring();
}

// Services may have no home that they can write to.
std::string findKey() {
  std::string key = keyIn(folderOfUser());
  if (key.empty()) key = keyIn(configurationFolder(false));
  if (key.empty()) key = keyIn(privateTemporaryFolder());
  return key.empty() ? newKey() : key;  // then only this process knows what is its own
}

const std::string& ownKey() {
  static const std::string key = findKey();
  return key;
}

}  // namespace

std::string vouchFor(std::string_view text) {
  const std::string& key = ownKey();
  std::array<std::uint8_t, EVP_MAX_MD_SIZE> seal = {};
  if (!::HMAC(EVP_sha256(), key.data(), static_cast<int>(key.size()),
              reinterpret_cast<const std::uint8_t*>(text.data()), text.size(), seal.data(), nullptr))
    throw Failure{E_FAIL, L"This system's libcrypto has no SHA-256."};
  constexpr std::string_view kDigits = "0123456789abcdef";
  constexpr std::size_t kBytes = 8;
  std::string letters;
  for (const std::uint8_t byte : std::span(seal).first(kBytes)) {
    letters += kDigits[byte >> 4U];
    letters += kDigits[byte & 15U];
  }
  return letters;
}

}  // namespace qiro
