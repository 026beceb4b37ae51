/*
 * Lets a request hold the places it works on, by names in a HeldNames that the RequestPlaces
 * object sets up for its caller; without one, hold does nothing.
 */
#include "platform/geodatabase/requestplaces.h"

#include <chrono>
#include <thread>

#include "platform/com/runningtracker.h"
#include "platform/geodatabase/workspace/claimedplaces.h"

namespace qiro {
namespace {

const OfCaller<HeldNames> heldForRequest;
constexpr auto kPatience = std::chrono::minutes(5);  // others work, and two may wait for each other

}  // namespace

RequestPlaces::RequestPlaces() : held_(heldForRequest, std::make_shared<HeldNames>()) {}
bool RequestPlaces::areHeld() { return heldForRequest.get() != nullptr; }

void RequestPlaces::hold(const Place& place) {
  HeldNames* const held = heldForRequest.get();
  if (!held || !place || place.factory() == CLSID_InMemoryWorkspaceFactory) return;
  const std::wstring name = L"for a request " + place.identity();
  const auto end = std::chrono::steady_clock::now() + kPatience;
  // Tries again every 5 milliseconds. After kPatience refuse has to throw, as the loop has no
  // other end while the name is taken.
  while (!held->hold(name)) {
    RunningTracker::goOn();
    if (std::chrono::steady_clock::now() > end) ClaimedPlaces::refuse(place.name().str());
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
}

}  // namespace qiro
