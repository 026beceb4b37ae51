// Of geodatabases in files: other programs give names to lists of codes and to ranges there, too.
#pragma once

#include "platform/geodatabase/domain.h"

namespace qiro::store {

class DomainNames {
 public:
  // Whether the domain's name means something else to them.
  virtual bool isNameOfOthers(IDomain* domain) = 0;

 protected:
  ~DomainNames() = default;
};

}  // namespace qiro::store
