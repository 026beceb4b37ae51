/*
 * Rebuilds joins and relates so that they connect copies instead of the original tables. A joined
 * table is a nest of pairs, a source and a partner, and the source may be a joined table itself;
 * the code walks down this nest to find the joins or to copy their tables. Relationships are
 * opened anew between two copies, with keys brought to the names of the copied fields. The joins
 * of a copy must be made before its relates, which look for their starting table in what the copy
 * shows.
 */
#include "src/consolidation/maps/packagedjoins.h"

#include "platform/carto/layerrows.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/place.h"
#include "platform/text/bstring.h"
#include "src/consolidation/copydata.h"
#include "src/consolidation/maps/copiedfields.h"
#include "src/utilities/report.h"

namespace qiro::consolidation {
namespace {

// One join of a chain, and the two tables that it puts together.
struct Level {
  ComPtr<ITable> source, partner;
  ComPtr<IRelationshipClass> relationship;
  qiroJoinType type = qiroLeftOuterJoin;

  // Left outer is the type for a join that does not tell its own.
  explicit Level(IRelQueryTable& join) {
    std::int32_t kind = qiroLeftOuterJoin;
    check(join.get_SourceTable(source.out()));
    check(join.get_DestinationTable(partner.out()));
    check(join.get_RelationshipClass(relationship.out()));
    if (const auto info = query<IRelQueryTableInfo>(&join)) check(info->get_JoinType(&kind));
    type = static_cast<qiroJoinType>(kind);
  }
};

// The joins behind a shown table, the first that was made first.
std::vector<Level> levelsOf(const ComPtr<ITable>& shown) {
  // The outermost join is met first, so each deeper one goes to the front. For a table joined to A
  // and then to B, the list is first B, then A and B. The walk ends at a source that is no join; a
  // table without joins gives an empty list.
  std::vector<Level> levels;
  for (auto join = query<IRelQueryTable>(shown); join; join = query<IRelQueryTable>(levels.front().source))
    levels.insert(levels.begin(), Level(*join));
  return levels;
}

// Two objects may stand for the same data, so after the objects their full names are compared,
// then their places. Places count only if neither name is made of tables. What has no name that
// can be read is the same only as the very same object.
bool isSameData(IUnknown* a, IUnknown* b) {
  ComPtr<IName> first, second;
  if (isSameObject(a, b)) return true;
  const auto one = query<IDataset>(a), other = query<IDataset>(b);
  if (!one || !other || FAILED(one->get_FullName(first.out())) || FAILED(other->get_FullName(second.out())))
    return false;
  if (isEqualObject(first.get(), second.get())) return true;
  return !isMadeOfTables(first.get()) && !isMadeOfTables(second.get()) &&
         Place::of(first.get()) == Place::of(second.get());
}

// Null for what is private or made with a private table.
ComPtr<ITable> packagedTable(PackageRun& run, const ComPtr<ITable>& table);

// The relationship of a join between the copies of its two tables.
ComPtr<IRelationshipClass> packagedRelationship(PackageRun& run, const Level& level,
                                                const ComPtr<ITable>& source, const ComPtr<ITable>& partner) {
  if (!query<IRebuildableRelationship>(level.relationship))
    throw Failure{E_NOTIMPL, L"A table is joined by a relationship that cannot be made again in a package."};
  ComPtr<IObjectClass> origin;
  KeptRelationship kept(*level.relationship);
  check(level.relationship->get_OriginClass(origin.out()));
  // Either table of a join may be the origin of its relationship. The origin's copy has to be
  // named first, and each key belongs to one side: if the partner is the origin, the origin key is
  // looked up in the partner's fields and the destination key in the source's. With the sides
  // mixed up, keys would be sought in the wrong table.
  const bool partnerIsOrigin = isSameData(origin.get(), level.partner.get());
  const CopiedFields ofSource(run, level.source.get(), source.get());
  const CopiedFields ofPartner(run, level.partner.get(), partner.get());
  const auto factory = create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory);
  const auto first = query<IObjectClass>(partnerIsOrigin ? partner : source);
  const auto second = query<IObjectClass>(partnerIsOrigin ? source : partner);
  ComPtr<IRelationshipClass> made;
  check(factory->OpenRelationshipClass(
      kept.name, first.get(), (partnerIsOrigin ? ofPartner : ofSource).inText(kept.originKey), second.get(),
      (partnerIsOrigin ? ofSource : ofPartner).inText(kept.destinationKey), kept.forwardLabel,
      kept.backwardLabel, kept.cardinality, made.out()));
  return made;
}

// Copies plain data directly and a joined table by its parts: both sides first, each of which may
// be joined in turn, then the join between the two copies. One private table anywhere in the nest
// makes the whole result null, while a table that cannot be copied is a failure.
ComPtr<ITable> packagedTable(PackageRun& run, const ComPtr<ITable>& table) {
  RunningTracker::goOn();
  const auto join = query<IRelQueryTable>(table);
  if (!join) {
    const Packed packed = copyData(run, query<IDataset>(table));
    if (!packed.dataset) throw Failure{E_FAIL, L"A joined or related table could not be copied."};
    return packed.isPrivate ? nullptr : query<ITable>(packed.dataset);
  }
  const Level level(*join);
  const auto source = packagedTable(run, level.source), partner = packagedTable(run, level.partner);
  ComPtr<ITable> joined;
  if (!source || !partner) return nullptr;
  check(joinTables(source.get(), packagedRelationship(run, level, source, partner).get(), level.type,
                   joined.out()));
  return joined;
}

// The table of the copy that stands for one of the source's: its own data, or what is joined to it.
ComPtr<ITable> counterpart(const ComPtr<ITable>& table, ComPtr<ITable> before, ComPtr<ITable> now) {
  // Both chains are peeled from the outside in, one join at a time, so the two tables stay at the
  // same depth. With two joins, the third comparison is between the tables that have none. If one
  // chain ends before the other, there is no counterpart.
  while (before && now) {
    if (isSameData(table.get(), before.get())) return now;
    const auto joinBefore = query<IRelQueryTable>(before), joinNow = query<IRelQueryTable>(now);
    if (!joinBefore || !joinNow) break;
    check(joinBefore->get_SourceTable(before.out()));
    check(joinNow->get_SourceTable(now.out()));
  }
  return nullptr;
}

}  // namespace

ComPtr<ITable> shownTable(IUnknown* layer) {
  ComPtr<ITable> table;
  if (const auto shown = query<IDisplayTable>(layer)) check(shown->get_DisplayTable(table.out()));
  return table ? table : query<ITable>(dataOf(layer));
}

// The copy's shown table is asked for again at each level, because the next join has to build on
// those already made: first on the plain copy, then on the copy with A joined to it. When a
// private partner ends the work, joins made before it remain on the copy.
bool packJoins(PackageRun& run, IUnknown* source, IUnknown* copy) {
  const auto host = query<IJoinHost>(copy);
  for (const Level& level : levelsOf(shownTable(source))) {
    if (!host) throw Failure{E_FAIL, L"The copy of a layer with joined tables takes none."};
    const auto partner = packagedTable(run, level.partner);
    if (!partner) return false;
    check(host->AddJoin(packagedRelationship(run, level, shownTable(copy), partner).get(), level.type));
  }
  return true;
}

void packRelates(PackageRun& run, IUnknown* source, IUnknown* copy) {
  const auto relates = query<IRelateCollection>(source);
  const auto edit = query<IRelateEdit>(copy);
  ComPtr<IEnumRelationshipClass> list;
  if (!relates || !edit) return;
  check(relates->get_RelationshipClasses(list.out()));
  // Emptied first, so that the copy ends up with just the relates that are made below.
  check(edit->RemoveAll());
  const auto before = shownTable(source), now = shownTable(copy);
  ComPtr<IRelationshipClass> relate;
  for (HRESULT next; list && (next = list->Next(relate.out())) != S_FALSE;) {
    check(next);  // else the others would be lost
    ComPtr<IObjectClass> origin, destination;
    check(relate->get_OriginClass(origin.out()));
    check(relate->get_DestinationClass(destination.out()));
    const auto start = query<ITable>(origin), end = query<ITable>(destination);
    // A relate is followed from its origin, so that table must be found in what the layer shows.
    // Its destination is copied on its own, with its joins.
    const auto newStart = counterpart(start, before, now);
    const KeptRelationship kept(*relate);
    if (!newStart) {
      warn(L"The relate '" + kept.name + L"' of '" + nameOfLayer(source) +
           L"' stays here: it begins at another table.");
      continue;
    }
    const auto newEnd = packagedTable(run, end);
    if (!newEnd) continue;  // who packed it has told
    const auto factory = create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory);
    ComPtr<IRelationshipClass> made;
    check(
        factory->OpenRelationshipClass(kept.name, query<IObjectClass>(newStart).get(),
                                       CopiedFields(run, start.get(), newStart.get()).inText(kept.originKey),
                                       query<IObjectClass>(newEnd).get(),
                                       CopiedFields(run, end.get(), newEnd.get()).inText(kept.destinationKey),
                                       kept.forwardLabel, kept.backwardLabel, kept.cardinality, made.out()));
    check(edit->AddRelationshipClass(made.get()));
  }
}

}  // namespace qiro::consolidation
