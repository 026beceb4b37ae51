// Functions that a script calls in its host. What travels, and in which order, follows from their parameters:
// objects, texts and values go there; what the function answers through comes back.
//
//   askHost(channel, PipeOperation::exists, &ScriptWork::exists, value);      // the script
//   answerScript(channel, work, &ScriptWork::exists);                         // the host, after the number
//
// Open data travels as its name, settings with all that their parents say. Where a function answers S_FALSE, or
// fails with words, the script is told the same.
#pragma once

#include <tuple>

#include "platform/geodatabase/workspace.h"
#include "platform/gp/environment.h"
#include "platform/text/stringarray.h"
#include "platform/text/variantvalue.h"
#include "qiro/scripting/objectvalues.h"
#include "qiro/scripting/pipechannel.h"

namespace qiro {

// All settings that hold, in one manager: parents stay behind.
ComPtr<IGPEnvironmentManager> travellingSettings(IGPEnvironmentManager* settings);

namespace pipe {

// One parameter on its way. `get` is what the function takes, `hand` gives an answer to the caller.
template <class P>
struct Parameter;

template <>
struct Parameter<const wchar_t*> {
  static constexpr bool isAnswer = false;
  BString held;
  void set(const wchar_t* text) { held = BString(text ? text : L""); }
  const wchar_t* get() const { return held; }
  HRESULT write(PipeChannel& channel) const { return channel.add(held.c_str()); }
  HRESULT read(PipeChannel& channel) { return channel.take(held); }
};

// Scripts that know less leave out the last ones.
template <>
struct Parameter<const VARIANT&> {
  static constexpr bool isAnswer = false;
  Variant held;
  void set(const VARIANT& value) { held = value; }
  const VARIANT& get() const { return held; }
  HRESULT write(PipeChannel& channel) const { return channel.add(held); }
  HRESULT read(PipeChannel& channel) { return channel.take(held.out()), S_OK; }
};

template <class T>
struct Parameter<T*> {
  static constexpr bool isAnswer = false;
  ComPtr<T> held;
  void set(T* object) { held = object; }
  T* get() const { return held.get(); }
  HRESULT write(PipeChannel& channel) const {
    if constexpr (std::is_same_v<T, IGPEnvironmentManager>)
      return channel.add(travellingSettings(held.get()).get());
    else
      return channel.add(held ? travellingForm(held.get()).get() : nullptr);
  }
  HRESULT read(PipeChannel& channel) {
    ComPtr<IUnknown> object;
    RETURN_IF_FAILED(channel.takeAny(object));
    held = query<T>(object);
    return held || !object ? S_OK : E_NOINTERFACE;
  }
};

template <class T>
struct Parameter<T**> {
  static constexpr bool isAnswer = true;
  ComPtr<T> held;
  void hand(T** object) const { held.copyTo(object); }
  T** get() { return held.out(); }
  HRESULT write(PipeChannel& channel) const {
    return channel.add(held ? travellingForm(query<IUnknown>(held).get()).get() : nullptr);
  }
  HRESULT read(PipeChannel& channel) {
    ComPtr<IUnknown> object;
    RETURN_IF_FAILED(channel.takeAny(object));
    const auto name = std::is_same_v<T, IUnknown> ? query<IName>(object) : nullptr;
    if (name) RETURN_IF_FAILED(name->Open(object.out()));
    held = query<T>(object);
    return held || !object ? S_OK : E_NOINTERFACE;
  }
};

template <>
struct Parameter<String&> {
  static constexpr bool isAnswer = true;
  String held;
  void hand(String& text) const { text = held; }
  String& get() { return held; }
  HRESULT write(PipeChannel& channel) const { return channel.add(held.c_str()); }
  HRESULT read(PipeChannel& channel) {
    BString text;
    RETURN_IF_FAILED(channel.take(text));
    return held = text.c_str(), S_OK;
  }
};

// One text after the other; an empty one ends them.
template <>
struct Parameter<StringArray&> {
  static constexpr bool isAnswer = true;
  StringArray held;
  void hand(StringArray& texts) const { texts = held; }
  StringArray& get() { return held; }
  HRESULT write(PipeChannel& channel) const {
    for (const String& text : held) RETURN_IF_FAILED(channel.add(text.c_str()));
    return channel.add(L"");
  }
  HRESULT read(PipeChannel& channel) {
    for (BString text;;) {
      RETURN_IF_FAILED(channel.take(text));
      if (text.IsEmpty()) return S_OK;
      held.Add(text.c_str());
    }
  }
};

// Does a step for the parameters of one kind, until one fails.
template <bool kAnswers, class Step, class... P>
HRESULT forEach(std::tuple<Parameter<P>...>& parameters, Step step) {
  HRESULT hr = S_OK;
  const auto one = [&](auto& parameter) {
    if constexpr (std::remove_reference_t<decltype(parameter)>::isAnswer == kAnswers)
      if (SUCCEEDED(hr)) hr = step(parameter);
  };
  std::apply([&](auto&... each) { (one(each), ...); }, parameters);
  return hr;
}

template <class P>
void set(Parameter<P>& parameter, std::type_identity_t<P> given) {
  if constexpr (!Parameter<P>::isAnswer) parameter.set(given);
}
template <class P>
void hand(const Parameter<P>& parameter, std::type_identity_t<P> out) {
  if constexpr (Parameter<P>::isAnswer) parameter.hand(out);
}

}  // namespace pipe

template <class Owner, class... P>
HRESULT askHost(PipeChannel& channel, PipeOperation operation, HRESULT (Owner::*)(P...),
                std::type_identity_t<P>... arguments) {
  std::tuple<pipe::Parameter<P>...> parameters;
  std::apply([&](auto&... each) { (pipe::set<P>(each, arguments), ...); }, parameters);
  channel.clear();
  RETURN_IF_FAILED(pipe::forEach<false>(parameters, [&](auto& each) { return each.write(channel); }));
  channel.ask(operation);
  const HRESULT answered = channel.readResult();
  if (FAILED(answered) || !(pipe::Parameter<P>::isAnswer || ...)) return answered;
  RETURN_IF_FAILED(channel.readBlob());
  RETURN_IF_FAILED(pipe::forEach<true>(parameters, [&](auto& each) { return each.read(channel); }));
  std::apply([&](auto&... each) { (pipe::hand<P>(each, arguments), ...); }, parameters);
  return answered;
}

// `work` calls the function. False when the script is gone.
template <class Work, class Owner, class... P>
bool answerScript(PipeChannel& channel, Work& work, HRESULT (Owner::*function)(P...)) {
  enum Status : std::uint32_t { kFailed = 0, kDone = 1, kNothing = 2 };
  std::tuple<pipe::Parameter<P>...> parameters;
  if (FAILED(channel.readBlob())) return false;
  HRESULT hr = pipe::forEach<false>(parameters, [&](auto& each) { return each.read(channel); });
  if (SUCCEEDED(hr))
    hr = std::apply([&](auto&... each) { return work.call(function, each.get()...); }, parameters);
  channel.clear();
  const HRESULT written = pipe::forEach<true>(parameters, [&](auto& each) { return each.write(channel); });
  if (FAILED(hr) || FAILED(written)) return channel.writeWord(kFailed);
  return channel.writeWord(hr == S_OK ? kDone : kNothing) &&
         (!(pipe::Parameter<P>::isAnswer || ...) || channel.writeBlob());
}

}  // namespace qiro
