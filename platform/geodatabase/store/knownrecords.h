// Some records of a file, by which it is recognised: other programs may copy other rows into the same files,
// and their numbers mean others then. A shapefile is known by its shapes, a table without any by its values.
#pragma once

#include <vector>

#include "platform/geodatabase/randomfile.h"

namespace qiro::store {

// Whether this may be the same record as before: somebody may have computed a field anew.
bool isStillLike(const std::vector<std::string>& before, const std::vector<std::string>& now);

class RecordFile {
 public:
  // The same as long as no record has changed, whoever might have.
  struct State {
    std::uint64_t writes = 0, size = 0;
    std::int64_t changedAt = 0;
    friend bool operator==(const State&, const State&) = default;
  };
  virtual State state() const = 0;
  virtual std::uint32_t count() const = 0;
  // What a record says, as the file has it, in the pieces that are edited by themselves. Empty where the file
  // ends before.
  virtual std::vector<std::string> sample(std::uint32_t number) const = 0;

 protected:
  ~RecordFile() = default;
};

class KnownRecords {
 public:
  // Whether they are still there, but for edits: most of them are the same then. Costs next to nothing while
  // nobody else changes the file.
  bool areIn(const RecordFile& file) const;
  bool learn(const RecordFile& file);  // those that are there now; false when it knew them
  bool areAny() const { return !records_.empty(); }
  std::uint64_t checksum() const;

  // After own changes, which began when the records were there; those that changed are known no more.
  void written(const RecordFile& file) { state_ = file.state(); }
  void forget(std::uint32_t first, std::uint32_t end);

 private:
  struct Record {
    std::uint32_t number;
    std::vector<std::string> sample;
  };
  std::vector<Record> records_;
  RecordFile::State state_;
};

}  // namespace qiro::store
