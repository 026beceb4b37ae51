// A toolbox file with a tool whose work a Python script does.
#pragma once

#include "platform/text/string.h"

// Writes FOLDER/Tour.tbx, with the tool "LargestCities" and the alias "tour".
bool makeToolboxWithScript(const qiro::String& folder, const qiro::String& script);
