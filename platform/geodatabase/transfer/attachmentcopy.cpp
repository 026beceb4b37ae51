/*
 * Carries the attachments of a table over to its copy. The source's attachment table is found
 * through its relationships, the copy gets an empty one of its own, and the rows then go through
 * copyRows. Where the copy holds a part of the rows, its ids are read first, so the rows of the
 * table itself must be there before.
 */
#include "platform/geodatabase/transfer/attachmentcopy.h"

#include <set>

#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/com/losses.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/relationship.h"
#include "platform/geodatabase/rowkey.h"
#include "platform/geodatabase/transfer/copiedrows.h"
#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

std::set<std::int64_t> idsOf(ITable& table) {
  std::set<std::int64_t> ids;
  ComPtr<ICursor> rows;
  check(table.Search(nullptr, VARIANT_TRUE, rows.out()));
  // The hint at the end makes inserting cheap while ids come in ascending order; in another order
  // the set is still right, just slower to fill.
  for (const ComPtr<IRow>& row : elementsOf(rows)) ids.insert(ids.end(), keyOf(*row));
  return ids;
}

}  // namespace

ComPtr<ITable> attachmentsOf(ITable& table) {
  const auto objects = query<IObjectClass>(&table);
  ComPtr<IEnumRelationshipClass> relationships;
  if (!objects || FAILED(objects->get_RelationshipClasses(qiroRelRoleOrigin, relationships.out())))
    return nullptr;
  for (const ComPtr<IRelationshipClass>& relationship : elementsOf(relationships)) {
    VARIANT_BOOL ofAttachments = VARIANT_FALSE;
    ComPtr<IObjectClass> attachments;
    check(relationship->get_IsAttachmentRelationship(&ofAttachments));
    if (!ofAttachments) continue;
    check(relationship->get_DestinationClass(attachments.out()));
    return query<ITable>(attachments);
  }
  return nullptr;
}

// Rows keep their ids in the copy, so attachments find them.
void copyAttachments(ITable& source, ITable& copy, bool schemaOnly, bool someRows) {
  const auto from = attachmentsOf(source);
  if (!from) return;
  const auto target = query<ITableAttachments>(&copy);
  VARIANT_BOOL ofFiles = VARIANT_FALSE;
  check(workspaceOf(&copy)->IsDirectory(&ofFiles));
  // Files cannot hold attachments; this is noted as a loss, and the copy goes on.
  if (!target || ofFiles) return Losses::missing({L"the attachments"});
  check(target->AddAttachments());
  if (schemaOnly) return;
  std::int32_t parent = -1;
  check(from->FindField(L"REL_OBJECTID", &parent));
  const std::set<std::int64_t> ids = someRows ? idsOf(copy) : std::set<std::int64_t>();
  const auto hasParent = [&](IRow& attachment) {
    Variant id;
    check(attachment.get_Value(parent, id.out()));
    return ids.contains(id.integer());
  };
  // The copy's attachment table can be found here because AddAttachments has made it above. An
  // empty function lets all rows pass.
  copyRows(*from, *attachmentsOf(copy), {.wanted = someRows ? hasParent : std::function<bool(IRow&)>()});
}

}  // namespace qiro
