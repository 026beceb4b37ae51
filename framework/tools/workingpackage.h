// Where the tools of a package work whose scripts write beside their data: in the package itself, or, for who may
// not write there and for services, in a copy in the scratch folder. All its tools share that.
//
//   const WorkingPackage package = workingPackage(L"/packages/town/v105", settings);
//   settings->SetEnvironmentValue(packageWorkspace, package.place);
//   const String script = placeInWorkingPackage(L"/packages/town/v105/count.py", folder, settings);
#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "platform/carto/relativesources.h"
#include "platform/com/array.h"
#include "platform/com/caller.h"
#include "platform/gp/environment.h"
#include "platform/gp/parameter.h"
#include "platform/text/string.h"

namespace qiro {

struct WorkingPackage {
  String place;
  std::shared_ptr<const void> use = nullptr;  // a copy stays at least as long as this
};

// `folder`: of the toolbox, which is answered for all other packages. The copy is made with the first question. When a file
// of the package has been changed since, has come or gone, there is another one: others may still work in the old copy. That
// goes with the next that is made, unless somebody has written there, or a program is left that has used it and is no service.
WorkingPackage workingPackage(const String& folder, IGPEnvironmentManager* settings);

// By what the settings have for "packageWorkspace".
String placeInWorkingPackage(const String& path, const String& folder, IGPEnvironmentManager* settings);

// While it lives, the values of a tool's parameters name the data where the tool works. What the tool has made
// stays named like that.
class ValuesInWorkingPackage {
 public:
  ValuesInWorkingPackage(IArray* parameters, const String& folder, IGPEnvironmentManager* settings);
  ~ValuesInWorkingPackage();
  ValuesInWorkingPackage(const ValuesInWorkingPackage&) = delete;
  ValuesInWorkingPackage& operator=(const ValuesInWorkingPackage&) = delete;

 private:
  std::vector<std::pair<ComPtr<IGPParameter>, ComPtr<IGPValue>>> before_;
};

// Until its end what runs is a part of a tool from this folder, and works where that does, also when it comes from the
// installation. Empty: of the one around it. Layer files lead to the data in `place`, wherever they lie.
class WithinPackage {
 public:
  WithinPackage(const String& folder, const String& place);
  static String folder();  // empty outside of all

 private:
  const OfCaller<const String>::Scope scope_;
  const SourcesInCopy sources_;
};

// What the tools of a package hand to each other lies there from the start. One that replaces nothing else may replace it,
// whatever its settings say: they are answered with that right then.
ComPtr<IGPEnvironmentManager> settingsForHandedOn(IArray* parameters,
                                                  const ComPtr<IGPEnvironmentManager>& settings);

}  // namespace qiro
