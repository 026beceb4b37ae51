#include "framework/tools/modelrun.h"

#include <algorithm>
#include <functional>

#include "framework/tools/toolmodel.h"
#include "framework/utilities/gputilities.h"
#include "framework/utilities/meantvalue.h"
#include "platform/carto/layer.h"
#include "platform/carto/layerwords.h"
#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/saidname.h"
#include "platform/gp/valueparts.h"
#include "platform/gp/valuetext.h"
#include "platform/os/chosennames.h"
#include "platform/text/filesystempath.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

thread_local ModelRun* innermost = nullptr;

// In full, for what lies in a scratch place by the words of the model; empty for all else. A client's words name nothing.
String scratchPath(IGPValue* value, IGPEnvironmentManager* settings) {
  const String text = value && !isForeign(value) ? textOf(value) : String();
  BString path;
  if (text.StartsWithNoCase(L"%scratchGDB%/") || text.StartsWithNoCase(L"%scratchFolder%/"))
    check(create<IInlineVariableExpander>(CLSID_InlineVariableExpander)
              ->Expand(text, query<IGPVariableManager>(settings).get(), path.out()));
  return path.c_str();
}

// Visits the values of a step's inputs, or of its outputs.
template <class Visit>
void forEachValue(IArray* parameters, bool areOutputs, const Visit& visit) {
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPValue> value;
    if (!parameter || isOutput(parameter.get()) != areOutputs) continue;
    check(GPFunctionBase::UnpackGPValue(parameter.get(), value.out()));
    if (value) visit(*parameter, value);
  }
}

// What steps read, and the steps of models among them, which may name places of their own.
class Reads {
 public:
  using Visit = std::function<void(const ComPtr<IGPValue>&)>;

  explicit Reads(Visit visit) : visit_(std::move(visit)) {}

  void of(const auto& steps) {
    for (const ComPtr<IMdProcess>& step : steps) {
      ComPtr<IArray> parameters;
      check(step->get_Parameters(parameters.out()));
      forEachValue(parameters.get(), false, [&](IGPParameter&, const ComPtr<IGPValue>& value) {
        for (const ValuePart& part : membersOf(value.get())) visit_(part.value);
      });
      ofModel(told(step, &IMdProcess::get_Tool));
    }
  }

 private:
  void ofModel(const ComPtr<IGPTool>& tool) {
    auto* const model = dynamic_cast<ToolOfModel*>(tool.get());
    if (!model || std::ranges::find(seen_, tool) != seen_.end()) return;
    seen_.push_back(tool);
    const auto inner = model->copyForRun();
    of(elementsOf(told(inner, &IToolModel::get_Processes)));
  }

  const Visit visit_;
  std::vector<ComPtr<IGPTool>> seen_;
};

// Whether a path may lead to data of that name, which has its owner's in front on servers.
bool hasName(const String& path, const String& name) {
  const String file = FileSystemPath(path).GetFile();
  return file.CompareNoCase(name) == 0 || file.EndsWithNoCase((L"." + name).view());
}

// Of layers that of their data. Nowhere for what names none.
Place placeBehind(IGPValue* value) {
  const KeptError quiet;
  ComPtr<IDataElement> element;
  create<IGPUtilities>(CLSID_GPUtilities)->DecodeDataElement(value, element.out());
  const String path = told(element, &IDataElement::get_CatalogPath);
  return path.IsEmpty() ? Place() : Place::at(path, L"");
}

}  // namespace

ModelRun::ModelRun() : outer_(innermost), whole_(outer_ ? outer_->whole_ : *this) { innermost = this; }
ModelRun::~ModelRun() { innermost = outer_; }

void ModelRun::begin(IArray* values, Steps later, IGPEnvironmentManager* settings) {
  hasLater_ = !later.empty();
  chooseNames(values, settings);
  for (const bool areOutputs : {false, true})
    forEachValue(values, areOutputs, [&](IGPParameter& parameter, const ComPtr<IGPValue>& value) {
      if (const auto own = named(value.get(), settings))
        check(GPFunctionBase::PackGPValue(own.get(), &parameter));
    });
  hold(values, later, settings);
}

void ModelRun::chooseNames(IArray* values, IGPEnvironmentManager* settings) {
  const bool mayReplace = GPFunctionBase::GetOverwriteOutputs(settings) != VARIANT_FALSE;
  forEachValue(values, true, [&](IGPParameter&, const ComPtr<IGPValue>& value) {
    const String path = scratchPath(value.get(), settings);
    if (path.IsEmpty()) return;
    String& name = written_[path];
    if (name.IsEmpty()) name = nameFor(path, mayReplace);
    whole_.names_[path] = name;
  });
}

// A name that an earlier step has got means what that one has made: it is not given to another.
String ModelRun::nameFor(const String& path, bool mayReplace) {
  const auto take = [&](const String& candidate) {
    const Place place = Place::at(candidate, L"");
    if (!place) return true;  // the tool will say why
    if (whole_.chosen_.contains(candidate)) return false;
    if (!mayReplace) return place.takeIfFree();
    const bool isHereAlone = place.factory() == CLSID_InMemoryWorkspaceFactory;
    return (isHereAlone ? chooseNameHere : chooseName)(place.identity());
  };
  const String ending = FileSystemPath(path).GetExtension();
  const String beginning = path.Left(path.GetLength() - ending.GetLength());
  String name = path;
  for (int i = 1; !take(name); ++i) name = String::formatted(L"%s_%d%s", beginning, i, ending);
  whole_.chosen_.insert(name);
  return name;
}

// With this run's names in place of the model's: its own, and those of its members and tables. Null where it says none.
ComPtr<IGPValue> ModelRun::named(IGPValue* value, IGPEnvironmentManager* settings) const {
  if (textOf(value).Find(L'%') < 0) return nullptr;
  const auto rename = [&](IGPValue* one) -> ComPtr<IGPValue> {
    const auto known = whole_.names_.find(scratchPath(one, settings));
    if (known == whole_.names_.end()) return nullptr;
    const auto other = cloneOf(ComPtr<IGPValue>(one));
    ComPtr<IGPMessage> refusal;
    check(other->SetAsText(known->second, refusal.out()));
    keepSaidName(other.get(), saidNameOf(one));
    return other;
  };
  if (const auto itself = rename(value)) return itself;
  const auto whole = cloneOf(ComPtr<IGPValue>(value));
  bool isOther = false;
  const auto change = [&](const ValuePart& part) {
    const auto other = rename(part.value.get());
    isOther = isOther || other;
    return other;
  };
  query<IGPFieldMapping>(whole) ? changeParts(whole.get(), change) : changeMembers(whole.get(), change);
  return isOther ? whole : nullptr;
}

// The step that writes there finds the place held by its own thread.
void ModelRun::hold(IArray* values, Steps later, IGPEnvironmentManager* settings) {
  std::vector<String> read;
  Reads([&](const ComPtr<IGPValue>& value) {
    const auto own = named(value.get(), settings);
    read.push_back(textOf(own ? own.get() : value.get()));
  }).of(later);
  const bool mayBeReadAround = isReadAround();
  forEachValue(values, true, [&](IGPParameter& parameter, const ComPtr<IGPValue>& value) {
    const String name = FileSystemPath(textOf(value.get())).GetFile();
    const auto isCalledSo = [&](const String& text) { return hasName(text, name); };
    if (name.IsEmpty() || !query<IDataElement>(value)) return;
    if (!mayBeReadAround && std::ranges::none_of(read, isCalledSo)) return;
    const Place place = Place::at(textOf(meantValue(&parameter, value.get(), settings).get()), L"");
    const auto isThere = [&](const String& text) {
      return isCalledSo(text) && Place::at(text, currentWorkspace()) == place;
    };
    if (mayBeReadAround || std::ranges::any_of(read, isThere))
      whole_.held_.push_back({place, holdPlace(place), outer_ != nullptr});
  });
}

// Steps of the models around this one may read by a variable what nobody knows before.
bool ModelRun::isReadAround() const {
  for (const ModelRun* around = outer_; around; around = around->outer_)
    if (around->hasLater_) return true;
  return false;
}

// The layer that a step leaves is called like its data, and later steps say what that is called in the model.
void ModelRun::nameLayers() const {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  for (const auto& [said, path] : whole_.names_) {
    ComPtr<ILayer> layer;
    if (path == said) continue;
    check(utilities->FindLayer(FileSystemPath(path).GetBaseName(), layer.out(), nullptr));
    if (layer && Place::of(layer.get()) == Place::at(path, L""))
      check(query<ILayerWords>(layer)->put_Words(FileSystemPath(said).GetBaseName()));
  }
}

void ModelRun::end(Steps later, IGPEnvironmentManager* settings) {
  nameLayers();
  const auto isOfInner = [](const Held& held) { return held.isOfInner; };
  if (outer_ || std::ranges::none_of(held_, isOfInner)) return;
  std::vector<Place> read;
  Reads([&](const ComPtr<IGPValue>& value) {
    const auto own = named(value.get(), settings);
    if (const Place place = placeBehind(own ? own.get() : value.get())) read.push_back(place);
  }).of(later);
  std::erase_if(held_, [&](const Held& held) {
    return held.isOfInner && std::ranges::find(read, held.place) == read.end();
  });
}

}  // namespace qiro
