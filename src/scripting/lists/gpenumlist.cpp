#include "src/scripting/lists/gpenumlist.h"

#include "platform/objects/typelibrary.h"

namespace qiro {
namespace {

constexpr TypeMember kMembers[] = {
    methodOf<&IGpEnumList::Reset>(L"Reset", 1),
    methodOf<&IGpEnumList::Next>(L"Next", 2),
};
const TypeRegistration registration = describeInterface<IGpEnumList>(scriptingLibrary, kMembers);

}  // namespace

DispatchClass GpEnumList::s_class{L"GpEnumList", scriptingLibrary.id, IGpEnumList::iid};

}  // namespace qiro
