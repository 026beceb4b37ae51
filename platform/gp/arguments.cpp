/*
 * Fits the arguments of a call to a tool's parameters by position. pairArguments walks both lists
 * and passes over parameters that take none. bindArguments asks the caller's function for the
 * value of each pair, puts it into the parameter and sets its state. splitCommand gets such
 * arguments from a command line.
 */
#include "platform/gp/arguments.h"

#include "platform/com/createinstance.h"
#include "platform/text/texttools.h"

namespace qiro {
namespace {

// A parameter that is null or fails to tell its type takes no argument. Counting and pairing both
// go by this, so they agree.
bool takesArgument(IGPParameter* parameter) {
  qiroGPParameterType type = qiroGPParameterTypeRequired;
  return parameter && SUCCEEDED(parameter->get_ParameterType(&type)) && type != qiroGPParameterTypeDerived;
}

void setState(IGPParameter* parameter, bool altered) {
  const auto edit = query<IGPParameterEdit>(parameter);
  if (!edit) return;
  edit->put_HasBeenValidated(VARIANT_FALSE);
  edit->put_Altered(altered ? VARIANT_TRUE : VARIANT_FALSE);
}

}  // namespace

bool isLeftOut(const Variant& given) {
  // Automation passes an optional argument that was left out as VT_ERROR.
  if (!given.isText()) return given.isEmpty() || given.vt == VT_ERROR;
  const String text = given.text();
  return text.IsEmpty() || text == L"#";
}

bool splitCommand(const wchar_t* command, String& tool, std::vector<Variant>& arguments) {
  const auto words = create<ITextTokenizer>(CLSID_TextUtility);
  BString word;
  if (!words || FAILED(words->Start(command, L";")) || words->NextCell(word.out()) != S_OK) return false;
  tool = word.c_str();
  while (words->NextCell(word.out()) == S_OK) arguments.emplace_back(word);
  return true;
}

std::int32_t argumentCountOf(IArray* parameters) {
  std::int32_t count = 0;
  for (const auto& parameter : elementsOf<IGPParameter>(parameters))
    count += takesArgument(parameter.get()) ? 1 : 0;
  return count;
}

std::vector<Argument> pairArguments(IArray* parameters, std::span<const Variant> given) {
  std::vector<Argument> pairs;
  for (std::int32_t p = 0; p < countOf(parameters) && pairs.size() < given.size(); ++p) {
    auto parameter = elementAt<IGPParameter>(parameters, p);
    if (!takesArgument(parameter.get())) continue;
    Variant value;
    // The number of pairs so far is also the index of the next argument: when the second of three
    // parameters is derived, two arguments go to positions 0 and 2.
    VariantCopyInd(value.out(), &given[pairs.size()]);
    pairs.push_back({p, std::move(parameter), std::move(value)});
  }
  return pairs;
}

HRESULT bindArguments(IArray* parameters, std::span<const Variant> given, const ValueOfArgument& valueOf) {
  std::int32_t next = 0;
  for (const Argument& argument : pairArguments(parameters, given)) {
    ComPtr<IGPValue> value;
    argument.parameter->get_Value(value.out());
    const HRESULT hr = valueOf(argument, value);
    // A failure stops here, with the parameters before this one already changed.
    RETURN_IF_FAILED(hr);
    RETURN_IF_FAILED(query<IGPParameterEdit>(argument.parameter)->putref_Value(value.get()));
    // S_FALSE is no failure, so the value is still put in, but the parameter counts as not
    // altered.
    setState(argument.parameter.get(), hr == S_OK);
    next = argument.position + 1;
  }
  for (; next < countOf(parameters); ++next) setState(elementAt<IGPParameter>(parameters, next).get(), false);
  return S_OK;
}

}  // namespace qiro
