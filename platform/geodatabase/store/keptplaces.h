// Tables whose ids are the places of their rows.
#pragma once

namespace qiro::store {

class KeptPlaces {
 public:
  // New rows that bring ids get these from now on: between them places stay empty. Without it they follow one
  // another.
  virtual void keepPlaces() = 0;

 protected:
  ~KeptPlaces() = default;
};

}  // namespace qiro::store
