// The entries of one folder, in the order of the file system. Without a pattern "." and ".." come
// too; a pattern ("*.lyr", "base.*") is matched without regard to letter case.
//
//   for (DirectoryCursor entry(folder, L"*.lyr"); entry.Next();) use(entry.GetPath());
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

namespace qiro {

class DirectoryCursor {
 public:
  explicit DirectoryCursor(std::wstring_view folder, std::wstring_view pattern = {});
  ~DirectoryCursor();
  DirectoryCursor(const DirectoryCursor&) = delete;
  DirectoryCursor& operator=(const DirectoryCursor&) = delete;

  // Moves to the next entry; false at the end, and for a folder that cannot be read.
  bool Next();

  const std::wstring& GetName() const { return name_; }
  std::wstring GetPath() const;
  bool IsDots() const { return name_ == L"." || name_ == L".."; }
  bool IsHidden() const { return name_.starts_with(L'.') && !IsDots(); }
  bool IsDirectory() const;  // also of a link to one
  std::int64_t GetSize() const;

 private:
  struct Folder;
  std::unique_ptr<Folder> folder_;
  std::wstring path_;
  std::wstring pattern_;
  std::wstring name_;
};

}  // namespace qiro
