// The seed and the type of the random generator are settings of their own, and parts of its text: "7 ACM599".
#pragma once

#include "platform/text/string.h"

namespace qiro {

bool isGeneratorPart(const String& setting);
// What the generator with this text has there.
String generatorPart(const String& generator, const String& setting);
String withGeneratorPart(const String& generator, const String& setting, const String& part);

}  // namespace qiro
