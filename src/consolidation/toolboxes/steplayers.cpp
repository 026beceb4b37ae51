/*
 * Lets the steps of a model mean the same layers after their data got another name in the package.
 * layersOfSteps goes through the model's values and keeps the data given by path under the name
 * that its layer has. packLayerOfStep looks a step's layer up in such a collection, which has to
 * stand in run.inHand.stepLayers by then, packs the data and answers a value of the same kind with
 * the copy's name. saidNameOfCopy does the like for a name found in the words of a value. All of
 * them take layer names from nameOfLayerAt, so that names from the source and from the package can
 * be compared.
 */
#include "src/consolidation/toolboxes/steplayers.h"

#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/saidname.h"
#include "platform/gp/valueparts.h"
#include "platform/gp/valuetext.h"
#include "platform/text/filesystempath.h"
#include "platform/text/told.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/consolidation/toolboxes/models.h"
#include "src/consolidation/toolboxes/processes.h"
#include "src/consolidation/toolboxes/toolsettings.h"
#include "src/consolidation/toolboxes/values.h"

namespace qiro::consolidation {
namespace {

// Files have endings, which are no part of it.
String nameOfLayerAt(const String& path) {
  // Names inside a database are kept whole, since a dot there may part owner and name:
  // "owner.lots" stays, while the file "lots.shp" gives "lots".
  const FileSystemPath place(path);
  return GPCatalogPath(path).GetDatabase().IsEmpty() ? place.GetBaseName() : place.GetFile();
}

}  // namespace

StepLayers layersOfSteps(IToolModel& model) {
  StepLayers layers;
  std::set<String, LessNoCase> chosen;  // names that the model gives itself, and keeps
  for (const ModelValue& each : valuesIn(model)) {
    ComPtr<IGPValue> own;
    check(GPFunctionBase::UnpackGPValue(each.value.get(), own.out()));
    for (const ValuePart& part : membersOf(own.get())) {
      const String text = textOf(part.value.get());
      if (text.Find(L'/') >= 0 && !each.isOutput) layers.emplace(nameOfLayerAt(text), part.value);
      if (text.Find(L'/') < 0 && each.isChosenOutput) chosen.insert(text);
    }
  }
  // Waits for the end of the loop, because a chosen name may come in a later value than the path
  // that gives the same name.
  for (const String& name : chosen) layers.erase(name);
  return layers;
}

String saidNameOfCopy(IGPValue* value, const String& path, const String& copy) {
  const String name = nameIn(wordsOf(value)), ofData = nameOfLayerAt(path);
  // For data "owner.lots" both "Lots" and "owner.lots" count as its name. The dot put before the
  // name keeps "lots" from matching "oldlots".
  const bool isOfData = !name.IsEmpty() && (ofData.CompareNoCase(name) == 0 ||
                                            ofData.EndsWithNoCase((L"." + name).view()));  // behind its owner
  return isOfData ? nameOfLayerAt(copy) : name;
}

ComPtr<IGPValue> packLayerOfStep(PackageRun& run, const ComPtr<IGPValue>& value) {
  const auto data = run.inHand.stepLayers.find(textOf(value.get()));
  const bool isLayer = query<IGPLayer>(value) || query<IGPTableView>(value);
  // A value that exists as data under its own text is that data, even when a layer has the same
  // name.
  if (!isLayer || data == run.inHand.stepLayers.end() || exists(run, value)) return nullptr;
  // Data that another tool makes has a place in the package. Said by its name there, it still means the layer.
  const String* const made = run.tools.made.find(pathMeant(run, textOf(value.get())));
  // Compares the entries found, not the texts: the pointers are equal when both paths lead to the
  // same made output.
  if (made && made == run.tools.made.find(pathMeant(run, textOf(data->second.get())))) return nullptr;
  // The data is packed first, as only the path of its copy tells the new name: a copy
  // "lots_2_x.shp" gives the layer "lots_2_x".
  return sameKindAt(value, nameOfLayerAt(textOf(packValue(run, data->second).get())));
}

}  // namespace qiro::consolidation
