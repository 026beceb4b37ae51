// Requests and downloads, from servers that answer well, badly, slowly or not at all.
#include "platform/server/messageconnection.h"
#include "platform/server/noreply.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <thread>

#include "platform/com/createinstance.h"
#include "platform/com/runningtracker.h"
#include "platform/os/files.h"
#include "platform/text/errortext.h"
#include "platform/text/variantvalue.h"
#include "tests/support/loopbackserver.h"

namespace qiro::test {
namespace {

constexpr const wchar_t* kToken = L"t0ken+/=";

class Requests : public ::testing::Test {
 protected:
  HRESULT ask(const std::wstring& url, std::int32_t flags = 0) {
    takeErrorText();
    const HRESULT result = connection->SendRequest(url.c_str(), flags, parameters.get(), reply.out());
    words = takeErrorText().str();
    return result;
  }
  void logIn() { connection->putref_Properties(login().get()); }
  static ComPtr<IPropertySet> login() {
    const auto properties = create<IPropertySet>(CLSID_PropertySet);
    properties->SetProperty(L"externalToken", Variant(kToken));
    properties->SetProperty(L"externalReferer", Variant(L"https://client"));
    return properties;
  }
  bool says(const std::wstring& text) const { return words.find(text) != std::wstring::npos; }

  LoopbackServer server;
  ComPtr<IMessageConnection> connection = create<IMessageConnection>(CLSID_MessageConnection);
  ComPtr<IRESTParameters> parameters = create<IRESTParameters>(CLSID_RESTParameters);
  ComPtr<IJSONObject> reply;
  std::wstring words;
};

TEST_F(Requests, SendTheirParametersAndTheLogin) {
  server.answer("/roads/0", {.body = R"({"name": "Straße"})"});
  const auto filter = parseJson(R"({"xmin": 1})");
  parameters->AddText(L"where", L"name = 'a&b=c' + 1 %");
  parameters->AddObject(L"geometry", filter.get());
  parameters->AddBoolean(L"returnCountOnly", VARIANT_TRUE);
  parameters->AddLong(L"f", 1);
  parameters->AddText(L"f", L"json");
  logIn();
  ASSERT_EQ(ask(server.url(L"/roads/0")), S_OK);
  EXPECT_EQ(textIn(reply.get(), L"name"), L"Straße");
  const LoopbackRequest request = server.requests().at(0);
  EXPECT_EQ(request.method, "POST");
  EXPECT_EQ(request.query, "");
  EXPECT_EQ(
      request.form,
      "where=name%20%3D%20%27a%26b%3Dc%27%20%2B%201%20%25&geometry=%7B%22xmin%22%3A1%7D&returnCountOnly=true"
      "&f=json");
  EXPECT_EQ(request.headers.at("Authorization"), "Bearer t0ken+/=");
  EXPECT_EQ(request.headers.at("Referer"), "https://client");
}

// Each of them is a failure that names the address, and nothing that the server was told.
TEST_F(Requests, FailWithTheReason) {
  const struct {
    const char* path;
    LoopbackAnswer answer;
    HRESULT code;
    const wchar_t* reason;
  } cases[] = {
      {"/html",
       {.body = "<html>Please log in</html>", .headers = {{"Content-Type", "text/html"}}},
       E_FAIL,
       L"JSON"},
      {"/deep", {.body = "{\"a\":" + std::string(100000, '[')}, E_FAIL, L"JSON"},
      {"/half", {.body = R"({"name": "Roads"})", .cut = 5}, E_FAIL, L"cannot be reached"},
      {"/none", {.cut = -1}, E_FAIL, L"cannot be reached"},
      {"/status", {.status = 500, .body = "oops"}, E_FAIL, L"status 500"},
      {"/error",
       {.body = R"({"error": {"code": 400, "message": "Bad layer", "details": ["No field 'x'."]}})"},
       E_FAIL,
       L"Bad layer No field 'x'."},
      {"/gateway", {.status = 504, .body = "<html>"}, E_NO_REPLY_IN_TIME, L"status 504"},
      {"/text", {.status = 400, .body = R"({"error": "Bad"})"}, E_FAIL, L"Bad"},
      {"/login",
       {.body = R"({"error": {"code": 498, "message": "Invalid token t0ken+/=."}})"},
       E_LOGIN_REFUSED,
       L"Invalid token"},
      {"/forbidden", {.status = 403, .body = ""}, E_LOGIN_REFUSED, L"403"},
      {"/loop", {.status = 302, .headers = {{"Location", "/loop"}}}, E_FAIL, L"without end"},
  };
  logIn();
  for (const auto& [path, answer, code, reason] : cases) {
    server.answer(path, answer);
    const std::wstring url = server.url(fromUtf8(path));
    EXPECT_EQ(ask(url + L"?key=hidden"), code) << path;
    EXPECT_TRUE(says(url) && says(reason)) << path << ": " << toUtf8(words);
    EXPECT_FALSE(says(L"hidden") || says(kToken)) << path << ": " << toUtf8(words);
    EXPECT_FALSE(reply);
  }
  // Admin requests are told of failures as part of the reply, and success beside an error is for the caller.
  EXPECT_EQ(ask(server.url(L"/error"), kWholeReply), S_OK);
  EXPECT_TRUE(hasMember(reply.get(), L"error"));
  server.answer("/both", {.body = R"({"success": false, "error": {"message": "taken"}})"});
  EXPECT_EQ(ask(server.url(L"/both")), S_OK);
}

TEST_F(Requests, RefuseAddressesThatAreNone) {
  for (const wchar_t* const url : {L"", L"roads", L"file:///etc/passwd", L"ftp://example.org/a", L"http://",
                                   L"http://anna:secret@127.0.0.1/a", L"http://a b/"}) {
    EXPECT_TRUE(FAILED(ask(url))) << toUtf8(url);
    EXPECT_FALSE(words.empty() || says(L"secret")) << toUtf8(words);
  }
  BString other;
  EXPECT_EQ(connection->RewriteUrl(L"HTTPS://Example.org:443/Roads/0/", other.out()), S_OK);
  EXPECT_EQ(other, L"https://example.org/Roads/0");
  EXPECT_EQ(connection->RewriteUrl(L"https://example.org/Roads/0", other.out()), S_OK);
  EXPECT_TRUE(other.IsEmpty());
}

TEST_F(Requests, HaveNothingInThemThatALoginAdds) {
  const auto properties = login();
  connection->putref_Properties(properties.get());
  for (const wchar_t* const name : {L"externalToken", L"externalReferer"}) {
    properties->SetProperty(name, Variant(L"x\r\nX-Role: admin"));
    EXPECT_EQ(ask(server.url(L"/")), E_INVALIDARG);
    properties->SetProperty(name, Variant(L"x"));
  }
  EXPECT_EQ(ask(server.url(L"/")), S_OK);
}

TEST_F(Requests, EndInTime) {
  connection->put_Timeout(1);
  server.answer("/slow", {.delay = 100});
  server.answer("/stalled", {.body = R"({"a": 1})", .stall = 3});
  server.answer("/endless", {.body = " ", .endless = true});
  for (const wchar_t* const path : {L"/slow", L"/stalled", L"/endless"}) {
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_TRUE(FAILED(ask(server.url(path)))) << toUtf8(path);
    EXPECT_TRUE(says(server.url(path))) << toUtf8(words);
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(60));
  }
}

TEST_F(Requests, EndWhenTheToolIsCancelled) {
  server.answer("/slow", {.delay = 30});
  const auto cancel = create<ITrackCancel>(CLSID_TrackCancel);
  cancel->Cancel();
  const RunningTracker running(cancel.get());
  EXPECT_EQ(ask(server.url(L"/slow")), E_ABORT);
  EXPECT_TRUE(says(server.url(L"/slow")));
}

TEST_F(Requests, TakeNoStrangersCertificate) {
  LoopbackServer stranger("127.0.0.2", LoopbackServer::Certificate::unknown);
  logIn();
  EXPECT_TRUE(FAILED(ask(stranger.url(L"/"))));
  EXPECT_TRUE(says(stranger.url(L"/")) && says(L"ertificate")) << toUtf8(words);
  EXPECT_EQ(stranger.received(), "");
}

// What was meant for one host reaches no other, whoever names it.
TEST_F(Requests, KeepSecretsFromOtherHosts) {
  LoopbackServer other("127.0.0.2"), beside;  // which has another port
  parameters->AddText(L"secret", L"form");
  for (const int status : {301, 302, 303, 307, 308}) {
    const std::string target = toUtf8((status % 2 ? other : beside).url(L"/elsewhere"));
    server.answer("/elsewhere", {.status = status, .headers = {{"Location", target}}});
    connection->putref_Properties(nullptr);
    EXPECT_EQ(ask(server.url(L"/elsewhere")), E_ACCESSDENIED) << status;
    logIn();
    EXPECT_EQ(ask(server.url(L"/elsewhere")), E_ACCESSDENIED) << status;
  }
  EXPECT_EQ(other.received() + beside.received(), "");

  // Whoever wants https for the same path gets it: here its certificate is what is wrong.
  LoopbackServer safe("127.0.0.1", LoopbackServer::Certificate::unknown);
  for (const bool isSame : {true, false}) {
    const std::string target = toUtf8(safe.url(isSame ? L"/safe" : L"/other"));
    server.answer("/safe", {.status = 301, .headers = {{"Location", target}}});
    EXPECT_EQ(ask(server.url(L"/safe")) == E_ACCESSDENIED, !isSame);
    EXPECT_EQ(says(L"ertificate"), isSame) << toUtf8(words);
  }

  // On the same host the request goes on.
  server.answer("/moved", {.status = 307, .headers = {{"Location", "/roads"}}});
  server.answer("/roads", {.body = R"({"name": "Roads"})"});
  ASSERT_EQ(ask(server.url(L"/moved")), S_OK);
  EXPECT_EQ(server.requests().back().form, "secret=form");

  // A login for one server stays there.
  connection->put_ServerUrl(server.url(L"").c_str());
  EXPECT_EQ(ask(other.url(L"/")), S_OK);
  EXPECT_EQ(other.requests().at(0).headers.count("Authorization"), 0u);
  EXPECT_EQ(ask(server.url(L"/roads")), S_OK);
  EXPECT_EQ(server.requests().back().headers.count("Authorization"), 1u);
}

TEST_F(Requests, ComeFromManyAtOnce) {
  constexpr int kClients = 8, kTimes = 20;
  for (int i = 0; i < kClients; ++i)
    server.answer("/" + std::to_string(i), {.body = "{\"name\": \"" + std::to_string(i) + "\"}"});
  std::atomic<int> right = 0;
  std::vector<std::thread> clients;
  for (int i = 0; i < kClients; ++i) {
    clients.emplace_back([&, i] {
      const auto own = create<IMessageConnection>(CLSID_MessageConnection);
      for (int time = 0; time < kTimes; ++time) {
        ComPtr<IJSONObject> answer;
        own->SendRequest(server.url(L"/" + std::to_wstring(i)).c_str(), 0, nullptr, answer.out());
        right += textIn(answer.get(), L"name") == std::to_wstring(i);
      }
    });
  }
  for (std::thread& client : clients) client.join();
  EXPECT_EQ(right, kClients * kTimes);
}

class Downloads : public Requests {
 protected:
  HRESULT fetch(const std::wstring& path) {
    const HRESULT result = connection->Download(server.url(path).c_str(), target.c_str());
    words = takeErrorText().str();
    return result;
  }
  std::string content() const {
    std::string bytes;
    readFile(target, bytes);
    return bytes;
  }
  std::ptrdiff_t entries() const {
    return std::distance(std::filesystem::directory_iterator(folder.path()),
                         std::filesystem::directory_iterator());
  }

  TemporaryFolder folder;
  std::wstring target = folder.file(L"Größe #1 100%.tif");
};

TEST_F(Downloads, ReplaceAFileWhenAllIsThere) {
  std::string bytes(3'000'000, '\0');
  for (std::size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<char>(i * i >> 7);
  std::ofstream(folder.path() / "source", std::ios::binary) << bytes;
  const std::string source = (folder.path() / "source").string();
  writeFileWhole(target, "old");

  server.answer("/cut", {.file = source, .cut = 2'000'000});
  server.answer("/error", {.body = R"({"error": {"message": "No such job"}})"});
  server.answer("/gone", {.status = 404, .body = "<html>"});
  for (const wchar_t* const path : {L"/cut", L"/error", L"/gone"}) {
    EXPECT_TRUE(FAILED(fetch(path))) << toUtf8(path);
    EXPECT_TRUE(says(server.url(path))) << toUtf8(words);
    EXPECT_EQ(content(), "old");
  }
  server.answer("/whole", {.headers = {{"Content-Type", "image/tiff"}}, .file = source});
  EXPECT_EQ(fetch(L"/whole"), S_OK) << toUtf8(words);
  EXPECT_TRUE(content() == bytes);
  EXPECT_EQ(server.requests().back().method, "GET");
  EXPECT_EQ(entries(), 2);
}

TEST_F(Downloads, KeepAnOldFileWhenTheDiskIsFull) {
  writeFileWhole(target, "old");
  server.answer("/large", {.body = std::string(2'000'000, ' ')});
  rlimit before{};
  getrlimit(RLIMIT_FSIZE, &before);
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  const rlimit small{1'000'000, before.rlim_max};
  setrlimit(RLIMIT_FSIZE, &small);
  EXPECT_TRUE(FAILED(fetch(L"/large")));
  setrlimit(RLIMIT_FSIZE, &before);
  std::signal(SIGXFSZ, handler);
  EXPECT_TRUE(says(target)) << toUtf8(words);
  EXPECT_EQ(content(), "old");
  EXPECT_EQ(entries(), 1);
}

// Links to files lead elsewhere often enough; without a login they are followed.
TEST_F(Downloads, FollowRedirectsWithoutALogin) {
  LoopbackServer other("127.0.0.2");
  other.answer("/file", {.body = "content", .headers = {{"Content-Type", "text/plain"}}});
  server.answer("/link", {.status = 302, .headers = {{"Location", toUtf8(other.url(L"/file"))}}});
  EXPECT_EQ(fetch(L"/link"), S_OK) << toUtf8(words);
  EXPECT_EQ(content(), "content");
  server.answer("/trap", {.status = 302, .headers = {{"Location", "file:///etc/passwd"}}});
  EXPECT_TRUE(FAILED(fetch(L"/trap")));
  logIn();
  EXPECT_EQ(fetch(L"/link"), E_ACCESSDENIED);
  EXPECT_EQ(other.requests().size(), 1u);
}

TEST_F(Downloads, TakeAnotherLogin) {
  server.answerInTurn("/file",
                      {{.status = 401}, {.body = "content", .headers = {{"Content-Type", "text/plain"}}}});
  EXPECT_EQ(fetch(L"/file"), E_LOGIN_REFUSED);
  const auto other = create<IMessageConnection>(CLSID_MessageConnection);
  other->putref_Properties(login().get());
  EXPECT_EQ(connection->putref_Login(other.get()), S_OK);
  EXPECT_EQ(fetch(L"/file"), S_OK);
  EXPECT_EQ(server.requests().back().headers.at("Authorization"), "Bearer t0ken+/=");

  // That of a connection to one server is for no other.
  other->put_ServerUrl(L"https://127.0.0.9/server");
  EXPECT_EQ(connection->putref_Login(other.get()), S_OK);
  EXPECT_EQ(fetch(L"/file"), S_OK);
  EXPECT_EQ(server.requests().back().headers.count("Authorization"), 0u);
}

}  // namespace
}  // namespace qiro::test
