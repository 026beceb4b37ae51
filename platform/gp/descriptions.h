// How long a description of data counts: for one question, which may ask for it many times, and no longer than until a
// tool has run. A question is the call of a tool, from the reading of its values to the beginning of its work, or a
// validation by itself.
//
//   Descriptions question;  // joins the one that goes on around it
//   … values are read, described and tested
//   question.pause();       // the tool works: what it asks are questions of their own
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

  static std::int32_t now();                     // kept by what is being described
  static bool areOlder(std::int32_t described);  // than the question; false where nobody asks

 private:
  std::int32_t outer_;
  bool hasRun_ = false;
};

}  // namespace qiro
