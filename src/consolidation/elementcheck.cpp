/*
 * Sorts a data element by its catalog path alone: a connection file is tested first, then whether
 * the workspace around it is registered.
 */
#include "src/consolidation/elementcheck.h"

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/geodatabase/place.h"
#include "platform/text/bstring.h"
#include "src/consolidation/datadecisions.h"

namespace qiro::consolidation {

ElementFate checkElement(Session& session, const ComPtr<IDataElement>& element,
                         ComPtr<IDataElement>& result) {
  BString text;
  check(element->get_CatalogPath(text.out()));
  const String path = text.c_str();
  if (endOfConnectionFile(path) > 0) {
    // The new path goes into a clone, so that the caller's element keeps its own.
    result = cloneOf(element);
    if (!result) throw Failure{E_FAIL, L"'" + path.str() + L"' cannot be pointed elsewhere."};
    check(result->put_CatalogPath(session.connectionFiles.pathInPackage(path, session.folders.release())));
    return ElementFate::repointed;
  }
  const auto holder = Place::at(path, L"").holder().workspaceName();
  if (!holder) throw Failure{E_FAIL, L"'" + path.str() + L"' lies in no folder."};
  // `true` keeps a database that is reached through a connection file on disk from counting as
  // registered.
  if (!isInDataStore(holder.get(), true)) return ElementFate::toBeCopied;
  result = element;
  return ElementFate::kept;
}

}  // namespace qiro::consolidation
