// A library as another team writes one: a value of its own with its data type, a domain that knows it, and tools that
// take it. Nothing of it is in the package.
#include <algorithm>
#include <cmath>
#include <cwchar>
#include <fstream>

#include "platform/com/createinstance.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/messages.h"
#include "platform/gp/tables.h"
#include "platform/os/files.h"
#include "platform/xml/xmlserialize.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "qiro/toolbase/gppartitionfunction.h"
#include "qiro/toolbase/parameters.h"
#include "qiro/toolbase/tooltable.h"
#include "qiro/values/gpdomain.h"

namespace weather {
namespace {

using namespace qiro;

// This id names the class for create, the value class in the data type and the target of the XML
// name, so the three must stay the same.
constexpr CLSID kTemperature = "{5E0C1A54-3B0B-4C7E-9B0D-3C0B0F9E7A01}"_guid;
constexpr CLSID kTypes = "{5E0C1A54-3B0B-4C7E-9B0D-3C0B0F9E7A02}"_guid;
constexpr CLSID kAboveZero = "{5E0C1A54-3B0B-4C7E-9B0D-3C0B0F9E7A03}"_guid;
constexpr CLSID kToolbox = "{5E0C1A54-3B0B-4C7E-9B0D-3C0B0F9E7A04}"_guid;

// Lets the domain and the tools get at the number without parsing text. Asking a value for this
// interface is also how they find out whether it is a temperature at all.
struct ITemperature : IUnknown {
  static constexpr GUID iid = "{5E0C1A54-3B0B-4C7E-9B0D-3C0B0F9E7A05}"_guid;
  virtual double degrees() const = 0;
  virtual void setDegrees(double degrees) = 0;
};

// Makes an error message for callers that want one; a null message is allowed and gives S_OK. The
// reference handed out belongs to the caller. The code tells merely whether the message was made,
// so those who refuse a value return S_FALSE themselves.
HRESULT refuse(const wchar_t* words, IGPMessage** message) {
  const auto made = create<IGPMessageEdit>(CLSID_GPMessage);
  made->put_Type(qiroGPMessageTypeError);
  made->put_Description(words);
  return message ? made->QueryInterface(IGPMessage::iid, reinterpret_cast<void**>(message)) : S_OK;
}

// "21.5C"
class Temperature final : public Object<GPValue, ITemperature> {
 public:
  Temperature() : Object(kTemperature, L"Temperature") {}

  double degrees() const override { return degrees_; }
  void setDegrees(double degrees) override { degrees_ = degrees, SetModified(); }

  HRESULT IsEmpty(VARIANT_BOOL* empty) override {
    return *empty = std::isnan(degrees_) ? VARIANT_TRUE : VARIANT_FALSE, S_OK;
  }
  HRESULT Empty() override { return degrees_ = NAN, GPValue::Empty(); }
  // %g keeps six significant digits, so 21.1234567 reads "21.1235C". The streams and the XML carry
  // the double itself and lose nothing that way.
  HRESULT GetAsText(BSTR* text) override {
    return answerText(std::isnan(degrees_) ? String().view() : String::formatted(L"%gC", degrees_).view(),
                      text);
  }
  HRESULT SetAsText(const wchar_t* text, IGPMessage** message) override {
    wchar_t* end = nullptr;
    const double degrees = std::wcstod(text, &end);
    // wcstod stops behind the number, and exactly "C" must be left there: "21.5C" passes, "21.5 C"
    // and "21.5" don't. For "C" alone no number is read and end equals text. A refused text leaves
    // the old degrees as they were.
    if (end == text || std::wcscmp(end, L"C") != 0)
      return refuse(L"Thermometers say it like 21.5C.", message), S_FALSE;
    return setDegrees(degrees), S_OK;
  }
  HRESULT Assign(IClone* source) override {
    const auto from = query<ITemperature>(source);
    // The source may be any object with the interface. One without it is refused before anything
    // is changed.
    return from ? (degrees_ = from->degrees(), GPValue::Assign(source)) : E_INVALIDARG;
  }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
    const auto that = query<ITemperature>(other);
    return *equal = that && that->degrees() == degrees_ ? VARIANT_TRUE : VARIANT_FALSE, S_OK;
  }
  // Reads in the order in which Save writes, the part of the base first and then the degrees; a
  // change to one needs the same change in the other.
  HRESULT Load(IStream* stream) override {
    RETURN_IF_FAILED(GPValue::Load(stream));
    return KelStreamRead(stream, &degrees_);
  }
  HRESULT Save(IStream* stream, BOOL clearDirty) override {
    RETURN_IF_FAILED(GPValue::Save(stream, clearDirty));
    return KelStreamWrite(stream, degrees_);
  }
  HRESULT Serialize(IXMLSerializeData* data) override {
    RETURN_IF_FAILED(GPValue::Serialize(data));
    return data->AddDouble(L"Degrees", degrees_);
  }
  HRESULT Deserialize(IXMLSerializeData* data) override {
    std::int32_t at = -1;
    // Looks for the element by its name, which therefore has to be the one that Serialize writes.
    RETURN_IF_FAILED(data->Find(L"Degrees", &at));
    return data->GetDouble(at, &degrees_);
  }

 private:
  double degrees_ = NAN;
};

// The first name is what the factory compares and what tools write in their parameter lists.
constexpr DataTypeInfo kType{L"Temperature", L"Temperature", kTemperature, CLSID_NULL};
struct TemperatureType final : Object<GPDataType> {
  TemperatureType() : Object(kType) {}
};
// The way from the name of a data type to its object. For a name it doesn't know it answers
// S_FALSE with a null type, which is no error.
struct Types final : Object<IGPDataTypeFactory> {
  HRESULT GetDataType(const wchar_t* name, IGPDataType** type) override {
    *type = nullptr;
    return std::wcscmp(name, kType.name) == 0 ? ComPtr<IGPDataType>(make<TemperatureType>()).copyTo(type)
                                              : S_FALSE;
  }
};

// The limit is written into the code and there is no state, so copying, loading and saving have
// nothing to do.
class AboveZero final : public Object<GPDomain> {
 public:
  AboveZero() : Object(kAboveZero) {}
  HRESULT MemberOf(IGPValue* value, IGPMessage** message) override {
    const auto temperature = query<ITemperature>(value);
    if (message) *message = nullptr;
    // Exactly -273.15 is still allowed, and -300C is refused with S_FALSE and a message. An empty
    // temperature passes, since a comparison with NaN is false, and so does a value of another
    // kind.
    return temperature && temperature->degrees() < -273.15
               ? (refuse(L"Nothing is as cold as that.", message), S_FALSE)
               : S_OK;
  }
  HRESULT Assign(IClone*) override { return S_OK; }
  HRESULT IsEqual(IClone*, VARIANT_BOOL* equal) override { return *equal = VARIANT_TRUE, S_OK; }
  HRESULT IsIdentical(IClone*, VARIANT_BOOL* identical) override { return *identical = VARIANT_FALSE, S_OK; }
  HRESULT Load(IStream*) override { return S_OK; }
  HRESULT Save(IStream*, BOOL) override { return S_OK; }
  // The name has to be one of those in xmlTypes below, which lead from it to the class.
  HRESULT Serialize(IXMLSerializeData* data) override { return data->SetTypeName(L"AboveZero"); }
  HRESULT Deserialize(IXMLSerializeData*) override { return S_OK; }
};

// check throws on a bad code, so the tools can use the value without testing it.
ComPtr<IGPValue> valueAt(IArray* values, std::int32_t index) {
  ComPtr<IGPValue> value;
  check(GPFunctionBase::UnpackGPValue(values, index, value.out()));
  return value;
}
double degreesOf(const ComPtr<IGPValue>& value) {
  const auto temperature = query<ITemperature>(value);
  if (!temperature) throw Failure{E_INVALIDARG, L"This is no temperature."};
  return temperature->degrees();
}
// Makes a new value for the answer instead of changing one that the caller passed in, and puts it
// at the place of the derived parameter.
HRESULT answerDegrees(double degrees, IArray* values, std::int32_t index) {
  const auto made = create<ITemperature>(kTemperature);
  made->setDegrees(degrees);
  return GPFunctionBase::PackGPValue(query<IGPValue>(made).get(), values, index);
}

// Execute finds its values by position, so start, by and end must keep the places 0, 1 and 2 that
// the parameter list gives them.
class Warm final : public Object<GPFunctionBase> {
 public:
  Warm() : Object(L"Warm", kToolbox) {}
  HRESULT get_ParameterInfo(IArray** out) override {
    RETURN_IF_FAILED(parameters({{L"start", L"Start", L"Temperature"},
                                 {L"by", L"By", L"GPDouble"},
                                 {L"end", L"End", L"Temperature", kDerived}},
                                out));
    // The domain can be set only after the list is made, as it belongs to the parameter object in
    // it.
    const auto start = elementAt<IGPParameterEdit>(*out, 0);
    return start->putref_Domain(create<IGPDomain>(kAboveZero).get());
  }
  HRESULT Execute(IArray* values, ITrackCancel*, IGPEnvironmentManager*, IGPMessages*) override {
    double by = 0;
    GetDoubleValue(values, 1, &by);
    // 100 itself is still accepted. With 5C and 10 the end becomes 15C.
    if (by > 100) throw Failure{E_FAIL, L"There is not enough coal."};
    return answerDegrees(degreesOf(valueAt(values, 0)) + by, values, 2);
  }
};

class Warmest final : public Object<GPFunctionBase> {
 public:
  Warmest() : Object(L"Warmest", kToolbox) {}
  HRESULT get_ParameterInfo(IArray** out) override {
    return parameters(
        {{L"all", L"All", L"GPMultiValue(Temperature)"}, {L"warmest", L"Warmest", L"Temperature", kDerived}},
        out);
  }
  HRESULT Execute(IArray* values, ITrackCancel*, IGPEnvironmentManager*, IGPMessages*) override {
    const auto all = query<IGPMultiValue>(valueAt(values, 0));
    // Starts below every temperature, so that -40C and -5C give -5C and not 0.
    double warmest = -INFINITY;
    std::int32_t count = 0;
    all->get_Count(&count);
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IGPValue> one;
      check(all->get_Value(i, one.out()));
      // The order of the arguments matters for an empty temperature: max asks whether warmest is
      // less than NaN, which is false, and keeps warmest.
      warmest = std::max(warmest, degreesOf(one));
    }
    return answerDegrees(warmest, values, 1);
  }
};

// Writes down for each partition what the process that does it has read.
class Measure final : public Object<GPFunctionBase>, GPPartitionFunction {
 public:
  Measure() : Object(L"Measure", kToolbox) {}
  HRESULT get_ParameterInfo(IArray** out) override {
    return parameters({{L"temperature", L"Temperature", L"Temperature"}, {L"log", L"Log", L"GPString"}}, out);
  }
  HRESULT Execute(IArray* values, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                  IGPMessages* messages) override {
    // Turns a failure thrown by degreesOf or valueAt into a code before it leaves the method.
    return answer([&] {
      BString log;
      GetBSTRValue(values, 1, log.out());
      // The arguments are plain variants because they may have to reach another process.
      // ProcessPartition reads them by position, 0 for the degrees and 1 for the log, so both
      // places must change together.
      return ExecuteForPartitions(0, nullptr, {Variant(degreesOf(valueAt(values, 0))), Variant(log)},
                                  L"Measure_weather", values, cancel, environments, messages, nullptr);
    });
  }
  HRESULT ProcessPartition(IPolygon*, double, IGPMessages*, ITrackCancel*,
                           std::vector<Variant> arguments) override {
    // Opened for appending, so that each partition adds its line to those of the others. The
    // stream is a temporary and closes at the end of the statement.
    std::ofstream(toSystemPath(arguments[1].text().view()), std::ios::app)
        << arguments[0].number() << std::endl;
    return S_OK;
  }
  // Nothing is kept from one partition to the next, so there is no memory to give back.
  HRESULT OnOutOfMemory() override { return S_OK; }
};

// Each lambda makes a new tool object when it is called. With the alias of the toolbox the names
// become Warm_weather, Warmest_weather and Measure_weather, and Measure passes its own on in
// Execute.
constexpr ToolEntry kTools[] = {
    {L"Warm", L"Warm", L"Makes it warmer.", [] { return ComPtr<IGPFunction>(make<Warm>()); }},
    {L"Warmest", L"Warmest", L"Finds the highest temperature.",
     [] { return ComPtr<IGPFunction>(make<Warmest>()); }},
    {L"Measure", L"Measure", L"Reads a thermometer.", [] { return ComPtr<IGPFunction>(make<Measure>()); }},
};
struct Toolbox final : Object<ToolTable> {
  Toolbox() : Object(kToolbox, L"Weather", L"weather", kTools) {}
};

// The categories let the data types and the toolbox be found by those who don't know their ids.
// Temperature and AboveZero need none, being made by their class ids.
const ClassRegistration classes[] = {
    registerClass<Temperature>(kTemperature, L"weather.Temperature"),
    registerClass<Types>(kTypes, L"weather.Types", {CATID_GPDataTypeFactories}),
    registerClass<AboveZero>(kAboveZero, L"weather.AboveZero"),
    registerClass<Toolbox>(kToolbox, L"weather.Toolbox", {CATID_GPFunctionFactories}),
};
// Leads from a type name in XML to the class that reads it.
const XmlTypeRegistration xmlTypes[] = {{L"Temperature", kTemperature}, {L"AboveZero", kAboveZero}};

}  // namespace
}  // namespace weather
