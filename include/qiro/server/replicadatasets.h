// The datasets of a replica, or of a synchronisation, by their kind and name.
//
//   GeoDataServerUtil::ReplicaDatasetMap datasets;
//   datasets.SetAt(L"Roads", dataset);                  // of the dataset's own kind
//   IGPReplicaDataset* found = nullptr;
//   if (datasets.Lookup(L"Roads", qiroDTFeatureClass, found)) …
#pragma once

#include "platform/geodatabase/dataset.h"
#include "platform/gp/servicevalues.h"
#include "qiro/support/hash.h"

namespace qiro::GeoDataServerUtil {

// The caller keeps the datasets alive while they are in the map. Letter case of names counts.
template <class Dataset>
class DatasetMap {
 public:
  DatasetMap() = default;
  DatasetMap(const DatasetMap& other) { *this = other; }
  DatasetMap& operator=(const DatasetMap& other) {
    if (this == &other) return *this;
    datasets_.RemoveAll();
    String key;
    Dataset* dataset = nullptr;
    for (auto at = other.datasets_.GetStartPosition(); at;) {
      other.datasets_.GetNextAssoc(at, key, dataset);
      datasets_.SetAt(key, dataset);
    }
    return *this;
  }

  // 1 when it takes the place of another dataset, 0 when it is new.
  std::int32_t SetAt(const wchar_t* name, Dataset* dataset) {
    qiroDatasetType type = qiroDTAny;
    if (dataset) dataset->get_DatasetType(&type);
    return datasets_.SetAt(BuildKey(type, name), dataset);
  }
  // 1 when it is there, else 0 and `dataset` as it was.
  std::int32_t Lookup(const wchar_t* name, qiroDatasetType type, Dataset*& dataset) const {
    return datasets_.Lookup(BuildKey(type, name), dataset);
  }

 private:
  // What has rows or cells shares its names; relationship classes have their own, and so has all else.
  static String BuildKey(qiroDatasetType type, const wchar_t* name) {
    switch (type) {
      case qiroDTFeatureClass:
      case qiroDTTable:
      case qiroDTRasterDataset:
      case qiroDTRasterCatalog:
        return String(L"FC") + name;
      case qiroDTRelationshipClass:
        return String(L"RC") + name;
      default:
        return String(L"UNK") + name;
    }
  }

  Hash<String, const wchar_t*, Dataset*, Dataset*> datasets_;
};

using ReplicaDatasetMap = DatasetMap<IGPReplicaDataset>;
using SyncDatasetMap = DatasetMap<IGPSyncDataset>;

// Tells whether two addresses of replicas name the same service, however they are written.
class ReplicaServiceUrlcomparator {
 public:
  explicit ReplicaServiceUrlcomparator(const wchar_t* url) { Init(url); }
  bool Init(const wchar_t* url);  // false for what is no address of a service; it equals nothing

  friend bool operator==(const ReplicaServiceUrlcomparator& a, const ReplicaServiceUrlcomparator& b);

 private:
  String host_;
  String service_;  // "Roads/Network"
  String type_;     // "GeoDataServer"
  bool valid_ = false;
};

}  // namespace qiro::GeoDataServerUtil
