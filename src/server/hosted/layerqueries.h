// What feature services are asked, and what becomes of their answers.
#pragma once

#include <functional>

#include "platform/geodatabase/recordset.h"
#include "platform/geometry/spatialreference.h"
#include "platform/server/messageconnection.h"

namespace qiro {

// What a layer says about itself.
HRESULT RequestJson(const wchar_t* url, IMessageConnection* connection, IJSONObject** reply);

// "where" and, with an envelope, what belongs to that. An empty condition stands for all rows.
HRESULT AddQueryFilterParams(const wchar_t* where, IJSONObject* geometry, IRESTParameters* parameters);

// Rows by a condition and an envelope, or by their ids: "7,12,40". The reply's features stay text.
HRESULT RunLayerQuery(const wchar_t* url, const wchar_t* where, const wchar_t* objectIds,
                      IJSONObject* geometry, VARIANT_BOOL returnZ, VARIANT_BOOL returnM,
                      IMessageConnection* connection, IJSONObject** reply);

// The rows of a reply in a table of their own, in memory. Without fields they have those of the reply.
// `changedFields` gets names that had to change, or null; `wanted` leaves rows out.
HRESULT QueryResponseToTable(IJSONObject* reply, IFields* fields, IRecordSet** recordSet,
                             IPropertySet** changedFields,
                             const std::function<bool(std::int64_t id)>& wanted = {});

// What the shapes of a reply are in, which may be another system than the layer's. Null when it does not say.
ComPtr<ISpatialReference> replyReference(IJSONObject& reply);

// Some services call the field of the object ids a plain number: it gets its type, and the last place.
HRESULT EnsureObjectIdField(IJSONObject* reply);

// A record set that shows a table as it is.
ComPtr<IRecordSet> recordsOf(ITable& table);

}  // namespace qiro
