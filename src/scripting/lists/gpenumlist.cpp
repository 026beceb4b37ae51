#include "src/scripting/lists/gpenumlist.h"

#include "platform/objects/typelibrary.h"
#include "qiro/scripting/listofscript.h"

namespace qiro {
namespace {

constexpr TypeMember kMembers[] = {
    methodOf<&IGpEnumList::Reset>(L"Reset", 1).says(L"Begins anew."),
    methodOf<&IGpEnumList::Next>(L"Next", 2).says(L"The next name, empty at the end."),
};
const TypeRegistration registration =
    describeInterface<IGpEnumList>(scriptingLibrary, kMembers, L"List of names");

}  // namespace

DispatchClass GpEnumList::s_class{L"GpEnumList", scriptingLibrary.id, IGpEnumList::iid};

ComPtr<IDispatch> listOfScript(const StringArray& texts) { return query<IDispatch>(make<GpEnumList>(texts)); }

}  // namespace qiro
