// Kinds of layers that packages treat in ways of their own.
#pragma once

#include "platform/carto/layerkinds.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// Each asks a layer or table, and what it holds at any depth unless something else is said.
bool isNetworkAnalysis(ILayer* layer);
bool isOfNetwork(ILayer* layer);    // or one of its own members
bool isNotSimple(IUnknown* layer);  // its features are annotation, edges of a network and the like
bool isRequired(IUnknown* layer);   // the workspace says that its data cannot be left behind

// A plain group of the same members, for layers whose own behaviour does not come along.
ComPtr<ILayer> plainGroupOf(ILayer& layer);
// In a list of layers or of values that stand for layers.
void convertNetworkAnalysis(PackageRun& run, IArray* layers);

// The layer that an element of such a list means; null for none.
ComPtr<ILayer> layerIn(PackageRun& run, IUnknown* element);

// Whether a package that works offline cannot hold a layer. A group without the members that it cannot hold
// comes in `instead`. With `names` each layer that is left out is noted there.
bool isRestrictedOffline(const Options& options, const ComPtr<ILayer>& layer, ComPtr<ILayer>& instead,
                         StringArray* names);

}  // namespace qiro::consolidation
