// ScriptHost: does for a script in another process what that script asks over a pipe.
//
//   ScriptServer server(L"scripts", onMessage);      // serves all that come, until it goes
//   // start the script with GP_PIPE_NAME=scripts and GP_PROXY_OPS=TRUE, and wait for its end
//
// What arrives is taken as it comes from a process that may be broken: a request that cannot be read is
// answered with a failure, and one that nobody knows ends the talk.
#pragma once

#include <atomic>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

#include "framework/scripting/endingtracker.h"
#include "framework/scripting/hostrows.h"
#include "framework/scripting/scripttoolrun.h"
#include "platform/geodatabase/keptworkspaces.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/utilities.h"
#include "platform/os/pipe.h"
#include "platform/os/processend.h"
#include "qiro/scripting/pipechannel.h"
#include "qiro/scripting/scriptprogress.h"
#include "qiro/scripting/scriptwork.h"

namespace qiro {

class ScriptHost {
 public:
  using OnMessage = std::function<void(IGPMessage*)>;

  // Closes the pipe when it goes. `run` is null for a script that is no tool. Processes that are forked from the script
  // are told when there is no host for them.
  enum class Serves { oneProcess, forksToo };
  ScriptHost(HANDLE pipe, OnMessage onMessage, std::shared_ptr<ScriptToolRun> run = nullptr,
             Serves serves = Serves::oneProcess);
  ~ScriptHost();
  ScriptHost(const ScriptHost&) = delete;
  ScriptHost& operator=(const ScriptHost&) = delete;

  // Until the script has gone. Its layers are answered: it may come again.
  std::shared_ptr<GivenLayers> serve();
  // From another thread: the call that is being answered is cancelled, and no other one comes.
  void end();

 private:
  void serveWith(std::shared_ptr<GivenLayers> layers);
  ComPtr<ITrackCancel> trackerOfAnswer() const;  // that the script waits for
  void tell(qiroGPMessageType type, const String& words);
  bool answer(PipeOperation operation);
  template <std::uint32_t... kNumbers>
  bool answerAsked(PipeOperation operation, std::integer_sequence<std::uint32_t, kNumbers...>);
  HRESULT startProgress();
  bool runTool(bool validateOnly);
  HRESULT runProcess(bool validateOnly, ComPtr<IMdProcess>& process, ComPtr<IGPMessages>& messages);

  bool describe();
  void beginAs(DWORD parent);
  static HRESULT workIn(const String& folder);
  void forgetLayers(const String& numbers);  // "12;15"
  std::optional<HRESULT> hear(const String& property, IUnknown* described, VARIANT* value);
  HRESULT findProperty(IUnknown* described, const wchar_t* property, VARIANT* value);

  PipeChannel channel_;
  OnMessage onMessage_;
  const std::shared_ptr<ScriptToolRun> run_;
  const Serves serves_;
  std::shared_ptr<GivenLayers> layers_;   // that the script knows
  std::shared_ptr<GivenLayers> earlier_;  // that another host had for the same process
  std::shared_ptr<GivenLayers> parents_;  // of a forked process, once it has told whose that is
  ComPtr<IGeoProcessorImpl> geoprocessor_;
  ComPtr<IGPUtilities> utilities_;
  RecentWorkspaces recent_;
  const ComPtr<EndingTracker> tracker_;
  HostRows rows_;
  ScriptProgress progress_;
  ScriptWork work_;
  std::shared_ptr<const std::wstring> python_;  // that runs the script, if it has told
  String refusal_;                              // the words of the request before, if it failed
};

// Serves every script that opens the pipe of a name, each on a thread of its own: a script may let go of its
// geoprocessor and make another, have threads, or start processes that work along: these have an "in_memory" of
// their own. `onMessage` is called on those threads. At its end it waits for the scripts that are still connected,
// so that what they wrote is kept. Those of a script that was killed may wait for it themselves, for ever: say so.
class ScriptServer {
 public:
  ScriptServer(std::wstring_view name, ScriptHost::OnMessage onMessage,
               std::shared_ptr<ScriptToolRun> run = nullptr);
  ~ScriptServer();
  ScriptServer(const ScriptServer&) = delete;
  ScriptServer& operator=(const ScriptServer&) = delete;

  bool isListening() const { return server_.isListening(); }
  std::wstring pipe() const { return server_.path(); }

  // The script is gone in the middle of its work: the calls of all others are cancelled, and their pipes are closed.
  // The workers of a tool's run are ended, as its own process was.
  void breakOff();

 private:
  void listen();
  void serve(HANDLE pipe, bool isWorker);
  std::shared_ptr<GivenLayers> serve(HANDLE pipe, const OtherProcess& process);

  PipeServer server_;
  ScriptHost::OnMessage onMessage_;
  const std::shared_ptr<ScriptToolRun> run_;
  std::thread listener_;
  std::atomic<bool> isEnding_ = false;
  // All for which a host stands, or has stood a moment ago.
  struct Script {
    std::thread thread;
    std::shared_ptr<std::atomic<bool>> hasEnded;
  };
  std::list<Script> scripts_;

  // Who is being served at this moment.
  struct Served {
    ScriptHost& host;
    const OtherProcess& process;
  };
  void breakOff(const Served& script) const;
  std::mutex mutex_;  // of what follows
  std::list<Served> served_;
  bool isBrokenOff_ = false;
};

}  // namespace qiro
