/*
 * Takes the generator's text apart at its first blank and puts it together again with one part
 * replaced. A part that is missing or empty gives way to the initial value of its setting, so the
 * joined text has both.
 */
#include "framework/environment/generatorparts.h"

#include "framework/environment/settings.h"
#include "qiro/support/gpenvconstants.h"

namespace qiro {
namespace {

using namespace GPEnvConstants;

bool isSeed(const String& setting) { return setting.CompareNoCase(c_randomGeneratorSeed) == 0; }
String initialOf(const wchar_t* setting) { return findSetting(setting)->initial; }

}  // namespace

bool isGeneratorPart(const String& setting) {
  return isSeed(setting) || setting.CompareNoCase(c_randomGeneratorType) == 0;
}

String generatorPart(const String& generator, const String& setting) {
  const int blank = generator.Find(L' ');
  const String part = isSeed(setting) ? (blank < 0 ? generator : generator.Left(blank))
                      : blank < 0     ? String()
                                      : generator.Mid(blank + 1);
  return part.IsEmpty() ? initialOf(setting) : part;
}

String withGeneratorPart(const String& generator, const String& setting, const String& part) {
  // The named part if it is the one to change and not empty, else what the generator has: "7" with
  // the type STANDARD_C gives "7 STANDARD_C".
  const auto now = [&](const wchar_t* name) {
    return setting.CompareNoCase(name) == 0 && !part.IsEmpty() ? part : generatorPart(generator, name);
  };
  return now(c_randomGeneratorSeed) + L" " + now(c_randomGeneratorType);
}

}  // namespace qiro
