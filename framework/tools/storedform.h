// Values and settings as they stand in a file: with paths that begin at the file's folder (StorageFolder).
// What is given is not changed.
#pragma once

#include "platform/gp/environment.h"
#include "platform/gp/parameter.h"

namespace qiro {

ComPtr<IGPValue> storedForm(const ComPtr<IGPValue>& value);
// Only what was set explicitly.
ComPtr<IGPEnvironmentManager> storedForm(const ComPtr<IGPEnvironmentManager>& settings);

// With its choices, and the layer file that says how its data is drawn.
ComPtr<IGPParameter> storedForm(const ComPtr<IGPParameter>& parameter);
ComPtr<IGPDomain> storedForm(const ComPtr<IGPDomain>& choices);

// The way back, in what was just read.
void findPaths(IGPValue* value);
void findPaths(IGPParameter* parameter);
void findPaths(IGPDomain* choices);
void findPaths(IGPEnvironmentManager* settings);

}  // namespace qiro
