// Attachments: files that belong to rows. They are kept in a table of their own, NAME__ATTACH, which a
// relationship class ties to the rows' ids.
#include "platform/com/createinstance.h"
#include "platform/geodatabase/schema/fieldobject.h"
#include "platform/geodatabase/table/cursorobject.h"
#include "platform/geodatabase/transaction.h"
#include "platform/geodatabase/workspace/workspaceobject.h"

namespace qiro {
namespace {

// The values serve as field positions in queries and rows, so their order must stay that of
// attachmentFields().
enum AttachmentField : std::int32_t { idField, parentField, typeField, nameField, sizeField, dataField };

store::FieldInfo field(const wchar_t* name, qiroFieldType type, std::int32_t length = 0) {
  store::FieldInfo info;
  info.name = name;
  info.type = type;
  info.length = length;
  // Only the bytes may be null; an attachment without data still has its other values.
  info.nullable = type == qiroFieldTypeBlob;
  info.required = true;
  return info;
}
std::vector<store::FieldInfo> attachmentFields() {
  return {field(L"ATTACHMENTID", qiroFieldTypeOID),         field(L"REL_OBJECTID", qiroFieldTypeInteger),
          field(L"CONTENT_TYPE", qiroFieldTypeString, 150), field(L"ATT_NAME", qiroFieldTypeString, 250),
          field(L"DATA_SIZE", qiroFieldTypeInteger),        field(L"DATA", qiroFieldTypeBlob)};
}

// Holds one attachment in memory. Its setters write nothing to a table: AttachmentManager fills
// such objects from rows, and stores one only in AddAttachment, which reads it through the
// interface. Both ids are -1 until they are set.
class Attachment final : public Object<IAttachment, IAttachmentEdit> {
 public:
  HRESULT get_AttachmentID(std::int32_t* id) override { return answerValue(id_, id); }
  HRESULT get_ParentID(std::int32_t* id) override { return answerValue(parent_, id); }
  HRESULT get_Name(BSTR* name) override { return answerText(name_, name); }
  HRESULT get_ContentType(BSTR* type) override { return answerText(type_, type); }
  HRESULT get_Data(VARIANT* bytes) override { return data_.copyTo(bytes); }
  HRESULT put_ParentID(std::int32_t id) override {
    parent_ = id;
    return S_OK;
  }
  HRESULT put_Name(const wchar_t* name) override {
    return answer([&] { name_ = name ? name : L""; });
  }
  HRESULT put_ContentType(const wchar_t* type) override {
    return answer([&] { type_ = type ? type : L""; });
  }
  // VariantCopyInd follows a variant passed by reference and copies the array, so the caller may
  // release its own bytes afterwards.
  HRESULT put_Data(const VARIANT& bytes) override { return VariantCopyInd(&data_, &bytes); }
  void setId(std::int32_t id) { id_ = id; }

 private:
  std::int32_t id_ = -1;
  std::int32_t parent_ = -1;
  std::wstring name_;
  std::wstring type_;
  // Stays null when a search was made without data, so a reader can tell bytes that were not
  // fetched from an empty array.
  Variant data_ = Variant::null();
};
const ClassRegistration registration = registerClass<Attachment>(CLSID_Attachment, L"qiro.Attachment");

Variant valueOf(IRow& row, std::int32_t index) {
  Variant value;
  check(row.get_Value(index, value.out()));
  return value;
}

// Both bounds of a SAFEARRAY are inclusive: 0 to 9 are 10 bytes, and an empty array with bounds 0
// and -1 gives 0. Whatever is no byte array, null included, counts as 0.
std::int32_t byteCount(const Variant& bytes) {
  std::int32_t lower = 0, upper = -1;
  if (bytes.vt != (VT_ARRAY | VT_UI1) || FAILED(SafeArrayGetLBound(bytes.parray, 1, &lower)) ||
      FAILED(SafeArrayGetUBound(bytes.parray, 1, &upper))) {
    return 0;
  }
  return upper - lower + 1;
}

// Works on the table that holds the attachments, not on the one whose rows they belong to.
class AttachmentManager final : public Object<IAttachmentManager> {
 public:
  explicit AttachmentManager(ComPtr<TableObject> table) : table_(std::move(table)) {}

  HRESULT GetAttachmentsByParentIDs(IFIDSet* parents, VARIANT_BOOL withData,
                                    IEnumAttachment** attachments) override {
    if (!attachments) return E_POINTER;
    *attachments = nullptr;
    return answer([&] {
      const SortedIds wanted = idsOf(parents);
      std::vector<ComPtr<IAttachment>> found;
      // An empty set of parents finds nothing, while a null one finds the attachments of all rows.
      // Returning here also keeps front() and back() below from being called on an empty list.
      if (parents && wanted.list().empty())
        return enumerate<IEnumAttachment>(std::move(found)).copyTo(attachments);
      Search search(table_->info(), nullptr);
      // The condition is only a coarse range, which keeps its text short however many parents are
      // wanted. For the ids 3, 7 and 90 it reads BETWEEN 3 AND 90, and the loop then drops parents
      // such as 8. This relies on the list being sorted.
      if (parents) {
        search.query.where = L"REL_OBJECTID BETWEEN " + std::to_wstring(wanted.list().front()) + L" AND " +
                             std::to_wstring(wanted.list().back());
      }
      // The bytes are read only on request, as they can be far larger than the rest. The values
      // are still fetched by their position in the whole table, not by their place in this list.
      search.query.fields = {idField, parentField, typeField, nameField};
      if (withData) search.query.fields.push_back(dataField);
      const auto cursor = make<ReadCursor>(table_, std::move(search), true, false);
      ComPtr<IRow> row;
      HRESULT next = S_OK;
      while ((next = cursor->NextRow(row.out())) == S_OK) {
        const std::int32_t parent = valueOf(*row, parentField).integer();
        if (parents && !wanted.contains(parent)) continue;
        const auto attachment = make<Attachment>();
        attachment->setId(valueOf(*row, idField).integer());
        attachment->put_ParentID(parent);
        attachment->put_ContentType(valueOf(*row, typeField).text());
        attachment->put_Name(valueOf(*row, nameField).text());
        if (withData) attachment->put_Data(valueOf(*row, dataField));
        found.emplace_back(attachment);
      }
      check(next);  // a damaged page is no end of the rows
      return enumerate<IEnumAttachment>(std::move(found)).copyTo(attachments);
    });
  }

  // The parent is the one passed here; the ParentID of the attachment is not looked at. The
  // attachment object does not learn its new id, which goes to the caller alone, and only if `id`
  // is not null.
  HRESULT AddAttachment(std::int32_t parent, IAttachment* attachment, std::int32_t* id) override {
    if (!attachment) return E_POINTER;
    return answer([&] {
      BString name, type;
      Variant data;
      check(attachment->get_Name(name.out()));
      check(attachment->get_ContentType(type.out()));
      check(attachment->get_Data(data.out()));
      ComPtr<IRow> row;
      check(table_->CreateRow(row.out()));
      check(row->put_Value(parentField, Variant(parent)));
      check(row->put_Value(typeField, Variant(type)));
      check(row->put_Value(nameField, Variant(name)));
      // The size is counted from the bytes themselves, so it agrees with what is stored beside it.
      check(row->put_Value(sizeField, Variant(byteCount(data))));
      check(row->put_Value(dataField, data));
      check(row->Store());
      // Asked for after Store, because a new row is in the table only then.
      if (id) check(row->get_OID(id));
    });
  }

  HRESULT DeleteAttachment(std::int32_t id) override {
    return answer([&] {
      // The store takes a list of 64-bit ids, so the id is widened and passed as a list of one.
      const std::int64_t row = id;
      table_->store().remove({&row, 1});
      table_->store().flush();
    });
  }

 private:
  ComPtr<TableObject> table_;
};

// The relationship that ties a table to its attachments, if there is one.
std::optional<store::RelationshipInfo> attachmentsOf(TableObject& table) {
  const std::wstring name = table.info()->name;
  for (store::RelationshipInfo& relationship : table.workspace().store().relationships()) {
    // The flag and the origin decide, not the name of the attachment table. The first match is
    // taken, and letter case does not matter.
    if (relationship.attachments && equalNoCase(relationship.origin, name)) return std::move(relationship);
  }
  return {};
}

}  // namespace

// True as soon as the relationship exists, even if no row has an attachment yet.
HRESULT TableObject::get_HasAttachments(VARIANT_BOOL* has) {
  return answer([&] { return answerBool(attachmentsOf(*this).has_value(), has); });
}

HRESULT TableObject::get_AttachmentManager(IAttachmentManager** manager) {
  if (!manager) return E_POINTER;
  *manager = nullptr;
  return answer([&] {
    const auto relationship = attachmentsOf(*this);
    if (!relationship) throw Failure{E_FAIL, L"The table has no attachments."};
    return make<AttachmentManager>(workspace_->openTable(relationship->destination)).copyTo(manager);
  });
}

// For a table ROADS with the id field OBJECTID this makes the table ROADS__ATTACH and the
// relationship ROADS__ATTACHREL, which ties OBJECTID to REL_OBJECTID. A table that has attachments
// already is left as it is, so a second call does no harm.
HRESULT TableObject::AddAttachments() {
  return answer([&] {
    const auto table = info();
    if (table->oid < 0) throw Failure{E_FAIL, L"Only rows with ids can have attachments."};
    if (attachmentsOf(*this)) return;
    store::RelationshipInfo relationship;
    relationship.name = table->name + L"__ATTACHREL";
    relationship.origin = table->name;
    relationship.destination = table->name + L"__ATTACH";
    // `oid` is the position of the id field; the check above has ruled out the negative value that
    // means none.
    relationship.primaryKey = table->fields[static_cast<std::size_t>(table->oid)].name;
    relationship.foreignKey = L"REL_OBJECTID";
    relationship.attachments = true;
    const auto fields = make<Fields>(attachmentFields());
    // Both are made in one transaction, the table first because the relationship names it. A table
    // left without its relationship would not be found by attachmentsOf(), and the next call would
    // try to create the same name again.
    inTransaction(workspace_.get(), [&] {
      workspace_->createTable(relationship.destination.c_str(), fields.get(), nullptr, nullptr, qiroFTSimple,
                              nullptr, L"");
      workspace_->store().createRelationship(relationship);
    });
  });
}

HRESULT TableObject::DeleteAttachments() {
  return answer([&] {
    const auto relationship = attachmentsOf(*this);
    // The table to remove is the one that the relationship names; without a relationship nothing
    // is removed.
    if (relationship) workspace_->store().remove(relationship->destination, qiroDTTable);
  });
}

}  // namespace qiro
