// Objects through their stored forms. Two objects whose stored forms are the same bytes are the same, so
// this compares anything that can be stored.
//
//   const Bytes bytes = storedForm(value.get());
//   EXPECT_EQ(storedForm(fromStoredForm(bytes).get()), bytes);
#pragma once

#include <vector>

#include "platform/text/objectstream.h"

namespace qiro::test {

using Bytes = std::vector<std::uint8_t>;

// What a document of the release holds for the object; nothing when it cannot be stored.
Bytes storedForm(IUnknown* object, qiroTellixVersion release = qiroTellixVersionCurrent);
ComPtr<IStream> streamOf(const Bytes& bytes);
// Null, and a failure in `result`, for what cannot be read.
ComPtr<IUnknown> fromStoredForm(const Bytes& bytes, HRESULT* result = nullptr);
// The object as it comes back from an XML document.
ComPtr<IUnknown> throughXml(IUnknown* object);

// Every beginning of a stored form must be refused, and no altered byte may do harm.
void expectDamageIsHarmless(const Bytes& bytes);

// The object is told of a write that fails, wherever it happens: it must answer a failure and stay dirty.
void expectFailedWritesAreTold(IUnknown* object);

}  // namespace qiro::test
