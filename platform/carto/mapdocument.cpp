// Documents: storages with a stream for the maps, or the layers of a globe, and one for the page. Streams of
// others stay as they are, and go along when the document is saved under another name.
//
//   Version   the form of the streams (2 bytes), and the release that they are written for (4 bytes)
//   Maps      their number, and the maps
//   Layout    the page
#include <memory>
#include <optional>

#include "platform/carto/map.h"
#include "platform/carto/mapoftools.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/valueobject.h"
#include "platform/objects/storagefile.h"
#include "platform/text/documentplace.h"

namespace qiro {
namespace {

constexpr const wchar_t *kVersion = L"Version", *kMaps = L"Maps", *kLayout = L"Layout";
// The one form that save writes and the highest that open takes: with 1 here, a stream that says 0
// or 2 is refused. Raise it when the streams change, and keep reading the lower forms in open.
constexpr short kForm = 1;

// A document as a file: what is in it is read and written through here.
class DocumentFile {
 public:
  explicit DocumentFile(const wchar_t* kind) : kind_(kind) {}

  // Leaves release_ alone, so a release set before New counts for the first save.
  void begin(const String& path) {
    file_ = std::make_unique<StorageFile>(path, kind_, StorageFile::Use::Replace);
    path_ = path;
  }
  // Works on a local file and moves it into file_ only after `read` has come back. A throw on the
  // way leaves the former file, path and release in place, so a document that was open can still
  // be saved.
  template <class Read>
  void open(const String& path, Read read) {
    auto opened = std::make_unique<StorageFile>(path, kind_, StorageFile::Use::Change);
    const auto version = opened->read(kVersion);
    short form = 0;
    auto release = qiroTellixVersionCurrent;
    if (!version) opened->refuse();
    opened->check(KelStreamRead(version.get(), &form));
    opened->check(KelStreamRead(version.get(), &release));
    if (form < 1 || form > kForm)
      throw Failure{E_FAIL, L"The " + std::wstring(kind_) + L" '" + path.str() +
                                L"' was written by a newer release of the software."};
    // Never used by name: it counts for as long as it lives. It has to stand before `read` runs,
    // because layers and pictures load their paths in there and relative ones start from where
    // this document lies.
    const DocumentPlace place(path, false);
    read(*opened);
    // The storage stays with the document after reading, since a later save writes into it and so
    // takes along the streams that nobody here knows.
    file_ = std::move(opened);
    path_ = path, release_ = release;
  }
  // Needs a file from begin or open. `write` gets this object back and puts its lists in through
  // writeList, between the Version stream and the commit.
  template <class Write>
  void save(const String& path, bool relativePaths, Write write) {
    if (!file_) throw Failure{E_FAIL, L"There is no document to save: none was opened or made."};
    const DocumentPlace place(path, relativePaths);
    const auto version = file_->write(kVersion);
    file_->check(KelStreamWrite(version.get(), kForm));
    file_->check(KelStreamWrite(version.get(), release_));
    write(*this);
    // Comes after all streams are written. If one of them throws, this is skipped and path_ still
    // names the old file.
    file_->commitAs(path);
    path_ = path;
  }
  // Objects are written in the form that the document's release knows.
  void writeList(const wchar_t* name, IArray* objects) {
    const auto stream = create<IObjectStream>(CLSID_ObjectStream);
    if (!stream) throw E_FAIL;
    check(query<IDocumentVersion>(stream)->put_DocumentVersion(release_));
    check(stream->putref_Stream(file_->write(name).get()));
    // The objects get the object stream and not the plain one below it, as only the former carries
    // the release. That is why the release is set first.
    writeObjects(*file_, query<IStream>(stream).get(), objects);
  }
  // A null file_ is what save takes for no document. release_ stays as it was.
  void close() { file_.reset(), path_.Empty(); }

  const String& path() const { return path_; }
  qiroTellixVersion release() const { return release_; }
  void setRelease(qiroTellixVersion release) { release_ = release; }

 private:
  const wchar_t* const kind_;
  std::unique_ptr<StorageFile> file_;
  String path_;
  qiroTellixVersion release_ = qiroTellixVersionCurrent;
};

ComPtr<IArray> newArray() {
  const auto array = create<IArray>(CLSID_Array);
  if (!array) throw E_FAIL;
  return array;
}
// Reads back what writeList stored under the same name. The name tells the kinds of documents
// apart: a globe has a Layers stream but no Maps, so opening it as a map document ends here,
// before the caller has changed its own lists.
ComPtr<IArray> readList(const StorageFile& file, const wchar_t* name, const IID& kind) {
  const auto stream = file.read(name);
  if (!stream) file.refuse();  // maps are no globe
  return readObjects(file, stream.get(), kind);
}

// Counts on elementAt to give null for an index outside the list. With two maps, 0 and 1 are
// answered, and 2 gives E_INVALIDARG with *item set to null.
template <class Item>
HRESULT itemAt(IArray* items, std::int32_t index, Item** item) {
  if (!item) return E_POINTER;
  *item = nullptr;
  const auto found = elementAt<Item>(items, index);
  return found ? found.copyTo(item) : E_INVALIDARG;
}
// Looks for the object itself, not for an equal one, and takes out the first match only: from A,
// B, B it removes index 1 and leaves the second B. Returning at once also means that the loop
// never goes on over a list that has shrunk.
HRESULT remove(IArray* items, IUnknown* item) {
  for (std::int32_t i = 0; i < countOf(items); ++i)
    if (isSameObject(elementAt<IUnknown>(items, i).get(), item)) return items->Remove(i);
  return E_INVALIDARG;
}

// Holds the maps and the page in memory and goes to file_ to open, save and close. DocumentFile
// reports failure by throwing, so the methods that use it that way run inside answer, which has to
// turn it into an HRESULT.
class MapDocument final : public Object<IMapDocument, IMapDocumentEdit, IPreOpenSetting, IDocumentVersion> {
 public:
  HRESULT New(const wchar_t* path) override {
    if (!path) return E_POINTER;
    return answer([&] {
      // The new map is complete before begin and closeMaps run, so a failure in making it leaves
      // the open document untouched.
      const auto maps = newArray();
      const auto map = create<IMap>(CLSID_Map);
      check(map->put_Name(L"Layers"));
      check(maps->Add(map.get()));
      file_.begin(path);
      closeMaps();
      maps_ = maps, layout_ = create<IElementContainer>(CLSID_PageLayout);
    });
  }
  // Nothing of ours has a password.
  HRESULT Open(const wchar_t* path, const wchar_t*) override {
    if (!path) return E_POINTER;
    return answer([&] {
      file_.open(path, [&](const StorageFile& file) {
        // Both lists are read before the old maps are closed: a document whose page can't be read
        // does not cost the caller the one that is open.
        const auto maps = readList(file, kMaps, IMap::iid);
        const auto layouts = readList(file, kLayout, IUnknown::iid);
        closeMaps();
        // The Layout list holds one page or none. For an empty list layout_ becomes null, which
        // get_PageLayout hands on.
        maps_ = maps, layout_ = elementAt<IUnknown>(layouts.get(), 0);
      });
    });
  }
  HRESULT get_DocumentFilename(BSTR* path) override { return answerText(file_.path().view(), path); }
  HRESULT get_MapCount(std::int32_t* count) override { return answerValue(countOf(maps_.get()), count); }
  HRESULT get_Map(std::int32_t index, IMap** map) override { return itemAt(maps_.get(), index, map); }
  HRESULT AddMap(IMap* map) override { return map && maps_ ? maps_->Add(map) : E_INVALIDARG; }
  HRESULT DeleteMap(IMap* map) override { return remove(maps_.get(), map); }
  HRESULT get_PageLayout(IUnknown** layout) override { return layout_.copyTo(layout); }

  HRESULT Save(VARIANT_BOOL relativePaths, VARIANT_BOOL thumbnail) override {
    return SaveAs(file_.path(), relativePaths, thumbnail);
  }
  HRESULT SaveAs(const wchar_t* path, VARIANT_BOOL relativePaths, VARIANT_BOOL) override {
    if (!path) return E_POINTER;
    return answer([&] {
      file_.save(path, relativePaths != VARIANT_FALSE, [&](DocumentFile& file) {
        // writeList takes a list, so the page goes into one. Without a page the list is empty but
        // still written, because Open refuses a document that has no Layout stream.
        const auto layouts = newArray();
        if (layout_) check(layouts->Add(layout_.get()));
        file.writeList(kMaps, maps_.get());
        file.writeList(kLayout, layouts.get());
      });
    });
  }
  // Saves nothing. closeMaps walks maps_, so it has to come before the reset.
  HRESULT Close() override {
    return answer([&] {
      file_.close();
      closeMaps();
      maps_.reset(), layout_.reset();
    });
  }

  HRESULT put_ConnectsToData(VARIANT_BOOL) override { return S_OK; }
  HRESULT get_DocumentVersion(qiroTellixVersion* version) override {
    return answerValue(file_.release(), version);
  }
  // Only noted here. The next save writes it to the Version stream and sets it on the stream of
  // each list.
  HRESULT put_DocumentVersion(qiroTellixVersion version) override { return file_.setRelease(version), S_OK; }

 private:
  // Call this before maps_ is replaced or dropped. If one of these maps is the application's,
  // MapOfTools lets go of it; otherwise tools would go on finding layers of a document that is
  // closed.
  void closeMaps() {
    for (const auto& map : elementsOf<IMap>(maps_)) MapOfTools::close(map.get());
  }

  DocumentFile file_{L"map document"};
  ComPtr<IArray> maps_;  // null while nothing is open
  ComPtr<IUnknown> layout_;
};

// The same work with DocumentFile for a single list of layers. There are no maps to close with
// MapOfTools and no page. The release can't be set from outside: it is the current one until a
// document is opened, and then that document's.
class GlobeDocument final : public Object<IGlobeDocument, IPreOpenSetting> {
 public:
  HRESULT New(const wchar_t* path) override {
    if (!path) return E_POINTER;
    return answer([&] { file_.begin(path), layers_ = newArray(); });
  }
  HRESULT Open(const wchar_t* path, const wchar_t*) override {
    if (!path) return E_POINTER;
    return answer([&] {
      // readList throws before the assignment, so a failed Open keeps the layers that were there.
      file_.open(path, [&](const StorageFile& file) { layers_ = readList(file, kLayers, ILayer::iid); });
    });
  }
  HRESULT get_LayerCount(std::int32_t* count) override { return answerValue(countOf(layers_.get()), count); }
  HRESULT get_Layer(std::int32_t index, ILayer** layer) override {
    return itemAt(layers_.get(), index, layer);
  }
  HRESULT AddLayer(ILayer* layer) override { return layer && layers_ ? layers_->Add(layer) : E_INVALIDARG; }
  HRESULT DeleteLayer(ILayer* layer) override { return remove(layers_.get(), layer); }
  HRESULT SaveAs(const wchar_t* path, VARIANT_BOOL relativePaths, VARIANT_BOOL) override {
    if (!path) return E_POINTER;
    return answer([&] {
      file_.save(path, relativePaths != VARIANT_FALSE,
                 [&](DocumentFile& file) { file.writeList(kLayers, layers_.get()); });
    });
  }
  HRESULT Close() override { return file_.close(), layers_.reset(), S_OK; }
  HRESULT put_ConnectsToData(VARIANT_BOOL) override { return S_OK; }

 private:
  static constexpr const wchar_t* kLayers = L"Layers";
  DocumentFile file_{L"globe document"};
  ComPtr<IArray> layers_;  // null while nothing is open
};

// Nothing refers to this array by name: constructing it ties the classes to their CLSIDs, by which
// create finds them.
const ClassRegistration registrations[] = {
    registerClass<MapDocument>(CLSID_MapDocument, L"qiro.MapDocument"),
    registerClass<GlobeDocument>(CLSID_GlobeDocument, L"qiro.GlobeDocument"),
};

}  // namespace
}  // namespace qiro
