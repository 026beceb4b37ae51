// Extents, envelopes, points, coordinate systems and cell sizes as parameter values.
#include <array>
#include <vector>

#include "framework/values/textvalue.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/rastersupport.h"
#include "platform/gp/utilities.h"
#include "platform/os/files.h"

namespace qiro {
namespace {

// Numbers separated by blanks; false for anything else among them.
bool readNumbers(const String& text, std::vector<double>& numbers) {
  String rest(text);
  rest.Trim();
  while (!rest.IsEmpty()) {
    const int blank = rest.Find(L' ');
    double number = 0;
    if (!numberFrom(blank < 0 ? rest : rest.Left(blank), number)) return false;
    numbers.push_back(number);
    rest = blank < 0 ? String() : rest.Mid(blank + 1);
    rest.TrimLeft();
  }
  return true;
}

String writeNumbers(std::initializer_list<double> numbers) {
  String text;
  for (const double number : numbers) {
    if (!text.IsEmpty()) text += L' ';
    text += ToString(number);
  }
  return text;
}

String boxText(IEnvelope* envelope) {
  const WKSEnvelope box = envelopeOf(envelope);
  return writeNumbers({box.XMin, box.YMin, box.XMax, box.YMax});
}

bool readBox(const String& text, WKSEnvelope& box) {
  std::vector<double> numbers;
  if (!readNumbers(text, numbers) || numbers.size() != 4 || numbers[0] > numbers[2] ||
      numbers[1] > numbers[3]) {
    return false;
  }
  box = {numbers[0], numbers[1], numbers[2], numbers[3]};
  return true;
}

String systemText(ISpatialReference* reference) {
  const auto system = coordinateSystemOf(reference);
  return system ? String(fromUtf8(system->wkt2())) : String();
}

// The box with its coordinate system behind a "|", as it is stored.
String storedBox(IEnvelope* envelope) {
  ComPtr<ISpatialReference> reference;
  query<IGeometry>(envelope)->get_SpatialReference(reference.out());
  return boxText(envelope) + L"|" + systemText(reference.get());
}
bool restoreBox(const String& text, ComPtr<IEnvelope>& envelope) {
  const int bar = text.Find(L'|');
  WKSEnvelope box;
  if (bar < 0 || !readBox(text.Left(bar), box)) return false;
  const String system = text.Mid(bar + 1);
  const auto reference = system.IsEmpty() ? nullptr : spatialReferenceOf(system.str());
  if (!system.IsEmpty() && !reference) return false;
  envelope = makeEnvelope(box, reference.get());
  return true;
}

class GPEnvelope final : public Object<TextValue, IGPEnvelope> {
 public:
  GPEnvelope() : Object(CLSID_GPEnvelope, L"GPEnvelope") {}
  HRESULT get_Envelope(IEnvelope** envelope) override { return cloneOf(envelope_).copyTo(envelope); }
  HRESULT putref_Envelope(IEnvelope* envelope) override {
    envelope_ = cloneOf(envelope);
    if (!envelope_) return Empty();
    setFilled();
    return S_OK;
  }

 protected:
  String format() const override { return boxText(envelope_.get()); }
  bool parse(const String& text) override {
    WKSEnvelope box;
    if (!readBox(text, box)) return false;
    envelope_ = makeEnvelope(box);
    return true;
  }
  String stored() const override { return storedBox(envelope_.get()); }
  bool restore(const String& text) override { return restoreBox(text, envelope_); }

 private:
  ComPtr<IEnvelope> envelope_;
};

struct ExtentKeyword {
  qiroGPExtentEnum kind;
  const wchar_t* word;
};
constexpr ExtentKeyword kExtents[] = {
    {qiroGPExtentOperation, L"DEFAULT"}, {qiroGPExtentUnion, L"MAXOF"}, {qiroGPExtentIntersection, L"MINOF"}};

class GPExtent final : public Object<TextValue, IGPExtent> {
 public:
  GPExtent() : Object(CLSID_GPExtent, L"GPExtent") {}
  HRESULT GetExtent(qiroGPExtentEnum* kind, IEnvelope** extent) override {
    if (!kind) return E_POINTER;
    *kind = isEmpty() ? qiroGPExtentUnion : kind_;
    return (isEmpty() ? ComPtr<IEnvelope>() : cloneOf(envelope_)).copyTo(extent);
  }
  HRESULT PutExtent(qiroGPExtentEnum kind, IEnvelope* extent) override {
    if ((kind == qiroGPExtentGiven) != (extent != nullptr)) return E_INVALIDARG;
    kind_ = kind;
    envelope_ = cloneOf(extent);
    setFilled();
    return S_OK;
  }

 protected:
  String format() const override {
    for (const ExtentKeyword& row : kExtents) {
      if (row.kind == kind_) return row.word;
    }
    return boxText(envelope_.get());
  }
  bool parse(const String& text) override {
    for (const ExtentKeyword& row : kExtents) {
      if (text.CompareNoCase(row.word) == 0) return kind_ = row.kind, envelope_.reset(), true;
    }
    WKSEnvelope box;
    if (!readBox(text, box)) return false;
    kind_ = qiroGPExtentGiven;
    envelope_ = makeEnvelope(box);
    return true;
  }
  String stored() const override {
    return kind_ == qiroGPExtentGiven ? storedBox(envelope_.get()) : format();
  }
  bool restore(const String& text) override {
    if (text.Find(L'|') < 0) return parse(text);
    if (!restoreBox(text, envelope_)) return false;
    kind_ = qiroGPExtentGiven;
    return true;
  }

 private:
  qiroGPExtentEnum kind_ = qiroGPExtentUnion;
  ComPtr<IEnvelope> envelope_;
};

class GPPoint final : public Object<TextValue, IGPPoint> {
 public:
  GPPoint() : Object(CLSID_GPPoint, L"GPPoint") {}
  HRESULT get_X(double* x) override { return x ? (*x = at_.X, S_OK) : E_POINTER; }
  HRESULT get_Y(double* y) override { return y ? (*y = at_.Y, S_OK) : E_POINTER; }
  HRESULT PutCoords(double x, double y) override { return at_ = {x, y}, setFilled(), S_OK; }

 protected:
  String format() const override { return writeNumbers({at_.X, at_.Y}); }
  bool parse(const String& text) override {
    std::vector<double> numbers;
    if (!readNumbers(text, numbers) || numbers.size() != 2) return false;
    at_ = {numbers[0], numbers[1]};
    return true;
  }

 private:
  WKSPoint at_;
};

// The text is the system's well-known text; a code ("4326") or a name of the register is read too.
// A factory code, or well-known text.
bool readSystem(const String& text, ComPtr<ISpatialReference>& reference) {
  const std::int32_t code = text.AsLong();
  const auto found = code > 0 && std::to_wstring(code) == text.str() ? spatialReferenceOf(code)
                                                                     : spatialReferenceOf(text.str());
  if (found) reference = found;
  return static_cast<bool>(found);
}

class GPSpatialReference final : public Object<TextValue, IGPSpatialReference> {
 public:
  GPSpatialReference() : Object(CLSID_GPSpatialReference, L"GPSpatialReference") {}
  HRESULT get_SpatialReference(ISpatialReference** reference) override {
    return (isEmpty() ? ComPtr<ISpatialReference>() : reference_).copyTo(reference);
  }
  HRESULT putref_SpatialReference(ISpatialReference* reference) override {
    if (!coordinateSystemOf(reference)) return Empty();
    reference_ = reference;
    setFilled();
    return S_OK;
  }

 protected:
  String format() const override { return systemText(reference_.get()); }
  bool parse(const String& text) override { return readSystem(text, reference_); }

 private:
  ComPtr<ISpatialReference> reference_;
};

// The same, asked for its coordinate system alone.
class GPCoordinateSystem final : public Object<TextValue, IGPCoordinateSystem, IGPSpatialReference> {
 public:
  GPCoordinateSystem() : Object(CLSID_GPCoordinateSystem, L"GPCoordinateSystem") {}
  HRESULT get_CoordinateSystem(ISpatialReference** reference) override {
    return (isEmpty() ? ComPtr<ISpatialReference>() : reference_).copyTo(reference);
  }
  HRESULT putref_CoordinateSystem(ISpatialReference* reference) override {
    if (!coordinateSystemOf(reference)) return Empty();
    reference_ = reference;
    setFilled();
    return S_OK;
  }
  HRESULT get_SpatialReference(ISpatialReference** reference) override {
    return get_CoordinateSystem(reference);
  }
  HRESULT putref_SpatialReference(ISpatialReference* reference) override {
    return putref_CoordinateSystem(reference);
  }

 protected:
  String format() const override { return systemText(reference_.get()); }
  bool parse(const String& text) override { return readSystem(text, reference_); }

 private:
  ComPtr<ISpatialReference> reference_;
};

// The whole path of the raster at a path, and how large its cells are; false when there is none.
bool readRaster(const String& path, String& wholePath, double& cellSize) {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  const auto support = create<IRasterSupport>(CLSID_RasterSupport);
  ComPtr<IDataElement> element;
  BString whole;
  const KeptError quiet;
  if (!utilities || !support) return false;
  const bool isThere = SUCCEEDED(utilities->MakeDataElement(path, nullptr, element.out())) &&
                       SUCCEEDED(element->get_CatalogPath(whole.out())) &&
                       SUCCEEDED(support->GetCellSize(element.get(), nullptr, &cellSize)) && cellSize > 0;
  if (isThere) wholePath = whole.c_str();
  return isThere;
}

class GPCellSize final : public Object<TextValue, IGPCellSize> {
 public:
  GPCellSize() : Object(CLSID_GPCellSize, L"analysis_cell_size") {}
  HRESULT get_CellSize(double* size, BSTR* text) override {
    if (!size || !text) return E_POINTER;
    *size = 0;
    RETURN_IF_FAILED(GetAsText(text));
    String path;
    return isEmpty() || isKeyword(text_) || isSize(text_, *size) || readRaster(text_, path, *size) ? S_OK
                                                                                                   : S_FALSE;
  }
  HRESULT put_CellSize(const VARIANT& size) override { return SetAsText(Variant(size).text(), nullptr); }

 protected:
  String format() const override { return text_; }
  bool parse(const String& text) override {
    double size = 0;
    if (!isKeyword(text) && !isSize(text, size)) return readRaster(text, text_, size);
    text_ = text;
    return true;
  }
  // A raster may have gone since.
  bool restore(const String& text) override { return text_ = text, true; }

 private:
  static bool isKeyword(const String& text) {
    return text.CompareNoCase(L"MAXOF") == 0 || text.CompareNoCase(L"MINOF") == 0;
  }
  static bool isSize(const String& text, double& size) {
    std::vector<double> numbers;
    if (!readNumbers(text, numbers) || numbers.size() != 1 || !(numbers[0] > 0)) return false;
    size = numbers[0];
    return true;
  }

  String text_;
};

const ClassRegistration classes[] = {
    registerClass<GPEnvelope>(CLSID_GPEnvelope, L"qiro.GPEnvelope"),
    registerClass<GPExtent>(CLSID_GPExtent, L"qiro.GPExtent"),
    registerClass<GPPoint>(CLSID_GPPoint, L"qiro.GPPoint"),
    registerClass<GPSpatialReference>(CLSID_GPSpatialReference, L"qiro.GPSpatialReference"),
    registerClass<GPCoordinateSystem>(CLSID_GPCoordinateSystem, L"qiro.GPCoordinateSystem"),
    registerClass<GPCellSize>(CLSID_GPCellSize, L"qiro.GPCellSize"),
};
const XmlTypeRegistration xmlTypes[] = {
    {L"GPEnvelope", CLSID_GPEnvelope},
    {L"GPExtent", CLSID_GPExtent},
    {L"GPPoint", CLSID_GPPoint},
    {L"GPSpatialReference", CLSID_GPSpatialReference},
    {L"GPCoordinateSystem", CLSID_GPCoordinateSystem},
    {L"analysis_cell_size", CLSID_GPCellSize},
};

}  // namespace
}  // namespace qiro
