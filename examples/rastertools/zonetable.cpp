// Zone Table: statistics of a raster's cells for each zone, as a table. Zones are the cells of another raster
// or features; a field tells them apart.
#include <algorithm>
#include <cmath>
#include <limits>
#include <unordered_map>

#include "platform/carto/layer.h"
#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/losses.h"
#include "platform/geodatabase/cursor.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/fieldvalue.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/workspace.h"
#include "platform/geometry/geometry.h"
#include "platform/raster/analysisutil.h"
#include "platform/raster/rasterstatus.h"
#include "platform/text/told.h"
#include "qiro/copying/mapwarnings.h"
#include "qiro/copying/spatialreferences.h"
#include "zonecells.h"

namespace rastertools {
namespace {

// Places in the list that parameters() returns; both have to keep the same order.
enum Parameter : std::int32_t { kZones, kZoneField, kInput, kTable };

std::vector<ParamRecord> parameters() {
  return {
      {.name = L"in_zone_data",
       .dataTypeName = L"GPGSXGeoData",
       .displayName = L"Zones",
       .dataTypeIID = &IGPGSXGeoDataType::iid},
      {.name = L"zone_field",
       .dataTypeName = L"Field",
       .displayName = L"Zone Field",
       .dataTypeIID = &IGPFieldType::iid,
       .dependencyMask = 1 << kZones},
      {.name = L"in_value_raster",
       .dataTypeName = L"GPGSXGeoData",
       .displayName = L"Value Raster",
       .dataTypeIID = &IGPGSXGeoDataType::iid},
      {.name = L"out_table",
       .dataTypeName = L"DETable",
       .displayName = L"Output Table",
       .direction = qiroGPParameterDirectionOutput},
  };
}

// The cells of a zone. Where the table tells it, each value is counted by itself.
struct Zone {
  // `first` is the reference point of the sums below. It is set by the first add, so the
  // statistics mean something only once count is above 0.
  double count = 0, first = 0;
  std::uint64_t shared = 0;     // of them, those that lie in other zones, too
  double sum = 0, squares = 0;  // of the distances from the first value: they keep their digits
  double least = 0, most = 0;
  std::unordered_map<double, double> counts;

  // Takes a run of `times` equal cells at once. countsValues has to be the same in every call for
  // a zone, since median relies on the counts adding up to `count`.
  void add(double value, double times, bool countsValues) {
    if (count == 0) first = least = most = value;
    count += times;
    // The values 1000, 1002 and 1002 give sum 4 and squares 8. From these follow the total 3 *
    // 1000 + 4 = 3004 and the mean 1000 + 4 / 3.
    sum += times * (value - first), squares += times * (value - first) * (value - first);
    least = std::min(least, value), most = std::max(most, value);
    if (countsValues) counts[value] += times;
  }
  double total() const { return first * count + sum; }  // of whole numbers a whole one
  double mean() const { return first + sum / count; }
  // The mean of the squares less the square of the mean, both measured from `first`. Rounding can
  // bring the difference just below 0 when the values are nearly equal, and the root would then be
  // not a number.
  double deviation() const { return std::sqrt(std::max(squares / count - sum / count * (sum / count), 0.0)); }

  // The value that is there most often, or least; of several the smallest.
  double byCount(bool mostOften) const {
    // Pairs are compared by count and then by value, and the minus sign turns the greatest count
    // into the smallest. With 3 and 7 five times each and 9 once, the majority is 3 and the
    // minority 9. The counts must not be empty, as the result is dereferenced.
    return std::ranges::min_element(
               counts, {},
               [=](const auto& one) { return std::pair(mostOften ? -one.second : one.second, one.first); })
        ->first;
  }
  // Of two values in the middle the smaller one.
  double median() const {
    // The map has no order, so the values are sorted first. This too needs at least one counted
    // value.
    std::vector<std::pair<double, double>> sorted(counts.begin(), counts.end());
    std::ranges::sort(sorted);
    auto value = sorted.begin();
    // Moves on until the values so far make up half of the cells. Two cells of 1 and two of 5 stop
    // at once, since 2 * 2 is not less than 4, and give 1. One cell each of 1, 4 and 6 stops at 4.
    for (double below = value->second; 2 * below < count; below += value->second) ++value;
    return value->first;
  }
};

// How a field of the output is worked out from a zone. needsCounts marks those that can be asked
// for only if the zone has counted its values.
struct Column {
  const wchar_t* field;
  double (*of)(const Zone& zone);
  bool needsCounts = false;
};
// The names have to match the fields of the shown output table, as newTable and fill find the
// fields by them. A column without such a field is left out.
constexpr Column kColumns[] = {
    {L"Count", [](const Zone& zone) { return zone.count; }},
    {L"Min", [](const Zone& zone) { return zone.least; }},
    {L"Max", [](const Zone& zone) { return zone.most; }},
    {L"Range", [](const Zone& zone) { return zone.most - zone.least; }},
    {L"Variety", [](const Zone& zone) { return static_cast<double>(zone.counts.size()); }, true},
    {L"Majority", [](const Zone& zone) { return zone.byCount(true); }, true},
    {L"Minority", [](const Zone& zone) { return zone.byCount(false); }, true},
    {L"Median", [](const Zone& zone) { return zone.median(); }, true},
    {L"Mean", [](const Zone& zone) { return zone.mean(); }},
    {L"Std", [](const Zone& zone) { return zone.deviation(); }},
    {L"Sum", [](const Zone& zone) { return zone.total(); }},
};

class ZoneTable final : public Object<RasterTool> {
 public:
  // The list of raster outputs is empty because the result is a table. For the same reason compute
  // gives no cells, and all the work is done in produce.
  ZoneTable() : Object(L"ZoneTable", parameters(), std::vector<ToolOutput>{}) {
    SetGeoDataDomain(&record(kZones), VARIANT_TRUE, VARIANT_TRUE);
    SetRasterDomain(&record(kInput), VARIANT_FALSE, VARIANT_FALSE);
    const auto fields = create<IGPFieldDomain>(CLSID_GPFieldDomain);  // all that tells zones apart
    for (const qiroFieldType type :
         {qiroFieldTypeSmallInteger, qiroFieldTypeInteger, qiroFieldTypeSingle, qiroFieldTypeDouble,
          qiroFieldTypeString, qiroFieldTypeDate, qiroFieldTypeOID, qiroFieldTypeGUID, qiroFieldTypeGlobalID})
      fields->AddType(type);
    query<IGPFieldDomainOfRasters>(fields)->put_AcceptsCells(VARIANT_TRUE);
    record(kZoneField).domain = query<IGPDomain>(fields);
    SetOutputParamRecords(kTable, L"ZonalStatisticsAsTable", 0);  // the base knows such tables
  }

 protected:
  HRESULT UpdateParams(IArray* parameters, IGPMessages* messages) override {
    UpdateField(kZoneField, parameters, toVariantBool(!m_validatingFromExecute), messages);
    return RasterTool::UpdateParams(parameters, messages);
  }
  std::shared_ptr<raster::CellSource> compute() override { return nullptr; }

  HRESULT NeedToUseSnapRaster(BOOL* need) override { return need ? (*need = 1, S_OK) : E_POINTER; }

  // The cells are the value raster's own, wherever the zones begin, or those of a snap raster. Points on the right and lower
  // edge of their layer may lie in the cells behind it, if there are some. An extent that the user gave stays.
  HRESULT UpdateOutputEnvironment(IArray* parameters) override {
    std::int32_t kind = 0;
    double size = 0;
    ComPtr<IEnvelope> extent, whole;
    ComPtr<IGPValue> cells;
    // The base goes first: the extent and cell size that are adjusted below are read back from the
    // output environment.
    RETURN_IF_FAILED(RasterTool::UpdateOutputEnvironment(parameters));
    m_analysisEnvironment->GetExtent(&kind, extent.out());
    const auto settings = query<IAnalysisEnvironmentExtended>(m_analysisEnvironment);
    const bool hasSnapRaster = told(settings, &IAnalysisEnvironmentExtended::get_SnapRaster) ||
                               told(settings, &IAnalysisEnvironmentExtended::get_SnapRasterElement);
    // `kind` is still that of the analysis environment here. The next call overwrites both it and
    // `extent` with those of the output.
    if (kind == qiroGivenSetting) return S_OK;
    m_outputEnvironment->GetExtent(&kind, extent.out());
    m_outputEnvironment->GetCellSize(&kind, &size);
    UnpackGPValue(parameters, kInput, nullptr, cells.out());
    // Written as a negation so that a size that is not a number stops here as well. The result of
    // the base then stays.
    if (!cells || !(size > 0) || !GEOUTIL_IsValidExtent(extent.get())) return S_OK;
    if (!hasSnapRaster) {
      m_rasterHelper->SnapExtent(extent.get(), cells.get(), nullptr);
      GEOUTIL_SnapExtentUR(extent.get(), size, nullptr);
    }
    // The value raster's extent is asked for in the reference of `extent`, as the two are compared
    // by their coordinates.
    const auto reference = told(query<IGeometry>(extent), &IGeometry::get_SpatialReference);
    if (m_rasterHelper->GetExtent(cells.get(), reference.get(), whole.out()) == S_OK) {
      const WKSEnvelope all = envelopeOf(whole.get());
      WKSEnvelope box = envelopeOf(extent.get());
      // One more column on the right, and one more row below, if the raster goes on there by more
      // than half a cell. With cells of 10 and an edge at 100, a raster that ends at 110 moves the
      // edge to 110, while one that ends at 104 leaves it.
      if (box.XMax + size / 2 < all.XMax) box.XMax += size;
      if (box.YMin - size / 2 > all.YMin) box.YMin -= size;
      extent->PutWKSCoords(box);
    }
    // Set as a given extent, so that it holds the widened box and not one derived from a layer.
    const Variant withEdge(extent.get());
    return m_outputEnvironment->SetExtent(qiroGivenSetting, &withEdge, nullptr);
  }

  // Gathers the parameters, warns about the maps, sums up the cells by zone and only then creates
  // the table, because its field types depend on the numbers found. Helpers and checks throw on
  // failure.
  HRESULT produce() override {
    ComPtr<IGeoDataset> zones, input;
    ComPtr<IFeatureClass> features;
    ComPtr<IQueryFilter> selection;
    ComPtr<IDETable> output;
    BString field;
    qiroFieldType type = qiroFieldTypeInteger;
    GetZoneField(m_paramValues.get(), kZoneField, field.out(), &type);
    if (type == qiroFieldTypeGeometry)
      throw Failure{E_INVALIDARG, L"Shapes tell no zones apart. Choose a field with their numbers or names."};
    check(GetGeoDataset(kZones, zones.out()));
    check(GetGeoDataset(kInput, input.out()));
    check(GetDETable(kTable, output.out()));
    // For a raster `features` stays null, and that is how ZoneCells tells the two kinds apart.
    if (query<IFeatureClass>(zones) || query<IFeatureLayer>(zones))
      check(m_utilities->DecodeFeatureLayer(elementAt<IGPValue>(m_paramValues.get(), kZones).get(),
                                            features.out(), selection.out()));

    std::vector<ComPtr<ISpatialReference>> references(2);
    check(zones->get_SpatialReference(references[0].out()));
    check(input->get_SpatialReference(references[1].out()));
    WarnOfUnknownSystems(references, nullptr);
    // The zones' reference comes first in the list, the value raster's second.
    features = TakenToLieIn(FirstKnownSystem(references), features.get());

    IRasterAnalysisEnvironment* const environment = m_analysisEnvironment.get();
    const auto reference = told(environment, &IAnalysisEnvironmentReader::get_OutSpatialReference);
    WarnOfMeasures(L"The areas", 2, reference.get(),
                   makeEnvelope(layoutOf(environment).grid.extent(), reference.get()).get(), nullptr);
    // ZoneInput only borrows its pointers; the owners are the locals above, which live until the
    // end of this method.
    ZoneCells zoneCells({zones.get(), features.get(), selection.get(), field.c_str()}, environment);
    ComPtr<IFields> shown;
    std::int32_t variety = -1;
    check(output->get_Fields(shown.out()));
    // If the place cannot be opened, check reports that error. The general message below is for a
    // place that opens although the table has no fields.
    if (!shown) {  // the place of the table tells why
      ComPtr<IUnknown> place;
      check(m_utilities->GetObjectForPath(told(output, &IDataElement::get_CatalogPath), place.out()));
      throw Failure{E_FAIL, L"There is no place for the output table."};
    }
    // Counting each value takes a map entry for every different one, so it is done only if the
    // table shows Variety. A table with Majority, Minority or Median has to have Variety too, as
    // those are worked out from the same counts.
    check(shown->FindField(L"Variety", &variety));
    // Has to run before the messages and the table: ZoneCells learns its values and what it leaves
    // out while the blocks are read.
    const std::vector<Zone> found = summarize(zoneCells, input.get(), variety >= 0);
    {
      const auto raster = query<IDataset>(told(query<IRaster>(zones), &IRaster::get_RasterDataset));
      const Losses ofZones(std::wstring(
          (features ? told(features, &IDataset::get_Name) : told(raster, &IDataset::get_Name)).view()));
      tellShared(found);
      tellWithoutZone(zoneCells.withoutZone(), field.c_str());
      tellUnlisted(zoneCells.unlisted());
    }
    const auto table = newTable(shown.get(), found, zoneCells.values());
    fill(*table, found, zoneCells.values());
    // The copy adds a reference, which detach hands over; `table` releases its own on return.
    return ConnectOutTableToDETable(ComPtr<ITable>(table).detach(), output.get());
  }

 private:
  static void tellShared(const std::vector<Zone>& zones) {
    std::uint64_t shared = 0;
    for (const Zone& zone : zones) shared += zone.shared;
    if (shared == 0) return;
    Losses::tell(
        std::to_wstring(shared) +
        L" cells lie in several zones, and each counts for one of them alone: that of the feature with the "
        L"greatest id");
  }

  static void tellWithoutZone(std::size_t features, const std::wstring& field) {
    if (features == 0) return;
    Losses::tell(std::to_wstring(features) + (features == 1 ? L" row was" : L" rows were") +
                 L" left out for want of a value in '" + field + L"'");
  }

  static void tellUnlisted(std::size_t values) {
    if (values == 0) return;
    Losses::tell(std::to_wstring(values) +
                 (values == 1 ? L" value of its cells is" : L" values of its cells are") +
                 L" not in its attribute table, and so in no zone");
  }

  static constexpr std::int32_t kZone = 1;  // the field behind the object id

  // Gives -1 for a field that the table lacks, which fill uses to skip a column.
  static std::int32_t indexOf(ITable* table, const wchar_t* field) {
    std::int32_t index = -1;
    check(table->FindField(field, &index));
    return index;
  }

  // Goes through the grid in blocks of at most 1024 by 1024 cells, so memory for cells does not
  // grow with the raster. Zones collect across blocks, at the places that ZoneCells numbers them
  // by.
  std::vector<Zone> summarize(ZoneCells& zoneCells, IGeoDataset* input, bool countsValues) {
    constexpr std::int32_t kBlock = 1024;
    BasicInputCells<double> values(input, m_analysisEnvironment.get());
    const auto mask = maskOf(m_analysisEnvironment.get());
    const raster::CellGrid grid = layoutOf(m_analysisEnvironment.get()).grid;
    const auto tell = raster::statusOfThread();
    std::vector<Zone> found;
    std::vector<double> cells;
    for (raster::Window block; block.row < grid.rows; block.row += kBlock) {
      // Reports the share of rows done before each row of blocks. An answer of false ends the tool
      // by an exception, before any table is created.
      if (tell && !tell(static_cast<double>(block.row) / grid.rows)) throw Failure{E_ABORT, L""};
      block.rows = std::min(kBlock, grid.rows - block.row);
      for (block.column = 0; block.column < grid.columns; block.column += kBlock) {
        block.columns = std::min(kBlock, grid.columns - block.column);
        const double* const read = values.read(block).cells;
        const float* const covered = mask ? mask->read(block).cells : nullptr;
        // A copy, because the mask is written into the cells and what was read is const.
        cells.assign(read, read + block.cells());
        for (std::size_t i = 0; covered && i < cells.size(); ++i) {
          // Outside the mask a cell becomes not a number, and is then passed over like one without
          // a value.
          if (std::isnan(covered[i])) cells[i] = covered[i];
        }
        const std::int32_t* const zones = zoneCells.read(block);
        // Only after the read, which may have met new zones. Growing keeps the sums of the earlier
        // ones, and each number in `zones` has its place.
        found.resize(zoneCells.values().size());
        // Equal neighbours in the same zone are added as one run, which saves most lookups in even
        // areas. Cells 5 5 5 7 in zones 0 0 1 1 make three runs: 5 twice in zone 0, then 5 once
        // and 7 once in zone 1. Cells that are not a number equal nothing, so each is a run by
        // itself.
        for (std::size_t i = 0, end = 0; i < cells.size(); i = end) {
          end = i + 1;
          while (end < cells.size() && cells[end] == cells[i] && zones[end] == zones[i]) ++end;
          // Also keeps the -1 of no zone from being used as an index.
          if (zones[i] < 0 || std::isnan(cells[i])) continue;
          Zone& zone = found[static_cast<std::size_t>(zones[i])];
          zone.add(cells[i], static_cast<double>(end - i), countsValues);
          // Cell by cell, since cells of one run can differ in whether other features cover them.
          for (std::size_t cell = i; cell < end; ++cell) zone.shared += zoneCells.isShared(cell);
        }
      }
    }
    return found;
  }

  // A table in memory, with the fields that the output was shown with. Whole numbers that are too large for
  // theirs are kept as doubles.
  static ComPtr<ITable> newTable(IFields* shown, const std::vector<Zone>& found,
                                 const std::vector<Variant>& zones) {
    ComPtr<IWorkspace> workspace;
    ComPtr<ITable> table;
    // Types are changed in a clone, so the fields of the shown output stay as they are.
    const auto fields = cloneOf(shown);
    // 2147483647 still fits, 2147483648 does not.
    const auto isLarge = [](double value) {
      return std::abs(value) > std::numeric_limits<std::int32_t>::max();
    };
    for (const Column& column : kColumns) {
      std::int32_t index = -1;
      check(fields->FindField(column.field, &index));
      // Zones without cells are passed over because the mean would divide by 0, and those without
      // counts because there would be no value to pick.
      if (std::ranges::any_of(found, [&](const Zone& zone) {
            return zone.count > 0 && (!zone.counts.empty() || !column.needsCounts) &&
                   isLarge(column.of(zone));
          }))
        makeRoom(*fields, index);
    }
    // The zone field holds the zones' own values, so it is tested separately from the statistics.
    if (std::ranges::any_of(zones,
                            [&](const Variant& zone) { return !zone.isText() && isLarge(zone.number()); }))
      makeRoom(*fields, kZone);
    const bool areWhole = std::ranges::none_of(zones, [](const Variant& zone) {
      return zone.vt == VT_R8 && zone.dblVal != std::floor(zone.dblVal);
    });
    // After makeRoom, which may just have made the field a double. A double would turn the id
    // 9007199254740993 into 9007199254740992, so 64-bit whole numbers get a field of their own
    // type, unless a zone with a fraction needs the double.
    if (areWhole && std::ranges::any_of(zones, [](const Variant& zone) { return zone.vt == VT_I8; }))
      keepDigits(*fields, kZone);
    check(create<IScratchWorkspaceFactory>(CLSID_ScratchWorkspaceFactory)
              ->CreateNewScratchWorkspace(workspace.out()));
    check(query<IFeatureWorkspace>(workspace)->CreateTable(L"zones", fields.get(), nullptr, nullptr, L"",
                                                           table.out()));
    return table;
  }

  static void makeRoom(IFields& fields, std::int32_t index) {
    ComPtr<IField> field;
    qiroFieldType type = qiroFieldTypeDouble;
    // A column that the output does not show has no field to change.
    if (index < 0) return;
    check(fields.get_Field(index, field.out()));
    check(field->get_Type(&type));
    // Other types stay. `type` starts as double, so nothing changes if the field does not tell its
    // type.
    if (type == qiroFieldTypeInteger) check(query<IFieldEdit>(field)->put_Type(qiroFieldTypeDouble));
  }

  // Of ids that a double would round.
  static void keepDigits(IFields& fields, std::int32_t index) {
    ComPtr<IField> field;
    BString name;
    check(fields.get_Field(index, field.out()));
    check(field->get_Name(name.out()));
    // The whole field is replaced at the same place and under the same name, so kZone and lookups
    // by name still find it.
    check(query<IFieldsEdit>(&fields)->putref_Field(index, largeNumberField(name.c_str()).get()));
  }

  // A row for each zone that has cells.
  void fill(ITable& table, const std::vector<Zone>& found, const std::vector<Variant>& zones) {
    // A single row buffer serves all the rows. Each pass sets the same fields again, so no value
    // of the zone before is left in it.
    ComPtr<ICursor> rows;
    ComPtr<IRowBuffer> row;
    check(table.Insert(VARIANT_TRUE, rows.out()));
    check(table.CreateRowBuffer(row.out()));
    const std::int32_t area = indexOf(&table, L"Area");
    const double cellArea = areaOfCell();
    // The order is one of places, and a place means the same zone in `found` and in `zones`.
    for (const std::size_t i : inOrder(zones)) {
      const Zone& zone = found[i];
      // An attribute table can list zones that no cell of the analysis has. They get no row, and
      // the mean below would divide by 0.
      if (zone.count == 0) continue;
      check(row->put_Value(kZone, zones[i]));
      check(row->put_Value(area, Variant(zone.count * cellArea)));
      for (const Column& column : kColumns) {
        if (const std::int32_t index = indexOf(&table, column.field); index >= 0)
          check(row->put_Value(index, Variant(column.of(zone))));
      }
      check(rows->InsertRow(row.get(), nullptr));
    }
    // Rows may wait in the cursor until now, so a failed write can first show here.
    check(rows->Flush());
  }

  // In square units of the analysis grid. Twelve cells of 30 by 30 give an area of 12 * 900 =
  // 10800.
  double areaOfCell() {
    const auto grid = layoutOf(m_analysisEnvironment.get()).grid;
    return grid.cellX * grid.cellY;
  }

  // Sorts places instead of values, so that the statistics need not be moved along.
  static std::vector<std::size_t> inOrder(const std::vector<Variant>& zones) {
    std::vector<std::size_t> order(zones.size());
    for (std::size_t i = 0; i < order.size(); ++i) order[i] = i;
    const auto exact = [](const Variant& zone) -> long double {  // has room for 64 bits
      return zone.vt == VT_I8 ? static_cast<long double>(zone.llVal) : zone.number();
    };
    // Text is compared as text, so '10' comes before '9'; everything else is compared as a number.
    // Only the first value decides which, so all zones have to be of one kind, as values of a
    // single field are.
    std::ranges::sort(order, [&](std::size_t a, std::size_t b) {
      return zones[a].isText() ? zones[a].text().str() < zones[b].text().str()
                               : exact(zones[a]) < exact(zones[b]);
    });
    return order;
  }
};

}  // namespace

ComPtr<IGPFunction> makeZoneTable() { return make<ZoneTable>(); }

}  // namespace rastertools
