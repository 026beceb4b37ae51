// Hash<Key, KeyArg, Value, ValueArg>: a table for a few dozen entries, keyed by texts (letter case
// counts) or whole numbers. Keys and values are kept as `Key` and `Value`, handed in as the others.
//
//   Hash<String, const wchar_t*, std::int32_t, std::int32_t> indexes;
//   indexes.SetAt(L"roads", 3);
//   std::int32_t index;
//   if (indexes.Lookup(L"roads", index)) …
//
// The number of buckets stays as constructed: with many more entries than buckets every call
// walks a long chain. Use std::unordered_map for large tables.
#pragma once

#include <cstdint>
#include <type_traits>
#include <utility>
#include <vector>

#include "platform/text/string.h"

namespace qiro {

template <class Key, class KeyArg, class Value, class ValueArg>
class Hash {
  struct Node {
    Key key;
    Value value;
    Node* next;
    std::uint32_t hash;
  };

 public:
  // A place in the table; stays good until the table changes.
  struct Position {
    std::int32_t bucket = -1;
    const Node* node = nullptr;
    explicit operator bool() const { return node != nullptr; }
    friend bool operator==(const Position&, const Position&) = default;
  };

  explicit Hash(std::uint32_t buckets = 17) : buckets_(buckets ? buckets : 1) {}
  Hash(const Hash&) = delete;
  Hash& operator=(const Hash&) = delete;
  ~Hash() { RemoveAll(); }

  std::int32_t GetCount() const { return count_; }

  // 1 when the key was there and its value is replaced, 0 for a new entry.
  int SetAt(KeyArg key, ValueArg value) {
    const std::uint32_t hash = hashOf(key);
    Node** link = linkOf(hash);
    for (; *link && (*link)->hash == hash; link = &(*link)->next) {
      if ((*link)->key == key) return (*link)->value = value, 1;
    }
    *link = new Node{Key(key), Value(value), *link, hash};
    ++count_;
    return 0;
  }

  // 1 and the value, or 0 and `value` as it was.
  int Lookup(KeyArg key, Value& value) const {
    const Node* const found = *const_cast<Hash*>(this)->find(key);
    return found ? value = found->value, 1 : 0;
  }

  // 1 when there was such an entry.
  int RemoveKey(KeyArg key) {
    Node** const link = find(key);
    if (!*link) return 0;
    delete std::exchange(*link, (*link)->next);
    --count_;
    return 1;
  }

  void RemoveAll() {
    for (Node*& head : buckets_) {
      while (head) delete std::exchange(head, head->next);
    }
    count_ = 0;
  }

  // A walk over all entries, bucket by bucket, in each by rising hash:
  //   for (auto at = table.GetStartPosition(); at;) table.GetNextAssoc(at, key, value);
  Position GetStartPosition() const { return firstFrom(0); }
  void GetNextAssoc(Position& position, Key& key, Value& value) const {
    if (!position) return;
    key = position.node->key;
    value = position.node->value;
    position = position.node->next ? Position{position.bucket, position.node->next}
                                   : firstFrom(static_cast<std::size_t>(position.bucket) + 1);
  }

 private:
  static std::uint32_t hashOf(KeyArg key) {
    if constexpr (std::is_integral_v<Key>) {
      return static_cast<std::uint32_t>(key);
    } else {
      return HashProc(key);
    }
  }

  // Chains stand in the order of their hashes: the place where entries of this hash begin.
  Node** linkOf(std::uint32_t hash) {
    Node** link = &buckets_[hash % buckets_.size()];
    while (*link && (*link)->hash < hash) link = &(*link)->next;
    return link;
  }

  // The link to the key's entry, or one that holds null.
  Node** find(KeyArg key) {
    static Node* const none = nullptr;
    const std::uint32_t hash = hashOf(key);
    for (Node** link = linkOf(hash); *link && (*link)->hash == hash; link = &(*link)->next) {
      if ((*link)->key == key) return link;
    }
    return const_cast<Node**>(&none);
  }

  Position firstFrom(std::size_t bucket) const {
    for (; bucket < buckets_.size(); ++bucket) {
      if (buckets_[bucket]) return {static_cast<std::int32_t>(bucket), buckets_[bucket]};
    }
    return {};
  }

  std::vector<Node*> buckets_;
  std::int32_t count_ = 0;
};

}  // namespace qiro
