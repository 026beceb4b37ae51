#include "src/scripting/describe/numbertexts.h"

#include "platform/text/bstring.h"
#include "platform/text/variantvalue.h"

namespace qiro {

String joinNumbers(std::initializer_list<double> numbers) {
  String text;
  for (const double number : numbers) {
    if (!text.IsEmpty()) text += L" ";
    text += Variant(number).text();
  }
  return text;
}

HRESULT describeEnvelope(IEnvelope* envelope, BSTR* text) {
  VARIANT_BOOL empty = VARIANT_TRUE;
  if (const auto geometry = query<IGeometry>(envelope)) geometry->IsEmpty(&empty);
  if (empty) return answerText(L"", text);
  double xMin = 0, yMin = 0, xMax = 0, yMax = 0;
  RETURN_IF_FAILED(envelope->QueryCoords(&xMin, &yMin, &xMax, &yMax));
  return answerText(joinNumbers({xMin, yMin, xMax, yMax}).view(), text);
}

}  // namespace qiro
