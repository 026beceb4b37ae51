// A process on its way into a package: its values name the packed data, and what the tool makes goes into the
// scratch places of whoever runs it.
#pragma once

#include <optional>
#include <set>
#include <string>
#include <vector>

#include "platform/gp/result.h"
#include "src/consolidation/packagerun.h"
#include "src/consolidation/toolboxes/fieldtexts.h"

namespace qiro::consolidation {

// What a process is good for in the package.
enum class ProcessUse {
  Shows,     // a run that is over: what it has made goes along
  Runs,      // what it makes goes into the scratch places
  StaysHere  // its values stay, and only the layers that they name are noted
};

struct PackedProcess {
  ComPtr<IMdProcess> process;          // a copy: the given one stays as it is
  std::vector<ParameterLayer> layers;  // of the map, that stand for its parameters
  std::optional<FieldTexts> texts;     // none for one that stays here
};
PackedProcess packProcess(PackageRun& run, const ComPtr<IMdProcess>& process, ProcessUse use);

// The parts of that, in place, with the process's settings in hand.
void packToolOf(PackageRun& run, IMdProcess& process);
// Answers where data lay that the package makes anew: for processes after this one it is made there.
std::set<std::wstring> packValuesOf(PackageRun& run, IMdProcess& process, ProcessUse use);
// What the process holds counts as given by its user: no other machine derives it anew.
void markAltered(IMdProcess& process, bool withEmpty);

// A value of the same kind in the scratch places, under the name that it has. What is no data stays.
ComPtr<IGPValue> inScratchPlace(PackageRun& run, const ComPtr<IGPValue>& value);
// Where that is for data that a tool makes at a path.
String scratchPlaceOf(PackageRun& run, const String& path);
bool exists(const PackageRun& run, const ComPtr<IGPValue>& value);

}  // namespace qiro::consolidation
