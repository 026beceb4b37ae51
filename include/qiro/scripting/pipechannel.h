// PipeChannel: one side of the talk between a script and its host. The script asks, the host answers:
//
//   channel.clear();                          // script
//   channel.add(value); channel.add(L"text");
//   channel.ask(PipeOperation::createValue);
//   if (channel.readStatus() == 1 && SUCCEEDED(channel.readBlob())) channel.take(answer);
//   return E_FAIL;                            // why, the host has told: its words lie pending
//
// One request at a time, on one thread. What is written goes out as one piece. A script's goes with its blob, or
// before the next answer is read; a host's when it turns to the next request, so that it has let go of the data by
// then. A script's channel is its own: a process that was forked from it opens another one.
#pragma once

#include <chrono>
#include <memory>
#include <vector>

#include "platform/com/stream.h"
#include "platform/com/variant.h"
#include "platform/gp/travellinglayers.h"
#include "platform/os/forks.h"
#include "platform/os/handle.h"
#include "platform/os/pipereader.h"
#include "platform/os/process.h"
#include "platform/text/bstring.h"
#include "platform/text/objectstream.h"

namespace qiro {

enum class PipeOperation : std::uint32_t {
  message = 1,
  runTool = 2,
  describe = 3,
  searchCursor = 4,
  nextRow = 5,
  clearCursor = 6,
  updateCursor = 7,
  insertRow = 8,
  updateRow = 9,
  deleteRow = 10,
  insertCursor = 11,
  createValue = 12,
  makeDataElement = 13,
  createParameterValue = 14,
  openDataset = 15,
  nameOfLocation = 16,
  putEnvironment = 17,
  valueOfObject = 18,
  exists = 19,
  validateFieldName = 20,
  validateTableName = 21,
  qualifyFieldName = 22,
  qualifyTableName = 23,
  parseFieldName = 24,
  parseTableName = 25,
  decodeTable = 26,
  listData = 27,
  refreshCatalog = 28,
  createScratchName = 29,
  createUniqueName = 30,
  validateTool = 31,
  open = 32,
  openLocation = 33,
  setProgressor = 39,
  resetProgressor = 40,
  setProgressorLabel = 41,
  setProgressorPosition = 42,
  setSymbologyLayer = 43,
  getSymbologyLayer = 44,
  rowsAgain = 45,  // has no answer
};
inline constexpr std::uint32_t kPastLastOperation = 46;

// What a refusal is explained by: asked of the host's messages as a property is asked of data.
inline constexpr wchar_t kWhyRefused[] = L"WhyRefused";
// The same for the code with which a cursor has ended.
inline constexpr wchar_t kHowEnded[] = L"HowEnded";
// The folder that a script works in is told in the same way, as a text: names without a folder mean it.
inline constexpr wchar_t kWorksIn[] = L"WorksIn";

// So is the program that runs a script: the tools in Python that it calls run with the same.
inline constexpr wchar_t kRunsWith[] = L"RunsWith";

// And a forked process tells of which one it is a copy, by its id.
inline constexpr wchar_t kForkOf[] = L"ForkOf";
// Before that its parent has asked for what its cursors have written to be kept: the new process works beside them. The
// answer is whether the host will serve that.
inline constexpr wchar_t kKeepsRows[] = L"KeepsRows";

// A script that brings the numbers of layers back says so before anything else.
inline constexpr wchar_t kKeepsLayers[] = L"KeepsLayers";
// The numbers of layers that no value of the script means any more: "12;15".
inline constexpr wchar_t kForgetsLayers[] = L"ForgetsLayers";
// The text that means a value and nothing else, for lists.
inline constexpr wchar_t kTextOfValue[] = L"TextOfValue";

class HostsLayers;

class PipeChannel {
 public:
  explicit PipeChannel(HANDLE pipe);        // which stays the caller's
  explicit PipeChannel(std::wstring name);  // opens it
  ~PipeChannel();
  PipeChannel(const PipeChannel&) = delete;
  PipeChannel& operator=(const PipeChannel&) = delete;
  HANDLE pipe() const { return pipe_; }
  // From now on the layers of values are found again when these come back.
  void keepLayers(TravellingLayers& layers) { layers_ = &layers; }

  // What is sent next.
  void clear();
  IStream* request() const { return outgoing_.get(); }
  std::size_t size() const;  // of the request so far, in bytes
  HRESULT add(IUnknown* object) {
    const TravellingLayers::Part part(layers_);
    return SaveObject(object, outgoing_.get(), true);
  }
  HRESULT add(const wchar_t* text) { return WriteString(outgoing_.get(), text); }
  HRESULT add(const VARIANT& value) { return Write(outgoing_.get(), value); }

  // False when the other side is gone.
  bool isOpen() const { return open_; }
  HRESULT requireHost() const;  // a failure with words for that
  // Whether it is still that of the process from which this one was forked.
  bool isOfParent() const { return forks_ != forksSoFar(); }
  bool ask(PipeOperation operation);                          // with the blob
  bool isAnsweredWithin(std::chrono::milliseconds patience);  // behind a request
  bool awaitAnswer();  // behind a request: until the host answers, it hears of Ctrl+C. Answers whether it has
  // How often the script has changed data: rows that it has read ahead may be others since.
  std::uint64_t changes() const { return changes_; }
  void noteChange() { ++changes_; }
  void runsWith(std::wstring program) { program_ = std::move(program); }
  bool keepRows();  // false where the host serves no forked processes
  bool writeWord(std::uint32_t word);
  bool writeDouble(double value);
  bool writeBlob();  // its size, then its bytes
  bool send();       // what has no blob, and no answer either

  std::uint32_t readWord();  // 0 when the pipe fails
  // How the host answers a request for data: 0 is a refusal. The host is asked for its words then, and they
  // become the pending error information, as if the work had failed here.
  std::uint32_t readStatus();
  HRESULT readResult();  // the same: S_OK for 1, S_FALSE for 2, else a failure
  // What the host says of the request before, where that has no answer or was refused. Empty for nothing.
  String askWhyRefused();
  HRESULT askHowEnded();  // behind the end of a cursor that has lost rows
  bool readDouble(double& value);
  // A property of an object, as the host knows it. S_FALSE and an empty value when there is no such property.
  HRESULT describe(IUnknown* object, const wchar_t* property, VARIANT* value);
  // Reads the next blob whole. E_FAIL for one that does not arrive, and for a size that nobody means.
  HRESULT readBlob();
  IStream* reply() const { return incoming_.get(); }
  bool hasMore() const;                        // whether not all of it is taken
  HRESULT takeAny(ComPtr<IUnknown>& object) {  // or null
    const TravellingLayers::Part part(layers_);
    return LoadObject(object, incoming_.get());
  }
  template <class T>
  HRESULT take(ComPtr<T>& object) {
    ComPtr<IUnknown> read;
    RETURN_IF_FAILED(takeAny(read));
    object = query<T>(read);
    return object ? S_OK : E_NOINTERFACE;
  }
  HRESULT take(BString& text) { return ReadString(incoming_.get(), text); }
  HRESULT take(VARIANT* value) { return Read(incoming_.get(), value); }

 private:
  bool read(void* bytes, std::uint32_t size);
  bool write(const void* bytes, std::uint32_t size);
  bool receive();
  void leaveToParent();
  void begin();
  void tellForgotten();
  void tellFolder();
  HRESULT tell(const wchar_t* question, const std::wstring& text, VARIANT* answer = nullptr);
  HRESULT askForProperty(IUnknown* object, const wchar_t* property);
  Variant askOfRefusal(const wchar_t* property);
  HRESULT readProperty(std::uint32_t status, VARIANT* value);

  HANDLE pipe_;
  TravellingLayers* layers_ = nullptr;
  std::unique_ptr<HostsLayers> ofHost_;  // that a script has the numbers of
  PipeReader reader_;
  bool open_ = true;
  std::uint64_t changes_ = 0;
  ComPtr<IStream> outgoing_;
  ComPtr<IStream> incoming_;
  std::vector<unsigned char> buffer_;
  std::vector<unsigned char> unsent_;
  std::vector<unsigned char> received_ = std::vector<unsigned char>(1u << 16);
  DWORD arrived_ = 0, taken_ = 0;  // the first `arrived_` bytes count, and are read up to `taken_`
  std::wstring folder_;            // that the host was told
  std::wstring program_;           // of the script; empty for none that runs others
  std::wstring name_;              // of a pipe that was opened here
  unsigned forks_ = forksSoFar();
  DWORD process_ = GetCurrentProcessId();
  DWORD host_ = 0;    // the process behind the pipe
  DWORD forkOf_ = 0;  // the process that this one was forked from, if any
  DWORD parent_ = 0;  // the same, until the host was told
};

}  // namespace qiro
