// What the benchmarks share: a step that must work, the time that something takes, and how much of it there is.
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

// `./dev bench --once` only sees whether the benchmarks still run: with the smaller size.
inline int sized(int usual, int smallest) { return std::getenv("QIRO_BENCH_ONCE") ? smallest : usual; }

double seconds(const auto& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}
