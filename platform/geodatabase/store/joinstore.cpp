#include "platform/geodatabase/store/joinstore.h"

#include <algorithm>
#include <limits>
#include <span>

#include "platform/datafiles/dataformats.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/slowcaller.h"
#include "platform/geodatabase/store/keptcells.h"
#include "platform/geodatabase/store/keptstate.h"
#include "platform/geodatabase/store/partnerrows.h"
#include "platform/geodatabase/store/rowfilter.h"
#include "platform/geodatabase/store/sqltext.h"
#include "platform/geodatabase/store/typedcondition.h"
#include "platform/os/utf8.h"
#include "platform/text/string.h"

namespace qiro::store {
namespace {

constexpr std::size_t kFewRows = 256;  // whose partners are asked for by their keys

// What stands before the names of a table's fields: nothing where they have it already, and a number where
// another table of the join is called alike.
std::wstring qualifier(const TableInfo& table, bool isJoined, const TableInfo& joined) {
  if (isJoined) return {};
  const std::wstring name = withoutTableEnding(table.name);
  std::wstring result = name + L".";
  const auto isTaken = [&] {
    return std::ranges::any_of(
        joined.fields, [&](const FieldInfo& field) { return String(field.name).StartsWithNoCase(result); });
  };
  for (int number = 1; isTaken(); ++number) result = name + L"_" + std::to_wstring(number) + L".";
  return result;
}

// A joined table may be a join itself, with a table that is called like one here. Its fields get a number, too, but only
// where their names are taken: stored conditions may have the others.
std::wstring freeName(const FieldInfo& field, std::span<const FieldInfo> ofFirst,
                      std::span<const FieldInfo> ofSecond) {
  std::wstring name = field.name;
  const auto isIn = [&](std::span<const FieldInfo> fields) {
    return std::ranges::any_of(fields, [&](const FieldInfo& each) { return equalNoCase(each.name, name); });
  };
  if (!isIn(ofFirst)) return name;
  const std::wstring table = name.substr(0, name.size() - field.ownName.size() - 1);
  for (int number = 1; isIn(ofFirst) || isIn(ofSecond); ++number)
    name = table + L"_" + std::to_wstring(number) + L"." + field.ownName;
  return name;
}

FieldInfo joinedForm(FieldInfo field, const std::wstring& qualifier, bool isOfFirst) {
  if (field.ownName.empty()) field.ownName = field.name;
  if (field.alias.empty()) field.alias = field.name;
  field.name = qualifier + field.name;
  if (isOfFirst) return field;
  // A row has one id, that of the first table.
  if (field.type == qiroFieldTypeOID) field.type = qiroFieldTypeInteger;
  if (field.type == qiroFieldTypeGlobalID) field.type = qiroFieldTypeGUID;
  field.nullable = true, field.required = field.filledByStore = field.editable = false;
  return field;
}

// Writes conditions over the join again: for the first table with its own names, or for the join's with whole
// ones.
class Renaming final : public Dialect {
 public:
  Renaming(const JoinStore::Layout& layout, bool forFirst) : layout_(layout), forFirst_(forFirst) {}
  std::string column(const std::vector<std::wstring>& name, std::span<const TableUse> around) const override {
    const std::int32_t field = layout_.info.meant(dotted(name));
    if (field < 0 || !around.empty()) return Dialect::column(name, around);
    const TableInfo& table = forFirst_ ? *layout_.first : layout_.info;
    return identifier(table.fields[static_cast<std::size_t>(forFirst_ ? layout_.place(field) : field)].name);
  }

 private:
  const JoinStore::Layout& layout_;
  const bool forFirst_;
};

// A query within a condition reads other tables, and its names mean their fields first of all: the first table answers it
// unless it says that it means the second one.
bool isOfFirst(const Expression& expression, const JoinStore::Layout& layout) {
  const auto meant = [&](const Expression& column) { return layout.info.meant(dotted(column.name)); };
  if (expression.kind == Expression::Kind::column)
    return meant(expression) >= 0 && layout.isOfFirst(meant(expression));
  bool alone =
      std::ranges::all_of(expression.parts, [&](const Expression& part) { return isOfFirst(part, layout); });
  if (expression.query.empty()) return alone;
  forEachPart(expression, [&](const Expression& part) {
    const bool saysTable = part.kind == Expression::Kind::column && part.name.size() > 1;
    const std::int32_t field = saysTable ? meant(part) : -1;
    alone = alone && (field < 0 || layout.isOfFirst(field));
  });
  return alone;
}

// A query over the join, taken apart: what the first table finds, and what is left to test with each row.
struct Parts {
  RowQuery first;
  RowQuery rest;  // conditions and orders over the join
  std::vector<std::int32_t> fieldsOfSecond;

  Parts(const RowQuery& query, const JoinStore::Layout& layout) : first(query) {
    first.table = layout.first.get();
    first.where.clear(), first.order.clear(), first.fields.clear();
    splitCondition(query, layout);
    const std::vector<OrderTerm> order = parsedOrder(query.order);
    const bool ordersFirst =
        std::ranges::all_of(order, [&](const OrderTerm& term) { return isOfFirst(term.value, layout); });
    (ordersFirst ? first : rest).order = fromUtf8(sqlOf(order, Renaming(layout, ordersFirst)));
    addFields(query, layout);
  }

 private:
  void splitCondition(const RowQuery& query, const JoinStore::Layout& layout) {
    const Expression condition = parsedCondition(query.where);
    if (condition.isEmpty()) return;
    typedCondition(query.where, layout.info);  // refuses in the caller's words: the parts are written anew
    const bool isList =
        condition.kind == Expression::Kind::operation && condition.operation == Operator::allOf;
    std::vector<Expression> ofFirst, ofBoth;
    for (const Expression& part : isList ? condition.parts : std::vector{condition})
      (isOfFirst(part, layout) ? ofFirst : ofBoth).push_back(part);
    const auto written = [&](std::vector<Expression> parts, bool forFirst) {
      if (parts.empty()) return std::wstring();
      const Expression all =
          parts.size() == 1 ? parts.front() : operationOn(std::move(parts), Operator::allOf);
      return fromUtf8(sqlOf(all, Renaming(layout, forFirst)));
    };
    first.where = written(std::move(ofFirst), true);
    rest.where = written(std::move(ofBoth), false);
  }

  void addFields(const RowQuery& query, const JoinStore::Layout& layout) {
    std::vector<std::int32_t> wanted = query.fields;
    if (wanted.empty())
      for (std::int32_t i = 0; i < static_cast<std::int32_t>(layout.info.fields.size()); ++i)
        wanted.push_back(i);
    const auto addColumns = [&](const Expression& expression) {
      forEachPart(expression, [&](const Expression& part) {
        const bool isField = part.kind == Expression::Kind::column;
        const std::int32_t field = isField ? layout.info.meant(dotted(part.name)) : -1;
        if (field >= 0) wanted.push_back(field);
      });
    };
    addColumns(parsedCondition(rest.where));
    for (const OrderTerm& term : parsedOrder(rest.order)) addColumns(term.value);

    first.fields.push_back(layout.firstKey);
    for (const std::int32_t field : wanted) {
      auto& fields = layout.isOfFirst(field) ? first.fields : fieldsOfSecond;
      if (std::ranges::find(fields, layout.place(field)) == fields.end())
        fields.push_back(layout.place(field));
    }
  }
};

// Which rows there are is asked with the first one, of both tables then: others may write until it is wanted.
class JoinReader final : public RowReader {
 public:
  JoinReader(std::shared_ptr<TableStore> first, const JoinStore::Side& second, JoinStore::Unmatched unmatched,
             std::shared_ptr<const JoinStore::Layout> layout, const RowQuery& query)
      : first_(std::move(first)),
        second_(second),
        layout_(std::move(layout)),
        kind_(kindOf(*layout_)),
        unmatched_(unmatched),
        parts_(query, *layout_),
        filter_(layout_->info, parts_.rest),
        rows_(first_->read(parts_.first)) {}

  bool next() override {
    if (!partners_) begin();
    if (!isSorted_) return findNext();
    if (!rows_->next()) return false;
    before_.reset();
    findPartner();
    return true;
  }
  std::int64_t id() override { return rows_->id(); }
  Cell cell(std::int32_t field) override {
    const std::int32_t place = layout_->place(field);
    return layout_->isOfFirst(field) ? rows_->cell(place) : partners_->cell(place);
  }

 private:
  // In a file the rows and their partners are of one state. A server has chosen the rows when it was asked, and is asked
  // again.
  void begin() {
    std::optional<KeptState> state;
    const bool keepsState = first_->changesOfOthers().has_value();
    if (keepsState) {
      {
        const ReadsOn standing;
        state.emplace(*first_);
      }
      ahead_ = rows_->next();
    } else {
      rows_.reset();
    }
    const ReadsOn readsOn;  // through the partners
    partners_.emplace(*second_.table, wish(!second_.isOrdered));
    if (!keepsState) rows_ = first_->read(parts_.first);
    if (filter_.hasOrder()) sort();
  }
  void sort() {
    const ReadsOn readsOn;
    KeptState state(*first_);
    while (findNext()) filter_.note(id(), cells());
    RowQuery again = parts_.first;
    again.ids = filter_.idsInOrder();
    again.inOrderOfIds = again.areKept = true;
    again.asOf = state.asOf();
    again.box.reset();
    rows_ = first_->read(again);
    before_ = state.takeReader();
    isSorted_ = true;
  }

  // What is written alike goes first.
  bool findPartner() {
    return partners_->find(writtenKey(*rows_, layout_->firstKey, kind_)) ||
           partners_->find(rows_->cell(layout_->firstKey));
  }
  static KeyKind kindOf(const JoinStore::Layout& layout) {
    const auto typeOf = [](const TableInfo& table, std::int32_t field) {
      return table.fields[static_cast<std::size_t>(field)].type;
    };
    return keyKindOf(typeOf(*layout.first, layout.firstKey), typeOf(*layout.second, layout.secondKey));
  }

  PartnerRows::Wish wish(bool inOrderOfIds) {
    PartnerRows::Wish wish;
    wish.table = layout_->second.get();
    wish.key = layout_->secondKey;
    wish.kind = kind_;
    wish.fields = parts_.fieldsOfSecond;
    wish.inOrderOfIds = inOrderOfIds;
    if (asksForFew()) wish.among = keysOfFew();
    return wish;
  }
  bool asksForFew() const {
    const TableInfo& first = *layout_->first;
    if (parts_.first.ids) return parts_.first.ids->size() <= kFewRows;
    if (first.oid < 0) return false;
    const std::wstring& id = first.fields[static_cast<std::size_t>(first.oid)].name;
    const IdRange ids = idsWithin(parsedCondition(parts_.first.where), id);
    return ids.last - ids.first < kFewRows;
  }
  // Whoever asks for a row or two does not wait for the whole second table.
  std::vector<Cell> keysOfFew() {
    RowQuery few = parts_.first;
    few.fields = {layout_->firstKey};
    const auto reader = first_->read(few);
    while (reader->next()) {
      KeptCells& kept = keys_.emplace_back();
      kept.add(reader->cell(layout_->firstKey));
    }
    std::vector<Cell> keys;
    for (const KeptCells& key : keys_) keys.push_back(key.cells().front());
    if (keys.empty()) keys.emplace_back();  // nobody asks for anything
    return keys;
  }

  RowFilter::CellOf cells() {
    return [this](std::int32_t field) { return cell(field); };
  }
  bool findNext() {
    while (ahead_ ? *std::exchange(ahead_, std::nullopt) : rows_->next()) {
      const bool found = findPartner();
      if (!found && unmatched_ == JoinStore::Unmatched::go) continue;
      if (filter_.passes(rows_->id(), cells())) return true;
    }
    return false;
  }

  const std::shared_ptr<TableStore> first_;
  const JoinStore::Side second_;
  const std::shared_ptr<const JoinStore::Layout> layout_;
  const KeyKind kind_;
  const JoinStore::Unmatched unmatched_;
  const Parts parts_;
  RowFilter filter_;
  std::vector<KeptCells> keys_;
  std::optional<PartnerRows> partners_;  // since the first row was wanted
  std::unique_ptr<RowReader> rows_;
  std::unique_ptr<RowReader> before_;  // keeps the state in which they were sorted
  std::optional<bool> ahead_;          // whether it stands at a row that nobody has seen yet
  bool isSorted_ = false;
};

std::int32_t keyIn(const TableInfo& table, const std::wstring& name) {
  const std::int32_t field = table.meant(name);
  if (field >= 0) return field;
  throw Failure{E_INVALIDARG,
                L"The table '" + table.name + L"' has no field '" + name + L"' to join it by any more."};
}

}  // namespace

std::wstring joinedName(const std::wstring& first, const std::wstring& second) {
  return withoutTableEnding(first) + L"_" + withoutTableEnding(second);
}

std::int32_t JoinStore::Layout::place(std::int32_t field) const {
  const auto at = static_cast<std::size_t>(field);
  return isOfFirst(field) ? fieldsOfFirst[at] : fieldsOfSecond[at - fieldsOfFirst.size()];
}

JoinStore::JoinStore(Side first, Side second, Unmatched unmatched)
    : first_(std::move(first)), second_(std::move(second)), unmatched_(unmatched) {
  layout();
}

std::shared_ptr<const JoinStore::Layout> JoinStore::layout() {
  const auto first = first_.table->info(), second = second_.table->info();
  const std::lock_guard lock(mutex_);
  if (layout_ && layout_->first == first && layout_->second == second) return layout_;

  const auto made = std::make_shared<Layout>();
  made->first = first, made->second = second;
  made->firstKey = keyIn(*first, first_.key), made->secondKey = keyIn(*second, second_.key);
  TableInfo& info = made->info;
  info.name = joinedName(first->name, second->name);
  info.shapeReference = first->shapeReference;
  info.featureType = first->featureType;
  const auto add = [&](const TableInfo& table, bool isJoined, bool isFirst) {
    const std::wstring before = qualifier(table, isJoined, info);
    for (std::int32_t i = 0; i < static_cast<std::int32_t>(table.fields.size()); ++i) {
      const FieldInfo& field = table.fields[static_cast<std::size_t>(i)];
      if (field.type == qiroFieldTypeRaster || (!isFirst && field.type == qiroFieldTypeGeometry)) continue;
      const auto place = static_cast<std::int32_t>(info.fields.size());
      if (isFirst && i == table.oid) info.oid = place;
      if (isFirst && i == table.shape) info.shape = place;
      FieldInfo form = joinedForm(field, before, isFirst);
      if (isJoined && !isFirst)
        form.name = freeName(field, std::span(info.fields).first(made->fieldsOfFirst.size()), table.fields);
      info.fields.push_back(std::move(form));
      (isFirst ? made->fieldsOfFirst : made->fieldsOfSecond).push_back(i);
    }
  };
  add(*first, first_.isJoined, true);
  add(*second, second_.isJoined, false);
  return layout_ = made;
}

std::shared_ptr<const TableInfo> JoinStore::info() {
  const auto known = layout();
  return {known, &known->info};
}

std::unique_ptr<RowReader> JoinStore::read(const RowQuery& query) {
  return std::make_unique<JoinReader>(first_.table, second_, unmatched_, layout(), query);
}

std::int64_t JoinStore::count(const RowQuery& query) {
  const auto known = layout();
  const Parts parts(query, *known);
  if (unmatched_ == Unmatched::stay && parts.rest.where.empty()) return first_.table->count(parts.first);
  RowQuery fewer = query;
  fewer.fields = {std::max(known->info.oid, 0)};
  fewer.order.clear();
  std::int64_t count = 0;
  for (const auto reader = read(fewer); reader->next();) ++count;
  return count;
}

}  // namespace qiro::store
