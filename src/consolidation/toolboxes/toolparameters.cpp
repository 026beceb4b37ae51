/*
 * Makes the parameters of a copied tool fit the package, in place. packParameters() takes the
 * tool's parameter array once, sends each default through packDefault() and each domain through
 * packChoices(), and gives the same array back to the tool after the loop. packChoices() calls
 * itself for the parts of composite domains. For a model run.inHand.outputPlaces has to be filled
 * before, since packDefault() looks there.
 */
#include "src/consolidation/toolboxes/toolparameters.h"

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/gp/domain.h"
#include "platform/gp/tooledit.h"
#include "platform/gp/valuetext.h"
#include "src/consolidation/toolboxes/fieldtexts.h"
#include "src/consolidation/toolboxes/opendata.h"
#include "src/consolidation/toolboxes/processes.h"
#include "src/consolidation/toolboxes/sidefiles.h"
#include "src/consolidation/toolboxes/values.h"

namespace qiro::consolidation {
namespace {

ComPtr<IGPDomain> packChoices(PackageRun& run, const ComPtr<IGPDomain>& domain);

ComPtr<IGPDomain> packColumns(PackageRun& run, IGPCompositeDomain& columns) {
  const auto packed = create<IGPCompositeDomain>(CLSID_GPCompositeDomain);
  for (const ComPtr<IGPDomain>& column : elementsOf(&columns)) {
    check(packed->AddDomain(packChoices(run, column).get()));
  }
  return query<IGPDomain>(packed);
}

// Builds a new domain, since the values are replaced while their names and order stay. A code
// without a value is left out, so the new domain may be shorter than the old one.
ComPtr<IGPDomain> packValues(PackageRun& run, IGPCodedValueDomain& choices) {
  std::int32_t count = 0;
  const auto packed = create<IGPCodedValueDomain>(CLSID_GPCodedValueDomain);
  check(choices.get_CodeCount(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IGPValue> value;
    BString name;
    check(choices.get_Value(i, value.out()));
    check(choices.get_Name(i, name.out()));
    if (value) check(packed->AddCode(packValue(run, value, {.mayBeMissing = true}).get(), name));
  }
  return query<IGPDomain>(packed);
}

// Whose fields they are, the parameter's user says.
ComPtr<IGPDomain> withoutSource(const ComPtr<IGPDomain>& fields) {
  // Changes a clone, so the domain that came in keeps its source.
  const auto packed = cloneOf(fields);
  check(query<IGPFieldDomain>(packed)->putref_Source(nullptr));
  return packed;
}

// The data that its user may choose comes along, under the same names.
ComPtr<IGPDomain> packChoices(PackageRun& run, const ComPtr<IGPDomain>& domain) {
  if (const auto columns = query<IGPCompositeDomain>(domain)) return packColumns(run, *columns);
  if (query<IGPFieldDomain>(domain)) return withoutSource(domain);
  const auto choices = query<IGPCodedValueDomain>(domain);
  // A domain of another kind has nothing to pack and goes back as the same object.
  return choices ? packValues(run, *choices) : domain;
}

// What its user does not give.
ComPtr<IGPValue> packDefault(PackageRun& run, IGPParameter& parameter, const ComPtr<IGPValue>& value) {
  BString name;
  check(parameter.get_DisplayName(name.out()));
  // The set is asked by display name, and before the direction of the parameter: whatever is
  // listed there gets a scratch place, also where isOutput() would say no.
  if (run.inHand.outputPlaces.contains(name.c_str())) return scratchPlaceLike(value);
  return isOutput(&parameter) ? inScratchPlace(run, value) : packValue(run, value, {.mayBeMissing = true});
}

}  // namespace

void packParameters(PackageRun& run, IGPTool& tool) {
  ComPtr<IArray> parameters;
  const auto own = query<IGPToolParameters>(&tool);
  if (!own) return;
  check(tool.get_ParameterInfo(parameters.out()));
  // Made while the parameters still have their old values and domains; takeOver() follows when all
  // are changed, and before the tool gets the array back.
  FieldTexts texts(run, *parameters);
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPValue> value;
    ComPtr<IGPDomain> domain;
    BString symbology;
    const auto changes = query<IGPParameterEdit>(parameter);
    check(parameter->get_Value(value.out()));
    if (value) check(changes->putref_Value(packDefault(run, *parameter, value).get()));
    check(parameter->get_Domain(domain.out()));
    if (domain) check(changes->putref_Domain(packChoices(run, domain).get()));
    check(query<IGPParameter3>(parameter)->get_SymbologyLayer(symbology.out()));
    if (!symbology.IsEmpty())
      check(query<IGPParameterEdit3>(parameter)->put_SymbologyLayer(packSymbology(run, symbology.c_str())));
  }
  texts.takeOver();
  check(own->putref_Parameters(parameters.get()));
}

}  // namespace qiro::consolidation
