// Replace Values: cells of a range of values get a new one. What no range holds stays as it is, or is
// missing.
#include <algorithm>
#include <cmath>
#include <limits>
#include <locale>
#include <sstream>

#include "operators.h"
#include "platform/com/answer.h"

namespace rastertools {
namespace {

enum Parameter : std::int32_t { kInput, kRanges, kOutput, kOthers };

const Variant kKeep(L"DATA");

std::vector<ParamRecord> parameters() {
  return {
      inputRaster(),
      {.name = L"ranges",
       .dataTypeName = L"GPString",
       .displayName = L"Ranges",
       .dataTypeIID = &IGPStringType::iid},
      outputRaster(),
      {.name = L"other_values",
       .dataTypeName = L"GPString",
       .displayName = L"Other Values",
       .parameterType = qiroGPParameterTypeOptional,
       .defaultVariant = &kKeep},
  };
}

struct Range {
  double from, to, value;
  bool hasEnd = true;
};

// "0 10 1;10 20 2": from, to, the new value. An end belongs to its range unless another one begins there.
std::vector<Range> rangesOf(std::wstring_view text) {
  std::vector<Range> ranges;
  while (!text.empty()) {
    const std::size_t end = std::min(text.find(L';'), text.size());
    Range range{};
    std::wstring more;
    std::wistringstream numbers{std::wstring(text.substr(0, end))};
    numbers.imbue(std::locale::classic());  // a point, whatever the program's locale is
    if (!(numbers >> range.from >> range.to >> range.value) || numbers >> more)
      throw Failure{E_INVALIDARG,
                    L"'" + std::wstring(text.substr(0, end)) +
                        L"' is no range: write its two ends and the new value, as in '0 10 1'."};
    ranges.push_back(range);
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  for (Range& range : ranges) {
    range.hasEnd = range.from == range.to ||
                   std::ranges::none_of(ranges, [&](const Range& other) { return other.from == range.to; });
  }
  return ranges;
}

double replace(const std::vector<Range>& ranges, double value, bool keepOthers) {
  for (const Range& range : ranges) {
    if (value >= range.from && (value < range.to || (range.hasEnd && value == range.to))) return range.value;
  }
  return keepOthers ? value : std::numeric_limits<double>::quiet_NaN();
}

class ReplaceValues final : public Object<RasterTool> {
 public:
  ReplaceValues() : Object(L"ReplaceValues", parameters(), std::vector<ToolOutput>{{kOutput}}) {
    SetRasterDomain(&record(kInput), VARIANT_FALSE, VARIANT_FALSE);
    allow(kOthers, {L"DATA", L"NODATA"});
  }

 protected:
  // Whole numbers stay whole unless a new value is none, or some are too large for those of 32 bits. Where
  // new values alone are left, the old ones do not matter: classes of heights can be zones.
  HRESULT QueryOutputPixelType(OutputParamExtra*, IArray*, VARIANT_BOOL* integer) override {
    return answer([&] {
      ComPtr<IGeoDataset> input;
      BString ranges, others;
      check(GetGeoDataset(kInput, input.out()));
      check(GetBSTR(kRanges, ranges.out()));
      check(GetBSTR(kOthers, others.out()));
      rstPixelType type = PixelF32;
      if (const auto properties = query<IRasterProps>(input)) properties->get_PixelType(&type);
      const std::vector<Range> all = rangesOf(ranges.view());
      const bool staysWhole = others.CompareNoCase(L"NODATA") == 0 ||
                              (isInteger(type) && TestDoubleIsInteger(rangeOf(type)->largest));
      return answerBool(
          staysWhole &&
              std::ranges::all_of(all, [&](const Range& one) { return TestDoubleIsInteger(one.value); }),
          integer);
    });
  }
  std::shared_ptr<raster::CellSource> compute() override {
    ComPtr<IGeoDataset> input;
    BString ranges, others;
    check(GetGeoDataset(kInput, input.out()));
    check(GetBSTR(kRanges, ranges.out()));
    check(GetBSTR(kOthers, others.out()));
    const bool keep = others.CompareNoCase(L"NODATA") != 0;

    const auto cells = std::make_shared<BasicInputCells<double>>(input.get(), m_analysisEnvironment.get());
    return std::make_shared<BasicComputedCells<double>>(
        layoutOf(m_analysisEnvironment.get(), PixelF64),
        [=, ranges = rangesOf(ranges.view())](const raster::Window& block, double* result) {
          const double* const old = cells->read(block).cells;
          for (std::size_t i = 0; i < block.cells(); ++i) result[i] = replace(ranges, old[i], keep);
        });
  }
};

}  // namespace

ComPtr<IGPFunction> makeReplaceValues() { return make<ReplaceValues>(); }

}  // namespace rastertools
