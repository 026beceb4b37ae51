// What the benchmarks share: a step that must work, and the time that something takes.
#pragma once

#include <chrono>
#include <cstdio>
#include <cstdlib>

#include "platform/base/hresult.h"

inline void need(qiro::HRESULT result, const char* what) {
  if (result == qiro::S_OK) return;
  std::fprintf(stderr, "%s failed: %08x\n", what, static_cast<unsigned>(result));
  std::exit(1);
}

double seconds(const auto& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}
