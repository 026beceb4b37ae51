/*
 * Keeps a toolbox file's list of tools in memory and its tools in streams of their own. The
 * constructor reads the alias, help and names, while tool() opens one tool's streams when asked.
 * add(), replace() and remove() work on the tool streams at once and keep names_ in step with
 * them, but the list itself goes out only in commit(), which has to come last. Names are matched
 * without regard to letter case throughout.
 */
#include "framework/tools/storedtools.h"

#include <algorithm>
#include <array>

#include "platform/com/answer.h"
#include "platform/gp/storagefolder.h"
#include "platform/text/filesystempath.h"
#include "platform/text/objectstream.h"

namespace qiro {
namespace {

constexpr short kVersion = 1;
constexpr const wchar_t* kToolbox = L"Toolbox";

String streamOf(const String& tool) { return L"Tool " + tool; }
String contentOf(const String& tool) { return L"Content " + tool; }

// The kinds that replace() agrees to write. The empty kind that tool() gives for a stream of a
// later version is meant to fail here.
bool isKnown(qiroGPToolKind kind) {
  return kind == qiroGPToolKindFunction || kind == qiroGPToolKindModel || kind == qiroGPToolKindScript ||
         kind == qiroGPToolKindTask;
}

// The order of this array is the order of the texts in a tool's stream: tool() and write() both
// walk it, so a text moved or added here changes the stored form. The pointers lead into the tool,
// which must outlive them.
template <class Tool>
auto textsOf(Tool& tool) {
  return std::array{&tool.name,     &tool.displayName, &tool.description,
                    &tool.category, &tool.helpFile,    &tool.installed};
}

// Compares byte by byte. A null stream counts as no bytes, so it equals an empty one. A stream
// that is there has to offer IMemoryBlob.
bool isSameContent(IStream* one, IStream* other) {
  const auto bytesOf = [](IStream* stream) {
    void* bytes = nullptr;
    ULONG size = 0;
    if (stream) check(query<IMemoryBlob>(stream)->ExportToMemory(&bytes, &size));
    return std::string_view(static_cast<const char*>(bytes), size);
  };
  return bytesOf(one) == bytesOf(other);
}

}  // namespace

bool isSame(const StoredTool& one, const StoredTool& other) {
  return one.name == other.name && one.displayName == other.displayName &&
         one.description == other.description && one.category == other.category &&
         one.helpFile == other.helpFile && one.helpContext == other.helpContext &&
         one.installed == other.installed && isSameContent(one.content.get(), other.content.get());
}

StoredTools::StoredTools(const String& path, StorageFile::Use use)
    : folder_(FileSystemPath(path).GetPath()), file_(path, L"toolbox", use) {
  // A new file has no list yet, so alias, help and names stay empty until the caller fills them.
  if (use == StorageFile::Use::Create || use == StorageFile::Use::Replace) return;
  short version = 0;
  std::int32_t count = 0;
  const auto stream = file_.read(kToolbox);
  if (!stream) file_.refuse();
  file_.check(KelStreamRead(stream.get(), &version));
  // The list must have exactly this version. A single tool of a later version is let through by
  // tool(), so that the rest of the toolbox stays usable.
  if (version != kVersion) file_.refuse();
  file_.check(ReadString(stream.get(), alias));
  file_.check(ReadString(stream.get(), helpFile));
  // Undoes what commit() does with stored(), so that in memory the help file is named as found
  // from this folder.
  helpFile = StorageFolder(folder_).found(helpFile);
  file_.check(KelStreamRead(stream.get(), &helpContext));
  file_.check(KelStreamRead(stream.get(), &count));
  // A count of zero or less reads no names.
  for (; count > 0; --count) file_.check(ReadString(stream.get(), names_.emplace_back()));
}

std::vector<String>::const_iterator StoredTools::find(const String& name) const {
  return std::ranges::find_if(names_, [&](const String& own) { return own.CompareNoCase(name) == 0; });
}
bool StoredTools::has(const String& name) const { return find(name) != names_.end(); }

StoredTool StoredTools::tool(const String& name) const {
  StoredTool tool;
  short version = 0;
  const auto stream = file_.read(streamOf(name));
  if (!stream) file_.refuse();
  file_.check(KelStreamRead(stream.get(), &version));
  // The kind is emptied because its default is a function: a tool whose stream is too new would
  // otherwise pass for one. Such a tool comes back with its name alone.
  tool.name = name, tool.kind = {};
  if (version > kVersion) return tool;
  file_.check(KelStreamRead(stream.get(), &tool.kind));
  // The name is among these texts, so the stored spelling takes the place of the one asked for.
  for (String* const text : textsOf(tool)) file_.check(ReadString(stream.get(), *text));
  file_.check(KelStreamRead(stream.get(), &tool.helpContext));
  tool.helpFile = StorageFolder(folder_).found(tool.helpFile);
  tool.content = file_.read(contentOf(name));
  return tool;
}

void StoredTools::write(const StoredTool& tool) {
  const StorageFolder here(folder_);
  // A copy takes the stored form of the help path, and the caller's tool keeps its own.
  StoredTool stored = tool;
  stored.helpFile = here.stored(tool.helpFile);
  const auto stream = file_.write(streamOf(tool.name));
  file_.check(KelStreamWrite(stream.get(), kVersion));
  file_.check(KelStreamWrite(stream.get(), tool.kind));
  for (const String* const text : textsOf(stored)) file_.check(WriteString(stream.get(), *text));
  file_.check(KelStreamWrite(stream.get(), tool.helpContext));

  const auto content = query<IMemoryBlob>(tool.content);
  void* bytes = nullptr;
  ULONG size = 0;
  // Without content no such stream is made; tool() then finds none and leaves content null.
  if (!content) return;
  file_.check(content->ExportToMemory(&bytes, &size));
  file_.check(KelStreamWrite(file_.write(contentOf(tool.name)).get(), bytes, size));
}

void StoredTools::needFreeName(const String& name) const {
  if (has(name)) throw Failure{E_INVALIDARG, L"The toolbox has a tool '" + name.str() + L"' already."};
}

void StoredTools::add(const StoredTool& tool) {
  if (tool.name.IsEmpty()) throw Failure{E_INVALIDARG, L"A tool needs a name."};
  needFreeName(tool.name);
  // The streams are written before the name is listed, so a failed write leaves names_ as it was.
  write(tool);
  names_.push_back(tool.name);
}

void StoredTools::replace(const String& name, const StoredTool& tool) {
  const auto place = find(name);
  if (place == names_.end())
    throw Failure{E_INVALIDARG, L"The toolbox has no tool '" + name.str() + L"' any more."};
  if (!isKnown(tool.kind))
    throw Failure{E_NOTIMPL,
                  L"The tool '" + name.str() + L"' was made by a newer release, and stays as it is."};
  // A tool that keeps its name, or changes only its letter case, would be found as its own rival,
  // so only a really different name is looked up. This and the checks above come before remove(),
  // so a refusal costs nothing.
  if (tool.name.CompareNoCase(name) != 0) needFreeName(tool.name);
  // The place is kept as a number, since remove() erases from names_ and makes the iterator
  // invalid.
  const auto index = place - names_.begin();
  remove(name);
  add(tool);
  // Brings the new name from the end to the old place: with A, B, C, D and X for B, the index is
  // 1, remove() and add() leave A, C, D, X, and the rotation gives A, X, C, D.
  std::rotate(names_.begin() + index, names_.end() - 1, names_.end());
}

void StoredTools::remove(const String& name) {
  const auto place = find(name);
  if (place == names_.end()) throw Failure{E_INVALIDARG, L"The toolbox has no tool '" + name.str() + L"'."};
  file_.remove(streamOf(name));
  // Content may be missing, so it is looked for before it is removed.
  if (file_.read(contentOf(name))) file_.remove(contentOf(name));
  // Erased last: the name passed in may be the very string in names_ that goes away here.
  names_.erase(place);
}

void StoredTools::commit() {
  const auto stream = file_.write(kToolbox);
  file_.check(KelStreamWrite(stream.get(), kVersion));
  file_.check(WriteString(stream.get(), alias));
  file_.check(WriteString(stream.get(), StorageFolder(folder_).stored(helpFile)));
  file_.check(KelStreamWrite(stream.get(), helpContext));
  // Written as 32 bits, the width that the constructor reads, whatever the size of size_t. The
  // order of all these writes mirrors the reads there.
  file_.check(KelStreamWrite(stream.get(), static_cast<std::int32_t>(names_.size())));
  for (const String& name : names_) file_.check(WriteString(stream.get(), name));
  file_.commit();
}

}  // namespace qiro
