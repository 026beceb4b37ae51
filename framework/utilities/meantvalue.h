// What a given value means: a path may hold variables, and a number may come as another type than its tool
// reads.
#pragma once

#include "platform/gp/environment.h"
#include "platform/gp/parameter.h"
#include "platform/text/string.h"

namespace qiro {

// The value with the settings that its text names filled in ("%workspace%/roads"); itself when there are
// none. Conditions stay as they are: in them "%" stands for any text.
ComPtr<IGPValue> withVariables(IGPValue* value, IGPEnvironmentManager* environments);

// The value that a text stands for. What a tool makes lies in the current workspace, whatever has that name
// in the current folder.
HRESULT valueOfText(IGPParameter* parameter, const String& text, IGPValue** value);

// The extent of the data at a path, or of a layer; null where there is none.
ComPtr<IGPValue> extentOfData(const String& path);

// The value as one of the type's own: a double for a parameter of doubles that was given a long. Values that
// name data, and those that cannot be converted, stay what they are.
ComPtr<IGPValue> asOwnOf(IGPDataType* type, IGPValue* value);

// The value whose code or name a text is, for parameters with a list of choices; null for any other text.
ComPtr<IGPValue> codedValue(IGPDomain* domain, const String& text);

// Whether a type takes a value, whatever its domain says.
bool acceptsValue(IGPDataType* type, IGPValue* value);

// Converts what the parameters hold, and names of choices into their values. With `environments`, variables
// are filled in as well.
HRESULT takeAsMeant(IArray* parameters, IGPEnvironmentManager* environments);

}  // namespace qiro
