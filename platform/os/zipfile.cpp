/*
 * Builds an archive through libzip, which only collects entries until `close` writes them out. An
 * archive still open in the destructor is discarded.
 */
#include "platform/os/zipfile.h"

#include <zip.h>

#include "platform/com/answer.h"
#include "platform/os/files.h"

namespace qiro {
namespace {
constexpr zip_uint32_t fastest = 1;  // smaller files take several times as long
}

ZipWriter::ZipWriter(std::wstring_view path) : path_(path) {
  int error = 0;
  archive_ = zip_open(toSystemPath(path).c_str(), ZIP_CREATE | ZIP_TRUNCATE, &error);
  if (!archive_) throw Failure{STG_E_WRITEFAULT, L"The archive '" + path_ + L"' cannot be written."};
}
ZipWriter::~ZipWriter() {
  if (archive_) zip_discard(archive_);
}

void ZipWriter::fail() const {
  throw Failure{STG_E_WRITEFAULT,
                L"The archive '" + path_ + L"' cannot be written: " + fromUtf8(zip_strerror(archive_))};
}

void ZipWriter::add(const std::string& name, std::wstring_view file) {
  zip_source_t* const source = zip_source_file(archive_, toSystemPath(file).c_str(), 0, -1);
  if (!source) fail();
  const zip_int64_t index = zip_file_add(archive_, name.c_str(), source, ZIP_FL_ENC_UTF_8);
  // libzip owns the source only once zip_file_add has succeeded; before that it must be freed
  // here.
  if (index < 0) zip_source_free(source);
  if (index < 0 ||
      zip_set_file_compression(archive_, static_cast<zip_uint64_t>(index), ZIP_CM_DEFLATE, fastest) < 0)
    fail();
}

void ZipWriter::close() {
  // A failed zip_close leaves the archive open: fail() still reads its message, and the destructor
  // discards it. After success the pointer is no longer valid.
  if (zip_close(archive_) < 0) fail();
  archive_ = nullptr;
}

}  // namespace qiro
