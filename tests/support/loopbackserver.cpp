/*
 * Runs a Python program beside the test and talks with it through files in the object's folder.
 * put leaves files there for the program, while start, received and requests read what the program
 * has written. LoopbackServer puts its first answers before it calls start, so they are there when
 * the program begins, and later calls of answerInTurn replace the file while it runs.
 */
#include "tests/support/loopbackserver.h"

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <stdexcept>
#include <thread>

#include "platform/json/json.h"
#include "platform/os/utf8.h"
#include "platform/text/bstring.h"
#include "platform/text/variantvalue.h"

namespace qiro::test {
namespace {

namespace fs = std::filesystem;

// A file that does not exist gives an empty text: start takes that for a failure, requests for an
// empty list.
std::string contentOf(const fs::path& path) {
  std::ostringstream content;
  content << std::ifstream(path, std::ios::binary).rdbuf();
  return std::move(content).str();
}

std::string quoted(const std::string& text) { return toUtf8(quotedJson(fromUtf8(text))); }

std::string textOf(const LoopbackAnswer& answer) {
  std::ostringstream text;
  text << "{\"status\":" << answer.status << ",\"body\":" << quoted(answer.body)
       << ",\"delay\":" << answer.delay << ",\"endless\":" << (answer.endless ? "true" : "false");
  if (answer.file) text << ",\"file\":" << quoted(*answer.file);
  // An optional member is written just when it is set, so a cut of 0 differs from no cut.
  if (answer.cut) text << ",\"cut\":" << *answer.cut;
  if (answer.stall) text << ",\"stall\":" << *answer.stall;
  text << ",\"headers\":{";
  const char* separator = "";
  for (const auto& [name, value] : answer.headers) {
    text << separator << quoted(name) << ":" << quoted(value);
    separator = ",";
  }
  text << "}}";
  return text.str();
}

std::map<std::string, std::string> headersOf(IJSONObject& headers) {
  std::map<std::string, std::string> result;
  std::int32_t count = 0;
  headers.get_Count(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    BString name;
    Variant value;
    headers.GetMember(i, name.out(), value.out());
    result[toUtf8(name.view())] = toUtf8(value.text().view());
  }
  return result;
}

}  // namespace

// pclose waits for the program to end. The folder is a member and goes after this body, so the
// program does not lose its files while it still runs.
LoopbackProgram::~LoopbackProgram() {
  if (program_) ::pclose(program_);
}

std::string LoopbackProgram::start(const std::string& script, const std::string& arguments) {
  const std::string place = folder().string();
  const std::string command =
      "exec python3 -B '" TEST_DATA "/../support/" + script + "' '" + place + "' " + arguments;
  program_ = ::popen(command.c_str(), "w");
  // 12000 rounds of 5 ms wait for at least 60 seconds before start gives up.
  for (int i = 0; i < 12000 && !fs::exists(place + "/port"); ++i)  // busy machines take their time
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  const std::string port = contentOf(place + "/port");
  if (port.empty()) throw std::runtime_error("The server of the tests does not start");
  return port;
}

void LoopbackProgram::put(const std::string& name, const std::string& text) {
  const fs::path place = folder() / name;
  // The stream is a temporary that closes at the end of this statement, so the new file is whole
  // before rename puts it in the old one's place in one step.
  std::ofstream(place.string() + ".new") << text;
  fs::rename(place.string() + ".new", place);
}

std::string LoopbackProgram::received() const { return contentOf(folder() / "received"); }

LoopbackServer::LoopbackServer(const std::string& address, Certificate certificate) {
  std::string arguments = address;
  if (certificate == Certificate::unknown) {
    const std::string file = (folder() / "certificate.pem").string();
    // The certificate is signed with its own key, so no issuer that a client knows vouches for it.
    // Key and certificate end up in one file, which the program gets as its last argument.
    const std::string make = "openssl req -x509 -newkey rsa:2048 -nodes -days 2 -subj /CN=" + address +
                             " -keyout '" + file + "' -out '" + file + ".public' 2>/dev/null && cat '" +
                             file + ".public' >> '" + file + "'";
    if (std::system(make.c_str()) != 0) throw std::runtime_error("openssl makes no certificate");
    arguments += " '" + file + "'";
  }
  // One answer with the defaults for the path /: status 200 and the body {}.
  answerInTurn("/", {{}});
  const std::string port = start("loopbackserver.py", arguments);
  root_ = fromUtf8((certificate == Certificate::none ? "http://" : "https://") + address + ":" + port);
}

void LoopbackServer::answerInTurn(const std::string& path, const std::vector<LoopbackAnswer>& answers) {
  std::string list;
  for (const LoopbackAnswer& answer : answers) list += (list.empty() ? "" : ",") + textOf(answer);
  // The new list replaces the path's old one, and the file is then written with the answers to all
  // paths.
  answers_[path] = "[" + list + "]";
  std::string all;
  for (const auto& [each, its] : answers_) all += (all.empty() ? "" : ",") + quoted(each) + ":" + its;
  put("answers.json", "{" + all + "}");
}

std::wstring LoopbackServer::url(const std::wstring& path) const { return root_ + path; }

std::vector<LoopbackRequest> LoopbackProgram::requests() const {
  std::vector<LoopbackRequest> result;
  std::istringstream lines(contentOf(folder() / "requests"));
  for (std::string line; std::getline(lines, line);) {
    const auto request = parseJson(line);
    const auto part = [&](const wchar_t* name) { return toUtf8(textIn(request.get(), name)); };
    result.push_back({part(L"host"), part(L"method"), part(L"path"), part(L"query"), part(L"form"),
                      headersOf(*objectIn(request.get(), L"headers"))});
  }
  return result;
}

}  // namespace qiro::test
