// While the values of a run are tested, tools name the outputs that are left to them. A variable of a model hands out copies of its
// value: it gets the name then. Not when steps are tested while a model is made: all would propose the same, and keep it.
//
//   const NamingRun naming;                  // who is about to run a tool
//   tool->Validate(parameters, …);
//   if (NamingRun::isOn()) …                 // the tool
#pragma once

namespace qiro {

class NamingRun {
 public:
  NamingRun();
  ~NamingRun();
  NamingRun(const NamingRun&) = delete;
  NamingRun& operator=(const NamingRun&) = delete;
  static bool isOn();
};

}  // namespace qiro
