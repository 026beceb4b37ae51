/*
 * Carries what a Python script asks over a C interface to the objects of the geoprocessor.
 * tovask_call() waits for its Turn, makes Variants of the arguments, calls the member by name and
 * makes a ScriptValue of the answer. Steps that run inside call() may throw: it turns that into
 * kScriptFailed and words. A ScriptValue owns its text and one reference to its object, until
 * tovask_drop() gives up both. What cursors lose without anybody hearing of it is gathered in one
 * shared record, which tovask_end_writer() empties when the script ends.
 */
#include "framework/scripting/scriptcalls.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <string>

#include "framework/environment/setvalues.h"
#include "framework/scripting/endingtracker.h"
#include "framework/scripting/python.h"
#include "framework/scripting/scriptmembers.h"
#include "framework/scripting/scriptturn.h"
#include "framework/scripting/unheardlosses.h"
#include "framework/utilities/givenlayers.h"
#include "framework/utilities/gputilities.h"
#include "platform/base/characters.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/runningtracker.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/messages.h"
#include "platform/gp/scripting.h"
#include "platform/gp/scriptobject.h"
#include "platform/gp/valuetext.h"
#include "platform/os/interrupt.h"
#include "platform/os/utf8.h"
#include "platform/text/errortext.h"
#include "platform/text/told.h"
#include "qiro/scripting/describedata.h"
#include "qiro/scripting/gpscriptbase.h"
#include "qiro/scripting/objectvalues.h"
#include "qiro/scripting/openrows.h"
#include "qiro/scripting/pipechannel.h"
#include "qiro/scripting/scripttoolquestions.h"
#include "qiro/support/dispatch.h"
#include "qiro/support/latebound.h"

namespace qiro {
namespace {

// One byte more than asked for holds the final zero, so that an empty text is still a valid
// pointer. It must come from malloc, as tovask_drop() calls free.
char* copyOfBytes(const void* bytes, std::size_t size) {
  auto* const copy = static_cast<char*>(std::malloc(size + 1));
  if (!copy) throw std::bad_alloc();
  std::memcpy(copy, bytes, size);
  copy[size] = '\0';
  return copy;
}
ScriptValue valueOf(std::wstring_view text) {
  const std::string bytes = toUtf8(text);
  ScriptValue value{};
  value.kind = kScriptText;
  value.text = copyOfBytes(bytes.data(), bytes.size());
  return value;
}

// The array is taken to begin at 0: a last index of 9 means ten bytes, and -1 an empty array. The
// length goes along in `integer`, as the bytes may contain zeros.
ScriptValue valueOfBytes(SAFEARRAY* array) {
  ScriptValue value{};
  void* bytes = nullptr;
  std::int32_t last = -1;
  check(SafeArrayGetUBound(array, 1, &last));
  check(SafeArrayAccessData(array, &bytes));
  value.kind = kScriptBytes;
  value.integer = last + 1;
  value.text = copyOfBytes(bytes, static_cast<std::size_t>(last + 1));
  SafeArrayUnaccessData(array);
  return value;
}

// Empty and missing values keep the kind of a zeroed ScriptValue, which is how the script gets
// nothing; so does an object that is null. Types without a branch of their own go as their text.
ScriptValue valueOf(const Variant& variant) {
  ScriptValue value{};
  if (variant.isEmpty() || variant.vt == VT_ERROR) return value;
  if (variant.vt == (VT_ARRAY | VT_UI1)) return valueOfBytes(variant.parray);
  if (variant.isObject() || variant.vt == VT_UNKNOWN || variant.vt == VT_DISPATCH) {
    if (!variant.object()) return value;
    value.kind = isListOfScript(variant.object()) ? kScriptList : kScriptObject;
    // The reference is handed over to the result, and tovask_drop() releases it.
    value.object = ComPtr<IUnknown>(variant.object()).detach();
  } else if (variant.vt == VT_BOOL) {
    value.kind = kScriptBool, value.integer = variant.boolean();
  } else if (variant.vt == VT_DATE) {
    value.kind = kScriptDate, value.number = variant.number();
  } else if (variant.vt == VT_R4 || variant.vt == VT_R8) {
    value.kind = kScriptNumber, value.number = variant.number();
  } else if (variant.isNumber()) {
    // A copy is converted, so the caller's value keeps its type.
    Variant whole(variant);
    check(whole.ChangeType(VT_I8));
    value.kind = kScriptInteger, value.integer = static_cast<const VARIANT&>(whole).llVal;
  } else {
    return valueOf(variant.text().view());
  }
  return value;
}

// What these answer other engines compare with "TRUE" and "FALSE". To Python, both texts are true.
constexpr struct {
  IID object;
  const wchar_t* member;
} kTruths[] = {{IGpDescribeGeometry::iid, L"IsMultipart"},
               {IGpDescribeIndex::iid, L"IsAscending"},
               {IGpDescribeIndex::iid, L"IsUnique"}};

// Both the name and the interface have to fit: the text "TRUE" from another object stays a text.
// The words are compared first, which spares most values the question for an interface.
void takeTruth(IUnknown* object, const String& member, Variant& value) {
  const String text = value.vt == VT_BSTR ? value.text() : String();
  if (text != L"TRUE" && text != L"FALSE") return;  // nearly all
  ComPtr<IUnknown> own;
  for (const auto& truth : kTruths)
    if (member.CompareNoCase(truth.member) == 0 &&
        SUCCEEDED(object->QueryInterface(truth.object, own.outVoid())))
      value = Variant(text == L"TRUE");
}

// An extent is a plain object, whose members other engines do not call by name. False for what it does not have.
bool takeSide(IEnvelope& extent, const String& member, Variant& value) {
  constexpr std::pair<const wchar_t*, HRESULT (IEnvelope::*)(double*)> kSides[] = {
      {L"XMin", &IEnvelope::get_XMin},
      {L"YMin", &IEnvelope::get_YMin},
      {L"XMax", &IEnvelope::get_XMax},
      {L"YMax", &IEnvelope::get_YMax}};
  // A side that cannot be read throws. False is kept for other names, with which the caller goes
  // on to its usual way.
  for (const auto& [name, get] : kSides)
    if (double side = 0; member.CompareNoCase(name) == 0)
      return check((extent.*get)(&side)), value = Variant(side), true;
  return false;
}

// Other engines hear of the end of a list by an empty text, which may also stand in it.
ScriptValue nextOf(IGpEnumList& texts) {
  BString text;
  // An empty text in the list comes back as kScriptText of length 0, and the end as a value
  // without a kind, so the two stay distinct.
  return texts.Next(text.out()) == S_OK ? valueOf(text.view()) : ScriptValue{};
}

Variant variantOf(const ScriptValue& value) {
  switch (value.kind) {
    case kScriptBool:
      return Variant(value.integer != 0);
    case kScriptInteger: {
      // Whole numbers go as 32 bits where they fit: 2147483647 does, and 2147483648 goes as VT_I8.
      if (value.integer == static_cast<std::int32_t>(value.integer))
        return Variant(static_cast<std::int32_t>(value.integer));
      Variant large;
      large.vt = VT_I8, large.llVal = value.integer;
      return large;
    }
    case kScriptNumber:
      return Variant(value.number);
    case kScriptText:
      return Variant(String(fromUtf8(value.text)));
    case kScriptDate:
      return Variant::date(value.number);
    case kScriptBytes:
      return Variant::bytes({value.text, static_cast<std::size_t>(value.integer)});
    case kScriptObject: {
      Variant object;
      answerDispatch(static_cast<IUnknown*>(value.object), &object);
      // An object that cannot be called by name leaves `object` empty, and is passed on as it is.
      return object.isEmpty() ? Variant(static_cast<IUnknown*>(value.object)) : object;
    }
    default:
      // Whatever has no kind of its own is a left-out argument. tovask_call() may turn it into
      // null later, if the member insists on a value.
      return Variant::missing();
  }
}

// What holds for the run of the tool is where the script begins.
void takeSettingsOfRun(GpScriptBase& script) {
  const auto asked = create<IUnknown>(CLSID_GPMessages);
  ComPtr<IGPEnvironmentManager> own;
  Variant answer;
  if (SUCCEEDED(script.GetOperationsChannel()->describe(asked.get(), scripttool::kSettings, answer.out())))
    if (const auto settings = query<IGPEnvironmentManager>(answer.object())) {
      check(script.GetGeoProcessor()->get_EnvironmentManager(own.out()));
      takeSetValues(settings.get(), own.get());
      check(takeFlags(settings.get(), own.get()));
      check(script.ResetEnvironments());
    }
  takeErrorText();  // the host of a script that is no tool does not know of settings
}

// Only its address is compared: by it, tovask_call() knows when to listen for Ctrl+C at once, and
// tovask_drop() when the last turn has come.
void* geoprocessorOfScript = nullptr;        // what tovask_start has answered
bool isProcessOfScript = false;              // and ends with it
UnheardLosses& losses = *new UnheardLosses;  // threads go on until the process is gone

// Python has chosen its code by then, and nothing that is raised in its `atexit` changes that; os._exit would leave out what
// others do at the end, and what was printed. The system takes the code of the last call, and goes on with what is left to do.
void failAtExit() {
  // A code other than 0 tells of a failure already, and stays as it is.
  const auto fail = [](int code, void*) {
    if (code == 0) std::exit(1);
  };
  ::on_exit(fail, nullptr);
}

// What Ctrl+C cancels while a script waits: tools may take long, cursors may have to wait for others who write, and Python
// hears of it when the call is done. A host is told of it (PipeChannel::awaitAnswer).
ComPtr<ITrackCancel> trackerOfScript() {
  ComPtr<ITrackCancel> cancel;
  const auto script = GpScriptBase::GetGpScriptBase();
  // With a host the result is null, and tovask_call() then makes no tracker of its own.
  if (!script->GetOperationsChannel()) script->GetTrackCancel(cancel.out());
  return cancel;
}

// One for each thread, so tovask_end_of_call() has to be called on the thread that made the call.
thread_local String endOfCall;

// After a failure these are the words that the object has thrown, and after a success those of the
// messages in its result.
String wordsOfEnd(HRESULT hr, const Variant& value, const LateBound& called) {
  if (FAILED(hr)) return called.thrown();
  const auto result = query<IGeoProcessorResult>(value.object());
  return told(query<IGPMessage>(told(result, &IGeoProcessorResult::get_Messages)),
              &IGPMessage::get_Description);
}

// Of a value that a list or a table will name: other layers may be called the same.
String ownTextOf(const ComPtr<IGPValue>& value) {
  // Without a host, the layers of this process know the name; with one, the host is asked. If it
  // answers anything but S_OK, the plain text has to do.
  const String text = textOf(value.get());
  PipeChannel* const host = GpScriptBase::GetGpScriptBase()->GetOperationsChannel();
  Variant answer;
  if (text.IsEmpty()) return text;
  if (!host) return GivenLayers::ofProcess().textFor(value, GivenLayers::Use::inList);
  return host->describe(value.get(), kTextOfValue, answer.out()) == S_OK ? answer.text() : text;
}

// The callers are C functions, through which no exception may pass. Steps return their own
// outcome, such as kScriptUnknown; whatever they throw becomes kScriptFailed with the error text.
// Once the turns are over the steps do not run at all, and the reason is the answer.
template <class Steps>
std::int32_t call(ScriptValue* result, Steps&& steps) noexcept {
  std::int32_t answered = kScriptDone;
  *result = {};
  if (const wchar_t* const why = Turn::whyOver())
    return *result = valueOf(std::wstring_view(why)), kScriptFailed;
  const HRESULT hr = answer([&] { answered = steps(); });
  if (SUCCEEDED(hr)) return answered;
  // Copying the words needs memory and may throw as well. The failure is then told without words.
  try {
    *result = valueOf(takeErrorText().view());
  } catch (...) {
    *result = {};
  }
  return kScriptFailed;
}

// Words that go to the script are noted as heard. A failure may come without text, hence the check
// for null.
std::int32_t tell(std::int32_t ended, const ScriptValue& why) {
  if (ended == kScriptFailed) losses.noteHeard(fromUtf8(why.text ? why.text : ""));
  return ended;
}

// Of objects that refuse without a word: what was asked of them.
String unexplained(const String& member, std::int32_t kind, const std::vector<Variant>& given) {
  // A call of 'Find' with the text a and an object gives "'Find' has nothing for 'a', an object,
  // or cannot be done here."
  if (kind != kScriptCall)
    return L"'" + member + (kind == kScriptPut ? L"' cannot be set so." : L"' has no value.");
  String values;
  for (const Variant& each : given)
    values +=
        (values.IsEmpty() ? L"" : L", ") + (each.object() ? String(L"an object") : L"'" + each.text() + L"'");
  return values.IsEmpty() ? L"'" + member + L"' needs values, or cannot be done here."
                          : L"'" + member + L"' has nothing for " + values + L", or cannot be done here.";
}

}  // namespace
}  // namespace qiro

using namespace qiro;

// A null program means that the process is not the script's own, so its exit code is left alone
// later. The pointer returned carries a reference that the caller has to give back; it is null if
// anything here fails.
void* tovask_start(const char* program) {
  const Turn turn;
  ComPtr<IDispatch> geoprocessor;
  isProcessOfScript = program != nullptr;
  const HRESULT hr = answer([&] {
    geoprocessor = create<IDispatch>(CLSID_GeoprocessorObject);
    const auto script = GpScriptBase::GetGpScriptBase();
    const std::wstring python = program ? fromUtf8(program) : std::wstring();
    setPythonOfProcess(python);
    if (PipeChannel* const host = script->GetOperationsChannel()) host->runsWith(python);
    if (geoprocessor && script->GetOperationsChannel()) takeSettingsOfRun(*script);
  });
  // Kept for the comparisons by address, and answered as the same pointer.
  return geoprocessorOfScript = SUCCEEDED(hr) ? query<IUnknown>(geoprocessor).detach() : nullptr;
}

// Besides done and failed there are two outcomes on which the script can act: kScriptIsMethod, if
// the name that was read has to be called, and kScriptUnknown, if there is no such name.
std::int32_t tovask_call(void* object, const char* name, std::int32_t kind, const ScriptValue* arguments,
                         std::int32_t count, ScriptValue* result) {
  const Turn turn;  // until it comes, a script that ends may let go of the object
  // Emptied first, so that a call that stops early does not answer with the words of the one
  // before.
  endOfCall = String();
  const std::int32_t ended = call(result, [&]() -> std::int32_t {
    // A reference of its own keeps the object alive until the call is over.
    const ComPtr<IUnknown> kept(static_cast<IUnknown*>(object));
    const auto cancel = trackerOfScript();
    std::optional<CancelOnInterrupt> interruptible;
    // May be asked many times, but begins to listen once. It is declared before the trackers that
    // use it, and so outlives them.
    const auto listen = [&] {
      if (!interruptible) interruptible.emplace(cancel.get());
      return false;
    };
    // A cursor is called for each row, and seldom waits for anybody: it listens when it asks whether it may go on.
    if (object == geoprocessorOfScript) listen();
    const auto heard = cancel ? make<EndingTracker>(cancel, listen) : nullptr;
    const RunningTracker waiting(heard.get());  // also where no tool runs: a server may be silent
    const auto dispatch = query<IDispatch>(kept);
    LateBound called(dispatch);
    std::vector<Variant> given;
    Variant value;
    for (std::int32_t i = 0; i < count; ++i) given.push_back(variantOf(arguments[i]));
    const std::wstring member = fromUtf8(name);
    // An extent that has no IDispatch would fail below, so its four sides are read here. Other
    // names go on and end as unknown or failed.
    if (const auto extent = dispatch ? nullptr : query<IEnvelope>(kept);
        extent && kind == kScriptGet && takeSide(*extent, member.c_str(), value))
      return *result = valueOf(value), kScriptDone;
    // AddError tells of another failure.
    if (kind == kScriptCall && !equalNoCase(member, L"AddError")) losses.refuse();
    // Caught before the call by name, which could not tell the end of the list from an empty text.
    if (const auto texts = query<IGpEnumList>(kept); texts && member == L"Next")
      return *result = nextOf(*texts), kScriptDone;
    // Setting uses the first argument alone; at() throws if there is none.
    HRESULT hr = kind == kScriptCall  ? called.call(member.c_str(), given, value)
                 : kind == kScriptPut ? called.put(member.c_str(), given.at(0))
                                      : called.get(member.c_str(), value);
    // Nothing leaves out what can be left out, and is a value of its own elsewhere: of a field.
    if (hr == DISP_E_PARAMNOTOPTIONAL) {
      // The member refused to go without a value, so the same request is made once more with null
      // in each place that was left out.
      std::ranges::replace_if(
          given, [](const Variant& each) { return each.vt == VT_ERROR; }, Variant::null());
      hr = kind == kScriptPut ? called.put(member.c_str(), given.at(0))
                              : called.call(member.c_str(), std::move(given), value);
    }
    // Noted before the returns below, so that failures leave their words too.
    endOfCall = wordsOfEnd(hr, value, called);
    if (hr == DISP_E_MEMBERNOTFOUND && kind == kScriptGet) return kScriptIsMethod;
    // A success may hide a wrong name: S_FALSE on reading leads to a check of the spelling. That
    // is why the test for success below looks at isUnknown as well.
    const bool isUnknown = hr == DISP_E_UNKNOWNNAME ||
                           (hr == S_FALSE && kind == kScriptGet && isMisspelled(kept.get(), member.c_str()));
    if (SUCCEEDED(hr) && kind == kScriptGet) takeTruth(kept.get(), member.c_str(), value);
    if (SUCCEEDED(hr) && !isUnknown) {
      *result = valueOf(value);
      // Of the geoprocessor every successful answer is noted, of other objects only calls, as
      // these may be writing rows.
      if (object == geoprocessorOfScript)
        losses.noteAnswer(member, value);
      else if (kind == kScriptCall)
        losses.noteRow(kept.get(), member);
      return kScriptDone;
    }
    // The object's own words come first; a sentence is made up only if it gave none.
    String words = called.thrown();
    if (words.IsEmpty())
      words = isUnknown ? String::formatted(L"There is no '%s' here.", String(member))
                        : unexplained(member, kind, given);
    *result = valueOf(words.view());
    return isUnknown ? kScriptUnknown : kScriptFailed;
  });
  return tell(ended, *result);
}

// Takes no Turn, since it reads nothing but the text that this thread has kept.
std::int32_t tovask_end_of_call(ScriptValue* result) {
  return call(result, [&] { return *result = valueOf(endOfCall.view()), kScriptDone; });
}

// Null stands for an unknown name as well as for turns that are over. Otherwise the caller owns
// the reference.
void* tovask_create(const char* className) {
  const Turn turn;
  CLSID classId{};
  const std::wstring name = fromUtf8(className);
  if (Turn::whyOver() || FAILED(CLSIDFromProgID(name.c_str(), &classId))) return nullptr;
  return create<IUnknown>(classId).detach();
}

// Answers the names in one text, each followed by a space. If the second of a, b and c is derived,
// the result is "a c ".
std::int32_t tovask_parameters(const char* toolName, ScriptValue* result) {
  const Turn turn;
  return call(result, [&] {
    ComPtr<IGPTool> tool;
    ComPtr<IArray> parameters;
    String names;
    check(GpScriptBase::GetGpScriptBase()->CheckMethod(fromUtf8(toolName).c_str(), tool.out()));
    check(tool->get_ParameterInfo(parameters.out()));
    for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
      // Set beforehand, so a parameter that does not tell its type is listed as well.
      qiroGPParameterType need = qiroGPParameterTypeRequired;
      BString name;
      parameter->get_ParameterType(&need), parameter->get_Name(name.out());
      if (need != qiroGPParameterTypeDerived) names += String(name.c_str()) + L" ";
    }
    return *result = valueOf(names.view()), kScriptDone;
  });
}

std::int32_t tovask_text(void* object, ScriptValue* result) {
  const Turn turn;
  return call(result, [&]() -> std::int32_t {
    const KeptError quiet;
    const String text = ownTextOf(valueOfObject(static_cast<IUnknown*>(object), nullptr));
    // Without a text the result stays empty, and kScriptUnknown lets the script choose words of
    // its own.
    return text.IsEmpty() ? kScriptUnknown : (*result = valueOf(text.view()), kScriptDone);
  });
}

std::int32_t tovask_members(ScriptValue* result) {
  String names;
  for (const members::Description& member : members::all())
    names += (names.IsEmpty() ? L"" : L" ") + String(member.name);
  return *result = valueOf(names.view()), kScriptDone;
}

// Looks among the described members first and among the tools after that, so a member hides a tool
// of the same name. A name without help is no failure: the result is done and empty.
std::int32_t tovask_help(const char* given, ScriptValue* result) {
  const Turn turn;
  const String name(fromUtf8(given));
  return call(result, [&] {
    for (const members::Description& member : members::all()) {
      if (name.CompareNoCase(member.name) != 0) continue;
      // A member that takes values is shown as its name with these in brackets, then an empty line
      // and its description.
      const String takes = member.takes ? String::formatted(L"(%s)", String(member.takes)) : String();
      return *result = valueOf((member.name + takes + L"\n\n" + member.words).view()), kScriptDone;
    }
    const auto script = GpScriptBase::GetGpScriptBase();
    ComPtr<IGPTool> tool;
    BString usage;
    if (script->GetGeoProcessor()->FindTool(name, tool.out()) == S_OK && tool)
      check(script->ToolUsage(tool.get(), usage.out()));
    takeErrorText();  // other names have no help
    return usage.IsEmpty() ? kScriptDone : (*result = valueOf(usage.view()), kScriptDone);
  });
}

std::int32_t tovask_source(ScriptValue* result) {
  const Turn turn;
  return call(result, [&]() -> std::int32_t {
    const auto script = GpScriptBase::GetGpScriptBase();
    const auto asked = create<IUnknown>(CLSID_GPMessages);
    Variant source;
    // Only a host can know the source, so without one there is nobody to ask.
    if (!script->GetOperationsChannel()) return kScriptUnknown;
    check(script->GetOperationsChannel()->describe(asked.get(), scripttool::kSource, source.out()));
    return *result = valueOf(source), kScriptDone;
  });
}

// Ends the object while it still exists, because dropping it could not tell of a failure. The
// reason is written last, since tovask_drop() empties the value. The caller then has to drop that
// reason in turn.
std::int32_t tovask_release(ScriptValue* value) {
  ScriptValue why{};
  const std::int32_t ended = value->object ? tovask_end(value->object, &why) : kScriptDone;
  tovask_drop(value);
  return *value = why, ended;
}

void tovask_drop(ScriptValue* value) {
  std::free(value->text);
  auto* const object = static_cast<IUnknown*>(value->object);
  *value = {};
  if (!object) return;
  const Turn turn;
  // Once the turns are over the object must not be touched, and its reference is left as it is.
  if (Turn::whyOver()) return;
  // The record has to forget the address before Release, after which it may belong to something
  // else.
  losses.drop(object);
  if (object == geoprocessorOfScript) Turn::last();
  object->Release();
}

std::int32_t tovask_end(void* object, ScriptValue* result) {
  const Turn turn;
  // Nothing can be ended any more, which is no failure for the script.
  if (Turn::hasNone()) return *result = {}, kScriptDone;
  const std::int32_t ended =
      call(result, [&] { return losses.end(static_cast<IUnknown*>(object)), kScriptDone; });
  return tell(ended, *result);
}

// Each call drops one thing at most and answers kScriptDone for it, so the script has to ask
// again. When nothing is left to drop, the answer is kScriptFailed with the words of what was
// lost, or kScriptUnknown if nothing was.
std::int32_t tovask_end_writer(ScriptValue* result) {
  const Turn turn;
  *result = {};
  if (Turn::hasNone()) return kScriptUnknown;
  Turn::last();
  if (losses.dropNext()) return kScriptDone;
  const String lost = losses.take();
  if (lost.IsEmpty()) return kScriptUnknown;
  // Words alone would leave the exit code at 0. In a process that is not the script's own, the
  // code is not for it to change.
  if (isProcessOfScript) failAtExit();
  return *result = valueOf(lost.view()), kScriptFailed;
}

bool tovask_before_fork(bool beginsProgram) { return Turn::awaitForFork(beginsProgram); }
