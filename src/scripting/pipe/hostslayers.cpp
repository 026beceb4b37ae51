/*
 * Counts, for each layer number of the host, the objects that stand for it here. An object adds
 * itself when made and takes itself off when it ends; the last one moves its number to the
 * forgotten ones. beginRequest sets these aside and takeForgotten lists them later, so a number
 * given up during a request waits for the next.
 */
#include "src/scripting/pipe/hostslayers.h"

#include "platform/com/object.h"

namespace qiro {

class HostsLayers::Held final : public Object<ILayerElsewhere> {
 public:
  Held(std::shared_ptr<Numbers> numbers, std::int32_t number)
      : numbers_(std::move(numbers)), number_(number) {
    const std::lock_guard lock(numbers_->mutex);
    ++numbers_->held[number_];
  }
  ~Held() {
    const std::lock_guard lock(numbers_->mutex);
    const auto own = numbers_->held.find(number_);
    if (--own->second > 0) return;
    numbers_->held.erase(own);
    numbers_->forgotten.insert(number_);
  }

 private:
  const std::shared_ptr<Numbers> numbers_;
  const std::int32_t number_;
};

HostsLayers::HostsLayers() : numbers_(std::make_shared<Numbers>()) {}

ComPtr<IUnknown> HostsLayers::layerOf(std::int32_t number) {
  return number == 0 ? nullptr : query<IUnknown>(make<Held>(numbers_, number));
}

void HostsLayers::beginRequest() {
  const std::lock_guard lock(numbers_->mutex);
  // merge leaves behind what the target has already, so the source is cleared as well.
  forgotten_.merge(numbers_->forgotten);
  numbers_->forgotten.clear();
}

std::wstring HostsLayers::takeForgotten() {
  constexpr std::size_t kSome = 50;  // so that few calls have to wait for this
  std::wstring list;
  if (forgotten_.size() < kSome) return list;
  const std::lock_guard lock(numbers_->mutex);
  // A number may have come back since: if 12 was forgotten and layerOf(12) made a new object, it
  // is left out now and noted again when that one ends.
  for (const std::int32_t number : forgotten_)
    if (!numbers_->held.contains(number)) list += (list.empty() ? L"" : L";") + std::to_wstring(number);
  forgotten_.clear();
  return list;
}

}  // namespace qiro
