/*
 * Gives a workspace a domain equal to the one passed in, and returns it under the name that it has
 * there. A clone is tried under one name after another, so the caller's domain is never renamed. A
 * free name is added, one held by an equal domain is shared, and one held by a different domain
 * leads to the next.
 */
#include "platform/geodatabase/domaincopy.h"

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/store/domainnames.h"
#include "platform/geodatabase/workspace/workspaceobject.h"

namespace qiro {
namespace {

// Any failure of the lookup counts as no such domain.
ComPtr<IDomain> domainNamed(IWorkspaceDomains& workspace, const BString& name) {
  ComPtr<IDomain> known;
  return SUCCEEDED(workspace.get_DomainByName(name, known.out())) ? known : nullptr;
}

// Of ours each has a name of its own in the file, by which other programs know it.
bool isNameOfOthers(IWorkspaceDomains& workspace, IDomain* domain) {
  auto* const own = dynamic_cast<WorkspaceObject*>(&workspace);
  auto* const names = own ? dynamic_cast<store::DomainNames*>(&own->store()) : nullptr;
  return names && names->isNameOfOthers(domain);
}

}  // namespace

ComPtr<IDomain> domainIn(IWorkspaceDomains& workspace, const ComPtr<IDomain>& domain) {
  constexpr int mostNumbers = 99999;
  const auto own = cloneOf(domain);
  if (!own) throw E_FAIL;
  BString wanted, name;
  check(own->get_Name(wanted.out()));
  // With a different 'Color' in the workspace, the first round renames the clone to 'Color_1' and
  // the second tries that. Numbers are put after the wanted name, so 'Color_1_2' does not arise.
  for (int number = 1; number <= mostNumbers; ++number) {
    VARIANT_BOOL same = VARIANT_FALSE;
    check(own->get_Name(name.out()));
    ComPtr<IDomain> known = domainNamed(workspace, name);
    if (!known && !isNameOfOthers(workspace, own.get())) {
      const HRESULT added = workspace.AddDomain(own.get());
      if (SUCCEEDED(added)) return own;
      // Somebody else may have brought one of the name meanwhile.
      const KeptError why;
      // When the name is known now, the failed add is treated like any name in use, and the two
      // domains are compared below.
      known = domainNamed(workspace, name);
      if (!known) throw added;
    }
    if (known) check(query<IClone>(own)->IsEqual(query<IClone>(known).get(), &same));
    if (same) return own;
    check(own->put_Name((std::wstring(wanted.view()) + L"_" + std::to_wstring(number)).c_str()));
  }
  throw Failure{E_FAIL, L"All names of the domain '" + std::wstring(wanted.view()) + L"' are taken."};
}

}  // namespace qiro
