#include "platform/gp/descriptions.h"

#include <atomic>

namespace qiro {
namespace {

std::atomic<std::int32_t> asked{0};
thread_local std::int32_t begun = 0;

}  // namespace

Descriptions::Descriptions() : outer_(begun) {
  if (!begun) begun = ++asked;
}
Descriptions::~Descriptions() { begun = outer_ && hasRun_ ? ++asked : outer_; }
void Descriptions::pause() { begun = 0, hasRun_ = true; }

std::int32_t Descriptions::now() { return asked; }
bool Descriptions::areOlder(std::int32_t described) { return begun && described < begun; }

}  // namespace qiro
