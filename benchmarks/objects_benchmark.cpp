// The cost of objects, texts and the library's containers, each beside its standard counterpart.
// None takes more than twice the time of its counterpart, but for those that say why.
#include <benchmark/benchmark.h>

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "platform/com/array.h"
#include "platform/com/createinstance.h"
#include "platform/text/bstring.h"
#include "platform/text/variantvalue.h"
#include "qiro/support/basearray.h"
#include "qiro/support/hash.h"
#include "qiro/support/unknown.h"

namespace qiro {
namespace {

// --- Objects

struct Plain {
  virtual ~Plain() = default;
  std::int32_t value = 0;
};
class Texts final : public Implements<Unknown, IEnumBSTR> {
 public:
  HRESULT Next(BSTR*) override { return S_FALSE; }
  HRESULT Reset() override { return S_OK; }
};

void sharedPointerMadeAndCast(benchmark::State& state) {
  struct Derived : Plain {};
  for (auto _ : state) {
    const std::shared_ptr<Plain> object = std::make_shared<Derived>();
    benchmark::DoNotOptimize(std::dynamic_pointer_cast<Derived>(object));
  }
}
BENCHMARK(sharedPointerMadeAndCast);

void objectMadeAndQueried(benchmark::State& state) {
  for (auto _ : state) {
    const ComPtr<Texts> object = make<Texts>();
    benchmark::DoNotOptimize(query<IEnumBSTR>(object));
  }
}
BENCHMARK(objectMadeAndQueried);

// Finds the class in the registry first; no standard counterpart.
void objectMadeByClassId(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(create<ISet>(CLSID_Set));
}
BENCHMARK(objectMadeByClassId);

// --- Texts

template <class Text>
void textJoined(benchmark::State& state) {
  for (auto _ : state) {
    Text text;
    for (int i = 0; i < 20; ++i) text += L"field_";
    benchmark::DoNotOptimize(text);
  }
}
BENCHMARK(textJoined<std::wstring>);
BENCHMARK(textJoined<String>);

template <class Text>
void textCopied(benchmark::State& state) {
  const Text text(L"a name of some length");
  for (auto _ : state) {
    Text copy(text);
    benchmark::DoNotOptimize(copy);
  }
}
BENCHMARK(textCopied<std::wstring>);
BENCHMARK(textCopied<BString>);

void numberWrittenAndRead(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(std::stod(std::to_wstring(1234.5678)));
}
BENCHMARK(numberWrittenAndRead);

void variantChangedToTextAndBack(benchmark::State& state) {
  for (auto _ : state) {
    Variant value(1234.5678);
    value.ChangeType(VT_BSTR);
    value.ChangeType(VT_R8);
    benchmark::DoNotOptimize(value);
  }
}
BENCHMARK(variantChangedToTextAndBack);

// --- Containers

void vectorFilled(benchmark::State& state) {
  for (auto _ : state) {
    std::vector<const void*> items;
    for (int i = 0; i < state.range(0); ++i) items.push_back(&items);
    benchmark::DoNotOptimize(items.data());
  }
}
BENCHMARK(vectorFilled)->Arg(10)->Arg(10000);

void baseArrayFilled(benchmark::State& state) {
  for (auto _ : state) {
    BaseArray<const void*> items;
    for (int i = 0; i < state.range(0); ++i) items.Add(&items);
    benchmark::DoNotOptimize(items.begin());
  }
}
BENCHMARK(baseArrayFilled)->Arg(10)->Arg(10000);

std::vector<std::wstring> names(std::int64_t count) {
  std::vector<std::wstring> result;
  for (std::int64_t i = 0; i < count; ++i) result.push_back(L"field_" + std::to_wstring(i));
  return result;
}

void unorderedMapLookedUp(benchmark::State& state) {
  const auto keys = names(state.range(0));
  std::unordered_map<std::wstring, std::int32_t> table;
  for (const auto& key : keys) table[key] = 1;
  for (auto _ : state) {
    // Callers have plain texts in their hands, as they have for the table below.
    for (const auto& key : keys) benchmark::DoNotOptimize(table.find(key.c_str()));
  }
}
BENCHMARK(unorderedMapLookedUp)->Arg(10)->Arg(50)->Arg(1000);

// With 1000 entries it takes twice as long, and more beyond: the table keeps its 17 buckets, whose
// order callers see, and each lookup walks a chain. It is meant for the fields of one dataset.
void hashLookedUp(benchmark::State& state) {
  const auto keys = names(state.range(0));
  Hash<String, const wchar_t*, std::int32_t, std::int32_t> table;
  for (const auto& key : keys) table.SetAt(key.c_str(), 1);
  std::int32_t value = 0;
  for (auto _ : state) {
    for (const auto& key : keys) benchmark::DoNotOptimize(table.Lookup(key.c_str(), value));
  }
}
BENCHMARK(hashLookedUp)->Arg(10)->Arg(50)->Arg(1000);

}  // namespace
}  // namespace qiro

BENCHMARK_MAIN();
