// The random generator as a value: "SEED ALGORITHM". The same seed gives the same numbers; the seed 0
// gives others in every process.
#include <random>

#include "framework/values/textvalue.h"
#include "platform/com/createinstance.h"
#include "platform/gp/environment.h"
#include "qiro/support/gpenvconstants.h"

namespace qiro {
namespace {

// The numbers are positions in kNames, so both have to keep the same order.
enum Algorithm : std::int32_t { kStandardC = 0, kAcm599 = 1, kMersenneTwister = 2 };
constexpr const wchar_t* kNames[] = {GPEnvConstants::c_RNGStandardCRand, GPEnvConstants::c_RNGAlgorithmACM599,
                                     GPEnvConstants::c_RNGMersenneTwister};

class RandomGenerator final : public Object<TextValue, IGPRandomNumberGenerator> {
 public:
  RandomGenerator() : Object(CLSID_GPRandomNumberGenerator, L"GPRandomNumberGenerator") { restart(); }

  HRESULT Initialise(std::int32_t seed, std::int32_t algorithm) override {
    // Checked before anything is stored, because format uses the algorithm as an index into
    // kNames.
    if (algorithm < kStandardC || algorithm > kMersenneTwister) return E_INVALIDARG;
    seed_ = seed, algorithm_ = algorithm;
    // The sequence starts over, even when seed and algorithm are the same as before.
    restart();
    setFilled();
    return S_OK;
  }
  // Gives a number from 0 up to 1, with the 53 random bits that a double can hold. Each call moves
  // the engine on.
  HRESULT Uniform(double* value) override {
    if (!value) return E_POINTER;
    *value = algorithm_ == kMersenneTwister ? std::generate_canonical<double, 53>(twister_)
                                            : std::generate_canonical<double, 53>(linear_);
    return S_OK;
  }

 protected:
  String format() const override { return String::formatted(L"%d %s", seed_, kNames[algorithm_]); }
  bool parse(const String& text) override {
    const int blank = text.Find(L' ');
    const String seed = blank < 0 ? text : text.Left(blank);
    const String name = blank < 0 ? String(kNames[kAcm599]) : text.Mid(blank + 1);
    // The number must read back exactly as it was written, which refuses "07", "7.5" and "abc". A
    // seed alone is enough: "7" means ACM599.
    if (std::to_wstring(seed.AsLong()) != seed.str()) return false;
    for (std::int32_t i = kStandardC; i <= kMersenneTwister; ++i) {
      // Nothing is stored until a name matches, so a text that is refused leaves the generator as
      // it was.
      if (name.CompareNoCase(kNames[i]) != 0) continue;
      seed_ = seed.AsLong(), algorithm_ = i;
      restart();
      return true;
    }
    return false;
  }

 private:
  // The linear generators differ in their factor alone.
  void restart() {
    // seed_ itself stays 0, so the text still says 0 and every restart draws a new start.
    const auto seed = seed_ ? static_cast<std::uint32_t>(seed_) : std::random_device()();
    twister_.seed(seed);
    // Both linear algorithms run on the same engine; the altered seed gives STANDARD_C another
    // sequence than ACM599.
    linear_.seed(algorithm_ == kStandardC ? seed ^ 0x5DEECE66u : seed);
  }

  std::int32_t seed_ = 0;
  std::int32_t algorithm_ = kAcm599;
  std::mt19937_64 twister_;
  std::minstd_rand linear_;
};

const ClassRegistration registration =
    registerClass<RandomGenerator>(CLSID_GPRandomNumberGenerator, L"qiro.GPRandomNumberGenerator");
const XmlTypeRegistration xmlType(L"GPRandomNumberGenerator", CLSID_GPRandomNumberGenerator);

}  // namespace
}  // namespace qiro
