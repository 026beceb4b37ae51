/*
 * Puts a value at another path without losing its condition or ids: such a value is cloned and
 * given the path as its name, another takes the path as text.
 */
#include "platform/gp/samerows.h"

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/geodatabase/selection.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/messages.h"
#include "platform/gp/saidname.h"
#include "platform/gp/value.h"
#include "platform/text/told.h"

namespace qiro {
namespace {

template <class Rows>
bool hasRows(const ComPtr<Rows>& value) {
  return !told(value, &Rows::get_WhereClause).IsEmpty() || told(value, &Rows::get_FIDSet);
}

}  // namespace

bool hasOwnRows(IGPValue* value) {
  return hasRows(query<IGPFeatureLayer>(value)) || hasRows(query<IGPTableView>(value));
}

ComPtr<IGPValue> sameRowsAt(const ComPtr<IGPValue>& value, const String& path) {
  if (!hasOwnRows(value.get())) return nullptr;
  // The clone takes the changes, so the caller's value keeps its old path.
  const auto copy = cloneOf(value);
  if (const auto layer = query<IGPLayer>(copy)) {
    check(layer->putref_DataElement(nullptr));
    check(layer->put_NameString(path));
  } else if (const auto view = query<IGPTableView>(copy)) {
    check(view->putref_DETable(nullptr));
    check(view->put_NameString(path));
  }
  return copy;
}

ComPtr<IGPValue> movedTo(const String& path, const ComPtr<IGPValue>& value) {
  ComPtr<IGPMessage> refusal;
  auto other = sameRowsAt(value, path);
  // Null means no rows of its own, so the text alone will do.
  if (!other) other = cloneOf(value), check(other->SetAsText(path, refusal.out()));
  // The name comes from the original, since the copy's text is already the new path.
  keepSaidName(other.get(), saidNameOf(value.get()));
  return other;
}

}  // namespace qiro
