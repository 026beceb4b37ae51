// A server on the loopback address that answers as a test tells it.
//
//   LoopbackServer server;
//   server.answer("/roads/0", {.body = R"({"name": "Roads"})"});
//   … ask server.url(L"/roads/0") …
//   EXPECT_EQ(server.received().find("secret"), std::string::npos);
//
// Hosts are told apart by their names: give each of several servers an address of its own, "127.0.0.2" and so
// on.
#pragma once

#include <cstdio>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "tests/support/environment.h"

namespace qiro::test {

// What the program beside this file says about each of them.
struct LoopbackAnswer {
  int status = 200;
  std::string body = "{}";
  std::map<std::string, std::string> headers = {};
  std::optional<std::string> file = {};
  double delay = 0;
  std::optional<int> cut = {}, stall = {};
  bool endless = false;
};

struct LoopbackRequest {
  std::string host, method, path, query, form;
  std::map<std::string, std::string> headers;
};

// A program beside this file that answers requests as long as the object lives, and keeps what it is sent.
class LoopbackProgram {
 public:
  LoopbackProgram(const LoopbackProgram&) = delete;
  LoopbackProgram& operator=(const LoopbackProgram&) = delete;

  std::string received() const;  // every byte
  std::vector<LoopbackRequest> requests() const;

 protected:
  LoopbackProgram() = default;
  ~LoopbackProgram();
  std::string start(const std::string& script, const std::string& arguments);  // answers its port
  void put(const std::string& name, const std::string& text);  // a file that the program may just be reading
  const std::filesystem::path& folder() const { return folder_.path(); }

 private:
  TemporaryFolder folder_;
  std::FILE* program_ = nullptr;
};

class LoopbackServer : public LoopbackProgram {
 public:
  enum class Certificate { none, unknown };

  explicit LoopbackServer(const std::string& address = "127.0.0.1",
                          Certificate certificate = Certificate::none);

  // The answers to a path, in their order; the last one stays. Without any it is a 404. "PATH FORM" is for
  // one form alone.
  void answer(const std::string& path, const LoopbackAnswer& answer) { answerInTurn(path, {answer}); }
  void answerInTurn(const std::string& path, const std::vector<LoopbackAnswer>& answers);

  std::wstring url(const std::wstring& path) const;

 private:
  std::wstring root_;  // "http://127.0.0.1:41234"
  std::map<std::string, std::string> answers_;
};

}  // namespace qiro::test
