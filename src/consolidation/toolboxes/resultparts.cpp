#include "src/consolidation/toolboxes/resultparts.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/os/files.h"
#include "platform/text/variantvalue.h"

namespace qiro::consolidation {

String freeResultFile(const String& folder, const String& name) {
  String path = folder + L"/" + name + L".rlt";
  for (int number = 1; FileExists(path.view()); ++number)
    path = folder + String::formatted(L"/%s_%d.rlt", name, number);
  return path;
}

ComPtr<IPropertySet> parameterLayers(const Session& session, IMdProcess& process,
                                     qiroGPParameterDirection wanted) {
  ComPtr<IArray> parameters;
  const auto layers = create<IPropertySet>(CLSID_PropertySet);
  std::int32_t count = 0;
  check(process.get_Parameters(parameters.out()));
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    auto direction = qiroGPParameterDirectionInput;
    BString name;
    check(parameter->get_Name(name.out()));
    check(parameter->get_Direction(&direction));
    for (const auto& known : session.tools.parameterLayers)
      if (direction == wanted && name.CompareNoCase(known.parameter) == 0)
        check(layers->SetProperty(name, Variant(known.layer.get())));
  }
  check(layers->get_Count(&count));
  return count == 0 ? nullptr : layers;
}

}  // namespace qiro::consolidation
