/*
 * Builds the pyramids through the dataset's own IRasterPyramid and turns a failure into a warning
 * under the raster's name; a dataset without that interface is passed over in silence.
 */
#include "platform/raster/outputpyramids.h"

#include "platform/com/losses.h"
#include "platform/geodatabase/dataset.h"
#include "platform/text/bstring.h"
#include "platform/text/errortext.h"

namespace qiro {

void buildOutputPyramids(IRasterDataset* dataset, const PyramidWish& wish, ITrackCancel* cancel) {
  const auto pyramid = query<IRasterPyramid>(dataset);
  if (!pyramid) return;
  const KeptError before;
  const HRESULT built =
      pyramid->Build(wish.levels, wish.resampling, wish.compression, wish.quality, wish.skipFirst, cancel);
  // A cancelled build ends here too, without a warning.
  if (SUCCEEDED(built) || built == E_ABORT) return;
  // Full stops at the end go, since the text closes a longer sentence.
  std::wstring why = takeErrorText().str();
  while (why.ends_with(L'.')) why.pop_back();
  BString name;
  if (const auto named = query<IDataset>(dataset)) named->get_Name(name.out());
  const Losses raster(std::wstring(name.view()));
  Losses::tell(L"it has no pyramids" + (why.empty() ? why : L": " + why));
}

}  // namespace qiro
