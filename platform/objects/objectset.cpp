/*
 * Holds a set of COM objects in the order they were added, with a cursor for Next and Reset. The
 * vector owns the references and keeps the order, the hash index answers membership; Add, Remove
 * and RemoveAll must change both together, since the index holds bare pointers that the vector
 * keeps alive. Saving writes the count and then the objects, and loading puts them back through
 * Add.
 */
#include <algorithm>
#include <unordered_set>
#include <vector>

#include "platform/com/array.h"
#include "platform/objects/persistent.h"

namespace qiro {
namespace {

// Objects are the same when their IUnknown pointers are; the index finds them at once.
class ObjectSet final : public Object<ISet, PersistentValue<ObjectSet, CLSID_Set>> {
 public:
  HRESULT Add(IUnknown* object) override {
    const auto identity = query<IUnknown>(object);
    if (!identity) return E_POINTER;
    // A duplicate is no error: the insert reports it and the vector stays as it is.
    if (known_.insert(identity.get()).second) objects_.push_back(identity);
    return S_OK;
  }
  HRESULT Remove(IUnknown* object) override {
    const auto identity = query<IUnknown>(object);
    if (!identity || !known_.erase(identity.get())) return E_INVALIDARG;
    const auto found = std::find(objects_.begin(), objects_.end(), identity);
    // Keeps the cursor on the same object. With A, B, C and next_ at 2, removing A makes it 1, so
    // Next still gives C.
    if (static_cast<std::size_t>(found - objects_.begin()) < next_) --next_;
    objects_.erase(found);
    return S_OK;
  }
  HRESULT RemoveAll() override {
    known_.clear();
    objects_.clear();
    next_ = 0;
    return S_OK;
  }
  HRESULT Find(IUnknown* object, VARIANT_BOOL* found) override {
    if (!found) return E_POINTER;
    *found = known_.contains(query<IUnknown>(object).get()) ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
  }
  HRESULT Next(IUnknown** object) override {
    if (!object) return E_POINTER;
    *object = nullptr;
    return next_ < objects_.size() ? objects_[next_++].copyTo(object) : S_FALSE;
  }
  HRESULT Reset() override { return next_ = 0, S_OK; }
  HRESULT get_Count(std::int32_t* count) override {
    if (!count) return E_POINTER;
    *count = static_cast<std::int32_t>(objects_.size());
    return S_OK;
  }

  // A copy holds the same objects: which they are is what a set is about.
  HRESULT saveState(IStream* stream) {
    RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::uint32_t>(objects_.size())));
    for (const auto& object : objects_) RETURN_IF_FAILED(SaveObject(object.get(), stream, false));
    return S_OK;
  }
  HRESULT loadState(IStream* stream) {
    std::uint32_t count = 0;
    RETURN_IF_FAILED(KelStreamRead(stream, &count));
    for (std::uint32_t i = 0; i < count; ++i) {
      ComPtr<IUnknown> object;
      RETURN_IF_FAILED(LoadObject(object, stream));
      if (object) RETURN_IF_FAILED(Add(object.get()));
    }
    return S_OK;
  }
  // Compares identities, not content; the order of adding does not count.
  bool hasSameState(const ObjectSet& other) const { return known_ == other.known_; }

 private:
  std::vector<ComPtr<IUnknown>> objects_;
  std::unordered_set<IUnknown*> known_;
  std::size_t next_ = 0;
};

const ClassRegistration registration = registerClass<ObjectSet>(CLSID_Set, L"qiro.Set");

}  // namespace
}  // namespace qiro
