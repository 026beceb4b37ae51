// The rows that a copy leaves out: a warning each, and their ids in a text file that the user is told of.
// The file is made with the first of them and stays.
#pragma once

#include <cstdio>
#include <memory>

#include "platform/gp/messages.h"
#include "platform/text/string.h"

namespace qiro {

struct IDataset;

class FailedRows {
 public:
  FailedRows(IDataset* input, IGPMessages* messages);

  // `reason` may be empty.
  void addFailed(std::int64_t id, const String& reason);
  // Shapes outside of the output's range come in crowds: only the first problem is worth a warning.
  void addOutside(std::int64_t id);
  void addNull(std::int64_t id, const String& fields);
  static String outside();  // in words

 private:
  struct Close {
    void operator()(std::FILE* file) const { std::fclose(file); }
  };
  void list(std::int64_t id);

  String name_;
  IGPMessages* messages_;
  bool any_ = false;
  std::unique_ptr<std::FILE, Close> file_;
};

}  // namespace qiro
