// Parameters, written in one line each.
//
//   return parameters({{L"in_features", L"Input Features", L"GPFeatureLayer"},
//                      {L"where", L"Expression", L"GPSQLExpression", kOptional, L"in_features"},
//                      {L"distance", L"Distance", L"GPDouble", kRequired, nullptr, 0}}, out);
//
// The framework tests values by them, and tells at the parameter what is wrong: a text that is no number, a
// number below the least one, a field that the input lacks.
#pragma once

#include <initializer_list>
#include <optional>

#include "platform/gp/function.h"
#include "platform/gp/parameter.h"

namespace qiro {

enum ParameterUse { kRequired, kOptional, kOutput, kDerived };

struct ParameterInfo {
  const wchar_t* name;
  const wchar_t* label;
  const wchar_t* dataType;
  ParameterUse use = kRequired;
  const wchar_t* dependsOn = nullptr;                // the parameter whose fields or schema this one follows
  std::optional<double> least = {};                  // of a number
  std::initializer_list<const wchar_t*> words = {};  // those that a text may be, in any letter case
};

// A new array of parameters, ready to be handed out.
HRESULT parameters(std::initializer_list<ParameterInfo> infos, IArray** out);

// For UpdateParameters: an output that nobody named gets a free path in the scratch workspace, or else in the
// current one, after its input and the tool. It follows when the input changes. Hosts say by put_Altered which values
// somebody has given.
void proposeOutput(IGPFunction* tool, IGPEnvironmentManager* environments, IArray* values,
                   std::int32_t output, std::int32_t input);

}  // namespace qiro
