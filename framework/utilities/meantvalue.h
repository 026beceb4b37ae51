// What a given value means to its parameter. A path may hold variables, a number may come as another type
// than its tool reads, a choice by its name; all of that may stand in a model's variable, in a list, or in a
// cell of a table. Whoever reads or tests the values of a tool asks here first.
#pragma once

#include <vector>

#include "platform/gp/environment.h"
#include "platform/gp/parameter.h"
#include "platform/text/string.h"

namespace qiro {

// The value that the parameter gets, or the given one when it is that already. Given objects are never
// changed. What cannot be converted stays what it is, for a validation to refuse. Without `environments`,
// variables in texts stay.
ComPtr<IGPValue> meantValue(IGPParameter* parameter, IGPValue* given, IGPEnvironmentManager* environments);

// A value of the type that says the same as a given one and shares nothing with it; null when there is none.
ComPtr<IGPValue> valueOfType(IGPDataType* type, IGPValue* given);
ComPtr<IGPValue> plainText(const String& text);

// Gives each parameter what its value means. Inputs are described as they are by now, where a question is asked
// (platform/gp/descriptions.h).
HRESULT takeAsMeant(IArray* parameters, IGPEnvironmentManager* environments);

// What a run or a validation has understood of values is its own: at the end the parameters hold again what they were
// given, for those to come.
class GivenValues {
 public:
  enum class Of { none, inputs, all };
  GivenValues(IArray* parameters, Of which);
  ~GivenValues();
  GivenValues(const GivenValues&) = delete;
  GivenValues& operator=(const GivenValues&) = delete;

 private:
  struct Held {
    ComPtr<IGPParameter> parameter;
    ComPtr<IGPValue> value;
  };
  std::vector<Held> held_;
};

// The variables that stand in parameters belong to a model: while a tool runs, others take their place. At
// the end the parameters have their variables again, and those of outputs lead to what was made.
class ModelVariables {
 public:
  explicit ModelVariables(IArray* parameters);
  ~ModelVariables();
  ModelVariables(const ModelVariables&) = delete;
  ModelVariables& operator=(const ModelVariables&) = delete;

 private:
  struct Held {
    ComPtr<IGPParameter> parameter;
    ComPtr<IGPValue> variable;
  };
  std::vector<Held> held_;
};

// The value that a text stands for. What a tool makes lies in the current workspace, whatever has that name
// in the current folder.
HRESULT valueOfText(IGPParameter* parameter, const String& text, IGPValue** value);

// The value whose code or name a text is, for parameters with a list of choices; null for any other text.
ComPtr<IGPValue> codedValue(IGPDomain* domain, const String& text);

}  // namespace qiro
