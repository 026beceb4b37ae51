// How long a description of data (its fields, extent, cells) counts: for one question, within which each dataset is
// described once, however often it is asked for. A question is the call of a tool, from the reading of its values to the
// beginning of its work, or a validation by itself. The next one asks the data, not the value.
//
//   Descriptions question;  // or a part of the one that this thread asks already
//   … values are read, described and tested
//   question.pause();       // the tool works: nothing is described anew behind its back, and what it runs asks for itself
#pragma once

#include <cstdint>

namespace qiro {

class Descriptions {
 public:
  Descriptions();
  ~Descriptions();
  Descriptions(const Descriptions&) = delete;
  Descriptions& operator=(const Descriptions&) = delete;

  void pause();
  // Whether a tool has run since this began. It may have changed what was described before.
  bool haveAged() const;

  // What a description keeps of the time at which it was made. Questions of all threads are counted.
  static std::int32_t now();
  // Whether the thread asks, and the description was made before.
  static bool areOlder(std::int32_t described);

 private:
  const bool isPart_;
  const std::int32_t begun_;
  bool hasRun_ = false;
};

}  // namespace qiro
