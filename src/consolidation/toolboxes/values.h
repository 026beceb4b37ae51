// The values of tools on their way into a package: what they name is packed, and they name the copy.
//
//   const auto packed = packValue(run, value, {.parameter = L"in_features"});
//
// What names no data, and what a tool makes in memory or in the scratch places, stays as it is. Lists, tables
// and composite layers are taken apart. The given value is not changed.
#pragma once

#include "platform/gp/datatype.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

struct ValueUse {
  String parameter = {};      // whose value it is; empty for others
  bool withData = true;       // false: layers are looked up, and everything stays where it lies
  bool mayBeMissing = false;  // the data: a warning names it then
  bool withMemory = false;    // what lies in memory comes along: nobody makes it anew there
};
ComPtr<IGPValue> packValue(PackageRun& run, const ComPtr<IGPValue>& value, const ValueUse& use = {});

// A value that names a copy of what the given one names.
ComPtr<IGPValue> sameKindAt(const ComPtr<IGPValue>& value, const String& path);

// By which data that is made and data that is read are told to be the same; a variable has its value's.
// Empty for what stays in memory or in the scratch places.
std::wstring placeOf(const ComPtr<IGPValue>& value);

}  // namespace qiro::consolidation
