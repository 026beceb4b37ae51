#include "qiro/utilities/datasetnames.h"

#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/transfer.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/utilities.h"
#include "platform/text/bstring.h"
#include "qiro/copying/transactions.h"

namespace qiro::GeoprocessingUtil {
namespace {

HRESULT refresh(IUnknown* workspace, qiroDatasetType type, const wchar_t* container, const wchar_t* name) {
  const auto cache = query<IWorkspaceExtensionCache>(workspace);
  return cache ? cache->Refresh(type, container, name) : S_OK;
}

template <class NameKind>
bool askFor(IName* name, IDatasetName** featureDataset) {
  const auto member = query<NameKind>(name);
  return member && (member->get_FeatureDatasetName(featureDataset), true);
}

// What can lie in a container, in the order in which it is listed.
constexpr qiroDatasetType kMembers[] = {
    qiroDTFeatureClass,    qiroDTRelationshipClass, qiroDTTable,          qiroDTGeometricNetwork,
    qiroDTTopology,        qiroDTPlanarGraph,       qiroDTNetworkDataset, qiroDTTerrain,
    qiroDTCadastralFabric, qiroDTSchematicDataset,  qiroDTMosaicDataset,  qiroDTLasDataset,
};

void CollectDatasetNames(IEnumDatasetName* names, IArray* array) {
  if (!names || !array) return;
  names->Reset();
  for (const ComPtr<IDatasetName>& name : elementsOf(names)) {
    array->Add(name.get());
    const auto container = query<IDatasetContainer>(name);
    if (!container) continue;
    for (const qiroDatasetType type : kMembers) {
      ComPtr<IEnumDatasetName> members;
      container->get_DatasetNames(type, members.out());
      CollectDatasetNames(members.get(), array);
    }
  }
}

}  // namespace

void GetFeatureDatasetName(IName* name, IDatasetName** featureDataset) {
  if (!featureDataset) return;
  askFor<IFeatureClassName>(name, featureDataset) || askFor<IRelationshipClassName>(name, featureDataset) ||
      askFor<IFeatureDatasetMemberName>(name, featureDataset);
}

void GetAllDatasetNames(IWorkspace* workspace, IArray** names) {
  if (!workspace || !names) return;
  *names = nullptr;
  const auto array = create<IArray>(CLSID_Array);
  ComPtr<IEnumDatasetName> all;
  workspace->get_DatasetNames(qiroDTAny, all.out());
  CollectDatasetNames(all.get(), array.get());
  if (countOf(array.get()) > 0) array.copyTo(names);
}

HRESULT RefreshWorkspaceExtensionCache(IWorkspace* workspace, IDataset* dataset) {
  if (!workspace || !dataset) return S_OK;
  ComPtr<IName> name;
  ComPtr<IDatasetName> container;
  BString containerName, datasetName;
  auto type = qiroDTAny;
  dataset->get_FullName(name.out());
  GetFeatureDatasetName(name.get(), container.out());
  if (!container) return S_OK;
  container->get_Name(containerName.out());
  dataset->get_Name(datasetName.out());
  dataset->get_Type(&type);
  return refresh(workspace, type, containerName, datasetName);
}

HRESULT RefreshWorkspaceExtensionCache(IName* name) {
  const auto datasetName = query<IDatasetName>(name);
  ComPtr<IDatasetName> container;
  GetFeatureDatasetName(name, container.out());
  if (!datasetName || !container) return S_OK;
  ComPtr<IUnknown> opened;
  query<IName>(container)->Open(opened.out());
  const auto dataset = query<IDataset>(opened);
  if (!dataset) return S_OK;
  ComPtr<IWorkspace> workspace;
  BString containerText, text;
  auto type = qiroDTAny;
  dataset->get_Workspace(workspace.out());
  container->get_Name(containerText.out());
  datasetName->get_Name(text.out());
  datasetName->get_Type(&type);
  return refresh(workspace.get(), type, containerText, text);
}

HRESULT RefreshWorkspaceExtensionCache(IDataElement* element) {
  const auto utilities = element ? create<IGPUtilities>(CLSID_GPUtilities) : nullptr;
  ComPtr<IName> name;
  if (utilities) utilities->GetNameForDataElement(element, name.out());
  return RefreshWorkspaceExtensionCache(name.get());
}

void BuildNetworkDataset(IDataset* dataset) {
  const auto network = query<INetworkDataset>(dataset);
  if (!network) return;
  const auto transaction = ComPtr<ITransactionsObject>::attach(new TransactionsObject(dataset));
  const auto builder = query<INetworkBuild>(network);
  const auto extended = query<IGeoDataset>(network);
  ComPtr<IEnvelope> extent;
  if (!builder) return;
  if (extended) extended->get_Extent(extent.out());
  if (FAILED(builder->BuildNetwork(extent.get())) || FAILED(transaction->Commit())) return;
  const auto followUp = create<INetworkFollowUp>(CLSID_NetworkFollowUp);
  VARIANT_BOOL applies = VARIANT_FALSE;
  if (followUp && SUCCEEDED(followUp->AppliesTo(network.get(), &applies)) && applies) followUp->Run();
}

}  // namespace qiro::GeoprocessingUtil
