// What a thread knows of the one for whom it works: whose request it is, what his client may reach, who cancels it. Each
// such thing is an OfCaller; whoever has another thread go on takes all of them along, whichever there are.
//
//   const OfCaller<const Request> request;                  // the thing, for all threads
//   const OfCaller<const Request>::Scope scope(request, own);   // this one has it until the end of the scope
//   if (const Request* own = request.get()) …
//
//   const Caller caller;                                    // all that this thread knows
//   std::thread([caller] { const Caller::Part part(caller); … });
//
// The values are shared: the other thread may go on when its caller has ended. What belongs to one thread alone is none
// of them: the data that a tool keeps open, or what a run has replaced.
#pragma once

#include <cstddef>
#include <memory>
#include <utility>
#include <vector>

namespace qiro {

class Caller {
 public:
  Caller() : known_(ofThread()) {}

  class Part;

 private:
  template <class T>
  friend class OfCaller;
  using All = std::vector<std::shared_ptr<void>>;
  static All& ofThread();
  static std::size_t newPlace();

  All known_;
};

// Until its end the thread knows what the caller knew.
class Caller::Part {
 public:
  explicit Part(const Caller& caller) : own_(std::exchange(ofThread(), caller.known_)) {}
  ~Part() { ofThread() = std::move(own_); }
  Part(const Part&) = delete;
  Part& operator=(const Part&) = delete;

 private:
  All own_;
};

template <class T>
class OfCaller {
 public:
  OfCaller() = default;
  OfCaller(const OfCaller&) = delete;
  OfCaller& operator=(const OfCaller&) = delete;

  // Of the calling thread; null for none.
  T* get() const {
    const Caller::All& all = Caller::ofThread();
    return place_ < all.size() ? static_cast<T*>(all[place_].get()) : nullptr;
  }
  std::shared_ptr<T> shared() const {
    const Caller::All& all = Caller::ofThread();
    return place_ < all.size() ? std::static_pointer_cast<T>(all[place_]) : nullptr;
  }

  class Scope {
   public:
    Scope(const OfCaller& known, std::shared_ptr<T> value)
        : known_(known), outer_(known.exchange(std::move(value))) {}
    ~Scope() { known_.exchange(std::move(outer_)); }
    Scope(const Scope&) = delete;
    Scope& operator=(const Scope&) = delete;

   private:
    const OfCaller& known_;
    std::shared_ptr<T> outer_;
  };

 private:
  std::shared_ptr<T> exchange(std::shared_ptr<T> value) const {
    Caller::All& all = Caller::ofThread();
    if (place_ >= all.size()) all.resize(place_ + 1);
    auto plain = std::const_pointer_cast<std::remove_const_t<T>>(std::move(value));
    return std::static_pointer_cast<T>(std::exchange(all[place_], std::move(plain)));
  }

  const std::size_t place_ = Caller::newPlace();
};

}  // namespace qiro
