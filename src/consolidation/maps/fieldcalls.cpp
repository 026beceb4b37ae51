// What the exported class tells others of fields: the names that copying gives them.
#include "platform/com/answer.h"
#include "platform/text/told.h"
#include "qiro/consolidation/consolidateprojectclass.h"
#include "src/consolidation/datadecisions.h"
#include "src/consolidation/maps/fieldfixes.h"
#include "src/consolidation/maps/fieldsearch.h"

namespace qiro {

using namespace consolidation;

namespace {

// True only with copyDataB, and then for whatever is not known to lie in a data store. A source
// without a name therefore counts as a database.
bool isFromDatabase(const PackageRun& run, IWorkspace* source) {
  const auto name = told(source, &IDataset::get_FullName);
  return run.options.copyDataB && !(name && isInDataStore(name.get(), false));
}

}  // namespace

// Looks the name up among the given fields, by rules that depend on the source. E_FAIL says that
// none matches, E_POINTER that an argument is missing.
HRESULT ConsolidateProjectClass::FindField(std::int32_t, IFields* fields, const wchar_t* name, BSTR* found,
                                           IWorkspace* source) {
  if (!fields || !found) return E_POINTER;
  return answer([&] {
    const auto field = findField(*fields, name, isFromDatabase(*run_, source));
    return field ? answerText(field->view(), found) : E_FAIL;
  });
}

HRESULT ConsolidateProjectClass::UpdateRenderer(IFeatureRenderer* renderer, std::int32_t, IFields* fields,
                                                IWorkspace* source) {
  if (!renderer || !fields) return E_POINTER;
  return answer([&] {
    const FieldFinder find{[&](const String& name) -> std::optional<FieldName> {
      const auto found = findField(*fields, name, isFromDatabase(*run_, source));
      // The table stays empty, since findField gives a bare name. Without a match the renderer
      // keeps the name it has.
      return found ? std::optional(FieldName{L"", *found}) : std::nullopt;
    }};
    fixRenderer(*run_, renderer, find, fields, source, nullptr);
  });
}

}  // namespace qiro
