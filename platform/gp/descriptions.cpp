/*
 * Numbers questions from one counter for all threads; a description stamped below the thread's
 * current number counts as older.
 */
#include "platform/gp/descriptions.h"

#include <atomic>

namespace qiro {
namespace {

std::atomic<std::int32_t> asked{0};
thread_local std::int32_t begun = 0;  // 0 while nobody asks

}  // namespace

Descriptions::Descriptions() : isPart_(begun != 0), begun_(isPart_ ? begun : begun = ++asked) {}
Descriptions::~Descriptions() {
  // After a pause, a part takes a new number, so haveAged() turns true for the question around it.
  if (!isPart_)
    begun = 0;
  else if (hasRun_)
    begun = ++asked;
}
void Descriptions::pause() { begun = 0, hasRun_ = true; }
bool Descriptions::haveAged() const { return begun != begun_; }

std::int32_t Descriptions::now() { return asked; }
bool Descriptions::areOlder(std::int32_t described) { return begun && described < begun; }

}  // namespace qiro
