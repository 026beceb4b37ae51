/*
 * Gives layers, tables and rows in memory a text by which a tool or script can name them, and
 * finds them again by it. Each GivenLayers is a scope linked to an outer one; a Part makes it the
 * current one of a thread, and find searches from there outwards to that of the process. textFor
 * chooses the text and add stores objects under new names; hear has to come before it, as
 * textOfOne reads the places noted there. textFor also notes the values that isGiven looks up
 * later. handOn must run before the scope ends, because the destructor deletes the tables that
 * keep has saved.
 */
#include "framework/utilities/givenlayers.h"

#include <algorithm>
#include <atomic>
#include <iterator>

#include "framework/utilities/catalog.h"
#include "framework/utilities/gputilities.h"
#include "framework/utilities/knownlayers.h"
#include "framework/utilities/layervalue.h"
#include "framework/utilities/namedlayers.h"
#include "platform/carto/layerrows.h"
#include "platform/carto/layerwords.h"
#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/changedtables.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/idset.h"
#include "platform/geodatabase/place.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/samerows.h"
#include "platform/gp/servicevalues.h"
#include "platform/gp/tables.h"
#include "platform/gp/utilities.h"
#include "platform/gp/valueparts.h"
#include "platform/gp/valuetext.h"
#include "platform/text/filesystempath.h"
#include "platform/text/told.h"
#include "qiro/server/datasetvalues.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

// Null outside of any Part; find and isWithin then start at the scope of the process, and
// numberOfRun answers 0.
thread_local GivenLayers* ofThread = nullptr;

// Of layers and runs: each is that of one thing in this process.
std::int32_t nextNumber() {
  // The first number is 1, so 0 stays with the scope of the process.
  static std::atomic<std::int32_t> last = 0;
  return ++last;
}

ComPtr<IUnknown> objectNamed(const String& text) {
  // A layer goes before a table of the same name; callers that need to know of such a clash ask
  // isOfOne.
  if (const auto layer = knownLayer(text)) return query<IUnknown>(layer);
  return query<IUnknown>(knownTable(text));
}

// Where a layer and a table are called so, some find the one and some the other.
bool isOfOne(const String& text) { return !knownLayer(text) || !knownTable(text); }

// Where the data of a layer lies; empty where a service keeps that to itself.
String placeIn(IGPValue* given) {
  ComPtr<IDataElement> element;
  ComPtr<IDETable> table;
  if (const auto layer = query<IGPLayer>(given)) layer->get_DataElement(element.out());
  if (const auto view = query<IGPTableView>(given); view && !element) view->get_DETable(table.out());
  if (table) element = query<IDataElement>(table);
  return told(element, &IDataElement::get_CatalogPath);
}

bool haveSameRows(const ComPtr<IUnknown>& one, const ComPtr<IUnknown>& other) {
  // Both need a set of ids: where either has none the answer is false, even for two layers that
  // show all their rows.
  const auto ids = rowsOf(one.get()).ids, others = rowsOf(other.get()).ids;
  return ids && others && idsOf(ids.get()).list() == idsOf(others.get()).list();
}

// A tool may have chosen others in a value of its own.
bool showsRowsOf(IGPValue* value, IUnknown* layer) {
  const String where = told(value, &IGPTableView::get_WhereClause);
  // A condition of the value has to be the layer's own. A value with selected rows needs a layer
  // that has ids too, and one without them is content with either.
  return (where.IsEmpty() || where == definitionOf(layer)) && (!selectedRowsOf(value) || rowsOf(layer).ids);
}

bool areSelectedRowsDeleted(IGPValue* layer) {
  const auto ids = selectedRowsOf(layer);
  // Without a selection, or with an empty one, nothing can have been deleted, so only rows that
  // were once chosen count.
  if (!ids || idsOf(ids.get()).list().empty()) return false;
  std::int32_t left = 0;
  ComPtr<ITable> table;
  ComPtr<IQueryFilter> rows;
  const KeptError quiet;  // the data may be gone
  return SUCCEEDED(
             create<IGPUtilities>(CLSID_GPUtilities)->DecodeTableView(layer, table.out(), rows.out())) &&
         SUCCEEDED(table->RowCount(rows.get(), &left)) && left == 0;
}

// A stored layer is a name or a path beside the data and its condition: another one may have the name by now, or none,
// and a path means all rows.
ComPtr<IUnknown> storedLayer(const ComPtr<IGPValue>& value) {
  const String path = query<IGPTableView>(value) ? placeIn(value.get()) : String();
  const String text = textOf(value.get());
  // Null from this function means that the text can stay as it is. That holds for a value without
  // a path, and for a bare path without rows of its own, which means the whole table anyway.
  if (path.IsEmpty() || (text == path && !hasOwnRows(value.get()))) return nullptr;
  const auto named = objectNamed(text);
  const auto data = dataOf(named.get());
  // The name still serves if it leads to one thing only, on the same data and with fitting rows.
  if (data && isOfOne(text) && Place::of(data.get()) == Place::at(path, L"") &&
      showsRowsOf(value.get(), named.get()))
    return nullptr;
  const KeptError quiet;
  // The path is put in a copy, so the caller's value keeps its name while the copy is opened from
  // the place of its data.
  const auto copy = cloneOf(value);
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ComPtr<ILayer> made;
  ComPtr<IStandaloneTable> table;
  if (const auto layer = query<IGPLayer>(copy)) {
    layer->put_NameString(path);
    utilities->DecodeLayer(copy.get(), made.out());
    return query<IUnknown>(made);
  }
  query<IGPTableView>(copy)->put_NameString(path);
  utilities->DecodeStandaloneTable(copy.get(), table.out());
  return query<IUnknown>(table);
}

}  // namespace

GivenLayers::GivenLayers(GivenLayers* outer, std::int32_t number)
    : outer_(outer), number_(number), written_(std::make_shared<Written>()) {
  // The chain of written places ends below the process, so what a run writes is not kept beyond
  // the outermost run.
  if (outer && outer != &ofProcess()) written_->outer = outer->written_;
}
// A run gets a number of its own; any other kind takes that of the current scope and so counts as
// part of the same run.
GivenLayers::GivenLayers(Kind kind)
    : GivenLayers(ofThread ? ofThread : &ofProcess(), kind == Kind::run ? nextNumber() : numberOfRun()) {}
// A fork has no outer scope and carries copies of all that its parent could find. The written
// places are the parent's own object, so a table written on either side is known to both.
GivenLayers::GivenLayers(GivenLayers& parent)
    : isOfFork_(true), outer_(nullptr), number_(nextNumber()), written_(parent.written_) {
  // Whatever asks for the thread's scope during the copying gets the parent, not the half-built
  // fork.
  const Part asParent(&parent);
  copyKnownLayers(number_, [this](const ComPtr<IUnknown>& layer) { return ownOf(layer); });
  // Going from the inside out puts the nearer names first in the one list, so find still meets an
  // inner name before the same name of an outer scope.
  for (GivenLayers* given = &parent; given; given = given->outer_) copyAllOf(*given);
}

void GivenLayers::copyAllOf(GivenLayers& given) {
  std::vector<Named> objects;
  std::vector<std::pair<std::int32_t, ComPtr<IUnknown>>> sent;
  std::vector<Copied> copies;
  {
    const std::lock_guard lock(given.mutex_);
    // The lists are taken under the lock of the other scope, but the layers are copied after it is
    // released, since ownOf takes the lock of this one.
    objects = given.objects_, sent = given.sent_, copies = given.copies_;
  }
  for (const Named& each : objects) objects_.push_back({each.text, ownOf(each.object), each.use, nullptr});
  for (const auto& [number, layer] : sent) sent_.emplace_back(number, ownOf(layer));
  // If the parent is a fork too, this leads from the original of its parent to the newest copy, so
  // a layer is recognised across several forks.
  for (const Copied& each : copies) copies_.push_back({each.ofParent, ownOf(each.own)});
}

// Never destroyed: at the end of the process the data behind the layers may be gone before they are.
GivenLayers& GivenLayers::ofProcess() {
  static GivenLayers& given = *new GivenLayers(nullptr, 0);
  return given;
}

// The previous scope is put back at the end, so Parts have to end on the thread where they began
// and in reverse order.
GivenLayers::Part::Part(GivenLayers* given) : before_(std::exchange(ofThread, given)) {}
GivenLayers::Part::~Part() { ofThread = before_; }

ComPtr<IUnknown> GivenLayers::find(const String& text) {
  // Case does not matter. A name that is taken by now is passed over, and the search goes on in
  // this scope and then further out.
  for (GivenLayers* given = ofThread ? ofThread : &ofProcess(); given; given = given->outer_)
    for (const Named& each :
         given->named([&](const Named& one) { return one.text.CompareNoCase(text) == 0; }))
      if (!isTaken(each)) return each.object;
  return nullptr;
}

ComPtr<IUnknown> GivenLayers::asKnownHere(const ComPtr<IUnknown>& layer) {
  // The nearest fork on the way out decides; outside of any fork the layer itself comes back.
  GivenLayers* given = ofThread;
  while (given && !given->isOfFork_) given = given->outer_;
  return given && layer ? given->ownOf(layer) : layer;
}

// One copy for each layer, by whatever it is found. Data in memory is the process's own, as the layer is.
ComPtr<IUnknown> GivenLayers::ownOf(const ComPtr<IUnknown>& layerOfParent) {
  // The lock is held until the copy is in the list, so two threads that ask for the same layer get
  // the same copy.
  const std::lock_guard lock(mutex_);
  for (const Copied& each : copies_)
    if (isSameObject(each.ofParent.get(), layerOfParent.get())) return each.own;
  const auto own = copyOrSame(layerOfParent);
  if (const auto holder = query<ILayerWords>(own)) holder->LetGoOfMemory();
  copies_.push_back({layerOfParent, own});
  return own;
}

template <class Condition>
std::vector<GivenLayers::Named> GivenLayers::named(Condition condition) {
  std::vector<Named> found;
  const std::lock_guard lock(mutex_);
  // Copies go out, so callers can query the workspace for each one without holding the lock. The
  // condition itself runs under it and must not call back into this scope.
  std::ranges::copy_if(objects_, std::back_inserter(found), condition);
  return found;
}

bool GivenLayers::isTaken(const Named& layer) {
  // Only names from a list give way to a dataset that has come to bear the same name; all others
  // keep their meaning.
  return layer.use == Use::inList && existingName(layer.text, currentWorkspace());
}

std::int32_t GivenLayers::numberOfRun() { return ofThread ? ofThread->number_ : 0; }
std::int32_t GivenLayers::numberOfCaller() {
  // Scopes that share the number of the run are skipped: from 3, 3, 2, 0, inside to outside, the
  // caller is 2.
  const GivenLayers* given = ofThread;
  while (given && given->number_ == numberOfRun()) given = given->outer_;
  return given ? given->number_ : 0;
}
bool GivenLayers::isWithin(std::int32_t run) {
  // The way out ends at a fork, so the runs of its parent are not found from inside it.
  const GivenLayers* given = ofThread ? ofThread : &ofProcess();
  while (given && given->number_ != run) given = given->outer_;
  return given;
}

void GivenLayers::handOn(IArray* parameters) {
  const Part part(this);
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPValue> value;
    auto direction = qiroGPParameterDirectionInput;
    check(parameter->get_Direction(&direction));
    if (direction != qiroGPParameterDirectionOutput) continue;
    check(GPFunctionBase::UnpackGPValue(parameter.get(), value.out()));
    if (!kept_.empty()) {
      // Members are exchanged first and then the value as a whole, which may itself be the record
      // set or the layer. Without kept rows nothing is unpacked for change or packed again.
      changeMembers(value.get(), [&](const ValuePart& member) { return withKeptRows(member.value.get()); });
      if (const auto rows = withKeptRows(value.get())) value = rows;
      check(GPFunctionBase::PackGPValue(value.get(), parameter.get()));
    }
    // Reads the value as it is after the exchange, so no layer that was replaced is handed on.
    for (const ValuePart& member : membersOf(value.get()))
      if (const auto layer = layerObjectOf(member.value.get())) handOnKnownLayer(layer.get());
  }
}

std::int32_t GivenLayers::numberOf(IUnknown* layer) {
  const std::lock_guard lock(mutex_);
  // A layer that is sent twice keeps its first number.
  for (const auto& [number, object] : sent_)
    if (isSameObject(object.get(), layer)) return number;
  sent_.emplace_back(nextNumber(), layer);
  return sent_.back().first;
}

ComPtr<IUnknown> GivenLayers::layerOf(std::int32_t number) {
  const std::lock_guard lock(mutex_);
  for (const auto& [known, object] : sent_)
    if (known == number) return object;
  return nullptr;
}

void GivenLayers::letGo(std::int32_t number) {
  ComPtr<IUnknown> layer;  // goes when the list is free for others
  const std::lock_guard lock(mutex_);
  const auto own = std::ranges::find(sent_, number, [](const auto& sent) { return sent.first; });
  // After keepAll the numbers stay valid for as long as the scope does; an unknown number is
  // ignored.
  if (keepsAll_ || own == sent_.end()) return;
  layer = std::move(own->second);
  sent_.erase(own);
}
void GivenLayers::keepAll() {
  const std::lock_guard lock(mutex_);
  keepsAll_ = true;
}

String GivenLayers::placeOfRows(const String& name) {
  const KeptError quiet;
  ComPtr<IGPValue> rows;
  create<IGPUtilities>(CLSID_GPUtilities)
      ->MakeValueForType(name, dataTypeByName(L"GPTableView").get(), rows.out());
  // Where no value can be made of the name, the name itself counts as the place.
  return rows ? textOf(rows.get()) : name;
}

void GivenLayers::hear(IArray* parameters) {
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPValue> value;
    if (isInput(parameter.get())) check(GPFunctionBase::UnpackGPValue(parameter.get(), value.out()));
    for (const ValuePart& part : membersOf(value.get())) {
      const String text = textOf(part.value.get());
      // Noted under the text as it was given, which is what textOfOne looks up.
      if (query<IGPRecordSet>(part.value)) said_[text.str()] = placeOfRows(text);
    }
  }
}

bool GivenLayers::isGiven(const String& name, IGPValue* layer) {
  const Place here = placeNamed(name);
  const std::wstring place = identityOf(here);
  ComPtr<IGPValue> given;
  {
    // Both locks are taken in one step, so that no two threads can each hold one and wait for the
    // other. The value is copied out, as the questions below go to the data.
    const std::scoped_lock lock(mutex_, written_->mutex);
    const auto known = told_.find(name.str());
    if (known == told_.end() || written_->places.contains(place)) return false;
    given = known->second;
  }
  // Here the name leads to the very data of the value. The value then matters only for rows of its
  // own, and no longer once the selected ones are deleted.
  if (here == Place::at(placeIn(given.get()), L""))
    return hasOwnRows(given.get()) && !areSelectedRowsDeleted(layer);
  // Here the name leads to other data than the value's. The value still counts, unless this run
  // has made a layer on that place or the place has changed.
  const bool isSelectedHere = std::ranges::any_of(newestKnown(), [&](const Known& each) {
    return each->isMade && each->isOfRunHere() && each->hasDataAt(place);
  });
  return !isSelectedHere && !ChangedTables::isChanged(here);
}

void GivenLayers::noteWritten(const String& path) {
  if (!ofThread) return;
  const std::wstring place = identityOf(Place::at(path, L""));
  // If run 3 works within run 2, a table written by 3 counts as written for both, but one written
  // by 2 alone does not for 3. One lock is held at a time.
  for (auto run = ofThread->written_; run; run = run->outer) {  // those that run this one go on with it
    const std::lock_guard lock(run->mutex);
    run->places.insert(place);
  }
}

String GivenLayers::textFor(const ComPtr<IGPValue>& value, Use use) {
  const String text = textOf(value.get());
  // The text of a list is that of a copy whose members bear their new names; the value that came
  // in is not changed.
  if (query<IGPMultiValue>(value) || query<IGPValueTable>(value)) {
    const auto copy = cloneOf(value);
    const std::vector<ValuePart> members = membersOf(value.get());
    std::size_t next = 0;
    changeMembers(copy.get(), [&](const ValuePart& part) {
      // Both walks have to meet the members in the same order, as the counter alone pairs a copied
      // member with its original.
      const String own = textFor(members[next++].value, use);  // the copy has its rows anew
      if (own == textOf(part.value.get())) return part.value;
      if (const auto layer = query<IGPLayer>(part.value)) layer->put_NameString(own);
      if (const auto view = query<IGPTableView>(part.value)) view->put_NameString(own);
      if (const auto rows = query<IGPRecordSetUrl>(part.value)) rows->put_URL(own);
      return part.value;
    });
    return textOf(copy.get());
  }
  const String own = textOfOne(value, text, use);
  const bool hasRows = query<IGPLayer>(value) || query<IGPTableView>(value) || query<IGPRecordSet>(value);
  // Only a parameter whose text stayed the same is noted for isGiven; a new name leads to its
  // object through find. Members of a list have come through here one by one.
  if (own != text || !hasRows || use != Use::asParameter) return own;
  const std::lock_guard lock(mutex_);
  told_[text.str()] = value;
  return own;
}

String GivenLayers::textOfOne(const ComPtr<IGPValue>& value, const String& text, Use use) {
  // Rows without a text can be named only by a table, so they are saved in memory and its path is
  // the answer.
  if (const auto rows = text.IsEmpty() ? query<IGPRecordSet>(value) : nullptr) {
    ComPtr<IRecordSet> records;
    check(rows->get_RecordSet(records.out()));
    return records ? keep(records) : text;
  }
  const String name = FileSystemPath(text).GetBaseName();  // of a layer that was given by its path
  if (query<IGPRecordSet>(value)) {                        // its rows have no layer of their own
    const auto said = said_.find(text.str());
    const String& place = said == said_.end() ? text : said->second;
    const auto layer = objectNamed(place);
    // A place that names a layer made by a tool gets a name of this scope; any other can be opened
    // as it stands.
    return layer && isMadeByTool(layer.get()) ? add(layer, name, use, nullptr) : place;
  }
  const auto known = layerObjectOf(value.get()), own = layerAsMeant(value.get(), true);
  // The text stays if there is no path to open, or if it leads to this very object without a clash
  // and no tool made it. Otherwise the object is stored under a new name.
  if (own)
    return placeIn(value.get()).IsEmpty() || (!isMadeByTool(own.get()) && isOfOne(text) &&
                                              isSameObject(objectNamed(text).get(), own.get()))
               ? text
               : add(own, name, use, known);
  const auto made = storedLayer(value);
  if (!made) return text;
  const String free = add(made, name, use, nullptr);
  const auto table = query<IStandaloneTable>(made);
  // The object takes the name under which it was added, so both lead to the same thing.
  check(table ? table->put_Name(free) : query<ILayer>(made)->put_Name(free));
  return free;
}

GivenLayers::~GivenLayers() {
  const KeptError quiet;
  for (const Kept& each : kept_) each.table->Delete();
  // Only the scope that brought a number in forgets its layers: a list within run 5 also has
  // number 5 and leaves them to the run.
  if (isOfFork_ || (outer_ && number_ != outer_->number_)) forgetKnownLayers(number_);
}

String GivenLayers::keep(const ComPtr<IRecordSet>& rows) {
  const std::lock_guard lock(mutex_);
  // The same record set is saved once, and a second call gets the path of the first.
  for (const Kept& each : kept_)
    if (isSameObject(each.rows.get(), rows.get())) return each.path;
  String name = L"rows";
  // Reads the name anew at each call: if "rows" and "rows_1" exist, the loop tries "rows_2" next.
  const auto place = [&] { return Place::at(L"in_memory/" + name, L""); };
  for (int i = 1; !place().isFree(); ++i) name = String::formatted(L"rows_%d", i);
  ComPtr<IDataset> table;
  check(query<IRecordSetExport>(rows)->SaveAsTable(Place::at(L"in_memory", L"").workspace().get(), name,
                                                   table.out()));
  kept_.push_back({rows, table, L"in_memory/" + name});
  return kept_.back().path;
}

// Rows that the run was given end with it: an output that names them takes them along, as the script has changed
// them. Null for all others.
ComPtr<IGPValue> GivenLayers::withKeptRows(IGPValue* output) {
  const auto data = dataOf(layerObjectOf(output).get());
  // A plain string that happens to spell the path of kept rows is text and stays so.
  const String text = query<IGPString>(output) ? String() : textOf(output);
  ComPtr<IGPValue> rows;
  if (const auto records = told(query<IGPRecordSet>(output), &IGPRecordSet::get_RecordSet)) {
    ComPtr<ITable> shown;  // perhaps a selection of them, by the name of its layer
    check(records->get_Table(shown.out()));
    check(GPServerUtil::TableToGPRecordSet(shown.get(), nullptr, -1, rows.out()));
    return rows;
  }
  for (const Kept& each : kept_) {
    auto table = query<ITable>(each.table);
    ComPtr<IQueryFilter> selected;
    const bool isLayer = data && Place::of(data.get()) == Place::at(each.path, L"");
    if (!isLayer && text.CompareNoCase(each.path) != 0) continue;
    // A layer is decoded for its selection and condition, so only the rows it shows go along; an
    // output that merely names the path takes the whole table.
    if (isLayer)
      check(create<IGPUtilities>(CLSID_GPUtilities)->DecodeTableView(output, table.out(), selected.out()));
    check(GPServerUtil::TableToGPRecordSet(table.get(), selected.get(), -1, rows.out()));
  }
  return rows;
}

String GivenLayers::add(const ComPtr<IUnknown>& object, const String& name, Use use,
                        const ComPtr<IUnknown>& known) {
  // A stored object fits if it is the same one, or if it was made for the same known layer and has
  // the same selected rows.
  const auto isIt = [&](const Named& one) {
    return isSameObject(one.object.get(), object.get()) ||
           (one.known && isSameObject(one.known.get(), known.get()) && haveSameRows(one.object, object));
  };
  for (const Named& each : named(isIt))
    if (each.use <= use && !isTaken(each)) return each.text;
  letGoOfListed();
  String free;  // never the plain name, which may come to mean another one
  const auto isOurs = [&](const Named& one) { return one.text.CompareNoCase(free) == 0; };
  int i = 1;
  // For "lots" the first try is "lots_1". It has to be free in this scope, among the known layers
  // and tables and in the current workspace, or "lots_2" follows.
  do free = String::formatted(L"%s_%d", name, i++);
  while (!named(isOurs).empty() || objectNamed(free) || existingName(free, currentWorkspace()));
  const std::lock_guard lock(mutex_);
  // An object that is the known layer itself is stored without that link, and is then found again
  // by identity alone.
  objects_.push_back({free, object, use, isSameObject(known.get(), object.get()) ? nullptr : known});
  return free;
}

// A list is there for one call, and holds its values until that ends.
void GivenLayers::letGoOfListed() {
  const auto isHeld = [](const ComPtr<IUnknown>& layer) {
    // Release returns the count that is left: 1 if the list is the only holder, 2 or more if
    // somebody else still uses the object.
    return layer && (layer->AddRef(), layer->Release() > 1);
  };
  std::vector<Named> gone;  // when the list is free for others
  const std::lock_guard lock(mutex_);
  std::erase_if(objects_, [&](Named& each) {
    // The known layer counts as well: while somebody holds it, the entry stays and its name can be
    // used again.
    if (each.use != Use::inList || isHeld(each.object) || isHeld(each.known)) return false;
    return gone.push_back(std::move(each)), true;
  });
}

}  // namespace qiro
