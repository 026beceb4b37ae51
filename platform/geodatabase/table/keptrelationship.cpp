/*
 * Keeps a relationship as plain texts, a cardinality and the names of its two tables, so that it
 * can be copied, compared, stored and opened again later. Either end may be left open: leavesOpen
 * drops the name of a given table, and open puts the table it is handed in that place. For a join,
 * open first decides whether the key belongs to the join's first table or to the join as a whole.
 */
#include <algorithm>

#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/name.h"
#include "platform/text/objectstream.h"

namespace qiro {
namespace {

template <class Ask>
String textFrom(Ask ask) {
  BString text;
  check(ask(text.out()));
  return text.c_str();
}

ComPtr<IName> nameOf(IObjectClass* side) {
  ComPtr<IName> name;
  const auto dataset = query<IDataset>(side);
  // A side is found again by its full name alone, so a table without one cannot be kept.
  if (!dataset) throw Failure{E_INVALIDARG, L"A table of the relationship has no name to find it by."};
  check(dataset->get_FullName(name.out()));
  return name;
}

ComPtr<IObjectClass> opened(const ComPtr<IName>& name, ITable* own) {
  ComPtr<IUnknown> object;
  // No name means this is the open end, which the caller's table fills.
  if (!name) return query<IObjectClass>(own);
  check(name->Open(object.out()));
  return query<IObjectClass>(object);
}

// Its key is a field of the first table, as that calls it, or of the whole join: "owners.CITY".
ComPtr<ITable> sideWith(const String& key, ITable* own) {
  std::int32_t index = -1;
  const auto first = firstTableOf(own);
  // In a join of parcels with owners, the key CITY found in parcels gives parcels itself;
  // owners.CITY is not found there and gives the whole join.
  const bool isOfFirst = first && SUCCEEDED(first->FindField(key, &index)) && index >= 0;
  return isOfFirst ? first : ComPtr<ITable>(own);
}

}  // namespace

KeptRelationship::KeptRelationship(IRelationshipClass& relationship) {
  ComPtr<IObjectClass> first, second;
  check(relationship.get_OriginClass(first.out()));
  check(relationship.get_DestinationClass(second.out()));
  check(relationship.get_Cardinality(&cardinality));
  // A relationship that is no dataset keeps an empty name.
  if (const auto dataset = query<IDataset>(&relationship))
    name = textFrom([&](BSTR* text) { return dataset->get_Name(text); });
  originKey = textFrom([&](BSTR* text) { return relationship.get_OriginPrimaryKey(text); });
  destinationKey = textFrom([&](BSTR* text) { return relationship.get_OriginForeignKey(text); });
  forwardLabel = textFrom([&](BSTR* text) { return relationship.get_ForwardPathLabel(text); });
  backwardLabel = textFrom([&](BSTR* text) { return relationship.get_BackwardPathLabel(text); });
  origin = nameOf(first.get());
  destination = nameOf(second.get());
}

KeptRelationship::KeptRelationship(const KeptRelationship& other)
    : name(other.name),
      originKey(other.originKey),
      destinationKey(other.destinationKey),
      forwardLabel(other.forwardLabel),
      backwardLabel(other.backwardLabel),
      cardinality(other.cardinality),
      origin(copyOrSame(other.origin)),
      destination(copyOrSame(other.destination)) {}

// Takes its argument by value: any copying is done, and may fail, before this object is touched.
// What remains is swapping, which also makes assignment to itself harmless.
KeptRelationship& KeptRelationship::operator=(KeptRelationship other) noexcept {
  std::swap(name, other.name);
  std::swap(originKey, other.originKey);
  std::swap(destinationKey, other.destinationKey);
  std::swap(forwardLabel, other.forwardLabel);
  std::swap(backwardLabel, other.backwardLabel);
  std::swap(cardinality, other.cardinality);
  std::swap(origin, other.origin);
  std::swap(destination, other.destination);
  return *this;
}

// Opens one end at most and tries the destination first, in the same order as joinTables, so a
// table related to itself keeps its origin. False means neither end has this name.
bool KeptRelationship::leavesOpen(IObjectClass* side) {
  const auto own = nameOf(side);
  for (ComPtr<IName>* const end : {&destination, &origin}) {
    if (!*end || !isEqualObject(end->get(), own.get())) continue;
    end->reset();
    return true;
  }
  return false;
}

ComPtr<IRelationshipClass> KeptRelationship::open(ITable* own) const {
  // The key to look for is the one of the open end: if the origin has a name, the destination is
  // open and destinationKey counts.
  const auto side = sideWith(origin ? destinationKey : originKey, own);
  const auto first = opened(origin, side.get()), second = opened(destination, side.get());
  const auto factory = create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory);
  ComPtr<IRelationshipClass> relationship;
  // Either a query came back empty or the open end got no table; the factory is not asked with
  // half a relationship.
  if (!first || !second) throw Failure{E_FAIL, L"The relationship '" + name.str() + L"' leads to no table."};
  check(factory->OpenRelationshipClass(name, first.get(), originKey, second.get(), destinationKey,
                                       forwardLabel, backwardLabel, cardinality, relationship.out()));
  return relationship;
}

// load reads in the same order: five texts, cardinality, origin, destination. An open end is saved
// as a null object.
HRESULT KeptRelationship::save(IStream* stream) const {
  for (const String* const text : {&name, &originKey, &destinationKey, &forwardLabel, &backwardLabel})
    RETURN_IF_FAILED(WriteString(stream, *text));
  RETURN_IF_FAILED(KelStreamWrite(stream, cardinality));
  RETURN_IF_FAILED(SaveObject(origin.get(), stream, false));
  return SaveObject(destination.get(), stream, false);
}

HRESULT KeptRelationship::load(IStream* stream) {
  for (String* const text : {&name, &originKey, &destinationKey, &forwardLabel, &backwardLabel})
    RETURN_IF_FAILED(ReadString(stream, *text));
  RETURN_IF_FAILED(KelStreamRead(stream, &cardinality));
  RETURN_IF_FAILED(LoadObject(origin, stream));
  return LoadObject(destination, stream);
}

// The ends are compared as names, by value, so two relationships kept from the same tables at
// different times can be equal.
bool operator==(const KeptRelationship& a, const KeptRelationship& b) {
  return a.name == b.name && a.originKey == b.originKey && a.destinationKey == b.destinationKey &&
         a.forwardLabel == b.forwardLabel && a.backwardLabel == b.backwardLabel &&
         a.cardinality == b.cardinality && isEqualObject(a.origin.get(), b.origin.get()) &&
         isEqualObject(a.destination.get(), b.destination.get());
}

}  // namespace qiro
