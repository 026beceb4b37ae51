// Random work on a table of each kind of store, through the public objects and tools, and the same on plain maps.
// After each step both must hold the same.
//
//   randomruns_tests [SECONDS [SEED [KIND]]]     20 seconds in all, when nothing is said
//
// It ends at the first difference, with the last steps and what repeats them.
#include <chrono>
#include <cmath>
#include <cstdio>
#include <deque>
#include <set>

#include "platform/gp/scriptobject.h"
#include "platform/os/utf8.h"
#include "qiro/support/latebound.h"
#include "tests/randomruns/model.h"
#include "tests/support/arguments.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// The factory's class id also steers the run: isOnServer, place and data compare it to pick their
// way. The name is what KIND is matched against, and what the line for repeating a run prints.
struct StoreKind {
  const char* name;
  CLSID factory;
  const wchar_t* place;  // in a folder of the run's own
};
// The test at the end gives each kind a quarter of the time, so another entry here needs another
// divisor there.
const StoreKind kinds[] = {{"geodatabase", CLSID_FileGeodatabaseWorkspaceFactory, L"run.gdb"},
                           {"memory", CLSID_InMemoryWorkspaceFactory, L""},
                           {"shapefile", CLSID_ShapefileWorkspaceFactory, L""},
                           {"server", CLSID_PldWorkspaceFactory, L"run.pld"}};

// Thrown by need and done and caught in isSound, which prints the words. It has no base class, so
// a handler for std::exception does not catch it.
struct Difference {
  std::string words;
};
// The words are built by the caller even when the check passes, so they must be valid in both
// cases. That is why a check for an end iterator stands in a statement of its own, before the one
// whose words read through it.
void need(bool isTrue, const std::string& words) {
  if (!isTrue) throw Difference{words};
}
// Only failure codes throw. S_FALSE and other success codes pass, which forEach relies on at the
// end of a cursor.
void done(HRESULT hr, const char* what) {
  if (FAILED(hr)) throw Difference{std::string(what) + ": " + pendingError()};
}

// One table in one store, with the model in rows_ and fields_ beside it. A step writes to the
// store first and to the model once the store has agreed, and compare then reads the table back.
// The random choices come from chance_, so a seed gives the same choices again.
class Run {
 public:
  Run(const StoreKind& kind, unsigned seed) : kind_(kind), chance_(seed) {
    if (isOnServer()) server_ = std::make_unique<ServerDatabase>();
    // Only these two kinds have a place that must be created. The others are opened straight away
    // by openWorkspace.
    if (isOnServer() || kind.factory == CLSID_FileGeodatabaseWorkspaceFactory)
      done(factory()->Create(folder_.path().wstring().c_str(), kind.place,
                             server_ ? server_->connection().get() : nullptr, 0, nullptr),
           "create");
    openWorkspace();
    const auto fields =
        makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPoint),
                    makeField(L"NUM", qiroFieldTypeInteger), makeField(L"AGE", qiroFieldTypeInteger),
                    makeField(L"SHARE", qiroFieldTypeDouble), makeField(L"KIND", qiroFieldTypeString, 20),
                    makeField(L"BUILT", qiroFieldTypeDate)});
    ComPtr<IFeatureClass> points;
    done(query<IFeatureWorkspace>(workspace_)
             ->CreateFeatureClass(L"points", fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape", L"",
                                  points.out()),
         "create the class");
    table_ = query<ITable>(points);
    // NUM is left out on purpose of what the model may change: it is the key of rows_, so put must
    // not overwrite it and changeFields must not delete it. The shape is handled apart as x and y.
    fields_ = {{L"AGE", FieldKind::whole},
               {L"SHARE", FieldKind::real},
               {L"KIND", FieldKind::text},
               {L"BUILT", FieldKind::day}};
    // Steps write to the same names in memory, such as in_memory/copied, again and again, and the
    // tools have to replace what is there.
    gp_.put(L"OverwriteOutput", true);
  }
  // This runs before the members go, so the workspace and the folder still exist. The table is
  // missing when reopen fails between letting go of it and opening it again.
  ~Run() {
    if (table_) query<IDataset>(table_)->Delete();  // the workspace in memory outlives the run
  }

  void step() {
    // The numbers are weights, 28 in all. A choice of 10 becomes 5, then 1, then -3, and so falls
    // to updateByCursor, which owns 9 to 12. Several of these steps turn into an insert when they
    // do not fit the store or the moment.
    static constexpr std::pair<int, void (Run::*)()> steps[] = {
        {5, &Run::insert},         {4, &Run::storeOnTheWay}, {4, &Run::updateByCursor},
        {2, &Run::updateSearched}, {2, &Run::erase},         {3, &Run::select},
        {1, &Run::changeFields},   {1, &Run::changeIndexes}, {2, &Run::readMeanwhile},
        {1, &Run::copyByTool},     {1, &Run::reopen},        {1, &Run::selectNearby},
        {1, &Run::append}};
    int all = 0;
    for (const auto& [weight, work] : steps) all += weight;
    int choice = chance_.below(all);
    for (const auto& [weight, work] : steps)
      if ((choice -= weight) < 0) return (this->*work)();
  }
  // Some steps in a transaction that is undone as often as it is kept.
  void together() {
    // A workspace without this interface gets a plain step instead.
    const auto transaction = query<IWorkspaceTransaction>(workspace_);
    if (!transaction) return step();
    // Copied before the transaction begins, since this is the state an abort must bring back. The
    // counter next_ is not turned back, so numbers given out in an undone transaction are not used
    // again.
    const ModelRows before = rows_;
    const bool isKept = chance_.once(2);
    note(L"begin");
    done(transaction->StartTransaction(), "begin");
    // While this is set, steps that change fields or indexes, use tools or reopen the workspace do
    // an insert instead. Only rows_ can differ at the end, so restoring rows_ is enough.
    isTogether_ = true;
    // From none to four steps, so an empty transaction is tried too. Comparing inside the loop
    // checks that the open transaction sees its own changes.
    for (int i = chance_.below(5); i > 0; --i) step(), compare(L"");
    isTogether_ = false;
    note(isKept ? L"commit" : L"abort");
    done(isKept ? transaction->CommitTransaction() : transaction->AbortTransaction(), "end");
    if (!isKept) rows_ = before;
  }
  void one() {
    chance_.once(5) ? together() : step();
    compare(L"");
    // Drawn after the step, because the step may have deleted or added a field and the condition
    // is made from the fields there are now.
    const Condition condition = anyCondition();
    compare(condition.text, condition.holds);
  }
  const std::deque<std::wstring>& steps() const { return log_; }

 private:
  bool isOnServer() const { return kind_.factory == CLSID_PldWorkspaceFactory; }
  ComPtr<IWorkspaceFactory> factory() const { return create<IWorkspaceFactory>(kind_.factory); }
  // The memory workspace goes by one fixed name, which the tools also use in their paths. The
  // other kinds live in the folder of this run.
  std::wstring place() const {
    return kind_.factory == CLSID_InMemoryWorkspaceFactory ? std::wstring(L"in_memory")
                                                           : folder_.file(kind_.place);
  }
  void openWorkspace() { done(factory()->OpenFromFile(place().c_str(), 0, workspace_.out()), "open"); }
  // Steps call this before they do their work, so the last line of the log belongs to the step
  // that failed. When a 26th entry comes, the oldest goes.
  void note(std::wstring what) {
    constexpr std::size_t kKept = 25;
    log_.push_back(std::move(what));
    if (log_.size() > kKept) log_.pop_front();
  }
  Condition anyCondition() { return chance_.condition(fields_, next_); }
  // Steps that write through a cursor must call this before their loop, because the loop changes
  // the rows that are counted here.
  std::size_t countOf(const Condition& condition) const {
    return static_cast<std::size_t>(std::ranges::count_if(
        rows_, [&](const auto& row) { return condition.holds(row.first, row.second); }));
  }

  // The model has no value for null: a field that is missing from the map is null. valuesIn keeps
  // the same rule when it reads, so the two sides can be compared directly.
  static Variant variantOf(const std::map<std::wstring, Value>& values, const std::wstring& field) {
    const auto found = values.find(field);
    if (found == values.end()) return Variant::null();
    return std::visit(
        [](const auto& value) {
          // Text is handed over as a pointer to characters. Day is a type of its own so that it
          // becomes a date here and not a whole number.
          if constexpr (std::is_same_v<std::decay_t<decltype(value)>, std::wstring>)
            return Variant(value.c_str());
          else if constexpr (std::is_same_v<std::decay_t<decltype(value)>, Day>)
            return Variant::date(value.number);
          else
            return Variant(value);
        },
        found->second);
  }
  // Writes every field of the model, with null for those that have no value, so nothing of an old
  // row stays behind. NUM is not touched: a new row needs it set by the caller, and an updated row
  // keeps its own.
  void put(IRowBuffer& row, const ModelRow& values) {
    for (const auto& [name, kind] : fields_)
      done(setValue(&row, name.c_str(), variantOf(values.values, name)), "put a value");
    done(setValue(&row, L"Shape", pointAt(values.x, values.y)), "put a shape");
  }
  ModelRow valuesIn(IRowBuffer& row) {
    ModelRow values;
    for (const auto& [name, kind] : fields_) {
      const Variant value = valueOf(&row, name.c_str());
      // Null must leave no entry, or a row without a value would differ from its model, which has
      // none either.
      if (value.isEmpty() || value.vt == VT_NULL) continue;
      if (kind == FieldKind::whole) values.values[name] = value.integer();
      if (kind == FieldKind::real) values.values[name] = value.number();
      if (kind == FieldKind::text) values.values[name] = std::wstring(value.text().view());
      // The cast drops any time of day: 36526.75 would give day 36526. The member is named through
      // VARIANT because Variant has a function called date, which hides it.
      if (kind == FieldKind::day) values.values[name] = Day{static_cast<int>(value.VARIANT::date)};
    }
    const auto point = query<IPoint>(valueOf(&row, L"Shape").object());
    need(point != nullptr, "a row has lost its shape");
    point->QueryCoords(&values.x, &values.y);
    return values;
  }
  static int numberOf(IRowBuffer& row) { return valueOf(&row, L"NUM").integer(); }

  // Calls `visit` for each row, which must be one that the model has, and come once.
  template <class Visit>
  std::set<int> forEach(const ComPtr<ICursor>& cursor, Visit visit) {
    std::set<int> met;
    ComPtr<IRow> row;
    HRESULT hr = S_OK;
    while ((hr = cursor->NextRow(row.out())) == S_OK) {
      // Read before the visit, since the visitor may rewrite or delete the row.
      const int number = numberOf(*row);
      need(met.insert(number).second, "row " + std::to_string(number) + " comes twice");
      visit(number, *row);
    }
    // The loop stops at anything but S_OK. A plain end is a success code and passes here, while an
    // error in the middle of the rows throws and is not taken for a short result.
    done(hr, "next row");
    return met;
  }

  // Checks both ways. Each row that comes must be in the model, meet the condition and have equal
  // values; then each row of the model that meets the condition must have come. Without the second
  // part a search that finds too little would pass.
  void compare(
      const std::wstring& condition,
      const std::function<bool(int, const ModelRow&)>& holds = [](int, const ModelRow&) { return true; }) {
    const auto filter = where(condition.c_str());
    ComPtr<ICursor> cursor;
    // Recycled or not makes no difference to this reader, as it looks at a row only during the
    // visit. So both ways are tried.
    done(table_->Search(filter.get(), chance_.once(2) ? VARIANT_TRUE : VARIANT_FALSE, cursor.out()),
         "search");
    const std::string which = condition.empty() ? "" : " where " + toUtf8(condition);
    const std::set<int> met = forEach(cursor, [&](int number, IRow& row) {
      const auto own = rows_.find(number);
      need(own != rows_.end(), "row " + std::to_string(number) + " should be gone");
      need(holds(number, own->second), "row " + std::to_string(number) + " should not be found" + which +
                                           ": " + toUtf8(describe(own->second)));
      const ModelRow values = valuesIn(row);
      need(values == own->second, "row " + std::to_string(number) + " is " + toUtf8(describe(values)) +
                                      " and not " + toUtf8(describe(own->second)));
    });
    for (const auto& [number, row] : rows_)
      need(!holds(number, row) || met.contains(number),
           "row " + std::to_string(number) + " is not found" + which + ": " + toUtf8(describe(row)));
    // The store counts by a separate call, which may disagree with its own search. The rows that
    // came have already been matched with the model, so their number is the right one.
    need(count(table_.get(), filter.get()) == std::ssize(met), "the rows are counted wrong" + which);
  }

  void insert() {
    // Mostly 1 to 10 rows, and now and then 1200 at once. This step also stands in for others that
    // cannot run, so its share is larger than its weight.
    const int rows = chance_.once(20) ? 1200 : 1 + chance_.below(10);
    note(L"insert " + std::to_wstring(rows));
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> buffer;
    done(table_->Insert(chance_.once(2) ? VARIANT_TRUE : VARIANT_FALSE, cursor.out()),
         "open an insert cursor");
    for (int i = 0; i < rows; ++i) {
      const ModelRow row = chance_.row(fields_);
      done(table_->CreateRowBuffer(buffer.out()), "make a row");
      put(*buffer, row);
      done(setValue(buffer.get(), L"NUM", Variant(next_)), "put a number");
      done(cursor->InsertRow(buffer.get(), nullptr), "insert");
      // The model takes the row only after InsertRow has succeeded, and the number is used up at
      // the same moment.
      rows_[next_++] = row;
    }
    // A buffering cursor may still hold rows back, and the comparison that follows must find them.
    done(cursor->Flush(), "flush");
  }
  // What is written may be found by the condition again.
  void storeOnTheWay() {
    const Condition condition = anyCondition();
    note(L"search and store where " + condition.text);
    // Counted now, because the loop overwrites the values that the condition looks at. If 12 rows
    // meet it at the start, 12 must come, whatever is stored in them on the way.
    const std::size_t wanted = countOf(condition);
    const auto filter = where(condition.text.c_str());
    // The field sorted by may itself be rewritten while the cursor is open, which must neither
    // repeat a row nor lose one.
    if (chance_.once(2))
      filter->put_PostfixClause(chance_.once(2) ? (L"ORDER BY " + chance_.any(fields_)->first).c_str()
                                                : L"ORDER BY NUM DESC");
    ComPtr<ICursor> cursor;
    done(table_->Search(filter.get(), VARIANT_FALSE, cursor.out()), "search");
    const auto met = forEach(cursor, [&](int number, IRow& row) {
      const ModelRow values = chance_.row(fields_);
      put(row, values);
      done(row.Store(), "store");
      rows_[number] = values;
    });
    need(met.size() == wanted,
         std::to_string(met.size()) + " rows come in place of " + std::to_string(wanted));
  }
  void updateByCursor() {
    const Condition condition = anyCondition();
    note(L"update and delete by cursor where " + condition.text);
    const std::size_t wanted = countOf(condition);
    ComPtr<ICursor> cursor;
    done(table_->Update(where(condition.text.c_str()).get(), VARIANT_FALSE, cursor.out()), "update cursor");
    const auto met = forEach(cursor, [&](int number, IRow& row) {
      if (chance_.once(5)) {
        // Deletes the row the cursor stands on. The visitor has to return after it, as there is no
        // row left to update.
        done(cursor->DeleteRow(), "delete by cursor");
        rows_.erase(number);
        return;
      }
      const ModelRow values = chance_.row(fields_);
      put(row, values);
      done(cursor->UpdateRow(&row), "update by cursor");
      rows_[number] = values;
    });
    done(cursor->Flush(), "flush");
    need(met.size() == wanted,
         std::to_string(met.size()) + " rows come in place of " + std::to_string(wanted));
  }
  void updateSearched() {
    if (fields_.empty()) return;
    const Condition condition = anyCondition();
    const auto [field, kind] = *chance_.any(fields_);
    std::map<std::wstring, Value> values;
    // When no value is drawn the map stays empty, and variantOf turns that into null.
    if (auto value = chance_.value(kind)) values[field] = *value;
    note(L"set " + field + L" where " + condition.text);
    ComPtr<IRowBuffer> buffer;
    done(table_->CreateRowBuffer(buffer.out()), "make a row");
    done(setValue(buffer.get(), field.c_str(), variantOf(values, field)), "put a value");
    done(table_->UpdateSearchedRows(where(condition.text.c_str()).get(), buffer.get()), "update");
    // The condition is asked before the row changes, as it may be about the very field that is
    // set. Other fields must keep their values, which the next comparison checks.
    for (auto& [number, row] : rows_) {
      if (!condition.holds(number, row)) continue;
      // Insert leaves a key that exists as it is: without the erase, an AGE of 5 would stay 5 when
      // 7 is set. For null the erase alone is the whole change.
      row.values.erase(field);
      row.values.insert(values.begin(), values.end());
    }
  }
  void erase() {
    // Half of these turns add rows instead of taking them away.
    if (chance_.once(2)) return insert();
    const Condition condition = anyCondition();
    note(L"delete where " + condition.text);
    done(table_->DeleteSearchedRows(where(condition.text.c_str()).get()), "delete");
    std::erase_if(rows_, [&](const auto& row) { return condition.holds(row.first, row.second); });
  }
  // Combines two selections in the store and works out the same for each row from the two
  // conditions. A row that meets both belongs to the union and the intersection, but not to the
  // difference.
  void select() {
    static constexpr std::pair<qiroSetOperation, const wchar_t*> operations[] = {
        {qiroSetUnion, L"or"}, {qiroSetIntersection, L"and"}, {qiroSetDifference, L"without"}};
    const Condition a = anyCondition(), b = anyCondition();
    const auto [operation, word] = operations[chance_.below(3)];
    note(L"select where " + a.text + L" " + word + L" " + b.text);
    ComPtr<ISelectionSet> first, second, both;
    const auto selected = [&](const Condition& condition, ComPtr<ISelectionSet>& set) {
      done(table_->Select(where(condition.text.c_str()).get(), qiroSelectionTypeIDSet,
                          qiroSelectionOptionNormal, nullptr, set.out()),
           "select");
    };
    selected(a, first), selected(b, second);
    // The order matters for the difference, which is the first set without the second.
    done(first->Combine(second.get(), operation, both.out()), "combine");
    ComPtr<ICursor> cursor;
    done(both->Search(nullptr, VARIANT_TRUE, cursor.out()), "search a selection");
    const std::set<int> met = forEach(cursor, [](int, IRow&) {});
    for (const auto& [number, row] : rows_) {
      const bool inA = a.holds(number, row), inB = b.holds(number, row);
      const bool isIn = operation == qiroSetUnion          ? inA || inB
                        : operation == qiroSetIntersection ? inA && inB
                                                           : inA && !inB;
      need(isIn == met.contains(number), "row " + std::to_string(number) + " is selected wrong");
    }
  }
  void changeFields() {
    if (isTogether_) return insert();  // what is undone would change the model's fields too
    // A field is deleted only while there are more than two, so at least two stay. Steps that draw
    // a field at random depend on there being one.
    if (fields_.size() > 2 && chance_.once(2)) {
      const std::wstring gone = chance_.any(fields_)->first;
      note(L"delete the field " + gone);
      done(table_->DeleteField(fieldNamed(gone).get()), "delete a field");
      fields_.erase(gone);
      for (auto& [number, row] : rows_) row.values.erase(gone);
      return;
    }
    // The counter only goes up, so the name of a deleted field does not come back.
    const std::wstring name = L"F" + std::to_wstring(nextField_++);
    // Takes the kinds to be numbered 0 to 3, so a change to FieldKind must be followed here.
    const auto kind = static_cast<FieldKind>(chance_.below(4));
    note(L"add the field " + name);
    // The rows of the model are left alone: a missing entry means null, so the rows already there
    // must show no value in the new field.
    done(table_->AddField(makeField(name.c_str(),
                                    kind == FieldKind::whole  ? qiroFieldTypeInteger
                                    : kind == FieldKind::real ? qiroFieldTypeDouble
                                    : kind == FieldKind::day  ? qiroFieldTypeDate
                                                              : qiroFieldTypeString,
                                    kind == FieldKind::text ? 20 : 0)
                              .get()),
         "add a field");
    fields_[name] = kind;
  }
  // The position is looked up each time, because deleting a field moves those behind it.
  ComPtr<IField> fieldNamed(const std::wstring& name) {
    ComPtr<IFields> fields;
    ComPtr<IField> field;
    std::int32_t at = -1;
    done(table_->get_Fields(fields.out()), "fields");
    done(table_->FindField(name.c_str(), &at), "find a field");
    done(fields->get_Field(at, field.out()), "a field");
    return field;
  }
  // An index may change how rows are found but not which, so the model stays as it is and the next
  // comparisons are the check. NUM is offered apart because it is not in fields_.
  void changeIndexes() {
    if (isTogether_ || fields_.empty() || !query<IWorkspaceTransaction>(workspace_)) return insert();
    const std::wstring field = chance_.once(3) ? std::wstring(L"NUM") : chance_.any(fields_)->first;
    note(L"index " + field);
    const auto index = create<IIndexEdit>(CLSID_Index);
    index->put_Name((L"by" + std::to_wstring(nextIndex_++)).c_str());
    index->putref_Fields(makeFields({fieldNamed(field)}).get());
    done(table_->AddIndex(query<IIndex>(index).get()), "add an index");
  }
  // Rows that nobody touches come once, whatever happens to the others.
  void readMeanwhile() {
    note(L"read while others go and come");
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    std::set<int> met;
    done(table_->Search(nullptr, VARIANT_FALSE, cursor.out()), "search");
    // Reads a random part, from no row to all of them, and leaves the cursor open in the middle.
    for (int i = chance_.below(static_cast<int>(rows_.size()) + 1);
         i > 0 && cursor->NextRow(row.out()) == S_OK; --i)
      met.insert(numberOf(*row));
    // The state between the two halves of the reading. Together with rows_ afterwards it tells
    // which rows were there throughout.
    const ModelRows before = rows_;
    row.reset();
    // This may delete, insert or rewrite rows while the first cursor waits. The row held from it
    // is let go just before.
    chance_.once(2) ? erase() : storeOnTheWay();
    for (const int number : forEach(cursor, [](int, IRow&) {}))
      need(met.insert(number).second, "row " + std::to_string(number) + " comes twice");
    // With rows 1 to 10, if 7 is deleted and 11 added, all but 7 of the first ten must come. Row 7
    // is no longer in rows_ and 11 is not in before, so either may come or not.
    for (const auto& [number, values] : rows_)
      need(!before.contains(number) || met.contains(number),
           "row " + std::to_string(number) + " does not come");
  }
  std::wstring data() const {
    return place() + (kind_.factory == CLSID_ShapefileWorkspaceFactory ? L"/points.shp" : L"/points");
  }
  void call(const wchar_t* tool, const std::vector<Variant>& arguments) {
    Variant result;
    done(gp_.call(tool, arguments, result), toUtf8(gp_.thrown().view()).c_str());
  }
  // Opens the memory workspace by itself, since the copies are made there whichever kind of store
  // is being run.
  ComPtr<ITable> tableInMemory(const wchar_t* name) {
    ComPtr<IWorkspace> memory;
    ComPtr<ITable> table;
    done(create<IWorkspaceFactory>(CLSID_InMemoryWorkspaceFactory)
             ->OpenFromFile(L"in_memory", 0, memory.out()),
         "open");
    done(query<IFeatureWorkspace>(memory)->OpenTable(name, table.out()), "open a copy");
    return table;
  }
  void copyByTool() {
    if (isTogether_ || isOnServer()) return insert();
    const Condition condition = anyCondition();
    note(L"CopyFeatures where " + condition.text);
    call(L"CopyFeatures_sample", {data().c_str(), L"in_memory/copied", condition.text.c_str()});
    // Only the number of rows is compared here, not their values.
    need(static_cast<std::size_t>(count(tableInMemory(L"copied").get())) == countOf(condition),
         "the copy has other rows");
  }
  // The layer's name means the selected rows, a path all.
  void selectNearby() {
    if (isTogether_ || isOnServer() || rows_.empty()) return insert();
    // A copy, so it stays good when the row is deleted further down. Its own distance is 0, so at
    // least this row is near.
    const auto [spot, values] = *chance_.any(rows_);
    // From 0.1037 to 24.8537 in steps of a quarter: a draw of 8 gives 2.1037. The tool and isNear
    // get the same number.
    const double x = values.x, y = values.y, reach = chance_.below(100) / 4.0 + 0.1037;
    const auto isNear = [=](int, const ModelRow& row) { return std::hypot(row.x - x, row.y - y) <= reach; };
    const std::wstring where = L"NUM = " + std::to_wstring(spot);
    const Condition condition = anyCondition();
    note(L"select within " + std::to_wstring(reach) + L" of " + where + L", and " + condition.text);
    call(L"CopyFeatures_sample", {data().c_str(), L"in_memory/spot", where.c_str()});
    call(L"SelectByLocation_sample",
         {data().c_str(), L"WITHIN_A_DISTANCE", L"in_memory/spot", Variant(reach)});
    // Only the test is used by countOf, so this condition needs no text. It is counted before the
    // delete below.
    const std::size_t near = countOf({L"", isNear});
    call(L"CopyFeatures_sample", {L"points", L"in_memory/copied"});
    need(static_cast<std::size_t>(count(tableInMemory(L"copied").get())) == near,
         "the selected rows are others");
    call(L"CopyFeatures_sample", {data().c_str(), L"in_memory/copied"});
    need(static_cast<std::size_t>(count(tableInMemory(L"copied").get())) == rows_.size(),
         "a path means some rows");
    if (chance_.once(2)) {
      // Given the layer's name, the tool may delete only rows that are selected and also meet the
      // condition. The model therefore asks for both.
      call(L"DeleteFeatures_sample", {L"points", condition.text.c_str()});
      std::erase_if(rows_, [&](const auto& row) {
        return isNear(row.first, row.second) && condition.holds(row.first, row.second);
      });
    }
    // Otherwise the name points would go on meaning only the selected rows in later steps.
    call(L"ClearSelection_management", {L"points"});
  }
  void append() {
    // Doubling is possible when the condition holds for all rows: 1500 may become 3000. Above the
    // limit the step inserts instead.
    constexpr std::size_t kMany = 1500;  // it may double them
    if (isTogether_ || isOnServer() || rows_.size() > kMany) return insert();
    const Condition condition = anyCondition();
    note(L"append copies where " + condition.text);
    call(L"CopyFeatures_sample", {data().c_str(), L"in_memory/copied", condition.text.c_str()});
    const auto copied = tableInMemory(L"copied");
    ComPtr<ICursor> cursor;
    done(copied->Update(nullptr, VARIANT_FALSE, cursor.out()), "update cursor");
    std::map<int, int> numbers;  // each row has a number of its own
    // The copies carry the numbers of their originals, and two rows with one number would be
    // reported as a row that comes twice. So with next_ at 50, the copy of row 3 becomes 50 before
    // it is appended, and rows_ gets 50 with the values of 3.
    forEach(cursor, [&](int number, IRow& row) {
      numbers[number] = next_++;
      done(setValue(&row, L"NUM", Variant(numbers[number])), "put a number");
      done(cursor->UpdateRow(&row), "update by cursor");
    });
    done(cursor->Flush(), "flush");
    // The cursor is let go before the tool reads the table it was writing to.
    cursor.reset();
    call(L"Append_sample", {L"in_memory/copied", data().c_str()});
    for (const auto& [from, to] : numbers) rows_[to] = rows_.at(from);
  }
  void reopen() {
    if (isTogether_) return insert();
    note(L"reopen");
    // Both are let go before the workspace is opened again, the table first, so that this object
    // keeps no hold on the old one.
    table_.reset(), workspace_.reset();
    openWorkspace();
    done(query<IFeatureWorkspace>(workspace_)->OpenTable(L"points", table_.out()), "open the table");
  }

  const StoreKind& kind_;
  // Members go in reverse order, so the table, the workspace and the geoprocessor are released
  // before the folder and the server database. Keep these two above them.
  TemporaryFolder folder_;
  std::unique_ptr<ServerDatabase> server_;
  ComPtr<IWorkspace> workspace_;
  ComPtr<ITable> table_;
  LateBound gp_{create<IDispatch>(CLSID_GeoprocessorObject)};
  Chance chance_;
  ModelFields fields_;
  // Keyed by the value in NUM and not by the store's own OBJECTID.
  ModelRows rows_;
  std::deque<std::wstring> log_;
  int next_ = 1, nextField_ = 1, nextIndex_ = 1;
  bool isTogether_ = false;
};

// Answers whether both held the same all the time.
bool isSound(const StoreKind& kind, unsigned seed, std::chrono::duration<double> time) {
  const auto end = std::chrono::steady_clock::now() + time;
  int steps = 0;
  // Each run starts with an empty table and the next seed. If the first seed is 1 and the third
  // run fails, seed 3 is printed, and starting there repeats that run at once.
  for (; std::chrono::steady_clock::now() < end; ++seed) {
    constexpr int kStepsOfARun = 200;
    // Declared outside the try block, so that its log can still be printed in the handler.
    Run run(kind, seed);
    try {
      // The time is checked before each step as well, so the last run may be cut short. A whole
      // transaction counts as one step.
      for (int i = 0; i < kStepsOfARun && std::chrono::steady_clock::now() < end; ++i, ++steps) run.one();
    } catch (const Difference& difference) {
      std::printf("%s, seed %u: %s\nThe last steps:\n", kind.name, seed, difference.words.c_str());
      for (const std::wstring& step : run.steps()) std::printf("  %s\n", toUtf8(step).c_str());
      // The seconds are those this kind had. Of 20 it got 5, and since the line names the kind,
      // the 5 are not divided again.
      std::printf("Again: randomruns_tests %.0f %u %s\n", time.count(), seed, kind.name);
      return false;
    }
  }
  std::printf("%s: %d steps\n", kind.name, steps);
  return true;
}

TEST(RandomRuns, OnServerAndInFilesHoldWhatMapsWouldHold) {
  const double seconds = argument(0, 20);
  const auto seed = static_cast<unsigned>(argument(1, 1));
  const std::string only = argument(2, "");
  for (const StoreKind& kind : kinds) {
    if (!only.empty() && only != kind.name) continue;
    // Without a KIND the seconds are shared among the four kinds, 5 each of the usual 20. With
    // one, it gets them all. A kind that fails does not keep the next from running.
    EXPECT_TRUE(isSound(kind, seed, std::chrono::duration<double>(only.empty() ? seconds / 4 : seconds)))
        << kind.name;
  }
}

}  // namespace
}  // namespace qiro::test
