// Data of the server that a client may name: what a parameter offers by its default and its choices, layers and
// tables that the service's host knows, and what lies in the client's own folders. A tool gets the server's
// value for it; of what the client has sent, only the condition and the selection of rows count.
#pragma once

#include "platform/gp/domain.h"
#include "platform/gp/parameter.h"
#include "platform/gp/value.h"
#include "platform/text/string.h"

namespace qiro {

// Layer files, maps and connection files lie in one place and lead to data in any other.
bool leadsElsewhere(const String& path);

class OfferedData {
 public:
  // `parameters`: of the whole tool. A table that an output derives from is edited where it lies.
  OfferedData(IGPParameter* parameter, IArray* parameters);

  // The default or the choice with this text or name. Null for none.
  ComPtr<IGPValue> chosen(const String& text, IGPDataType* type, IGPDomain* domain) const;
  // A layer, a table, or data in the client's folders, if the type takes it. Null for none.
  ComPtr<IGPValue> found(const String& text, IGPDataType* type) const;

  // The server's value with the rows that the client wants. Tables that are only read come as layers over a
  // view: no later condition reaches beyond their fields. Throws for a condition with a query inside.
  ComPtr<IGPValue> forTool(const ComPtr<IGPValue>& own, IGPValue* sent) const;

 private:
  ComPtr<IGPValue> default_;
  bool isEdited_ = false;
};

}  // namespace qiro
