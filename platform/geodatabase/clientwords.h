// What a client of a service has written for the tool that runs. Marks on values say so as long as these stay in the
// process; a script, or a tool that puts a path together, has only the text. So data is held against these words where
// it is opened by a text: whoever finds the client's words in the way to it opens only what the client may have. And
// no condition gets a query of his.
//
//   const auto words = std::make_shared<ClientWords>();
//   words->add(L"roads;secret"), words->offer(L"/jobs/j1/scratch");
//   const ClientWords::Part part(words);        // for the thread, and all that work for it
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "platform/com/answer.h"
#include "platform/com/caller.h"
#include "platform/text/string.h"

namespace qiro {

class Place;

class ClientWords {
 public:
  void add(const String& text);
  void addOwn(const String& text);     // the service says it too, as its script does
  void offer(const String& path);      // data, or a folder or geodatabase with all that is in it
  void closeFile(const String& path);  // a file from him that leads elsewhere

  bool isEmpty() const { return texts_.empty() && closed_.empty(); }
  bool haveQuery() const { return hasQuery_; }
  // Whether the text begins as something in his words, until either ends: `least` letters at the fewest.
  bool have(std::wstring_view text, std::size_t least) const;
  bool mayOpen(const Place& place) const;

  static ClientWords* current();                  // null while no client's tool runs on the thread
  static HRESULT refuse(const Place& place);      // S_OK where it may be opened
  static HRESULT refuseFile(const String& path);  // the same for one that leads elsewhere

  class Part {
   public:
    explicit Part(std::shared_ptr<ClientWords> words);

   private:
    const OfCaller<ClientWords>::Scope scope_;
  };

 private:
  bool isNamed(const std::wstring& step) const;

  mutable std::mutex mutex_;         // scripts may have threads
  std::vector<std::wstring> texts_;  // the pieces of what he wrote, in small letters
  std::wstring own_, written_;       // written_: all that he wrote, without blanks
  std::vector<String> offered_, closed_;
  bool hasQuery_ = false;
};

// Folders whose data the thread's client may name, beside the scratch workspace.
const OfCaller<const std::vector<String>>& sharedFolders();

}  // namespace qiro
