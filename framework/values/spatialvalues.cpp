// Extents, envelopes, points, coordinate systems and cell sizes as parameter values.
#include <algorithm>
#include <array>
#include <limits>
#include <span>
#include <vector>

#include "framework/values/textvalue.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/rastersupport.h"
#include "platform/gp/utilities.h"
#include "platform/os/utf8.h"

namespace qiro {
namespace {

using NumberReader = bool(const String& text, double& number);

// Numbers separated by blanks; false for anything else among them.
bool readNumbers(const String& text, std::vector<double>& numbers, NumberReader& read = numberFrom) {
  // The loop works on a trimmed copy. An empty or blank text therefore succeeds with no numbers,
  // and it is for the callers to check how many they got.
  String rest(text);
  rest.Trim();
  while (!rest.IsEmpty()) {
    const int blank = rest.Find(L' ');
    double number = 0;
    // With "10  20" the first blank is at 2, so "10" is read; the rest " 20" is trimmed to "20",
    // where no blank is found and the whole rest is read. When a piece is refused, the numbers
    // before it stay in the vector.
    if (!read(blank < 0 ? rest : rest.Left(blank), number)) return false;
    numbers.push_back(number);
    rest = blank < 0 ? String() : rest.Mid(blank + 1);
    rest.TrimLeft();
  }
  return true;
}

// The counterpart of readNumbers: one blank between numbers and none at the ends.
String writeNumbers(std::span<const double> numbers) {
  String text;
  for (const double number : numbers) {
    if (!text.IsEmpty()) text += L' ';
    text += ToString(number);
  }
  return text;
}

// The order is XMin, YMin, XMax, YMax, which readBox relies on.
String boxText(IEnvelope* envelope) {
  const WKSEnvelope box = envelopeOf(envelope);
  return writeNumbers(std::array{box.XMin, box.YMin, box.XMax, box.YMax});
}

bool readBox(const String& text, WKSEnvelope& box, NumberReader& read = numberFrom) {
  std::vector<double> numbers;
  // The count is tested before the numbers are indexed. "0 0 10 5" is a box, "10 0 0 5" is not, as
  // 10 exceeds 0; a box without width or height passes. On refusal box is left untouched.
  if (!readNumbers(text, numbers, read) || numbers.size() != 4 || numbers[0] > numbers[2] ||
      numbers[1] > numbers[3]) {
    return false;
  }
  box = {numbers[0], numbers[1], numbers[2], numbers[3]};
  return true;
}

String systemText(ISpatialReference* reference) {
  const auto system = coordinateSystemOf(reference);
  // No coordinate system gives an empty text, which storedReference takes as the sign that there
  // is nothing to store.
  return system ? String(fromUtf8(system->wkt2())) : String();
}

// Null where no data lies, and for data that names none.
ComPtr<ISpatialReference> systemOfData(const String& path) {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ComPtr<IDataElement> element;
  ComPtr<ISpatialReference> reference;
  const KeptError quiet;
  // The result of the call is not looked at: reference starts as null and is filled only if a data
  // element with a geographic side was made.
  if (utilities) utilities->MakeDataElement(path, nullptr, element.out());
  if (const auto data = query<IDEGeoDataset>(element)) data->get_SpatialReference(reference.out());
  return coordinateSystemOf(reference.get()) ? reference : nullptr;
}

// The text is the system's well-known text; a code ("4326") or a name of the register is read too, and a dataset,
// whose system is meant.
bool readSystem(const String& text, ComPtr<ISpatialReference>& reference) {
  // The text is tried as a system first and as the path of a dataset second, so a text that could
  // be both names the system. An empty text is never looked up as a path. The caller's reference
  // changes only on success.
  auto found = spatialReferenceOf(text.str());
  if (!found && !text.IsEmpty()) found = systemOfData(text);
  if (found) reference = found;
  return static_cast<bool>(found);
}

// How a reference keeps coordinates, in the order of storing. What it has not set is no number.
using Storage = std::array<double, 14>;
Storage storageOf(ISpatialReference* reference) {
  Storage numbers;
  // Filling with NaN first marks the numbers that a getter does not supply; writeNumbers then
  // still writes fourteen of them, and their places stay fixed.
  numbers.fill(std::numeric_limits<double>::quiet_NaN());
  // The names are bound to the array's elements, so the getters write straight into it. Their
  // order is the stored format: the step and tolerance for x and y come before the z range.
  // Reordering them would change the meaning of texts already stored.
  auto& [xMin, xMax, yMin, yMax, xyStep, xyTolerance, zMin, zMax, zStep, zTolerance, mMin, mMax, mStep,
         mTolerance] = numbers;
  // Both interfaces are used without a test, so the reference must be there and support them.
  // storedReference calls this only once it has got a system text.
  const auto resolution = query<ISpatialReferenceResolution>(reference);
  const auto tolerance = query<ISpatialReferenceTolerance>(reference);
  reference->GetDomain(&xMin, &xMax, &yMin, &yMax);
  reference->GetZDomain(&zMin, &zMax), reference->GetMDomain(&mMin, &mMax);
  resolution->get_XYResolution(VARIANT_FALSE, &xyStep), resolution->get_ZResolution(VARIANT_FALSE, &zStep);
  resolution->get_MResolution(&mStep), tolerance->get_XYTolerance(&xyTolerance);
  tolerance->get_ZTolerance(&zTolerance), tolerance->get_MTolerance(&mTolerance);
  return numbers;
}
void takeStorage(ISpatialReference* reference, const Storage& numbers) {
  // This list must match the one in storageOf name for name. The compiler sees fourteen doubles in
  // either case and would not notice two that were swapped.
  const auto& [xMin, xMax, yMin, yMax, xyStep, xyTolerance, zMin, zMax, zStep, zTolerance, mMin, mMax, mStep,
               mTolerance] = numbers;
  const auto resolution = query<ISpatialReferenceResolution>(reference);
  const auto tolerance = query<ISpatialReferenceTolerance>(reference);
  // Each refuses what is no number, and keeps what suits the system.
  reference->SetDomain(xMin, xMax, yMin, yMax);
  reference->SetZDomain(zMin, zMax), reference->SetMDomain(mMin, mMax);
  resolution->put_XYResolution(VARIANT_FALSE, xyStep), resolution->put_ZResolution(VARIANT_FALSE, zStep);
  resolution->put_MResolution(mStep), tolerance->put_XYTolerance(xyTolerance);
  tolerance->put_ZTolerance(zTolerance), tolerance->put_MTolerance(mTolerance);
}

// The system, and behind a "|" the numbers that its text leaves out; the numbers may be missing.
String storedReference(ISpatialReference* reference) {
  const String system = systemText(reference);
  // Without a system there is no bar and there are no numbers either, so the result is empty and
  // restoreBox can recognise it.
  return system.IsEmpty() ? system : system + L"|" + writeNumbers(storageOf(reference));
}
bool restoreReference(const String& text, ComPtr<ISpatialReference>& reference) {
  std::vector<double> numbers;
  Storage storage;
  // The last bar is taken, so a bar inside the system's own text does no harm.
  const int bar = text.ReverseFind(L'|');
  // What follows the bar counts as storage only if it is exactly fourteen numbers. "4326|1 2" has
  // two, so the whole of it is handed to readSystem, bar included.
  const bool hasNumbers = bar > 0 && readNumbers(text.Mid(bar + 1), numbers, storedNumberFrom) &&
                          numbers.size() == storage.size();
  if (!readSystem(hasNumbers ? text.Left(bar) : text, reference)) return false;
  if (!hasNumbers) return true;
  std::copy(numbers.begin(), numbers.end(), storage.begin());
  // The system has to be read first, since the numbers are set on the object that readSystem has
  // just put into reference.
  takeStorage(reference.get(), storage);
  return true;
}

// The box with its coordinate system behind a "|", as it is stored.
String storedBox(IEnvelope* envelope) {
  // The envelope must not be null. The first bar is written even if there is no system, as in "0 0
  // 10 5|", and restoreBox requires it.
  ComPtr<ISpatialReference> reference;
  query<IGeometry>(envelope)->get_SpatialReference(reference.out());
  return boxText(envelope) + L"|" + storedReference(reference.get());
}
bool restoreBox(const String& text, ComPtr<IEnvelope>& envelope) {
  // Here the first bar counts, as the box has none, while the reference behind it may bring its
  // own. "0 0 10 5|4326" splits into the box and "4326"; a further bar would be left to
  // restoreReference.
  const int bar = text.Find(L'|');
  WKSEnvelope box;
  ComPtr<ISpatialReference> reference;
  if (bar < 0 || !readBox(text.Left(bar), box, storedNumberFrom)) return false;
  const String system = text.Mid(bar + 1);
  // An empty rest is valid and gives a box without a system. A rest that cannot be read refuses
  // the whole text, so a box does not silently lose its system.
  if (!system.IsEmpty() && !restoreReference(system, reference)) return false;
  // Assigned last, so a refused text leaves the caller's envelope as it was.
  envelope = makeEnvelope(box, reference.get());
  return true;
}

// Keeps a box of its own: envelopes are cloned on the way in and out, so a caller that changes its
// envelope later does not change the value. The displayed text has the four numbers alone, while
// the stored one carries the coordinate system too.
class GPEnvelope final : public Object<TextValue, IGPEnvelope> {
 public:
  GPEnvelope() : Object(CLSID_GPEnvelope, L"GPEnvelope") {}
  HRESULT get_Envelope(IEnvelope** envelope) override { return cloneOf(envelope_).copyTo(envelope); }
  HRESULT putref_Envelope(IEnvelope* envelope) override {
    envelope_ = cloneOf(envelope);
    // This also covers an envelope that could not be cloned: the value is then emptied, not marked
    // as filled with nothing behind it.
    if (!envelope_) return Empty();
    setFilled();
    return S_OK;
  }

 protected:
  String format() const override { return boxText(envelope_.get()); }
  bool parse(const String& text) override {
    WKSEnvelope box;
    if (!readBox(text, box)) return false;
    // A typed box names no coordinate system, so the envelope gets none.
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
// qiroGPExtentGiven has no row on purpose of the lookup: format finds no word for it and writes
// the box instead. A new kind without a box needs a row here.
constexpr ExtentKeyword kExtents[] = {
    {qiroGPExtentOperation, L"DEFAULT"}, {qiroGPExtentUnion, L"MAXOF"}, {qiroGPExtentIntersection, L"MINOF"}};

// Holds either a keyword or a box. The rule between the two fields is that envelope_ is set when
// kind_ is qiroGPExtentGiven and null otherwise; PutExtent, parse and restore each keep to it.
class GPExtent final : public Object<TextValue, IGPExtent> {
 public:
  GPExtent() : Object(CLSID_GPExtent, L"GPExtent") {}
  HRESULT GetExtent(qiroGPExtentEnum* kind, IEnvelope** extent) override {
    if (!kind) return E_POINTER;
    *kind = isEmpty() ? qiroGPExtentUnion : kind_;
    // An empty value answers with the union and a null envelope, regardless of what the fields
    // still hold.
    return (isEmpty() ? ComPtr<IEnvelope>() : cloneOf(envelope_)).copyTo(extent);
  }
  HRESULT PutExtent(qiroGPExtentEnum kind, IEnvelope* extent) override {
    // The two conditions must agree. A given extent without an envelope is refused, and so is a
    // union that comes with one.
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
      // Case does not matter, so "maxof" is read as the union. The envelope is dropped together
      // with the old kind, or a former box would linger behind the keyword.
      if (text.CompareNoCase(row.word) == 0) return kind_ = row.kind, envelope_.reset(), true;
    }
    WKSEnvelope box;
    if (!readBox(text, box)) return false;
    kind_ = qiroGPExtentGiven;
    envelope_ = makeEnvelope(box);
    return true;
  }
  String stored() const override {
    // Keywords are stored as their bare word; only a box gets a bar, and restore tells the two
    // apart by it.
    return kind_ == qiroGPExtentGiven ? storedBox(envelope_.get()) : format();
  }
  bool restore(const String& text) override {
    // "MAXOF" has no bar and goes to parse, which also reads a plain box. "0 0 10 5|" has one and
    // becomes a given extent without a system.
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
  String format() const override { return writeNumbers(std::array{at_.X, at_.Y}); }
  bool parse(const String& text) override {
    std::vector<double> numbers;
    // Exactly two numbers, x before y; "3 4 5" is refused and leaves the point where it was.
    if (!readNumbers(text, numbers) || numbers.size() != 2) return false;
    at_ = {numbers[0], numbers[1]};
    return true;
  }
  bool restore(const String& text) override {
    std::vector<double> numbers;
    // The same as parse, but with the reader for stored numbers, which is also the one used for
    // stored boxes.
    if (!readNumbers(text, numbers, storedNumberFrom) || numbers.size() != 2) return false;
    at_ = {numbers[0], numbers[1]};
    return true;
  }

 private:
  WKSPoint at_;
};

// Keeps the reference it is given and hands out that same object, not a clone, unlike the
// envelopes above. Its text is the system alone; the stored text adds the numbers for domain,
// resolution and tolerance.
class GPSpatialReference final : public Object<TextValue, IGPSpatialReference> {
 public:
  GPSpatialReference() : Object(CLSID_GPSpatialReference, L"GPSpatialReference") {}
  HRESULT get_SpatialReference(ISpatialReference** reference) override {
    return (isEmpty() ? ComPtr<ISpatialReference>() : reference_).copyTo(reference);
  }
  HRESULT putref_SpatialReference(ISpatialReference* reference) override {
    // A reference that has no coordinate system empties the value, just as null does, so a filled
    // value has a system that format can write.
    if (!coordinateSystemOf(reference)) return Empty();
    reference_ = reference;
    setFilled();
    return S_OK;
  }

 protected:
  String format() const override { return systemText(reference_.get()); }
  bool parse(const String& text) override { return readSystem(text, reference_); }
  String stored() const override { return storedReference(reference_.get()); }
  bool restore(const String& text) override { return restoreReference(text, reference_); }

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
  // Both interfaces share one field: what is set through one is read through the other, with the
  // same check for a coordinate system.
  HRESULT get_SpatialReference(ISpatialReference** reference) override {
    return get_CoordinateSystem(reference);
  }
  HRESULT putref_SpatialReference(ISpatialReference* reference) override {
    return putref_CoordinateSystem(reference);
  }

 protected:
  String format() const override { return systemText(reference_.get()); }
  bool parse(const String& text) override { return readSystem(text, reference_); }
  String stored() const override { return storedReference(reference_.get()); }
  bool restore(const String& text) override { return restoreReference(text, reference_); }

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
  // Each step needs the one before it, and the chain stops at the first failure. A cell size of
  // zero or less counts as no raster. The size is written before it is tested, so callers should
  // not use it when the answer is false; wholePath is changed only on success.
  const bool isThere = SUCCEEDED(utilities->MakeDataElement(path, nullptr, element.out())) &&
                       SUCCEEDED(element->get_CatalogPath(whole.out())) &&
                       SUCCEEDED(support->GetCellSize(element.get(), nullptr, &cellSize)) && cellSize > 0;
  if (isThere) wholePath = whole.c_str();
  return isThere;
}

// One text stands for three things: a keyword, a positive number, or the path of a raster whose
// cells give the size. Which one it is gets worked out anew at each call, always in that order.
class GPCellSize final : public Object<TextValue, IGPCellSize, IGPStoredPath> {
 public:
  GPCellSize() : Object(CLSID_GPCellSize, L"analysis_cell_size") {}
  HRESULT get_CellSize(double* size, BSTR* text) override {
    if (!size || !text) return E_POINTER;
    *size = 0;
    // The text is answered before the size is sought, so the caller has it even when the raster is
    // not found and the result is S_FALSE.
    RETURN_IF_FAILED(GetAsText(text));
    String path;
    // An empty value and a keyword succeed with size 0, as neither names a number. "30" gives 30
    // without any search for data. Only what is left is opened as a raster, so its current cell
    // size is read at each call.
    return isEmpty() || isKeyword(text_) || isSize(text_, *size) || readRaster(text_, path, *size) ? S_OK
                                                                                                   : S_FALSE;
  }
  HRESULT put_CellSize(const VARIANT& size) override { return SetAsText(Variant(size).text(), nullptr); }
  // Of the raster that says it.
  HRESULT get_Path(BSTR* path) override {
    double size = 0;
    // A keyword or a number has no path and fails; the size read on the way is of no interest
    // here.
    return isKeyword(text_) || isSize(text_, size) ? E_FAIL : answerText(text_.view(), path);
  }
  // Replaces the text without opening the raster, unlike SetAsText, which leads to parse.
  HRESULT put_Path(const wchar_t* path) override { return text_ = path, S_OK; }

 protected:
  String format() const override { return text_; }
  bool parse(const String& text) override {
    double size = 0;
    // For a raster, text_ receives its whole path, not the text as typed. If none is found, parse
    // fails and the former text stays.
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
    // Written as a negation so that NaN is refused along with zero and negative numbers. size is
    // set only on success, which keeps the 0 that get_CellSize starts from.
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
// The names are those that the classes pass to their Object base. The cell size goes by
// "analysis_cell_size" in both places, while its registered class above is called qiro.GPCellSize.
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
