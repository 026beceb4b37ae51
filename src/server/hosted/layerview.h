// How a hosted layer shows its table.
#pragma once

#include "platform/geodatabase/tableview.h"
#include "platform/json/json.h"

namespace qiro {

// `shown` is what the layer says to everybody: only its fields are shown. `admin` is what its administration
// says: aliases, shapes, extent, and which rows. A failure names what is missing there.
TableView layerView(IJSONObject& shown, IJSONObject& admin, ITable& table);

}  // namespace qiro
