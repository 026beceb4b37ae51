/*
 * Turns a comparison of a column of moments with written dates into ranges that take in the start
 * of a millisecond and leave out the start of the next. fitMoments first finds out on which side
 * the column stands, then builds the new condition from two bounds, one from a date on and one
 * until before it. The column itself stays bare in each bound. What does not have this pattern is
 * left untouched, and the caller goes on with it.
 */
#include "platform/geodatabase/postgres/comparedmoments.h"

#include <algorithm>

#include "platform/geodatabase/postgres/serverdialect.h"
#include "platform/geodatabase/store/celldate.h"
#include "platform/geodatabase/store/conditionfunctions.h"
#include "platform/os/utf8.h"

namespace qiro::store::postgres {
namespace {

using Kind = Expression::Kind;

Expression withZone(Expression moment) {
  Expression result;
  result.kind = Kind::call;
  result.text = ServerDialect::kWithZone;
  result.parts.push_back(std::move(moment));
  return result;
}

}  // namespace

bool fitMoments(Expression& comparison) {
  const std::vector<Expression>& parts = comparison.parts;
  const bool isTurned = parts.size() == 2 && parts[0].kind == Kind::date;
  const std::size_t value = isTurned ? 1 : 0;
  if (parts.size() < 2 || parts[value].kind != Kind::call || parts[value].text != kMoment) return false;
  // Apart from the column each part has to be a date: BETWEEN has 3 parts, 2 of them dates. A list
  // with one text among its dates is refused as a whole.
  if (std::ranges::count(parts, Kind::date, &Expression::kind) + 1 != std::ssize(parts)) return false;
  const Expression field = parts[value].parts[0], date = parts[1 - value];
  // With a zone it is a plain text: the server reads it by the type of the field. Now is a moment for all the
  // world, also beside a clock of the server.
  const auto asField = [](Expression moment) {
    // Read before the moment is moved away below.
    const bool isNow = moment.source == DateSource::now;
    if (!zoneIn(toUtf8(moment.text)).empty()) moment.kind = Kind::text;
    return isNow ? withZone(std::move(moment)) : moment;
  };
  const auto from = [&](const Expression& first) {
    return operationOn({field, asField(first)}, Operator::atLeast);
  };
  const auto until = [&](const Expression& end) {
    return operationOn({field, asField(end)}, Operator::less);
  };
  const auto behind = [&](Expression moment) {
    // The first instant that no longer belongs to the millisecond: 12:00:00.000 gives
    // 12:00:00.001.
    moment.text = fromUtf8(laterBy(toUtf8(moment.text), 1));
    return moment;
  };
  const auto within = [&](const Expression& first, const Expression& last) {
    return operationOn({from(first), until(behind(last))}, Operator::allOf);
  };
  switch (comparison.operation) {
    case Operator::equal:
      return comparison = within(date, date), true;
    case Operator::unequal:
      return comparison = operationOn({within(date, date)}, Operator::no), true;
    case Operator::less:
      // With the date in front the sides change places: '12:00:00.000' < STARTED becomes STARTED
      // >= '12:00:00.001', as moments within that millisecond count as equal to it and not as
      // later.
      return comparison = isTurned ? from(behind(date)) : until(date), true;
    case Operator::atMost:
      return comparison = isTurned ? from(date) : until(behind(date)), true;
    case Operator::more:
      return comparison = isTurned ? until(date) : from(behind(date)), true;
    case Operator::atLeast:
      return comparison = isTurned ? until(behind(date)) : from(date), true;
    case Operator::between:
      return comparison = within(date, parts[2]), true;
    case Operator::inList: {
      std::vector<Expression> members;
      // Each member needs a range of its own, so the list becomes ranges joined by OR.
      for (std::size_t i = 1; i < parts.size(); ++i) members.push_back(within(parts[i], parts[i]));
      return comparison = operationOn(std::move(members), Operator::anyOf), true;
    }
    default:
      return false;
  }
}

}  // namespace qiro::store::postgres
