/*
 * Keeps for each thread a pointer to the TravellingLayers in force; a Part swaps it in and puts
 * the former back, so nested Parts end innermost first.
 */
#include "platform/gp/travellinglayers.h"

#include <utility>

namespace qiro {
namespace {

thread_local TravellingLayers* travelling = nullptr;

}  // namespace

TravellingLayers* TravellingLayers::current() { return travelling; }
TravellingLayers& TravellingLayers::ofOthers() {
  static TravellingLayers others;
  return others;
}

TravellingLayers::Part::Part(TravellingLayers* layers) : before_(std::exchange(travelling, layers)) {}
TravellingLayers::Part::~Part() { travelling = before_; }

}  // namespace qiro
