/*
 * Brings tool values up to date with the layers and data of the moment. A name becomes the layer
 * it means, a value made from a named layer takes that layer's present rows, and an outdated
 * description is read again. inputByNow first asks valueByNow, then goes on with values that
 * describe data; both look layers up by name and carry the value's own condition over. Where
 * nothing newer is found the given value itself comes back, and inputByNow relies on that when it
 * compares pointers.
 */
#include "framework/utilities/valuebynow.h"

#include "framework/utilities/catalog.h"
#include "framework/utilities/elements.h"
#include "framework/utilities/gputilities.h"
#include "framework/utilities/layervalue.h"
#include "framework/utilities/namedlayers.h"
#include "framework/values/dataelement.h"
#include "platform/carto/layer.h"
#include "platform/carto/layerrows.h"
#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/clientwords.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/tableview.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/saidname.h"
#include "platform/gp/valueparts.h"

namespace qiro {
namespace {

// Null for none, here and below.
ComPtr<IUnknown> layerNamed(const String& name, IGPValue* value) {
  // Where a table and a layer bear the same name, the kind of the value decides: a table view
  // looks among tables first, anything else among layers first. The other kind is tried only when
  // that finds nothing.
  const Place data = placeKnownTo(value);
  ComPtr<IUnknown> known;
  if (name.IsEmpty()) return nullptr;
  if (query<IGPTableView>(value)) known = query<IUnknown>(knownTable(name, data));
  if (!known) known = query<IUnknown>(knownLayer(name, data));
  return known ? known : query<IUnknown>(knownTable(name, data));
}

ComPtr<IGPValue> layerNamedAs(IGPValue* value) {
  const String name = wordsOf(value);
  const auto known = layerNamed(name, value);
  return known ? valueOfNamed(known.get(), name) : nullptr;
}

// What a layer shows without a place of its own is asked of the layer.
ComPtr<IDataElement> elementAt(const String& path, IUnknown* layer) {
  if (path.IsEmpty()) return layer ? elementOfData(dataOf(layer).get()) : nullptr;
  const auto name = existingName(path, currentWorkspace());
  // A place that is refused gives null just as a missing one does, and the caller then keeps the
  // description it has.
  return name && SUCCEEDED(ClientWords::refuse(Place::of(name.get()))) ? elementOfName(name.get()) : nullptr;
}

}  // namespace

// The known value is itself changed and handed back, not a copy of it.
ComPtr<IGPValue> withConditionOf(const ComPtr<IGPValue>& known, IGPValue* value) {
  const String condition = conditionOf(value);
  // A condition that the layer has already is not joined to itself: with "A = 1" on both sides the
  // layer stays as it is.
  if (condition.IsEmpty() || condition == conditionOf(known.get())) return known;
  const String both(bothConditions(conditionOf(known.get()).str(), condition.str()));
  if (const auto layer = query<IGPFeatureLayer>(known)) check(layer->put_WhereClause(both));
  if (const auto view = query<IGPTableView>(known)) check(view->put_WhereClause(both));
  return known;
}

ComPtr<IGPValue> describedByNow(const ComPtr<IGPValue>& value, IGPDataType* type) {
  const auto element = elementIn(value.get());
  const auto* const known = dynamic_cast<DataElement*>(element.get());
  // Only elements of the class DataElement tell since when they are described; others are returned
  // untouched.
  if (!known || !Descriptions::areOlder(known->describedSince())) return value;
  if (!query<IDETable>(element) && !query<IDEGeoDataset>(element)) return value;
  const KeptError quiet;  // that nothing is there is for others to say
  const auto now = query<IGPValue>(
      elementAt(told(element, &IDataElement::get_CatalogPath), layerObjectOf(value.get()).get()));
  if (!now) return value;
  // A value that is itself a description is replaced whole, if the type accepts the new one. It
  // keeps the words it was given in.
  if (query<IDataElement>(value)) {
    if (!acceptsValue(type, now.get())) return value;
    keepWords(now.get(), wordsOf(value.get()));
    return now;
  }
  // Here the description is a part of a larger value. The change is made in a clone, so the
  // caller's value stays as it was.
  const auto layer = cloneOf(value);
  changeParts(layer.get(),
              [&](const ValuePart& part) { return query<IDataElement>(part.value) ? now : nullptr; });
  return layer;
}

// The catalog path of a description goes first. The text counts only where the value has a said
// name and the text is a path; otherwise the place is empty, which inputByNow takes as unknown.
Place placeKnownTo(IGPValue* value) {
  String path = told(elementIn(value), &IDataElement::get_CatalogPath);
  if (path.IsEmpty() && !saidNameOf(value).IsEmpty() && isPath(textOf(value))) path = textOf(value);
  return path.IsEmpty() ? Place() : Place::at(path, L"");
}

// A layer that the value holds goes before any lookup by name.
ComPtr<IUnknown> layerMeantBy(IGPValue* value) {
  const auto own = layerObjectOf(value);
  return own ? own : layerNamed(textOf(value), value);
}
HRESULT GPUtilities::FindLayerMeant(IGPValue* value, IUnknown** object) {
  const KeptError quiet;  // why there is none is for others to say
  return object ? answer([&] { check(layerMeantBy(value).copyTo(object)); }) : E_POINTER;
}

// The user may select in a layer between naming it in a form and running the tool, or end the selection. The run keeps to
// what is selected then.
static ComPtr<IGPValue> withRowsByNow(const ComPtr<IGPValue>& value) {
  // Condition and ids are both written, even when empty, so a selection that was ended since does
  // not live on in the clone.
  const LayerRows rows = rowsOf(layerObjectOf(value.get()).get());
  const auto now = cloneOf(value);
  const auto take = [&](const auto& own) {
    if (!own) return;
    check(own->put_WhereClause(rows.where));
    check(own->putref_FIDSet(rows.ids.get()));
  };
  keepWords(now.get(), wordsOf(value.get()));
  // The commas run both takes before the clone is returned; an interface that the clone lacks
  // comes as null and is passed over.
  return take(query<IGPFeatureLayer>(now)), take(query<IGPTableView>(now)), now;
}

ComPtr<IGPValue> valueByNow(const ComPtr<IGPValue>& value) {
  if (const auto* const own = dynamic_cast<GPValue*>(value.get()); own && own->meant().isNamed)
    return withRowsByNow(value);
  // A value with a layer, a description or selected rows of its own is settled already. Only what
  // is left is looked up as a name.
  if (!value || layerObjectOf(value.get()) || elementIn(value.get()) || selectedRowsOf(value.get()))
    return value;
  const auto known = layerNamedAs(value.get());
  return known ? withConditionOf(known, value.get()) : value;
}

ComPtr<IGPValue> inputByNow(const ComPtr<IGPValue>& value, IGPDataType* type) {
  // A different pointer means that valueByNow found something newer, which is final. Without a
  // description there is nothing more to compare.
  if (const auto now = valueByNow(value); now != value || !elementIn(value.get())) return now;
  const String words = wordsOf(value.get());
  if ((nameIn(words).IsEmpty() && !isWithinGroups(words)) || layerObjectOf(value.get())) return value;
  // The name alone is not enough here: without a known place no layer is looked for.
  const auto known = placeKnownTo(value.get()) ? layerNamedAs(value.get()) : nullptr;
  if (!known || !acceptsValue(type, known.get())) return value;
  // What a layer shows is known to its stored value.
  const bool isLayer = !query<IDataElement>(value);
  // A layer value gives way only to a layer with selected rows, while a plain description gives
  // way to any accepted layer of its name.
  return isLayer && !selectedRowsOf(known.get()) ? value : withConditionOf(known, value.get());
}

}  // namespace qiro
