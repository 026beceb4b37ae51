// One script, run in its own process and behind a host: every answer, and the words of every failure, are
// written down and compared.
//
//   const std::string told = run([&](Session& s) { s.call(L"Exists", {L"points"}); });
#pragma once

#include <cstdlib>
#include <functional>
#include <set>
#include <thread>

#include "framework/scripting/scripthost.h"
#include "platform/gp/scripting.h"
#include "platform/gp/scriptobject.h"
#include "platform/os/files.h"
#include "platform/text/errortext.h"
#include "tests/scripting/script.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {

// Writes down what every call answers.
class Session {
 public:
  explicit Session(std::string folder) : folder_(std::move(folder)) {}

  Variant call(const wchar_t* name, std::vector<Variant> arguments = {}) {
    return callOf(gp, name, std::move(arguments));
  }
  void put(const wchar_t* name, const Variant& value) { putOf(gp, name, value); }

  // The same of an object that a call answered.
  Variant callOf(Script object, const wchar_t* name, std::vector<Variant> arguments = {}) {
    std::string line = narrow(name) + "(";
    for (const Variant& argument : arguments) line += shown(argument) + ", ";
    const HRESULT hr = object.tryCall(name, std::move(arguments));
    const Variant answer = SUCCEEDED(hr) ? object.answer() : Variant();
    write(line + ") = " + (SUCCEEDED(hr) ? shown(answer) : "! " + narrow(object.thrown().view())));
    return answer;
  }
  void putOf(Script object, const wchar_t* name, const Variant& value) {
    const HRESULT hr = object.tryPut(name, value);
    write(narrow(name) + " := " + shown(value) +
          (SUCCEEDED(hr) ? "" : " ! " + narrow(object.thrown().view())));
  }
  // A property of an object that a call answered.
  Variant get(const Variant& object, const wchar_t* name) {
    Script script(object);
    const HRESULT hr = script.tryGet(name);
    const Variant answer = SUCCEEDED(hr) ? script.answer() : Variant();
    write("  ." + narrow(name) + " = " +
          (SUCCEEDED(hr) ? shown(answer) : "! " + narrow(script.thrown().view())));
    return answer;
  }
  // A property of each object in a list.
  void list(const Variant& objects, const wchar_t* name) {
    Script script(objects);
    while (script && script.tryCall(L"Next") == S_OK && script.answer().isObject())
      get(script.answer(), name);
  }

  // What is in an answer, whatever it is: the texts of a list, the names of its objects or rows, a result.
  void contents(const Variant& answer) {
    Script object(answer);
    if (!object) return;
    if (FAILED(object.tryCall(L"Reset"))) return void(get(answer, L"ReturnValue"));
    const bool ofTexts = object.tryCall(L"Next") == S_OK && !object.answer().isObject();
    object.tryCall(L"Reset");
    ofTexts ? texts(answer) : list(answer, L"Name");
  }

  // A list of texts in one line; the order of entries in folders is nobody's.
  void texts(const Variant& list) {
    std::set<std::string> found;
    Script script(list);
    while (script && script.tryCall(L"Next") == S_OK && !script.answer().text().IsEmpty())
      found.insert(narrow(script.answer().text().view()));
    std::string line = " ";
    for (const std::string& text : found) line += " " + text;
    write(line);
  }

  // What a call answered that is none of a script's, and its words if it failed.
  void note(const wchar_t* what, HRESULT hr, const Variant& answer = {}) {
    const String words = takeErrorText();
    write(narrow(what) + ": " + (SUCCEEDED(hr) ? shown(answer) : "! " + narrow(words.view())));
  }

  Script gp{create<IDispatch>(CLSID_GeoprocessorObject)};
  std::vector<std::string> lines;

 private:
  static std::string shown(const Variant& value) {
    if (value.isObject()) return "an object";
    return std::to_string(value.vt) + ":" + narrow(value.text().view());
  }
  // Folders, times and the numbers of new rows are not the script's.
  void write(std::string line) {
    for (std::size_t at; (at = line.find(folder_)) != line.npos;) line.replace(at, folder_.size(), "DATA");
    if (const std::size_t at = line.find(" after "); at != line.npos) line.replace(at, 11, " after");
    if (const std::size_t at = line.find("The row "); at != line.npos) line.erase(at + 8, 1);
    lines.push_back(std::move(line));
  }

  std::string folder_;
};

class BothWays : public Geodatabase {
 protected:
  std::wstring at(const wchar_t* name) const { return folder.file(name); }

  // The lines of the script in its own process, after they were compared with those behind a host.
  std::string run(const std::function<void(Session&)>& script) {
    std::vector<std::string> alone, hosted;
    // On a thread of its own: with its end, the names that it has chosen are free again for the host.
    std::thread([&] {
      Session session(folder.path().string());
      script(session);
      alone = session.lines;
    }).join();
    {
      const ScriptServer server(at(L"pipe"), nullptr);
      setenv("GP_PIPE_NAME", toUtf8(at(L"pipe")).c_str(), 1);
      setenv("GP_PROXY_OPS", "TRUE", 1);
      Session session(folder.path().string());
      unsetenv("GP_PIPE_NAME");
      unsetenv("GP_PROXY_OPS");
      script(session);
      hosted = session.lines;
    }
    EXPECT_EQ(alone.size(), hosted.size());
    std::string all;
    for (std::size_t i = 0; i < alone.size(); ++i) {
      EXPECT_EQ(alone[i], i < hosted.size() ? hosted[i] : "");
      all += alone[i] + "\n";
    }
    return all;
  }
};

#define EXPECT_HAS(text, part) EXPECT_NE((text).find(part), std::string::npos) << (text)

}  // namespace qiro::test
