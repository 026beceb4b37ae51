// The geoprocessor for programs that call plain functions, as Python's module "tovask" does (python/tovask).
// Threads take turns (scriptturn.h). Texts are UTF-8. Everything that is handed out belongs to the caller, who gives it back with
// tovask_release.
#pragma once

#include <cstdint>

extern "C" {

enum ScriptValueKind : std::int32_t {
  kScriptNothing = 0,
  kScriptBool = 1,     // integer
  kScriptInteger = 2,  // integer
  kScriptNumber = 3,   // number
  kScriptText = 4,     // text
  kScriptDate = 5,     // number: days since 1899-12-30
  kScriptObject = 6,   // object
  kScriptBytes = 7,    // text, integer: their number
  kScriptList = 8,     // object, whose items Next hands out
};

struct ScriptValue {
  std::int32_t kind;
  std::int64_t integer;
  double number;
  char* text;
  void* object;
};

// The geoprocessor. A script that is a tool's begins with the settings of the tool's run. Null when there is
// none. `program` is the Python that runs the script, which then runs its tools in Python, too; null for another program
// with a Python in it.
void* tovask_start(const char* program);

// How a member is meant. A method that is asked for as a property is not called: the answer is
// kScriptIsMethod.
enum ScriptCallKind : std::int32_t { kScriptCall = 1, kScriptGet = 2, kScriptPut = 3 };
enum ScriptCallResult : std::int32_t {
  kScriptDone = 0,
  kScriptIsMethod = 1,
  kScriptUnknown = 2,
  kScriptFailed = 3
};
// After a failure `result` is a text that says why.
std::int32_t tovask_call(void* object, const char* name, std::int32_t kind, const ScriptValue* arguments,
                         std::int32_t count, ScriptValue* result);
// How this thread's last call has ended: the messages of its tool, or why it has failed. Empty for all else. For who was
// interrupted before he could take the answer.
std::int32_t tovask_end_of_call(ScriptValue* result);

// A new object of a class by its name: "qiroGeoprocessing.ValueTable". Null when there is none.
void* tovask_create(const char* className);

// The names of what a tool takes, in the order of its arguments, each with a space behind it.
std::int32_t tovask_parameters(const char* tool, ScriptValue* result);

// The text that stands for an object among others in a list; kScriptUnknown when there is none.
std::int32_t tovask_text(void* object, ScriptValue* result);

// The names of the members, with spaces between.
std::int32_t tovask_members(ScriptValue* result);

// What a member or tool is for and what it takes; nothing for other names.
std::int32_t tovask_help(const char* name, ScriptValue* result);

// The text of the script that runs, when it has no file of its own.
std::int32_t tovask_source(ScriptValue* result);

// Releasing a cursor's rows ends the cursor: kScriptFailed with the words in `value` when it could not keep
// what was written.
std::int32_t tovask_release(ScriptValue* value);
// The same for who can do nothing about it: the words go to the standard error stream, and the next call of a method fails with
// them, or tovask_end_writer, if rows were written and their data is still there. Dropping it again does nothing.
void tovask_drop(ScriptValue* value);
// Only ends the cursor, with the words in `result`. Other threads may still hold the rows: they find no more.
std::int32_t tovask_end(void* object, ScriptValue* result);
// The script ends on this thread: ends one of its cursors that write, as tovask_drop does. Again until it is kScriptUnknown:
// then none is left, and geodatabases are whole. What was lost and nobody has heard comes as one failure behind the last
// cursor, and Python ends with 1 in place of 0.
std::int32_t tovask_end_writer(ScriptValue* result);

// On the thread that is about to fork this process, and does: for a program that begins in its place, or to go on.
// Again until it is true, unless the thread has no time.
bool tovask_before_fork(bool beginsProgram);
}
