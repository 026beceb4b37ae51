// Layers stay in their process while the values that mean them go to another one and come back: a value takes a
// number along by which its layer is found again, whatever else is called so by then. To a host it also takes the words
// by which a script has named data, as these may mean a layer. The other process may say which numbers no value of it has
// any more: then nobody will ask for their layers.
//
//   const TravellingLayers::Part part(&layers);  // while objects are written for, or read from, the other process
//   SaveObject(value, stream, true);
#pragma once

#include <cstdint>

#include "platform/com/comptr.h"

namespace qiro {

// Stands for a layer in the process that has only its number.
struct ILayerElsewhere : IUnknown {
  static constexpr GUID iid = "{5E0B3C1D-7A42-4F6E-9C08-2D91B7E4A653}"_guid;
};

class TravellingLayers {
 public:
  virtual ~TravellingLayers() = default;

  // Of the process that has the layers; others answer 0, and null or what stands for a layer, and their values keep the
  // number.
  virtual std::int32_t numberOf(IUnknown*) { return 0; }
  virtual ComPtr<IUnknown> layerOf(std::int32_t) { return nullptr; }

  virtual bool takesWords() const { return false; }

  static TravellingLayers* current();  // null where what is written is to be kept
  static TravellingLayers& ofOthers();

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
