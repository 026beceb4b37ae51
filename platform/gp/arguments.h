// The arguments of a call go into the parameters of a tool, one after the other. Derived parameters take
// none. Scripts and programs bind through here, so that a tool gets the same from both.
//
//   bindArguments(parameters, given, [&](const Argument& argument, ComPtr<IGPValue>& value) {
//     if (isLeftOut(argument.given)) return S_FALSE;
//     return convert(argument.given, argument.parameter.get(), value);
//   });
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "platform/gp/parameter.h"
#include "platform/text/variantvalue.h"

namespace qiro {

struct Argument {
  std::int32_t position;  // of its parameter
  ComPtr<IGPParameter> parameter;
  Variant given;  // never by reference
};

// No value, an empty text and "#" leave a parameter as it is.
bool isLeftOut(const Variant& given);

// The words of a command line such as "Copy roads.shp 'my roads.shp'": the tool's name, then its arguments.
bool splitCommand(const wchar_t* command, String& tool, std::vector<Variant>& arguments);

// How many arguments the parameters take.
std::int32_t argumentCountOf(IArray* parameters);
// Each argument with its parameter; arguments beyond the last parameter are left over.
std::vector<Argument> pairArguments(IArray* parameters, std::span<const Variant> given);

// Finds the value of an argument; `value` comes as the one that the parameter has. S_FALSE when nothing was
// given; a failure ends the binding.
using ValueOfArgument = std::function<HRESULT(const Argument& argument, ComPtr<IGPValue>& value)>;

// Those that were given a value are altered, and none has been validated.
HRESULT bindArguments(IArray* parameters, std::span<const Variant> given, const ValueOfArgument& valueOf);

}  // namespace qiro
