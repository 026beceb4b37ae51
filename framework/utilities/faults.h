// The messages with which values are refused, by their codes in the catalogue.
#pragma once

#include "platform/geodatabase/place.h"
#include "platform/gp/messages.h"
#include "platform/gp/utilities.h"
#include "platform/text/format.h"
#include "platform/text/string.h"

namespace qiro {

enum FaultCode : std::int32_t {
  kDoesNotExist = 110,
  kCannotBeOpened = 111,
  kNotInDomain = 192,
  kExistsAlready = 258,
  kNeedsValue = 590,
  kWrongType = 591,
  kSameAsInput = 572,
  kMayNotBeReplaced = 600,
  kNameTaken = 605,
  kNoSuchField = 671,
  kUnusableName = 864,
  kNoShapefile = 881,
  kNoTableFile = 883,
};

void setFault(IGPMessage* message, FaultCode code, std::initializer_list<FormatArg> inserts);
template <class... Inserts>
void setError(IGPMessage* message, FaultCode code, const Inserts&... inserts) {
  setFault(message, code, {FormatArg(inserts)...});
}

// Adds what a domain allows, where that is short: "Use ROUND or FLAT.", "Use 1 or more."
void nameChoices(IGPMessage* message, IGPDomain* domain);

// Adds which tables there are, for a geodatabase that was given in the place of one. `isOfFeatures`: only those are
// wanted.
void nameTables(IGPMessage* message, const Place& geodatabase, bool isOfFeatures);

// What the letters of a new table's name lack; empty for a good one.
String flawOfName(IGPUtilities& utilities, const String& path, bool isOfFeatures);

}  // namespace qiro
