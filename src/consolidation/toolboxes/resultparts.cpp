/*
 * Names and gathers what goes into a stored result: a file name without awkward characters, a path
 * that is still free, and the layers that belong to a process's parameters.
 */
#include "src/consolidation/toolboxes/resultparts.h"

#include <algorithm>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/os/files.h"
#include "platform/text/variantvalue.h"

namespace qiro::consolidation {

String resultName(String name, bool keepsBrackets) {
  // "Buffer [2].Output" is "Buffer_[2]_Output" after this line, and the next loop takes out the
  // last '[' and the last ']'.
  for (const wchar_t c : {L' ', L'.', L'/', L'\\'}) name.Replace(c, L'_');
  for (const wchar_t bracket : {L'[', L']'})
    if (const int at = keepsBrackets ? -1 : name.ReverseFind(bracket); at >= 0)
      name = name.Left(at) + name.Mid(at + 1);
  return name;
}

// Only looks and creates nothing: until the caller has written the file, a second call gives the
// same path.
String freeResultFile(const String& folder, const String& name) {
  String path = folder + L"/" + name + L".rlt";
  for (int number = 1; FileExists(path.view()); ++number)
    path = folder + String::formatted(L"/%s_%d.rlt", name, number);
  return path;
}

ComPtr<IPropertySet> layersFor(const PackedProcess& packed, qiroGPParameterDirection wanted) {
  ComPtr<IArray> parameters;
  const auto layers = create<IPropertySet>(CLSID_PropertySet);
  std::int32_t count = 0;
  check(packed.process->get_Parameters(parameters.out()));
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    auto direction = qiroGPParameterDirectionInput;
    BString name;
    check(parameter->get_Name(name.out()));
    check(parameter->get_Direction(&direction));
    // Names are compared without regard to case, and of several layers for one parameter the first
    // noted wins.
    const auto layer = std::ranges::find_if(packed.layers, [&](const auto& known) {
      return name.CompareNoCase(known.parameter) == 0;  // the first of a list
    });
    if (direction == wanted && layer != packed.layers.end())
      check(layers->SetProperty(name, Variant(layer->layer.get())));
  }
  check(layers->get_Count(&count));
  return count == 0 ? nullptr : layers;
}

}  // namespace qiro::consolidation
