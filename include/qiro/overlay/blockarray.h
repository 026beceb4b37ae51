// BlockArray<T>: a long list of small records in blocks. Records never move while it grows, and growing never
// needs room for all of them twice.
//
//   BlockArray<qiroRelationPair>* pairs = nullptr;
//   selection.SelectFeaturesFromLayer(…, &pairs);
//   const std::unique_ptr<BlockArray<qiroRelationPair>> owner(pairs);
//   for (std::int32_t i = 0; i < pairs->GetCount(); ++i) use(*pairs->At(i));
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <new>
#include <vector>

namespace qiro {

template <class T>
class BlockArray {
 public:
  std::int32_t GetCount() const { return count_; }
  T* At(std::int32_t index) { return &blocks_[block(index)][place(index)]; }
  const T* At(std::int32_t index) const { return &blocks_[block(index)][place(index)]; }

  // Null when there is no memory; the array is as it was then.
  T* Add(const T& element) {
    try {
      if (block(count_) == blocks_.size()) blocks_.push_back(std::make_unique<T[]>(kBlock));
    } catch (const std::bad_alloc&) {
      return nullptr;
    }
    T* const added = At(count_++);
    *added = element;
    return added;
  }
  void RemoveAll() { blocks_.clear(), count_ = 0; }
  // Into a buffer with room for all.
  std::int32_t CopyTo(T* buffer) const {
    for (std::int32_t i = 0; i < count_; i += kBlock)
      std::copy_n(At(i), std::min<std::int32_t>(kBlock, count_ - i), buffer + i);
    return count_;
  }

 private:
  static constexpr std::int32_t kBlock = 8192;
  static std::size_t block(std::int32_t index) { return static_cast<std::size_t>(index) / kBlock; }
  static std::size_t place(std::int32_t index) { return static_cast<std::size_t>(index) % kBlock; }

  std::vector<std::unique_ptr<T[]>> blocks_;
  std::int32_t count_ = 0;
};

}  // namespace qiro
