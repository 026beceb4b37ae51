// ScriptHost: does for a script in another process what that script asks over a pipe.
//
//   PipeServer server(L"scripts");
//   // start the script with GP_PIPE_NAME=scripts and GP_PROXY_OPS=TRUE, then
//   ScriptHost(server.accept(), onMessage).serve();      // until the script goes
//
// What arrives is taken as it comes from a process that may be broken: a request that cannot be read is
// answered with a failure, and one that nobody knows ends the talk.
#pragma once

#include <functional>

#include "framework/scripting/hostrows.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/utilities.h"
#include "qiro/scripting/pipechannel.h"

namespace qiro {

class ScriptHost {
 public:
  using OnMessage = std::function<void(IGPMessage*)>;

  // Closes the pipe when it goes.
  ScriptHost(HANDLE pipe, OnMessage onMessage);
  ~ScriptHost();
  ScriptHost(const ScriptHost&) = delete;
  ScriptHost& operator=(const ScriptHost&) = delete;

  void serve();

 private:
  bool answer(PipeOperation operation);
  HRESULT makeAnswer(PipeOperation operation);
  bool runTool(bool validateOnly);
  bool moveProgress(PipeOperation operation);
  template <class T>
  HRESULT give(const ComPtr<T>& object);

  bool describe();

  PipeChannel channel_;
  OnMessage onMessage_;
  ComPtr<IGeoProcessorImpl> geoprocessor_;
  ComPtr<IGPUtilities> utilities_;
  HostRows rows_;
};

}  // namespace qiro
