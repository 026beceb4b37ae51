// Parameters, written in one line each.
//
//   return parameters({{L"in_features", L"Input Features", L"GPFeatureLayer"},
//                      {L"where", L"Expression", L"GPSQLExpression", kOptional}}, out);
#pragma once

#include <initializer_list>

#include "platform/gp/parameter.h"

namespace sample {

enum Use { kRequired, kOptional, kOutput, kDerived };

struct ParameterInfo {
  const wchar_t* name;
  const wchar_t* label;
  const wchar_t* dataType;
  Use use = kRequired;
  const wchar_t* dependsOn = nullptr;  // the parameter whose fields or schema this one follows
};

// A new array of parameters, ready to be handed out.
qiro::HRESULT parameters(std::initializer_list<ParameterInfo> infos, qiro::IArray** out);

}  // namespace sample
