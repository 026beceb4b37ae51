// The cancel tracker of a run that packs something. It shows how large the package has become beside the
// caller's message, and once it was cancelled it stays so.
#pragma once

#include "platform/com/trackcancel.h"
#include "platform/text/string.h"

namespace qiro::consolidation {

// `caller`: may be null; then the answer is null too, and nobody is asked or told. The package is measured at
// most once a second, however often the tracker is asked.
ComPtr<ITrackCancel> trackPackage(ITrackCancel* caller, const String& folder);

// "Folder Size 12MB"
String textOfPackageSize(std::uint64_t bytes);

}  // namespace qiro::consolidation
