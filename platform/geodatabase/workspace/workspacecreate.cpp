// Workspaces: new datasets.
#include <algorithm>

#include "platform/com/classid.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/madetables.h"
#include "platform/geodatabase/nameinfile.h"
#include "platform/geodatabase/replacement.h"
#include "platform/geodatabase/schema/fieldobject.h"
#include "platform/geodatabase/store/replacednames.h"
#include "platform/geodatabase/table/tableobject.h"
#include "platform/geodatabase/workspace/relationshipobject.h"
#include "platform/geodatabase/workspace/workspaceobject.h"

namespace qiro {

HRESULT WorkspaceObject::CreateFeatureDataset(const wchar_t* name, ISpatialReference* reference,
                                              IFeatureDataset** dataset) {
  if (!name || !dataset) return E_POINTER;
  *dataset = nullptr;
  // The store only makes it. The object handed out comes from the ordinary way of opening, whose
  // result is also the answer.
  RETURN_IF_FAILED(answer([&] { store_->createFeatureDataset(name, reference); }));
  return OpenFeatureDataset(name, dataset);
}

// SQLite tells names apart that differ in the case of letters beyond A to Z. Here they are one name.
void WorkspaceObject::refuseOtherCase(const std::wstring& name) {
  // Names with nothing beyond ASCII need no lookup here: "Roads" returns at once, "Straße" is
  // looked up. For other names the first dataset found is enough to refuse.
  if (!store_->isDatabase() || std::ranges::all_of(name, [](wchar_t c) { return c < 0x80; })) return;
  for (const store::DatasetInfo& dataset : store_->datasetsNamed(name))
    throw Failure{HRESULT_FROM_WIN32(80), L"There is a dataset '" + dataset.name + L"' already."};
}

HRESULT WorkspaceObject::TestNewName(const wchar_t* name) {
  return answer([&] {
    if (!store_->canWrite()) throw Failure{E_ACCESSDENIED, L"'" + store_->path() + L"' is read-only."};
    // A null name is checked as an empty one, so the store's rules decide about it too.
    store_->testNewName(name ? name : L"");
  });
}

// Serves CreateTable and CreateFeatureClass, and throws, so it has to be called inside answer. The
// description is checked completely before anything is written. A null shapeField means a table
// without a shape.
ComPtr<ITable> WorkspaceObject::createTable(const wchar_t* name, IFields* fields, IUID* rowClass,
                                            IUID* extensionClass, qiroFeatureType type,
                                            const wchar_t* shapeField, std::wstring_view featureDataset) {
  if (!name) throw E_POINTER;
  store::TableInfo info;
  info.name = nameInFile(this, name).str();
  // Servers are left out because their names have the owner in front, with a dot. A name that
  // isReplaced knows may have one too.
  if (store_->isDatabase() && !store_->server() && info.name.find(L'.') != std::wstring::npos &&
      !store::isReplaced(*store_, info.name))
    throw Failure{E_INVALIDARG,
                  L"A table cannot be called '" + std::wstring(name) + L"': a dot is no part of a name."};
  info.fields = infosOf(fields);
  info.featureType = type;
  info.featureDataset = featureDataset;
  info.rowClass = guidOf(rowClass);
  info.extensionClass = guidOf(extensionClass);
  for (std::size_t i = 0; i < info.fields.size(); ++i) {
    const store::FieldInfo& field = info.fields[i];
    if (field.name.empty()) throw Failure{E_INVALIDARG, L"A field of '" + info.name + L"' has no name."};
    // A field has to be the one that its own name finds. With "id", "name", "id" the third is at
    // 2, but the search gives 0, so it is refused.
    if (info.find(field.name) != static_cast<std::int32_t>(i)) {
      throw Failure{E_INVALIDARG, L"Two fields of '" + info.name + L"' are called '" + field.name + L"'."};
    }
    if (field.type == qiroFieldTypeOID) {
      // oid is below zero until an id field is met. With id fields at 0 and 3, the first sets it
      // to 0 and the second is refused.
      if (info.oid >= 0) throw Failure{E_INVALIDARG, L"'" + info.name + L"' has two id fields."};
      info.oid = static_cast<std::int32_t>(i);
    }
  }
  if (shapeField) {
    info.shape = info.find(shapeField);
    // The search gives a negative number when there is no such field. That has to be tested first,
    // as the number is then used as an index.
    if (info.shape < 0 || info.fields[static_cast<std::size_t>(info.shape)].type != qiroFieldTypeGeometry) {
      throw Failure{E_INVALIDARG, L"'" + info.name + L"' has no shape field '" + shapeField + L"'."};
    }
  }
  // The last refusal before data is touched: endAbandoned below may already change what lies in
  // the workspace.
  refuseOtherCase(info.name);
  Replacement::endAbandoned(this, Tidying::ofAll);  // what is to come back needs its name
  // Making the table and noting that it was made belong together, so that neither is kept without
  // the other.
  store_->together([&] {
    store_->createTable(info);
    Replacement::tableMade(this, info.name);
  });
  // Opened after the step above has ended. The calls that follow need the open table and not just
  // its name.
  ComPtr<ITable> made = openTable(info.name);
  Replacement::tableArrived(made.get());
  MadeTables::note(*made);
  return made;
}

HRESULT WorkspaceObject::CreateTable(const wchar_t* name, IFields* fields, IUID* rowClass,
                                     IUID* extensionClass, const wchar_t*, ITable** table) {
  if (!table) return E_POINTER;
  *table = nullptr;
  // The lambda gives an HRESULT of its own, so a failure of copyTo reaches the caller as well as
  // anything thrown.
  return answer([&] {
    return createTable(name, fields, rowClass, extensionClass, qiroFTSimple, nullptr, L"").copyTo(table);
  });
}

HRESULT WorkspaceObject::CreateFeatureClass(const wchar_t* name, IFields* fields, IUID* rowClass,
                                            IUID* extensionClass, qiroFeatureType type,
                                            const wchar_t* shapeField, const wchar_t*,
                                            IFeatureClass** featureClass) {
  if (!featureClass) return E_POINTER;
  *featureClass = nullptr;
  return answer([&] {
    const auto table =
        createTable(name, fields, rowClass, extensionClass, type, shapeField ? shapeField : L"", L"");
    return query<IFeatureClass>(table).copyTo(featureClass);
  });
}

HRESULT WorkspaceObject::CreateRelationshipClass(const wchar_t* name, IObjectClass* origin,
                                                 IObjectClass* destination, const wchar_t* forwardLabel,
                                                 const wchar_t* backwardLabel, std::int32_t cardinality,
                                                 const wchar_t* primaryKey, const wchar_t* foreignKey,
                                                 IRelationshipClass** relationship) {
  if (!name || !origin || !destination || !relationship) return E_POINTER;
  *relationship = nullptr;
  return answer([&] {
    store::RelationshipInfo info;
    info.name = name;
    // Both ends are kept by the names of their datasets, not as objects, so the relationship does
    // not hold them open.
    info.origin = datasetNameOf(origin);
    info.destination = datasetNameOf(destination);
    info.cardinality = cardinality;
    // Keys and labels may be null and are then stored as empty; the name and both classes may not.
    info.primaryKey = primaryKey ? primaryKey : L"";
    info.foreignKey = foreignKey ? foreignKey : L"";
    info.forwardLabel = forwardLabel ? forwardLabel : L"";
    info.backwardLabel = backwardLabel ? backwardLabel : L"";
    store_->createRelationship(info);
    // Read back by its name from what was just stored, and not built from info.
    return openRelationship(*this, name).copyTo(relationship);
  });
}

}  // namespace qiro
