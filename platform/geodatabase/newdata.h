// New data on its way to its place, which may be that of old data.
//
//   NewData roads(place, DataKind::features, overwrite);   // throws a Refused when it may not lie there
//   … make and fill what roads.draft() names …
//   roads.keep();                                          // now the place leads to it
//
// Others see it when the tool has succeeded, and then the old data goes; or it comes back (ReplacingRun).
// Without a tool `keep` decides.
//
// In a geodatabase everything that its thread writes there meanwhile is one transaction, which others wait
// for with their changes. So it is for work that needs nobody else: who writes from several threads or
// processes lets the old data step aside first (Replacement). Outputs that a tool begins together in one
// geodatabase come together: when it leaves one unfinished, it fails. Without a tool the last one begun is kept
// first.
#pragma once

#include <functional>
#include <memory>

#include "platform/com/answer.h"
#include "platform/geodatabase/place.h"

namespace qiro {

struct IDataset;

struct Refused : Failure {
  explicit Refused(Fault why);
  Fault fault;
};

class NewData {
 public:
  // `mayGo` is asked about the old data, and throws when something else speaks against its end.
  NewData(const Place& place, DataKind kind, bool overwrite,
          const std::function<void(IDataset& old)>& mayGo = {});
  ~NewData();  // without `keep` nothing stays, and the old data is back
  NewData(const NewData&) = delete;
  NewData& operator=(const NewData&) = delete;

  const Place& draft() const;
  void keep();

 private:
  struct Wish;
  class Way;
  class InDatabase;
  class InFolder;

  std::unique_ptr<Way> way_;
};

}  // namespace qiro
