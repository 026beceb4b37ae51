// The environment manager: the settings of a call. A manager with a parent keeps only what was set on it
// and shows the parent's settings for the rest; one without a parent has them all.
//
// A setting that it shows for its parent answers IGPEnvironmentLink: whoever wants to change it copies it
// and adds the copy, which SetEnvironmentValue does by itself.
#include <algorithm>
#include <array>
#include <list>
#include <map>
#include <optional>
#include <vector>

#include "framework/environment/environment.h"
#include "framework/environment/generatorparts.h"
#include "framework/environment/scratch.h"
#include "framework/environment/settingmeaning.h"
#include "framework/utilities/meantvalue.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/place.h"
#include "platform/geometry/chosentransformations.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/parameter.h"
#include "platform/gp/valuetext.h"
#include "platform/text/filesystempath.h"
#include "platform/text/told.h"
#include "platform/text/variantvalue.h"
#include "qiro/scripting/objectvalues.h"
#include "qiro/support/gpenvconstants.h"

namespace qiro {
namespace {

// Empty lists aside, settings are told apart by this name: it is the key under which append,
// AddEnvironment and Remove work.
String nameOf(IGPEnvironment* setting) { return told(setting, &IGPEnvironment::get_Name); }

// Places on the earth have texts too, which name no data and mean nothing as a word.
bool isPlace(IGPValue* value) {
  return query<IGPEnvelope>(value) || query<IGPExtent>(value) || query<IGPSpatialReference>(value);
}

// The setting's own value for a text, a value or another object; an empty text empties the setting.
ComPtr<IGPValue> valueFor(IGPDataType* type, const Variant& given) {
  // Null means that no value could be made, and SetEnvironmentValue then refuses what was given.
  // The new value made for an empty text is not null, so emptying a setting is no failure.
  ComPtr<IGPValue> value;
  if (!type) return nullptr;
  if (given.isObject()) {
    const auto meant = valueOfObject(given.object(), type);
    const String name = dataTypeName(type);
    const bool isOfWords = name == L"GPString" || name == L"DEWorkspace";
    return isOfWords && isPlace(meant.get()) ? nullptr : valueOfType(type, meant.get());
  }
  const String text = given.text();
  if (!text.IsEmpty()) return valueOfType(type, plainText(text).get());
  return SUCCEEDED(type->CreateValue(nullptr, value.out())) ? value : nullptr;
}

// Ends with what the setting takes when the name is a known one: for 'sometimes', given to a
// setting of three words, the message goes on with "Use Same As Input, Enabled or Disabled."
HRESULT refuseValue(const String& setting, const Variant& given) {
  const SettingInfo* const info = findSetting(setting);
  String text = given.isObject() ? String(L"This object") : L"'" + given.text() + L"'";
  text += L" is no value for the environment setting " + setting + L".";
  if (info) text += L" Use " + whatIsTaken(*info) + L".";
  return reportError(E_INVALIDARG, text.view());
}

// One place may be written in more than one way. Who tries many names looks only where they are alike.
bool isSameOutput(const String& path, const String& other) {
  if (path.CompareNoCase(other) == 0) return true;
  const String name = FileSystemPath(path).GetFile();
  // A cheap filter before any Place is made: the file name of the first path must contain the base
  // name of the second. "roads.shp" against "rivers.shp" ends here, "roads.shp" against "roads"
  // goes on.
  if (name.FindNoCase(FileSystemPath(other).GetBaseName().view()) < 0) return false;
  const Place place = Place::at(path, L"");
  // In a folder the whole file names must agree too, so "roads.shp" and "roads" stay two outputs
  // there. Elsewhere equal places are enough.
  const bool isFile = place.isInFolder();  // where "a" and "a.txt" are two
  return place == Place::at(other, L"") &&
         (!isFile || name.CompareNoCase(FileSystemPath(other).GetFile()) == 0);
}

// Keeps its own settings in a list and finds them through an index by name. FindEnvironment is the
// one way to a setting for the other methods: it looks here first, then in the text of the random
// generator for its seed and type, then at the parent, and makes a known setting itself when there
// is no parent. What comes from elsewhere carries a link, and SetEnvironmentValue goes by that
// link to decide between changing the object and adding a changed copy. Flags and claimed outputs
// ask the parent as well; variables go on to the enclosing manager.
class EnvironmentManager final
    : public Object<IGPEnvironmentManager, IGPEnvironmentManagerSettings, IGPEnvironmentManagerPrepare,
                    IGPVariableManager, IGPClaimedOutputs,
                    PersistentValue<EnvironmentManager, CLSID_GPEnvironmentManager>> {
 public:
  EnvironmentManager() = default;
  // A copy has settings of its own and the same parent.
  EnvironmentManager(const EnvironmentManager& other) : Object() { *this = other; }
  EnvironmentManager& operator=(const EnvironmentManager& other) {
    if (this == &other) return *this;
    // Both are emptied together, because places_ holds iterators into settings_. The index cannot
    // be copied from the other manager, whose iterators point into its own list; append builds it
    // anew from the clones.
    settings_.clear(), places_.clear();
    for (const auto& setting : other.settings_) {
      if (const auto copy = query<IGPEnvironment>(cloneOf(setting))) append(copy);
    }
    flags_ = other.flags_;
    parent_ = other.parent_, enclosing_ = other.enclosing_, claimed_ = other.claimed_;
    return *this;
  }

  HRESULT FindEnvironment(const wchar_t* name, IGPEnvironment** environment) override {
    if (!environment) return E_POINTER;
    *environment = nullptr;
    if (const auto own = find(name)) return own.copyTo(environment);
    const SettingInfo* const info = findSetting(name);
    // Asked before the parent, so that a generator set on this manager also decides what its seed
    // and type show.
    if (info && isGeneratorPart(name)) return showPart(*info, environment);
    if (parent_) return showParents(name, environment);
    // An unknown name is no error: the answer is S_OK with a null pointer, so callers have to test
    // the pointer as well as the result.
    if (!info) return S_OK;
    // Kept from the first request on, so that later requests get the same object and changes to it
    // last.
    append(make<GPEnvironment>(*info));
    return settings_.back().copyTo(environment);
  }
  HRESULT AddEnvironment(IGPEnvironment* environment) override {
    if (!environment) return E_POINTER;
    const String name = nameOf(environment);
    // A seed or type is not stored as a setting but written into the generator's text. Stored
    // here, it would be found before showPart is reached and could disagree with the generator.
    if (isGeneratorPart(name) && dynamic_cast<GPEnvironment*>(environment))
      return takePart(name, environment);
    // Replacing the pointer inside the list keeps the setting's position and leaves its iterator
    // in places_ valid.
    if (const auto place = places_.find(name); place != places_.end()) {
      *place->second = environment;
    } else {
      append(ComPtr<IGPEnvironment>(environment));
    }
    setDirty();
    return S_OK;
  }
  HRESULT Remove(IGPEnvironment* environment) override {
    if (!environment) return E_POINTER;
    const auto place = places_.find(nameOf(environment));
    // Goes by name and looks at own settings alone: what is only shown for a parent gives S_FALSE.
    // Once an own setting is removed, the parent's shows again.
    if (place == places_.end()) return S_FALSE;
    // The list entry goes first, since its iterator is read from the index entry that is erased
    // next. The iterators of the other settings stay valid.
    settings_.erase(place->second), places_.erase(place);
    setDirty();
    return S_OK;
  }
  HRESULT GetEnvironments(IArray** environments) override {
    const auto list = create<IArray>(CLSID_Array);
    if (!list) return E_FAIL;
    // Going through FindEnvironment brings in the parent's settings and, without a parent, makes
    // those that nobody has asked for yet.
    for (const SettingInfo& info : knownSettings()) {
      ComPtr<IGPEnvironment> setting;
      RETURN_IF_FAILED(FindEnvironment(info.name, setting.out()));
      if (setting) RETURN_IF_FAILED(list->Add(setting.get()));
    }
    // Own settings with other names follow in the order in which they came; the known ones are in
    // the list already.
    for (const auto& setting : settings_) {
      if (!findSetting(nameOf(setting.get()))) RETURN_IF_FAILED(list->Add(setting.get()));
    }
    return list.copyTo(environments);
  }
  HRESULT SetEnvironmentValue(IGPEnvironment* environment, const VARIANT& value) override {
    if (!environment) return E_POINTER;
    ComPtr<IGPDataType> type;
    environment->get_DataType(type.out());
    const auto made = valueFor(type.get(), Variant(value));
    const SettingInfo* const info = findSetting(nameOf(environment));
    // An empty value skips the check of its meaning, because it clears the setting. A name that is
    // not among the known settings has no meaning to check and needs only a value that its type
    // can make.
    if (!made || (info && isFilled(made.get()) && !hasMeaning(*info, made.get())))
      return refuseValue(nameOf(environment), Variant(value));
    // The names are looked up for the sake of the failure alone: an unusable one is reported now,
    // before the setting changes, and the result is dropped.
    if (nameOf(environment).CompareNoCase(GPEnvConstants::c_geographicTransformations) == 0) {
      BString names;
      RETURN_IF_FAILED(made->GetAsText(names.out()));
      RETURN_IF_FAILED(answer([&] { transformationsNamed(names.view()); }));
    }
    setDirty();
    // An own setting is changed in place. One that is shown for a parent, or cut out of the
    // generator, is cloned and the clone is added here, so the parent keeps its value.
    if (!isShown(environment)) return environment->putref_Value(made.get());
    const auto own = cloneOf(ComPtr<IGPEnvironment>(environment));
    if (!own) return E_FAIL;
    RETURN_IF_FAILED(own->putref_Value(made.get()));
    return AddEnvironment(own.get());
  }
  HRESULT GetEnvironmentValue(IGPEnvironment* environment, VARIANT* value) override {
    if (!environment || !value) return E_POINTER;
    ComPtr<IGPValue> held;
    RETURN_IF_FAILED(environment->get_Value(held.out()));
    BString text;
    // An empty scratch folder or geodatabase gets its place here, and asking for it makes it on
    // disk. For other names scratchPlace gives null, and the answer is an empty variant with S_OK.
    if (!isFilled(held.get()))
      held = scratchPlace(nameOf(environment), textOf(GPEnvConstants::c_scratchWorkspace));
    if (!isFilled(held.get())) return Variant().copyTo(value);
    RETURN_IF_FAILED(held->GetAsText(text.out()));
    return Variant(text).copyTo(value);
  }
  HRESULT putref_Parent(IGPEnvironmentManager* parent) override { return parent_ = parent, S_OK; }

  HRESULT ApplyTo(IArray* parameters) override {
    for (const ComPtr<IGPParameter>& parameter : elementsOf<IGPParameter>(parameters)) {
      BString name;
      ComPtr<IGPDataType> type;
      ComPtr<IGPValue> value, inherited;
      ComPtr<IGPEnvironment> setting;
      if (!parameter || FAILED(parameter->get_DefaultEnvironmentName(name.out())) || name.IsEmpty()) continue;
      parameter->get_Value(value.out());
      // A value that the parameter already has wins over the environment.
      if (isFilled(value.get())) continue;
      // "env.extent" and "extent" name the same setting.
      String plain(name.c_str());
      if (plain.Left(4).CompareNoCase(L"env.") == 0) plain = plain.Mid(4);
      RETURN_IF_FAILED(FindEnvironment(plain, setting.out()));
      if (setting) setting->get_Value(inherited.out());
      if (!isFilled(inherited.get())) continue;
      // The setting's type and the parameter's may differ, so the value is read anew as the
      // parameter's type. Where that gives nothing, the parameter stays empty and the loop goes
      // on.
      parameter->get_DataType(type.out());
      const auto own = valueOfType(type.get(), inherited.get());  // none for MAXOF in a parameter of numbers
      if (own) RETURN_IF_FAILED(query<IGPParameterEdit>(parameter)->putref_Value(own.get()));
    }
    return S_OK;
  }

  // From the first put on, the flag held here hides the parent's, even when both have the same
  // value.
  HRESULT get_OverwriteOutput(VARIANT_BOOL* value) override { return getFlag(kOverwrite, value); }
  HRESULT put_OverwriteOutput(VARIANT_BOOL value) override { return flags_[kOverwrite] = value, S_OK; }
  HRESULT get_AddOutputsToMap(VARIANT_BOOL* value) override { return getFlag(kAddToMap, value); }
  HRESULT put_AddOutputsToMap(VARIANT_BOOL value) override { return flags_[kAddToMap] = value, S_OK; }
  HRESULT get_TemporaryMapLayers(VARIANT_BOOL* value) override { return getFlag(kTemporary, value); }
  HRESULT put_TemporaryMapLayers(VARIANT_BOOL value) override { return flags_[kTemporary] = value, S_OK; }
  HRESULT get_LogHistory(VARIANT_BOOL* value) override { return getFlag(kLog, value); }
  HRESULT put_LogHistory(VARIANT_BOOL value) override { return flags_[kLog] = value, S_OK; }

  // Takes over what was set on the parents, so that the manager can go elsewhere without them.
  HRESULT Prepare() override {
    // Writes down what each flag shows now, so that none has to be asked of the parent later.
    for (std::size_t flag = 0; flag < flags_.size(); ++flag) flags_[flag] = shownFlag(flag);
    for (const SettingInfo& info : knownSettings()) {
      ComPtr<IGPEnvironment> setting;
      VARIANT_BOOL isSet = VARIANT_FALSE;
      RETURN_IF_FAILED(FindEnvironment(info.name, setting.out()));
      if (!setting || !isShown(setting.get())) continue;
      // A setting that merely has its initial value is not copied. The seed and the type, which
      // showPart marks as not set, are left out as well: they travel inside the generator's text.
      query<IGPEnvironmentSetFlag>(setting)->get_IsSet(&isSet);
      if (isSet) RETURN_IF_FAILED(AddEnvironment(cloneOf(setting).get()));
    }
    return S_OK;
  }
  HRESULT LookUp(const wchar_t* name, IGPEnvironment** environment) override {
    return FindEnvironment(name, environment);
  }

  // Settings are variables: "%workspace%". The scratch places are made when they are first asked for.
  HRESULT FindVariable(const wchar_t* name, IGPValue** value) override {
    if (!value) return E_POINTER;
    *value = nullptr;
    // Settings go before the variables of the enclosing manager. A setting that is empty and has
    // no scratch place does not end the search; it goes on there as if the name were unknown.
    if (findSetting(name) || find(name)) {
      ComPtr<IGPEnvironment> setting;
      ComPtr<IGPValue> held;
      RETURN_IF_FAILED(FindEnvironment(name, setting.out()));
      if (setting) setting->get_Value(held.out());
      if (!isFilled(held.get())) held = scratchPlace(name, textOf(GPEnvConstants::c_scratchWorkspace));
      if (isFilled(held.get())) return held.copyTo(value);
    }
    return enclosing_ ? enclosing_->FindVariable(name, value) : S_FALSE;
  }
  HRESULT putref_Enclosing(IGPVariableManager* manager) override { return enclosing_ = manager, S_OK; }
  // Forgets the claims of this manager alone; IsClaimed still finds those of the parent.
  HRESULT Reset(std::int32_t) override { return claimed_.clear(), S_OK; }

  HRESULT IsClaimed(const wchar_t* path) override {
    return answer([&] {
      const auto isIt = [&](const String& other) { return isSameOutput(other, path); };
      if (std::ranges::any_of(claimed_, isIt)) return S_OK;
      // What the parent has claimed counts too, so that a call inside another does not take an
      // output name that the outer one holds.
      const auto outer = query<IGPClaimedOutputs>(parent_);
      return outer ? outer->IsClaimed(path) : S_FALSE;
    });
  }
  HRESULT Claim(const wchar_t* path) override { return claimed_.emplace_back(path), S_OK; }

  HRESULT saveState(IStream* stream) {
    // Shown flags are written, not the optional ones, so a loaded manager has all of them set and
    // no longer asks a parent for them. Of the settings only the own ones are written; Prepare
    // brings in the parent's beforehand.
    for (std::size_t flag = 0; flag < flags_.size(); ++flag)
      RETURN_IF_FAILED(KelStreamWrite(stream, shownFlag(flag)));
    RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::uint32_t>(settings_.size())));
    for (const auto& setting : settings_) RETURN_IF_FAILED(SaveObject(setting.get(), stream, true));
    return S_OK;
  }
  HRESULT loadState(IStream* stream) {
    std::uint32_t count = 0;
    // Reads in the order in which saveState writes: the flags, the number of settings, then the
    // settings.
    for (auto& flag : flags_) RETURN_IF_FAILED(KelStreamRead(stream, &flag.emplace()));
    RETURN_IF_FAILED(KelStreamRead(stream, &count));
    for (std::uint32_t i = 0; i < count; ++i) {
      ComPtr<IGPEnvironment> setting;
      RETURN_IF_FAILED(LoadObject(setting, stream));
      if (!setting) return E_FAIL;
      // A stored seed or type is read, to get past it in the stream, but not kept: find would
      // return it before the generator's text is looked at.
      if (!isGeneratorPart(nameOf(setting.get()))) append(setting);
    }
    return S_OK;
  }
  bool hasSameState(const EnvironmentManager& other) const {
    return std::equal(settings_.begin(), settings_.end(), other.settings_.begin(), other.settings_.end(),
                      [](const auto& a, const auto& b) {
                        VARIANT_BOOL same = VARIANT_FALSE;
                        // Two settings that cannot be compared count as different.
                        return SUCCEEDED(query<IClone>(a)->IsEqual(query<IClone>(b).get(), &same)) && same;
                      });
  }

 private:
  using Settings = std::list<ComPtr<IGPEnvironment>>;
  // These numbers index flags_ and the getters in shownFlag, and give the order in the stream. A
  // new flag goes before kFlagCount and needs its getter at the same position.
  enum Flag : std::size_t { kOverwrite, kAddToMap, kTemporary, kLog, kFlagCount };

  // A flag that was not set here is the parent's.
  VARIANT_BOOL shownFlag(std::size_t flag) const {
    using Switches = IGPEnvironmentManagerSettings;
    constexpr HRESULT (Switches::*parents[])(VARIANT_BOOL*) = {
        &Switches::get_OverwriteOutput, &Switches::get_AddOutputsToMap, &Switches::get_TemporaryMapLayers,
        &Switches::get_LogHistory};
    // What holds when neither this manager nor a parent has the flag: outputs are not overwritten,
    // the other three are on.
    VARIANT_BOOL value = flag == kOverwrite ? VARIANT_FALSE : VARIANT_TRUE;
    if (flags_[flag]) return *flags_[flag];
    const auto inherited = parents[flag];
    // A parent of this class answers through its own shownFlag, so the question climbs until some
    // manager has the flag set.
    if (const auto parent = query<Switches>(parent_)) (parent.get()->*inherited)(&value);
    return value;
  }
  HRESULT getFlag(Flag flag, VARIANT_BOOL* value) const { return answerValue(shownFlag(flag), value); }

  // Expects a name that is not in places_ yet: emplace leaves an existing entry as it is, and find
  // would go on returning the older setting.
  void append(const ComPtr<IGPEnvironment>& setting) {
    places_.emplace(nameOf(setting.get()), settings_.insert(settings_.end(), setting));
  }
  ComPtr<IGPEnvironment> find(const wchar_t* name) const {
    const auto place = places_.find(String(name));
    return place == places_.end() ? nullptr : *place->second;
  }
  HRESULT showParents(const wchar_t* name, IGPEnvironment** environment) {
    ComPtr<IGPEnvironment> theirs;
    RETURN_IF_FAILED(parent_->FindEnvironment(name, theirs.out()));
    if (!theirs) return S_OK;
    // Only a GPEnvironment can be copied and linked here; a setting of another class is passed on
    // as the parent gave it.
    auto* const copy = dynamic_cast<GPEnvironment*>(theirs.get());
    if (!copy) return theirs.copyTo(environment);
    const auto shown = make<GPEnvironment>(*copy);
    // The link makes isShown true for the copy. Without it SetEnvironmentValue would change this
    // passing copy, and the new value would be lost.
    shown->linkTo(query<IUnknown>(parent_));
    return ComPtr<IGPEnvironment>(shown).copyTo(environment);
  }
  // Whoever changes it gives it back, as one of the parent's.
  HRESULT showPart(const SettingInfo& info, IGPEnvironment** environment) {
    const auto part = make<GPEnvironment>(info);
    const auto type = dataTypeByName(info.dataType);
    // Made anew for each request from the generator that shows here: with "7 ACM599" the seed is
    // "7" and the type "ACM599".
    const String text = generatorPart(textOf(GPEnvConstants::c_randomGenerator), info.name);
    RETURN_IF_FAILED(part->putref_Value(valueFor(type.get(), Variant(text)).get()));
    part->put_IsSet(VARIANT_FALSE);
    // Linked to this manager, not to the parent, so that a change takes the way through
    // AddEnvironment to takePart.
    part->linkTo(ComPtr<IUnknown>(static_cast<IGPEnvironmentManager*>(this)));
    return ComPtr<IGPEnvironment>(part).copyTo(environment);
  }
  HRESULT takePart(const String& name, IGPEnvironment* part) {
    ComPtr<IGPEnvironment> generator;
    // With the generator at "7 ACM599", a new seed 12 gives "12 ACM599" and an empty part gives
    // the initial one. The member textOf reads a setting by name and hides the free function for
    // values, hence the qualified call.
    const String now = withGeneratorPart(textOf(GPEnvConstants::c_randomGenerator), name,
                                         qiro::textOf(told(part, &IGPEnvironment::get_Value).get()));
    RETURN_IF_FAILED(FindEnvironment(GPEnvConstants::c_randomGenerator, generator.out()));
    // The generator found may be the parent's. Setting it this way checks the new text and leaves
    // the changed generator here, with the parent's untouched.
    return SetEnvironmentValue(generator.get(), Variant(now));
  }
  static bool isShown(IGPEnvironment* environment) {
    ComPtr<IUnknown> owner;
    const auto link = query<IGPEnvironmentLink>(environment);
    return link && SUCCEEDED(link->get_Link(owner.out())) && owner;
  }
  // Empty when the setting is unknown, has no value or cannot be read.
  String textOf(const wchar_t* name) {
    ComPtr<IGPEnvironment> setting;
    ComPtr<IGPValue> value;
    BString text;
    if (SUCCEEDED(FindEnvironment(name, setting.out())) && setting) setting->get_Value(value.out());
    if (value) value->GetAsText(text.out());
    return text.c_str();
  }

  Settings settings_;  // in the order in which they came
  // The iterators stay valid while other settings come and go because settings_ is a list; a
  // vector would break them. Names are compared without regard to case.
  std::map<String, Settings::iterator, LessNoCase> places_;
  // An empty entry means that the flag was not set here and the parent is asked.
  std::array<std::optional<VARIANT_BOOL>, kFlagCount> flags_;
  // Asked for settings, flags and claims, while enclosing_ is asked for variables alone.
  ComPtr<IGPEnvironmentManager> parent_;
  ComPtr<IGPVariableManager> enclosing_;
  std::vector<String> claimed_;
};

const ClassRegistration registration =
    registerClass<EnvironmentManager>(CLSID_GPEnvironmentManager, L"qiro.GPEnvironmentManager");

}  // namespace
}  // namespace qiro
