// What services cost beside the data itself.
#include <algorithm>
#include <string>

#include "benchmarks/measure.h"
#include "platform/json/json.h"

namespace {

// An object with many members, each found by its name.
void readJson() {
  constexpr int kMembers = 100000;
  constexpr double kMost = 0.1;
  std::string text = "{";
  for (int i = 0; i < kMembers; ++i)
    text += (i ? ",\"member" : "\"member") + std::to_string(i * 7919 % kMembers) + "\":" + std::to_string(i);
  text += "}";
  double best = 1e9;
  for (int i = 0; i < 5; ++i) {
    best =
        std::min(best, seconds([&] {
                   const auto object = qiro::parseJson(text);
                   need(qiro::hasMember(object.get(), L"member99999") ? qiro::S_OK : qiro::E_FAIL, "reading");
                 }));
  }
  std::printf("%d members of a JSON object in %.3f s\n", kMembers, best);
  std::printf("race services_json ratio %.2f goal 1.00\n", best / kMost);
}

}  // namespace

int main() { readJson(); }
