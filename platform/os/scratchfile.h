// Data that is written once, read often, and gone with the object that holds it.
//
//   ScratchArray<Entry> entries;
//   entries.push_back(entry);                    // as many as the disk holds
//   for (const Entry& entry : entries.read()) …  // mapped from the file, not loaded
//
// The first mebibyte stays in memory: small data never touches the disk. The file behind larger data lies
// in the process's folder for temporary files and has no name, so that a killed process leaves nothing.
// Bytes reach it by writing, never through the mapping: a full disk is a Failure (0x80070070), not a signal.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <type_traits>
#include <vector>

namespace qiro {

class ScratchFile {
 public:
  ScratchFile() = default;
  ~ScratchFile();
  ScratchFile(ScratchFile&& other) noexcept { *this = static_cast<ScratchFile&&>(other); }
  ScratchFile& operator=(ScratchFile&& other) noexcept;

  std::uint64_t size() const { return size_; }
  void append(const void* bytes, std::size_t count);
  void replace(std::uint64_t place, const void* bytes, std::size_t count);  // of what is there
  // The whole file, valid until the next append.
  const std::byte* map();

 private:
  void write(std::uint64_t place, const void* bytes, std::size_t count);
  void unmap();

  int file_ = -1;
  std::uint64_t size_ = 0;
  void* mapped_ = nullptr;
  std::uint64_t mappedSize_ = 0;
};

template <class T>
class ScratchArray {
  static_assert(std::is_trivially_copyable_v<T>);

 public:
  std::uint64_t size() const { return file_.size() / sizeof(T) + tail_.size(); }
  bool empty() const { return size() == 0; }

  void push_back(const T& value) {
    if (tail_.size() >= kTail) spill();
    tail_.push_back(value);
  }

  // Many at once go straight to the file.
  void append(std::span<const T> values) {
    if (tail_.size() + values.size() <= kTail) {
      tail_.insert(tail_.end(), values.begin(), values.end());
      return;
    }
    spill();
    file_.append(values.data(), values.size_bytes());
  }

  void replace(std::uint64_t index, const T& value) {
    const std::uint64_t inFile = file_.size() / sizeof(T);
    if (index >= inFile) {
      tail_.at(index - inFile) = value;
    } else {
      file_.replace(index * sizeof(T), &value, sizeof(T));
    }
  }

  // All values so far; valid until the next one is added.
  std::span<const T> read() {
    if (file_.size() == 0) return tail_;
    spill();
    tail_.shrink_to_fit();
    return {reinterpret_cast<const T*>(file_.map()), file_.size() / sizeof(T)};
  }

 private:
  static constexpr std::size_t kTail = (1U << 20) / sizeof(T);

  void spill() {
    file_.append(tail_.data(), tail_.size() * sizeof(T));
    tail_.clear();
  }

  ScratchFile file_;
  std::vector<T> tail_;
};

}  // namespace qiro
