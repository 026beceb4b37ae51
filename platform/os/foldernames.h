// The names in a folder. A folder that has not changed since it was read is not read again: whoever lists its
// tables, then its feature classes, or asks for many files that are not there, reads it once.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

namespace qiro {

class FolderNames {
 public:
  static std::shared_ptr<const FolderNames> in(const std::filesystem::path& folder, std::error_code& error);
  explicit FolderNames(const std::filesystem::path& folder, std::error_code& error);  // reads it

  // Of the files alone, sorted.
  const std::vector<std::wstring>& files() const;
  // The entry whose name is this one apart from letter case; empty for none.
  std::string entryNoCase(const std::string& name) const;
  bool hasFileNoCase(const std::string& name) const;
  // The files whose names begin so apart from letter case.
  std::vector<std::string> filesBeginning(const std::string& start) const;
  std::size_t count() const { return entries_.size(); }
  // Each file's name in small letters, in any order.
  void eachFileNoCase(const std::function<void(std::string_view)>& visit) const;

 private:
  struct Entry {
    std::string name;
    bool isFile;
  };
  // The first that is called so apart from letter case; null for none.
  const Entry* find(const std::string& name, bool mustBeFile) const;
  void chain() const;

  std::vector<Entry> entries_;
  mutable std::once_flag filesAsked_, entryAsked_;  // what nobody asks for is not made
  mutable std::vector<std::wstring> files_;
  // By names in small letters: the first entry of each chain, and the one after each entry. Folders that change
  // with each question are chained as often, so this is less than a map of their names.
  mutable std::vector<std::size_t> chains_, next_;
};

using FileNames = std::shared_ptr<const std::vector<std::wstring>>;
FileNames fileNamesIn(const std::filesystem::path& folder, std::error_code& error);

std::string entryNoCase(const std::filesystem::path& folder, const std::string& name);

// Why its names cannot be read; no error where they can.
std::error_code whyUnreadable(const std::filesystem::path& folder);

}  // namespace qiro
