// Another program that works on the same data: a process that does one thing after the other, as it is told.
//
//   struct Order { int number; };                             // goes to it as its bytes
//   OtherProgram<Order> other([&](Order order, OtherProgram<Order>& self) { … });  // before data is open here
//   ASSERT_TRUE(other.does({7}));                             // returns when it has
#pragma once

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <functional>
#include <type_traits>

namespace qiro::test {

template <class Order>
class OtherProgram {
  static_assert(std::is_trivially_copyable_v<Order>);

 public:
  using Steps = std::function<void(Order, OtherProgram& self)>;

  explicit OtherProgram(Steps steps) : steps_(std::move(steps)) {
    EXPECT_EQ(::pipe(orders_) | ::pipe(answers_), 0);
    process_ = ::fork();
    if (process_ == 0) obey();
    ::close(answers_[1]);  // its end is heard
  }
  ~OtherProgram() {
    ::kill(process_, SIGKILL);
    ::waitpid(process_, nullptr, 0);
    for (const int end : {orders_[0], orders_[1], answers_[0]}) ::close(end);
  }
  OtherProgram(const OtherProgram&) = delete;
  OtherProgram& operator=(const OtherProgram&) = delete;

  // False when it has failed: then it has said why, and ended.
  bool does(const Order& order) {
    char word = 0;
    return ::write(orders_[1], &order, sizeof order) == static_cast<ssize_t>(sizeof order) &&
           ::read(answers_[0], &word, 1) == 1 && word == kDone;
  }
  // For its steps: whoever has told them goes on, and so does it.
  void goOnAlone() {
    if (!std::exchange(isAlone_, true)) answer(kDone);
  }

 private:
  static constexpr char kDone = '.', kFailed = '!';

  [[noreturn]] void obey() {
    ::prctl(PR_SET_PDEATHSIG, SIGKILL);
    const bool hasFailedBefore = ::testing::Test::HasFailure();  // in who has begun it
    Order order;
    while (::read(orders_[0], &order, sizeof order) == static_cast<ssize_t>(sizeof order)) {
      isAlone_ = false;
      steps_(order, *this);
      if (!hasFailedBefore && ::testing::Test::HasFailure()) break;
      goOnAlone();
    }
    answer(kFailed);
    ::_exit(1);
  }
  void answer(char word) const {
    if (::write(answers_[1], &word, 1) != 1) ::_exit(1);
  }

  const Steps steps_;
  int orders_[2], answers_[2];
  pid_t process_ = 0;
  bool isAlone_ = false;
};

}  // namespace qiro::test
