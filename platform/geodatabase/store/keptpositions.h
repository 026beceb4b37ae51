// Tables whose ids are the positions of their rows.
#pragma once

namespace qiro::store {

class KeptPositions {
 public:
  // New rows that bring ids get these from now on: between them positions stay empty. Without it they follow one
  // another.
  virtual void keepPositions() = 0;

 protected:
  ~KeptPositions() = default;
};

}  // namespace qiro::store
