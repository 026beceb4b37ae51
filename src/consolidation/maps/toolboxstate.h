// What a map document keeps of tools, in a stream of its own: the toolboxes that its user has added, and the
// results of tools that ran.
//
//   format 2 (2 bytes), size of the rest (4); format 4 (2), texts, toolboxes by their names, format 4 (2),
//   a block of the application's, a mark (4), results            lists begin with their number (4)
#pragma once

#include "src/consolidation/maps/documents.h"

namespace qiro::consolidation {

struct ToolboxState {
  ComPtr<IArray> toolboxes;  // of IName
  std::string block;
  ComPtr<IArray> results;  // most are IMdProcess
};
// False for a document without one. Throws for a damaged stream: its sizes are held against what there is.
bool readToolboxState(const String& document, ToolboxState& state);
void writeToolboxState(const String& document, const ToolboxState& state);

// In the copy of a document that lies in the package. Results name the packaged data, toolboxes their copies;
// without `tools.toolboxes` they give way to those of the installation.
void packToolboxState(PackageRun& run, const String& source, const String& copy, const WithTools& tools);

// The toolboxes that the installation brings, by their names.
ComPtr<IArray> installedToolboxes(PackageRun& run);

}  // namespace qiro::consolidation
