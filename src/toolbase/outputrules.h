// What speaks against the place of an output, in the words of this base: the codes of the message catalogue.
#pragma once

#include "platform/geodatabase/place.h"
#include "platform/gp/utilities.h"

namespace qiro {

struct Failure;

class OutputRules {
 public:
  OutputRules(IGPUtilities& utilities, IGPMessages* messages, const String& path)
      : utilities_(utilities), messages_(messages), path_(path) {}

  HRESULT tell(const Fault& fault) const;
  // Somebody edits the old data, or has it open where the options ask for that.
  HRESULT testOld(IUnknown* old) const;
  HRESULT tellThatItStays(HRESULT why) const;  // it could not be deleted

 private:
  HRESULT tell(std::int32_t code, std::initializer_list<String> inserts) const;

  IGPUtilities& utilities_;
  IGPMessages* messages_;
  String path_;
};

}  // namespace qiro
