// What a kind of workspace need not be able to do.
#include "platform/geodatabase/store/rowstore.h"

#include <sys/stat.h>

#include <algorithm>

#include "platform/datafiles/dataformats.h"
#include "platform/geodatabase/store/shapes.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

[[noreturn]] void refuse(const wchar_t* what) {
  throw Failure{E_NOTIMPL, std::wstring(L"This kind of workspace cannot ") + what + L"."};
}

// "lots", "dbo.lots" and "town.dbo.lots" for "town.dbo.lots", and "lots" for "lots.shp".
bool isTable(std::wstring_view said, std::wstring_view table) {
  // The match must begin at the start or right after a dot: "lots" begins at 9 in "town.dbo.lots",
  // where character 8 is a dot, but "ots" is refused.
  const auto isEndOf = [&](std::wstring_view whole) {
    if (said.empty() || said.size() > whole.size()) return false;
    const std::size_t before = whole.size() - said.size();
    return equalNoCase(whole.substr(before), said) && (before == 0 || whole[before - 1] == L'.');
  };
  return isEndOf(table) || isEndOf(table.substr(0, table.size() - formatOf(table).ending.size()));
}

// The table's name before that of a field, "lots" in "lots.Haus.Nr"; nothing where something else stands there.
std::wstring_view tableBefore(std::wstring_view field, std::wstring_view whole) {
  // There must be room for the dot and at least one letter of a table. "Haus.Nr" in "lots.Haus.Nr"
  // puts the dot at 12 - 7 - 1 = 4 and leaves "lots".
  if (whole.size() < field.size() + 2) return {};
  const std::size_t dot = whole.size() - field.size() - 1;
  return whole[dot] == L'.' && equalNoCase(whole.substr(dot + 1), field) ? whole.substr(0, dot)
                                                                         : std::wstring_view();
}

// Of a join: "NAME", "lots.NAME". A field that was renamed since is called by its new name alone.
bool isCalledByItsTable(std::wstring_view name, const FieldInfo& field) {
  // A renamed field's name no longer ends in its own name, so no table is found here and the field
  // does not match.
  const std::wstring_view table = tableBefore(field.ownName, field.name);
  return !field.ownName.empty() && !table.empty() &&
         (equalNoCase(name, field.ownName) || isTable(tableBefore(field.ownName, name), table));
}

bool isNameOfIds(std::wstring_view name) {
  constexpr std::wstring_view names[] = {L"oid", L"rowid", L"_rowid_"};
  return std::ranges::any_of(names, [&](std::wstring_view each) { return equalNoCase(each, name); });
}

// Of a join's tables the one whose rows have its ids.
std::wstring_view tableOfIds(const TableInfo& info) {
  // The caller must have made sure that there is an id field: -1 would index far outside the
  // fields.
  const FieldInfo& id = info.fields[static_cast<std::size_t>(info.oid)];
  const std::wstring_view first = tableBefore(id.ownName, id.name);
  return id.ownName.empty() || first.empty() ? std::wstring_view(info.name) : first;
}

}  // namespace

Box boxOfSides(double xMin, double yMin, double xMax, double yMax) {
  // Sides that are not numbers fail these comparisons too and give the empty box.
  return xMax >= xMin && yMax >= yMin ? Box{xMin, yMin, xMax, yMax} : Box();
}

bool TableInfo::hasNumbersOf(const TableInfo& known) const {
  const auto isSame = [](const FieldInfo& a, const FieldInfo& b) {
    return a.type == b.type && a.column == b.column && equalNoCase(a.name, b.name);
  };
  // Only the beginning has to agree, so fields added at the end do no harm: A, B, C has the
  // numbers of A, B, but B, A has not. The sizes are compared first because a span must not be
  // asked for more elements than it has.
  return this == &known ||
         (fields.size() >= known.fields.size() &&
          std::ranges::equal(known.fields, std::span(fields).first(known.fields.size()), isSame));
}

// "Name" and "name" may be two fields: the exact one goes first.
std::int32_t TableInfo::find(std::wstring_view field) const {
  std::int32_t found = -1;
  for (std::size_t i = 0; i < fields.size(); ++i) {
    if (!equalNoCase(fields[i].name, field)) continue;
    if (fields[i].name == field) return static_cast<std::int32_t>(i);
    // Keeps the first match but goes on looking for an exact one: among "Name" and "name", "name"
    // finds 1 and "NAME" finds 0.
    if (found < 0) found = static_cast<std::int32_t>(i);
  }
  return found;
}

// Goes from the closest meaning to the loosest: the whole name, a join's own names, the names of
// ids, and last a table's name before a field. The order matters, as a real field called "oid"
// must win over the id of the row.
std::int32_t TableInfo::meant(std::wstring_view wanted) const {
  if (const std::int32_t whole = find(wanted); whole >= 0) return whole;
  std::int32_t joined = -1;
  for (std::size_t i = 0; i < fields.size(); ++i) {
    if (!isCalledByItsTable(wanted, fields[i])) continue;
    // The exact spelling of the own name ends the search; otherwise the first field that matches
    // is taken.
    if (wanted.ends_with(fields[i].ownName)) return static_cast<std::int32_t>(i);
    if (joined < 0) joined = static_cast<std::int32_t>(i);
  }
  if (joined >= 0) return joined;
  if (isNameOfIds(wanted)) return oid;
  // Tables and fields may both have dots in their names, so each dot is tried as the border. For
  // "dbo.lots.Haus.Nr" in "town.dbo.lots" the first leaves "dbo", which is not the table; the
  // second leaves "dbo.lots" and the field "Haus.Nr".
  for (std::size_t dot = wanted.find(L'.'); dot != wanted.npos; dot = wanted.find(L'.', dot + 1)) {
    const std::wstring_view before = wanted.substr(0, dot), field = wanted.substr(dot + 1);
    const std::int32_t own = isTable(before, name) ? find(field) : -1;
    if (own >= 0) return own;
    if (oid >= 0 && isNameOfIds(field) && isTable(before, tableOfIds(*this))) return oid;
  }
  return -1;
}

// Holds nothing and leaves the list as it is, so a null answer does not mean that the rows are
// protected.
std::shared_ptr<void> RowReader::hold(std::vector<std::int64_t>&) { return nullptr; }
void RowWriter::takeBack() { refuse(L"take back rows without a transaction"); }

TableInfo withIdField(TableInfo info) {
  if (info.oid >= 0) return info;
  FieldInfo id;
  id.name = L"OBJECTID";
  // Letter case does not count here: beside a field "objectid" the new one is called "OBJECTID_1".
  for (int number = 1; info.find(id.name) >= 0; ++number) id.name = L"OBJECTID_" + std::to_wstring(number);
  id.type = qiroFieldTypeOID;
  info.fields.insert(info.fields.begin(), std::move(id));
  info.oid = 0;
  // The new field stands first and moves all others up by one. The shape's position is corrected
  // here; numbers of fields that a caller noted before must be raised as well.
  if (info.shape >= 0) ++info.shape;
  return info;
}

bool NameRules::isOfSystem(std::wstring_view table) const {
  // A name shorter than the beginning is compared whole and so does not match.
  return std::ranges::any_of(systemBeginnings, [&](const std::wstring& beginning) {
    return equalNoCase(table.substr(0, beginning.size()), beginning);
  });
}

std::unique_ptr<RowWriter> TableStore::writer() { refuse(L"insert rows"); }
void TableStore::update(std::int64_t, std::span<const std::int32_t>, std::span<const Cell>) {
  refuse(L"change rows");
}
// `known` is ignored here and in updateOf, and numbers of fields pass on untranslated. A kind
// whose columns others can reorder has to override both.
std::unique_ptr<RowWriter> TableStore::writerOf(const TableInfo&) { return writer(); }
void TableStore::updateOf(const TableInfo&, std::int64_t id, std::span<const std::int32_t> fields,
                          std::span<const Cell> values) {
  update(id, fields, values);
}
void TableStore::remove(std::span<const std::int64_t>) { refuse(L"delete rows"); }
void TableStore::addField(const FieldInfo&) { refuse(L"add fields"); }
void TableStore::deleteField(std::wstring_view) { refuse(L"delete fields"); }
void TableStore::alter(const TableInfo&) { refuse(L"change what it knows about tables"); }
void TableStore::setReference(ISpatialReference*) { refuse(L"change spatial references"); }
void TableStore::addIndex(const IndexInfo&) { refuse(L"build indexes"); }
void TableStore::deleteIndex(std::wstring_view) { refuse(L"delete indexes"); }

std::vector<DatasetInfo> onlyNamed(std::vector<DatasetInfo> datasets, std::wstring_view name) {
  std::erase_if(datasets, [&](const DatasetInfo& dataset) { return !equalNoCase(dataset.name, name); });
  // The partition is stable, so the names that differ in letter case keep the order of the list
  // behind the exact one.
  std::ranges::stable_partition(datasets, [&](const DatasetInfo& dataset) { return dataset.name == name; });
  return datasets;
}

std::vector<DatasetInfo> WorkspaceStore::datasetsNamed(std::wstring_view name) {
  return onlyNamed(datasets(), name);
}
void WorkspaceStore::describe(DatasetInfo& featureClass) {
  // Opens the table to learn this, and so throws when it is missing. Without a shape field the
  // entry stays as it was.
  const auto info = openTable(featureClass.name)->info();
  if (info->shape < 0) return;
  const FieldInfo& shape = info->fields[static_cast<std::size_t>(info->shape)];
  featureClass.shapeField = shape.name;
  featureClass.shapeType = shapeColumnOf(shape.geometry.get()).type;
  featureClass.featureType = info->featureType;
}
void WorkspaceStore::createTable(const TableInfo&) { refuse(L"create tables"); }
void WorkspaceStore::createFeatureDataset(std::wstring_view, ISpatialReference*) {
  refuse(L"hold feature datasets");
}
ComPtr<ISpatialReference> WorkspaceStore::featureDatasetReference(std::wstring_view) {
  refuse(L"hold feature datasets");
}
void WorkspaceStore::remove(std::wstring_view, qiroDatasetType) { refuse(L"delete datasets"); }
void WorkspaceStore::rename(std::wstring_view, qiroDatasetType, std::wstring_view) {
  refuse(L"rename datasets");
}
void WorkspaceStore::takePlace(std::wstring_view, std::wstring_view, std::wstring_view) {
  refuse(L"exchange tables");
}
std::int32_t WorkspaceStore::putDomain(IDomain*, bool) { refuse(L"hold domains"); }
void WorkspaceStore::deleteDomain(std::wstring_view) { refuse(L"hold domains"); }
void WorkspaceStore::createRelationship(const RelationshipInfo&) { refuse(L"hold relationships"); }
std::unique_ptr<AsideDataset> WorkspaceStore::setAside(std::wstring_view) { refuse(L"set datasets aside"); }
std::wstring WorkspaceStore::identity() const {
  if (type() == qiroInMemoryWorkspace) return path();
  struct stat found = {};
  // Hard links give one file several paths that no path resolution brings together, so device and
  // inode number identify it. Folders are left out because their link count may exceed one without
  // a second name. Where stat fails, the path decides.
  const bool hasOtherNames =
      stat(toUtf8(path()).c_str(), &found) == 0 && S_ISREG(found.st_mode) && found.st_nlink > 1;
  return hasOtherNames ? L"file " + std::to_wstring(found.st_dev) + L" " + std::to_wstring(found.st_ino)
                       : canonicalPath(path());
}
void WorkspaceStore::keepObject(std::wstring_view, const KeptObject&) {
  refuse(L"keep drawings and settings");
}
// Returns without locking anything, unlike claim, which throws: a return is no proof that others
// are kept out.
void WorkspaceStore::lock(std::wstring_view, bool) {}
bool WorkspaceStore::claim(std::wstring_view) { refuse(L"keep claims"); }
std::wstring WorkspaceStore::metadata(std::wstring_view) { return {}; }
void WorkspaceStore::putMetadata(std::wstring_view, std::wstring_view) { refuse(L"keep metadata"); }
std::vector<Note> WorkspaceStore::notes(std::wstring_view table) {
  const std::wstring document = table.empty() ? std::wstring() : metadata(table);
  if (document.empty()) return {};
  return {{Note::Kind::document, {}, document}};
}
// Takes nothing out, which tells the caller that none of the notes was kept.
void WorkspaceStore::keepNotes(std::wstring_view, std::vector<Note>&) {}
// Takes the first XML document about the table itself out of `notes` once the store has it. A
// different document that is already there is not overwritten, and the note then stays in the list
// as not kept; so do further documents.
void WorkspaceStore::keepFirstDocument(std::wstring_view table, std::vector<Note>& notes) {
  const auto document = std::ranges::find_if(notes, [](const Note& note) {
    return note.kind == Note::Kind::document && note.field.empty() &&
           (note.format.empty() || note.format == L"text/xml");
  });
  if (document == notes.end()) return;
  if (const std::wstring present = metadata(table); present.empty())
    putMetadata(table, document->text);
  else if (present != document->text)
    return;
  // Reached when the text was just written or was there already. If putMetadata throws, the note
  // is still in the list.
  notes.erase(document);
}
void WorkspaceStore::begin() { refuse(L"undo changes"); }
void WorkspaceStore::commit() { refuse(L"undo changes"); }
void WorkspaceStore::rollback() { refuse(L"undo changes"); }
void WorkspaceStore::together(const std::function<void()>& steps) {
  // Without transactions, what the steps did before a failure stays done.
  if (!hasTransactions()) return steps();
  begin();
  // Read after begin, so it is the number of the level just opened: 2 inside a transaction of
  // level 1.
  const int level = depth();
  try {
    steps();
    commit();
  } catch (...) {
    // If the level has already ended, in the steps or in a commit that failed late, the depth is
    // below it, and a rollback would undo the caller's outer level instead.
    if (depth() >= level) rollback();
    throw;
  }
}
void WorkspaceStore::execute(std::wstring_view) { refuse(L"run SQL"); }
void WorkspaceStore::removeAll() { refuse(L"be deleted"); }

}  // namespace qiro::store
