// A folder that a service publishes under an address: from paths to addresses and back. Names are escaped in
// addresses ("plan%20b.pdf"), and neither way leads out of the folder.
#pragma once

#include <functional>
#include <optional>

#include "platform/text/string.h"

namespace qiro {

class PublishedFolder {
 public:
  // Either may be empty: then nothing lies in it.
  PublishedFolder(const String& address, const String& path);

  // None for what lies elsewhere. An address that leads out of the folder throws a Failure.
  std::optional<String> pathOf(const String& address) const;
  std::optional<String> addressOf(const String& path) const;
  bool hasAddress(const String& address) const;

 private:
  String address_, path_;
};

// "plans/plan%20b.pdf" for "plans/plan b.pdf", and back.
String escapedPath(const String& path);
String unescapedPath(const String& address);

// What the file is called to which an address or a path leads: "https://host/plan%20b.pdf?token=…" is that of
// "plan b.pdf".
String fileNameIn(const String& addressOrPath);

// Writes a new file into a folder that others write to at the same time: `write` gets a path of its own, then
// the whole file takes the first free name ("plan.txt", "plan1.txt"), with all that was written beside it.
// Answers its path.
String placeFile(const String& folder, const String& baseName, const String& extension,
                 const std::function<void(const String& path)>& write);

}  // namespace qiro
