// One tree of the registry as a text file:
//
//   [Software\QIRO\Vorlex\Settings]
//   "My Toolboxes Folder" = "/home/ann/toolboxes"
//   "CanEditMetadata" = 1
//
// "\" is written twice in quotes, a line end as \n. Names may stand without quotes. Lines that say something
// else, such as comments, stay where they are when the file is changed.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace qiro {

using SettingsValue = std::variant<std::uint32_t, std::wstring>;

class SettingsFile {
 public:
  struct Line {
    std::wstring name;
    std::optional<SettingsValue> value;
    std::wstring kept;  // the line itself, when it holds no value
  };
  struct Section {
    std::wstring key;
    std::vector<Line> lines;
  };

  void parse(std::string_view bytes);
  std::string text() const;

  // A key exists when it or one below it has a section.
  bool hasKey(std::wstring_view key) const;
  std::vector<std::wstring> subkeys(std::wstring_view key) const;
  Section& addKey(std::wstring_view key);

  const SettingsValue* find(std::wstring_view key, std::wstring_view name) const;
  void set(std::wstring_view key, std::wstring_view name, SettingsValue value);
  bool remove(std::wstring_view key, std::wstring_view name);

 private:
  Section* section(std::wstring_view key);

  std::vector<Section> sections_{Section{}};  // the first holds what stands above all keys
};

}  // namespace qiro
