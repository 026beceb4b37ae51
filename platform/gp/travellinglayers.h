// Layers stay in their process while the values that mean them go to another one and come back: a value takes a
// number along by which its layer is found again, whatever else is called so by then. To a host it also takes the words
// by which a script has named data, as these may mean a layer.
//
//   const TravellingLayers::Part part(&layers);  // while objects are written for, or read from, the other process
//   SaveObject(value, stream, true);
#pragma once

#include <cstdint>

#include "platform/com/comptr.h"

namespace qiro {

class TravellingLayers {
 public:
  virtual ~TravellingLayers() = default;

  // Of the process that has the layers; others answer 0 and null, and their values keep the number.
  virtual std::int32_t numberOf(IUnknown*) { return 0; }
  virtual ComPtr<IUnknown> layerOf(std::int32_t) { return nullptr; }

  virtual bool takesWords() const { return false; }

  static TravellingLayers* current();  // null where what is written is to be kept
  static TravellingLayers& ofOthers();
  static TravellingLayers& ofHost();

  class Part {
   public:
    explicit Part(TravellingLayers* layers);
    ~Part();
    Part(const Part&) = delete;
    Part& operator=(const Part&) = delete;

   private:
    TravellingLayers* const before_;
  };
};

}  // namespace qiro
