/*
 * Records the rows that a run selects in its layers, in a record found through the calling thread.
 * The constructor opens its scope; take then marks a layer, note replaces the rows of marked
 * layers only, and now copies the result.
 */
#include "platform/carto/selectedrows.h"

#include "platform/carto/layerrows.h"
#include "platform/geodatabase/selection.h"

namespace qiro {
namespace {

const OfCaller<SelectedRows::Record> recordOfThread;

}  // namespace

SelectedRows::SelectedRows(std::vector<InLayer> layers)
    : record_(std::make_shared<Record>()), scope_(recordOfThread, record_) {
  record_->layers = std::move(layers);
}

// Copied under the lock, since noting threads may write meanwhile.
std::vector<SelectedRows::InLayer> SelectedRows::now() const {
  const std::lock_guard lock(record_->mutex);
  return record_->layers;
}

void SelectedRows::note(IUnknown* layer) {
  // The record is asked for first, so that rowsOf does not run when nothing is recording.
  if (recordOfThread.get()) note({ComPtr<IUnknown>(layer), rowsOf(layer).ids});
}
void SelectedRows::note(const InLayer& selected) {
  Record* const record = recordOfThread.get();
  if (!record) return;
  const std::lock_guard lock(record->mutex);
  for (InLayer& each : record->layers)
    if (each.isTaken && isSameObject(each.layer, selected.layer)) each.rows = selected.rows;
}
void SelectedRows::take(IUnknown* layer) {
  Record* const record = recordOfThread.get();
  if (!record) return;
  const std::lock_guard lock(record->mutex);
  for (InLayer& each : record->layers)
    if (isSameObject(each.layer.get(), layer)) each.isTaken = true;
}

}  // namespace qiro
