// The numbers of a table's fields, as they were told to whoever asks for rows by them. Others may give these numbers to
// other fields meanwhile: then he is refused until he opens the table anew, or the script's next call begins.
//
//   numbers.tell(now);      // with each answer that names fields
//   numbers.need(now);      // before the rows: throws where the fields told have other numbers now
#pragma once

#include <memory>
#include <mutex>

#include "platform/geodatabase/store/rowstore.h"

namespace qiro {

class ToldNumbers {
 public:
  using Table = std::shared_ptr<const store::TableInfo>;

  void tell(const Table& now);
  void need(const Table& now);
  // The caller changes the fields himself; those that he knows may stay.
  void forget(bool stay = false);

 private:
  struct Told {
    Table table;
    unsigned call = 0;            // in which (OneCall): who asks again later is told again
    bool isContradicted = false;  // other numbers were told before, in the same call
    bool isOwnChange = false;     // the caller has changed the fields, and may undo that
  };
  std::mutex mutex_;
  Told told_;
};

}  // namespace qiro
