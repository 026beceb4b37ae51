// Dates as days since 30 December 1899, and broken down. The fraction of a negative date still is the time of
// its day: -1.25 is six in the morning of the day before.
#include <chrono>
#include <cmath>

#include "qiro/overlay/overlaybase.h"

namespace qiro {
namespace {

using namespace std::chrono;

constexpr sys_days kFirstDay = year(1899) / December / 30;
constexpr int kSecondsOfADay = 86400;

}  // namespace

bool OverlayBase::OleDateFromTm(const std::tm* time, double& date) {
  if (!time) return false;
  const auto field = [](int value) { return static_cast<std::uint16_t>(value); };  // a negative one is large
  const auto yearNumber = field(1900 + time->tm_year);
  const auto hour = field(time->tm_hour), minute = field(time->tm_min), second = field(time->tm_sec);
  const year_month_day day(year(yearNumber), month(field(time->tm_mon + 1)),
                           std::chrono::day(field(time->tm_mday)));
  if (yearNumber > 9999 || field(time->tm_mon + 1) > 12 || field(time->tm_mday) > 31 || !day.ok() ||
      hour > 23 || minute > 59 || second > 59) {
    return false;
  }
  const int days = static_cast<int>((sys_days(day) - kFirstDay).count());
  const double ofDay = (3600.0 * hour + 60.0 * minute + second) / kSecondsOfADay;
  date = days < 0 ? days - ofDay : days + ofDay;
  return true;
}

bool OverlayBase::TmFromOleDate(double date, std::tm& time) {
  if (!(date < 2958466.0 && date >= -657434.0)) return false;
  auto days = static_cast<int>(date);
  auto seconds = static_cast<int>(std::fabs(date - days) * kSecondsOfADay + 0.5);
  if (seconds >= kSecondsOfADay) ++days, seconds = 0;  // the last half second belongs to the next day
  const sys_days at = kFirstDay + std::chrono::days(days);
  const year_month_day day(at);
  time = {};
  time.tm_year = static_cast<int>(day.year()) - 1900;
  time.tm_mon = static_cast<int>(static_cast<unsigned>(day.month())) - 1;
  time.tm_mday = static_cast<int>(static_cast<unsigned>(day.day()));
  // Both are counted from 1 here.
  time.tm_wday = static_cast<int>(weekday(at).c_encoding()) + 1;
  time.tm_yday = static_cast<int>((at - sys_days(day.year() / January / 1)).count()) + 1;
  time.tm_hour = seconds / 3600;
  time.tm_min = seconds / 60 % 60;
  time.tm_sec = seconds % 60;
  time.tm_isdst = -1;
  return true;
}

}  // namespace qiro
