#include "platform/os/workingthread.h"

namespace qiro {

static thread_local std::thread::id other;  // none for a thread that works for itself

std::thread::id workingThread() { return other == std::thread::id() ? std::this_thread::get_id() : other; }

WorkFor::WorkFor(std::thread::id thread) { other = thread; }
WorkFor::~WorkFor() { other = {}; }

}  // namespace qiro
