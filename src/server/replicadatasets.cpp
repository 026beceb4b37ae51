/*
 * Splits the addresses of geodata and feature services into host, service and type, so that two
 * addresses can be compared by what they name.
 */
#include "qiro/server/replicadatasets.h"

#include "platform/text/bstring.h"
#include "qiro/server/serviceaddresses.h"

namespace qiro::GeoDataServerUtil {

bool ReplicaServiceUrlcomparator::Init(const wchar_t* url) {
  BString host, folder, name, type;
  valid_ = HostedGPUtil::ParseVQCServiceUrl(url, L"GeoDataServer,FeatureServer", nullptr, host.out(), nullptr,
                                            folder.out(), name.out(), type.out(), nullptr) == S_OK;
  // Folder "Maps" and name "Roads" become "Maps/Roads".
  host_ = host.c_str(), service_ = String(folder.c_str()) + L"/" + name.c_str(), type_ = type.c_str();
  return valid_;
}

bool operator==(const ReplicaServiceUrlcomparator& a, const ReplicaServiceUrlcomparator& b) {
  // An address that could not be parsed equals nothing, not even itself.
  return a.valid_ && b.valid_ && a.host_.CompareNoCase(b.host_) == 0 &&
         a.service_.CompareNoCase(b.service_) == 0 && a.type_.CompareNoCase(b.type_) == 0;
}

}  // namespace qiro::GeoDataServerUtil
