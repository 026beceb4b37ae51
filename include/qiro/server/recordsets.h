// Record sets for services: filled from layers and tables, and prepared for the client who asked for them.
#pragma once

#include "platform/geodatabase/recordset.h"
#include "platform/gp/environment.h"
#include "platform/gp/servicevalues.h"
#include "platform/text/bstring.h"

namespace qiro::GPServerUtil {

// A value with rows of its own: features or plain rows, as the input has them.
HRESULT LoadRecordSet(IGPValue* input, IGPEnvironmentManager* environments, IGPValue** value);
// The same, but a record set stays as it is, and one that stands for a service layer goes on as its address.
HRESULT LoadRecordSet2(IGPValue* input, IGPEnvironmentManager* environments, BString& owningSystemUrl,
                       IGPValue** value);

// Projects and densifies the features among the values, also in lists. What only names a layer stays.
HRESULT ProcessRecordSets(IGPValues* values, VARIANT_BOOL densify, ISpatialReference* reference);
// Either puts new rows into the value; a failure leaves the old ones. S_FALSE: nothing to do.
HRESULT ProjectRecordSet(IGPRecordSet* value, ISpatialReference* reference, VARIANT_BOOL densify);
HRESULT DensifyRecordSet(IGPRecordSet* value);  // lines and areas

std::int32_t GetGeometryFieldId(IFields* fields);  // -1 for none

}  // namespace qiro::GPServerUtil
