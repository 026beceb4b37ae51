/*
 * Carries requests to the host over a pipe and its answers back. A request is gathered in a memory
 * stream, then written as an operation word, a size and the bytes; these wait in a buffer until
 * something is read or sent. An answer is a status word, mostly followed by a blob that becomes
 * the incoming stream. Before a request the channel may ask small questions of its own, with the
 * waiting stream set aside. Once the pipe breaks, open_ stays false and reads give zero, until a
 * fork opens a new one.
 */
#include "qiro/scripting/pipechannel.h"

#include <algorithm>
#include <cstring>

#include "platform/com/array.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/com/trackcancel.h"
#include "platform/gp/messages.h"
#include "platform/gp/value.h"
#include "platform/os/files.h"
#include "platform/os/interrupt.h"
#include "platform/os/pipe.h"
#include "platform/text/errortext.h"
#include "platform/text/variantvalue.h"
#include "qiro/scripting/pipeframing.h"
#include "src/scripting/pipe/hostslayers.h"

namespace qiro {
namespace {

constexpr std::uint32_t kLargestBlob = 1u << 30;
constexpr std::uint32_t kPiece = 1u << 20;

}  // namespace

PipeChannel::PipeChannel(HANDLE pipe) : pipe_(pipe), reader_(pipe), open_(pipe != INVALID_HANDLE_VALUE) {
  clear();
}
// Only a channel with a name opens its pipe itself, and so may close it and open it again. The
// process behind it is remembered, to tell later whether the handle still means this pipe.
PipeChannel::PipeChannel(std::wstring name) : PipeChannel(openPipe(name)) {
  name_ = std::move(name);
  host_ = processBehind(pipe_);
  keepLayers(TravellingLayers::ofOthers());
}
PipeChannel::~PipeChannel() {
  // A handle that was given to the other constructor stays its giver's: there the name is empty.
  if (!name_.empty() && pipe_ != INVALID_HANDLE_VALUE && processBehind(pipe_) == host_) CloseHandle(pipe_);
}

// Who becomes a daemon closes all descriptors that he has inherited. Their numbers may be those of his own files by now.
void PipeChannel::leaveToParent() {
  if (name_.empty()) return;
  const bool isThere = processBehind(pipe_) == host_;
  // The usual case: the same process as before, with the same host behind the handle. All below is
  // for a fork or a lost handle.
  if (!isOfParent() && isThere) return;
  if (isOfParent()) forkOf_ = std::exchange(process_, GetCurrentProcessId());
  forks_ = forksSoFar();
  parent_ = forkOf_;
  if (isThere) CloseHandle(pipe_);
  pipe_ = openPipe(name_);
  host_ = processBehind(pipe_);
  reader_ = PipeReader(pipe_);
  open_ = pipe_ != INVALID_HANDLE_VALUE;
  // The bytes not yet sent were the parent's and would spoil the new pipe. With an empty folder
  // the next tellFolder counts as the first and tells this host everything again.
  unsent_.clear(), folder_.clear();
  arrived_ = taken_ = 0;
}

// For a new request of the script. The channel's own questions use begin alone: they may come
// while a request waits, and what that one means must stay held.
void PipeChannel::clear() {
  if (ofHost_) ofHost_->beginRequest();
  begin();
}
void PipeChannel::begin() {
  outgoing_.reset();
  CreateMemoryStream(outgoing_.out());
}

std::size_t PipeChannel::size() const {
  STATSTG status{};
  return SUCCEEDED(outgoing_->Stat(&status, 0)) ? status.cbSize : 0;
}
bool PipeChannel::hasMore() const {
  STATSTG status{};
  ULARGE_INTEGER taken = 0;
  return SUCCEEDED(incoming_->Seek(0, STREAM_SEEK_CUR, &taken)) && SUCCEEDED(incoming_->Stat(&status, 0)) &&
         taken < status.cbSize;
}

// As much as has arrived: the other side says nothing more before it is answered.
bool PipeChannel::receive() {
  arrived_ = taken_ = 0;
  // A read that delivers nothing is no end: it is repeated as long as the pipe stands.
  while (open_ && arrived_ == 0)
    open_ = reader_.read(received_.data(), static_cast<DWORD>(received_.size()), &arrived_);
  return open_;
}
bool PipeChannel::isAnsweredWithin(std::chrono::milliseconds patience) {
  // A broken pipe counts as answered, so that the caller does not wait on; its next read fails at
  // once.
  if (!send() || taken_ < arrived_) return true;
  arrived_ = taken_ = 0;
  return reader_.readWithin(patience, received_.data(), static_cast<DWORD>(received_.size()), &arrived_);
}

bool PipeChannel::read(void* bytes, std::uint32_t size) {
  auto* target = static_cast<unsigned char*>(bytes);
  // The host cannot answer what still lies in the buffer here, so that goes out before any
  // waiting.
  if (!send()) return false;
  while (size > 0) {
    if (taken_ == arrived_ && !receive()) return false;
    // If 10 bytes are wanted and 4 have arrived, 4 are copied, the next receive fetches more, and
    // 6 are taken from that. What is left over stays for the next read.
    const std::uint32_t piece = std::min(size, arrived_ - taken_);
    std::memcpy(target, received_.data() + taken_, piece);
    target += piece, taken_ += piece, size -= piece;
  }
  return true;
}
bool PipeChannel::write(const void* bytes, std::uint32_t size) {
  // Has to come before the bytes are added: in a fork it empties the buffer, and they would be
  // lost with it.
  leaveToParent();
  const auto* const first = static_cast<const unsigned char*>(bytes);
  unsent_.insert(unsent_.end(), first, first + size);
  return open_;
}
bool PipeChannel::send() {
  if (open_ && !unsent_.empty())
    open_ =
        GeoprocessingUtil::WriteBlobMemory(pipe_, unsent_.data(), static_cast<std::uint32_t>(unsent_.size()));
  unsent_.clear();
  return open_;
}

bool PipeChannel::writeWord(std::uint32_t word) { return write(&word, sizeof(word)); }
bool PipeChannel::writeDouble(double value) { return write(&value, sizeof(value)); }

bool PipeChannel::writeBlob() {
  void* data = nullptr;
  ULONG size = 0;
  if (FAILED(query<IMemoryBlob>(outgoing_)->ExportToMemory(&data, &size))) return false;
  // With a name the request leaves at once; without one it waits for the next read or send.
  return writeWord(size) && write(data, size) && (name_.empty() || send());
}

// A host that does not know of folders refuses, and looks where it always did.
void PipeChannel::tellFolder() {
  leaveToParent();
  // Set to zero before telling, as tell comes back into this method through describe and would
  // tell it again without end. The folder below is noted before it is told for the same reason.
  if (const DWORD parent = std::exchange(parent_, 0)) tell(kForkOf, std::to_wstring(parent));
  std::wstring folder = currentDirectory();
  if (folder == folder_) return;
  const bool isFirst = folder_.empty();
  folder_ = std::move(folder);
  // Layers are counted only for a host that agrees to keep them.
  if (isFirst && SUCCEEDED(tell(kKeepsLayers, L""))) {
    if (!ofHost_) ofHost_ = std::make_unique<HostsLayers>();
    keepLayers(*ofHost_);
  }
  if (isFirst && !program_.empty()) tell(kRunsWith, program_);
  tell(kWorksIn, folder_);
}

// Not with a question in between: the request that waits for its answer may mean a layer that nothing else does.
void PipeChannel::tellForgotten() {
  const std::wstring numbers = ofHost_ && !isOfParent() ? ofHost_->takeForgotten() : std::wstring();
  if (!numbers.empty()) tell(kForgetsLayers, numbers);
}

bool PipeChannel::keepRows() {
  Variant isServed;
  return SUCCEEDED(tell(kKeepsRows, L"", isServed.out())) && isServed == Variant(true);
}

HRESULT PipeChannel::tell(const wchar_t* question, const std::wstring& words, VARIANT* answer) {
  const KeptError quiet;
  // describe starts a stream of its own. The request that is being put together is set aside for
  // that time and put back afterwards, whether the host agreed or not.
  const ComPtr<IStream> waiting = std::move(outgoing_);
  const auto text = create<IGPString>(CLSID_GPString);
  Variant ignored;
  HRESULT told = text ? text->put_Value(words.c_str()) : E_FAIL;
  if (SUCCEEDED(told))
    told = describe(query<IUnknown>(text).get(), question, answer ? answer : ignored.out());
  outgoing_ = waiting;
  return told;
}

bool PipeChannel::ask(PipeOperation operation) {
  // These are questions with answers, so they must be over before the operation's word is written:
  // between word and blob they would break the request. A message goes without them.
  if (operation != PipeOperation::message) tellForgotten(), tellFolder();
  if (operation == PipeOperation::runTool) noteChange();
  return writeWord(static_cast<std::uint32_t>(operation)) && writeBlob();
}

// The host takes any word for a cancel as long as it works for an answer. Behind that it reads this one: nobody has such a
// cursor, and letting go of one has no answer.
bool PipeChannel::awaitAnswer() {
  constexpr std::chrono::milliseconds kBetweenQuestions(50);
  const auto cancel = create<ITrackCancel>(CLSID_TrackCancel);
  const CancelOnInterrupt interruptible(cancel.get());
  // Ends with false when words have come or the pipe is broken, and with true after a cancel.
  // Without a tracker it just goes on waiting.
  while (send() && !awaitWords(pipe_, kBetweenQuestions)) {
    if (!cancel || cancel->Continue(nullptr) == S_OK) continue;
    writeWord(static_cast<std::uint32_t>(PipeOperation::clearCursor)), writeWord(0);
    return send(), true;
  }
  return false;
}

HRESULT PipeChannel::requireHost() const {
  return open_ ? S_OK : reportError(E_FAIL, L"The host that works for this script is gone.");
}

std::uint32_t PipeChannel::readWord() {
  std::uint32_t word = 0;
  return read(&word, sizeof(word)) ? word : 0;
}

std::uint32_t PipeChannel::readStatus() {
  const std::uint32_t status = readWord();
  // Zero means a refusal or a failed read; requireHost tells them apart, and only a host that is
  // there is asked for its reasons.
  if (status != 0 || FAILED(requireHost())) return status;
  const String words = askWhyRefused();
  takeErrorText();  // of something earlier
  if (!words.IsEmpty()) reportError(E_FAIL, words.view());
  return 0;
}

// Empty from a host that does not know the question: it refuses that too.
Variant PipeChannel::askOfRefusal(const wchar_t* property) {
  const auto messages = create<IUnknown>(CLSID_GPMessages);
  Variant answer;
  // Reads the bare word, not readStatus: that would ask why this question was refused, and so on
  // without end.
  if (messages && SUCCEEDED(askForProperty(messages.get(), property))) readProperty(readWord(), answer.out());
  return answer;
}
String PipeChannel::askWhyRefused() {
  const Variant words = askOfRefusal(kWhyRefused);
  return words.vt == VT_BSTR ? words.text() : String();
}
HRESULT PipeChannel::askHowEnded() {
  const Variant code = askOfRefusal(kHowEnded);
  return code.vt == VT_I4 && FAILED(code.integer()) ? code.integer() : E_FAIL;
}

HRESULT PipeChannel::describe(IUnknown* object, const wchar_t* property, VARIANT* value) {
  tellFolder();
  RETURN_IF_FAILED(askForProperty(object, property));
  return readProperty(readStatus(), value);
}

HRESULT PipeChannel::askForProperty(IUnknown* object, const wchar_t* property) {
  begin();
  // The stream is filled before the first word is written, so an object that cannot be added
  // leaves nothing half said on the pipe.
  RETURN_IF_FAILED(add(object));
  RETURN_IF_FAILED(add(property));
  return writeWord(static_cast<std::uint32_t>(PipeOperation::describe)) && writeBlob() ? S_OK : E_FAIL;
}

// A list comes as its objects, one after the other.
HRESULT PipeChannel::readProperty(std::uint32_t status, VARIANT* value) {
  constexpr std::int32_t kList = 1;
  Variant kind, count;
  // Nothing follows a zero. Behind any other status there is a blob, which is read even if the
  // result is a failure, so that the next answer starts in the right place.
  if (status == 0) return E_FAIL;
  RETURN_IF_FAILED(readBlob());
  RETURN_IF_FAILED(take(kind.out()));
  if (kind != Variant(kList)) {
    RETURN_IF_FAILED(take(value));
    if (status != 1) return E_FAIL;
    return value->vt == VT_EMPTY ? S_FALSE : S_OK;
  }
  const auto list = create<IArray>(CLSID_Array);
  if (!list) return E_FAIL;
  // A list of three comes as 1, 3 and the three objects. One that cannot be taken or added fails
  // the whole.
  RETURN_IF_FAILED(take(count.out()));
  for (std::int32_t i = 0; i < count.integer(); ++i) {
    ComPtr<IUnknown> item;
    RETURN_IF_FAILED(take(item));
    RETURN_IF_FAILED(list->Add(item.get()));
  }
  RETURN_IF_FAILED(Variant(query<IUnknown>(list).get()).copyTo(value));
  return status == 1 ? S_OK : E_FAIL;
}

HRESULT PipeChannel::readResult() {
  const std::uint32_t status = readStatus();
  return status == 1 ? S_OK : status == 2 ? S_FALSE : E_FAIL;
}

bool PipeChannel::readDouble(double& value) { return read(&value, sizeof(value)); }

// The buffer grows with what arrives, not with what is promised.
HRESULT PipeChannel::readBlob() {
  const std::uint32_t size = readWord();
  // Over 1,073,741,824 bytes the two sides no longer agree on where they are in the pipe, so it is
  // given up for good.
  if (size > kLargestBlob) open_ = false;  // nobody means that
  if (!open_) return E_FAIL;
  buffer_.clear();
  while (buffer_.size() < size) {
    const std::size_t before = buffer_.size();
    // A size of 2,500,000 is read as 1,048,576 twice and then 402,848. A false size costs one
    // piece at most before the read fails.
    const std::uint32_t piece = std::min(kPiece, size - static_cast<std::uint32_t>(before));
    buffer_.resize(before + piece);
    if (!read(buffer_.data() + before, piece)) return E_FAIL;
  }
  incoming_.reset();
  RETURN_IF_FAILED(CreateMemoryStream(incoming_.out()));
  return query<IMemoryBlob>(incoming_)->ImportFromMemory(buffer_.data(), size, false);
}

}  // namespace qiro
