/*
 * Has Python scripts read, written and changed by a python3 process that runs alongside and is
 * kept for later questions. Each function here that needs it builds a JSON question whose "do"
 * names the job, sends it through ask, and takes the member "answer" from the reply. All questions
 * go through one shared PythonReader, which starts the process at the first of them and again when
 * it has stopped. An "error" in a reply becomes a thrown Failure that names the script, so callers
 * need not look for it.
 */
#include "framework/scripting/scriptreader.h"

#include <memory>
#include <mutex>

#include "framework/scripting/python.h"
#include "framework/scripting/scripttoolrun.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/datafiles/dataformats.h"
#include "platform/os/childtalk.h"
#include "platform/os/files.h"
#include "platform/os/process.h"
#include "platform/text/addresssecrets.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

// The exit code of env when it cannot find the program that it is to run.
constexpr DWORD kNotFound = 127;

// Its answers are kept there, so that a script is read once in a session.
class PythonReader {
 public:
  static PythonReader& shared() {
    // Never deleted, so that it can still be used while static objects are destroyed at exit.
    static auto* const reader = new PythonReader;  // the other process ends with this one
    return *reader;
  }
  std::string ask(const std::string& question) {
    // Held until the answer is there: there is one process for all threads, and a second question
    // in between could get the answer to the first.
    const std::lock_guard lock(mutex_);
    std::string answer;
    // A new process is started if there is none, if this process was forked from the one that
    // started it, or if the talk fails. The question is then asked once more, so it may arrive
    // twice: every job has to bear being repeated.
    if (!talk_ || owner_ != GetCurrentProcessId() || !talk_->ask(question, answer)) {
      start();
      if (!talk_->ask(question, answer)) {
        // Must be read before the talk is let go. After the reset the next question begins with a
        // new process.
        const DWORD code = talk_->exitCode();
        talk_.reset();
        throw Failure{E_FAIL, code == kNotFound ? L"it needs python3, which is not installed here."
                                                : L"python3 stopped while it read the script."};
      }
    }
    return answer;
  }

 private:
  // Nothing of the user's is loaded with it.
  void start() {
    // env takes NAME=value before the program and sets it for that program alone, which is how the
    // names get there. With -I and -S python leaves out the user's paths and site packages, and
    // with -B it writes no bytecode files.
    talk_ = std::make_unique<ChildTalk>(
        L"/usr/bin/env", std::vector<std::wstring>{namesForScriptReader(), pythonProgram(), L"-I", L"-S",
                                                   L"-B", pythonFolder().str() + L"/scriptparser"});
    // A forked process has a copy of talk_ too; the differing process id is what tells ask not to
    // use it.
    owner_ = GetCurrentProcessId();
  }

  std::mutex mutex_;
  std::unique_ptr<ChildTalk> talk_;
  DWORD owner_ = 0;
};

ComPtr<IJSONObject> request(const wchar_t* what) {
  const auto question = create<IJSONObject>(CLSID_JSONObject);
  if (!question) throw E_FAIL;
  check(question->AddText(L"do", what));
  return question;
}

// Returns the whole reply, or throws. `script` is used only for the words of a failure.
ComPtr<IJSONObject> ask(IJSONObject& question, const String& script) {
  const auto refuse = [&](const std::wstring& reason) {
    throw Failure{E_FAIL, L"The script '" + script.str() + L"' cannot be used: " + reason};
  };
  std::string line;
  try {
    line = PythonReader::shared().ask(jsonText(question));
  } catch (const Failure& failure) {
    // Repeated with the name of the script in front, which is why the reasons in PythonReader
    // begin with a small letter.
    refuse(failure.words);
  }
  const auto answer = parseJson(line);
  std::int32_t place = 0;
  VARIANT_BOOL found = VARIANT_FALSE;
  if (!hasMember(answer.get(), L"error")) return answer;
  check(answer->GetLong(L"line", &place, &found));
  refuse((place ? String::formatted(L"line %d: ", place).str() : std::wstring()) +
         textIn(answer.get(), L"error") + L".");
  // Not reached, as refuse throws.
  return nullptr;
}

}  // namespace

std::wstring namesForScriptReader() {
  std::wstring databases, connections, secrets, others;
  const auto add = [](std::wstring& list, std::wstring_view name) {
    // Quoted as JSON, since the lists become part of a JSON object: a and b give "a", "b".
    list += (list.empty() ? L"" : L", ") + quotedJson(name);
  };
  for (const DataFormat& format : dataFormats()) {
    if (format.holdsSeveral) add(databases, format.ending);
    // No "else": a format that holds several and is a connection too stands in both lists.
    if (format.kind == DataFormatKind::connection) add(connections, format.ending);
  }
  for (const std::wstring_view name : secretNames().secrets) add(secrets, name);
  for (const std::wstring_view name : secretNames().others) add(others, name);
  return L"QIRO_NAMES={\"databases\": [" + databases + L"], \"connections\": [" + connections +
         L"], \"secrets\": [" + secrets + L"], \"noSecrets\": [" + others + L"]}";
}

ScriptSource scriptSource(const String& name, const String& source) {
  // A line break makes it text. "/data/a.py" counts as a file even if there is none, so that the
  // reader is asked for that path; "a.py" does so only if it exists, and is otherwise taken as a
  // line of script.
  const bool isFile = source.Find(L'\n') < 0 && (source.StartsWith(L"/") || FileExists(source.view()));
  return {name, source, !isFile};
}

ReadScript readFindings(const ScriptSource& script) {
  const auto question = request(L"parse");
  check(question->AddText(L"name", script.name));
  check(question->AddText(L"source", script.source));
  check(question->AddBoolean(L"isText", toVariantBool(script.isText)));
  const auto said = objectIn(ask(*question, script.name).get(), L"answer");
  // Only for a file is the text taken from the reply; a script given as text is returned
  // unchanged.
  return {script.isText ? script.source : textIn(said.get(), L"text"), arrayIn(said.get(), L"findings")};
}

String readScript(const String& path) {
  const auto question = request(L"read");
  check(question->AddText(L"path", path));
  return textIn(ask(*question, path).get(), L"answer");
}

void writeScript(const String& path, const String& text, const String& like) {
  const auto question = request(L"write");
  check(question->AddText(L"path", path));
  check(question->AddText(L"text", text));
  check(question->AddText(L"like", like));
  // The reply holds nothing that is needed, but a failure to write is thrown from here.
  ask(*question, path);
}

String rebuildScript(const String& text, IJSONArray& findings) {
  const auto question = request(L"rebuild");
  check(question->AddText(L"text", text));
  check(question->AddArray(L"findings", &findings));
  return textIn(ask(*question, L"").get(), L"answer");
}

ComPtr<IJSONObject> readProgram(const String& path, const wchar_t* text, const String& home,
                                VARIANT_BOOL anywhere, IJSONObject* stays) {
  const auto question = request(L"program");
  check(question->AddText(L"name", path));
  // Null leaves the member out, while an empty text is still sent: the two are different
  // questions.
  if (text) check(question->AddText(L"text", text));
  check(question->AddText(L"home", home));
  check(question->AddBoolean(L"anywhere", anywhere));
  if (stays) check(question->AddObject(L"stays", stays));
  return objectIn(ask(*question, path).get(), L"answer");
}

ComPtr<IJSONObject> moveScript(const String& text, IJSONObject& places, const String& home) {
  const auto question = request(L"moved");
  check(question->AddText(L"text", text));
  check(question->AddObject(L"places", &places));
  check(question->AddText(L"home", home));
  return objectIn(ask(*question, L"").get(), L"answer");
}

ComPtr<IJSONObject> placesOfScript(const String& path) {
  const auto question = request(L"places");
  check(question->AddText(L"path", path));
  return objectIn(ask(*question, path).get(), L"answer");
}

ComPtr<IJSONObject> readPythonToolbox(const String& path) {
  const auto question = request(L"toolbox");
  check(question->AddText(L"path", path));
  return objectIn(ask(*question, path).get(), L"answer");
}

// Plain letters only: any encoding of a script has them.
String pythonLiteral(const String& text) {
  std::wstring literal = L"'";
  for (const wchar_t c : text.str()) {
    const auto code = static_cast<std::uint32_t>(c);
    // The quote and the backslash would end or change the literal: it's becomes 'it\'s'.
    if (c == L'\'' || c == L'\\') {
      literal += L'\\', literal += c;
    } else if (code >= 0x20 && code < 0x7F) {
      literal += c;
    } else {
      literal += String::formatted(code > 0xFFFF ? L"\\U%08x" : L"\\u%04x", code).str();
    }
  }
  return literal + L"'";
}

}  // namespace qiro
