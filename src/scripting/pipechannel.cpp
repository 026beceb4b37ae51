/*
 * Sends requests over a pipe and reads the answers, each word, number and blob directly on the
 * handle. The caller fills the outgoing stream after clear, ask writes the operation, the size and
 * the bytes, and then the status and any blob are read in the order in which the host sends them.
 * The handle stays the caller's: nothing here closes it.
 */
#include "qiro/scripting/pipechannel.h"

#include <algorithm>

#include "qiro/scripting/pipeframing.h"

namespace qiro {
namespace {

constexpr std::uint32_t kLargestBlob = 1u << 30;
constexpr std::uint32_t kPiece = 1u << 20;

}  // namespace

PipeChannel::PipeChannel(HANDLE pipe) : pipe_(pipe) { clear(); }

void PipeChannel::clear() {
  outgoing_.reset();
  CreateMemoryStream(outgoing_.out());
}

bool PipeChannel::writeWord(std::uint32_t word) {
  return GeoprocessingUtil::WriteBlobMemory(pipe_, reinterpret_cast<const unsigned char*>(&word),
                                            sizeof(word));
}

bool PipeChannel::writeDouble(double value) {
  return GeoprocessingUtil::WriteBlobMemory(pipe_, reinterpret_cast<const unsigned char*>(&value),
                                            sizeof(value));
}

bool PipeChannel::writeBlob() {
  void* data = nullptr;
  ULONG size = 0;
  if (FAILED(query<IMemoryBlob>(outgoing_)->ExportToMemory(&data, &size))) return false;
  // The size goes first, since the reader has to know how much follows. The flush returns once the
  // other side has read it all.
  return writeWord(size) &&
         GeoprocessingUtil::WriteBlobMemory(pipe_, static_cast<const unsigned char*>(data), size) &&
         FlushFileBuffers(pipe_);
}

bool PipeChannel::ask(PipeOperation operation) {
  return writeWord(static_cast<std::uint32_t>(operation)) && writeBlob();
}

// Zero also stands for a read that failed, so it can never mean a success.
std::uint32_t PipeChannel::readStatus() const { return GeoprocessingUtil::ReadReturnType(pipe_); }

HRESULT PipeChannel::readResult() const {
  const std::uint32_t status = readStatus();
  // 1 is done and 2 is done with nothing to show; all else, a broken pipe included, is a failure.
  return status == 1 ? S_OK : status == 2 ? S_FALSE : E_FAIL;
}

bool PipeChannel::readDouble(double& value) const {
  return GeoprocessingUtil::ReadBlobMemory(pipe_, reinterpret_cast<unsigned char*>(&value), sizeof(value));
}

// The buffer grows with what arrives, not with what is promised.
HRESULT PipeChannel::readBlob() {
  const std::uint32_t size = GeoprocessingUtil::ReadBlobSize(pipe_);
  if (size > kLargestBlob) return E_FAIL;
  buffer_.clear();
  while (buffer_.size() < size) {
    const std::size_t before = buffer_.size();
    // For 1,500,000 bytes the pieces are 1,048,576 and 451,424, so memory is taken only as they
    // come.
    const std::uint32_t piece = std::min(kPiece, size - static_cast<std::uint32_t>(before));
    buffer_.resize(before + piece);
    if (!GeoprocessingUtil::ReadBlobMemory(pipe_, buffer_.data() + before, piece)) return E_FAIL;
  }
  // The old stream is let go only now: a blob that breaks off leaves the earlier one in place.
  incoming_.reset();
  RETURN_IF_FAILED(CreateMemoryStream(incoming_.out()));
  return query<IMemoryBlob>(incoming_)->ImportFromMemory(buffer_.data(), size, false);
}

}  // namespace qiro
