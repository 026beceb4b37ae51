// A row: of a search or update cursor, new in a table, or a buffer for inserts. All three are the same
// object; they differ in where values come from and in whether the row has an id.
//
// Values stay as the store gave them until somebody asks. A row that its cursor reuses reads them from
// the cursor's place in the file; before the cursor moves on, a row that is still held takes its own
// copies (keepValues).
#pragma once

#include <functional>

#include "platform/com/valueobject.h"
#include "platform/geodatabase/fieldlimits.h"
#include "platform/geodatabase/idset.h"
#include "platform/geodatabase/store/cellvalue.h"

namespace qiro {

class Changes;
class TableObject;

// What the rows of a cursor have in common.
struct RowLayout {
  std::shared_ptr<const store::TableInfo> info;
  store::ShapeColumn shape;
  ComPtr<ISpatialReference> output;  // shapes come in it; null for the table's own
  double deviation = 0;              // they are read to be compared, as IFilterExtended has it
  std::int32_t globalId = -1;        // the field that gets an identifier by itself
  std::int32_t raster = -1;          // the field whose values may name files of the rows
  std::int32_t subtype = -1;         // the field that says it
  std::vector<std::int32_t> needed;  // fields that a new row must have a value for

  explicit RowLayout(std::shared_ptr<const store::TableInfo> table);
  const ComPtr<IFields>& fields() const;  // one list for all rows

 private:
  mutable ComPtr<IFields> fields_;
};

[[noreturn]] void refuseWithoutKey(const store::TableInfo& table);

// Whether cells of one table's field can stand in another's: shapes once they are projected, or all as they
// are.
bool fitsProjected(const RowLayout& from, std::int32_t source, const RowLayout& to, std::int32_t target);
bool fitsAsItIs(const RowLayout& from, std::int32_t source, const RowLayout& to, std::int32_t target);

class RowObject final
    : public Object<IFeature, IFeatureBuffer, IRowSubtypes, IRowBufferDirect, IRowValueSetter,
                    IFeatureProject, IFeatureShapeInput, IRowValueTransfer, IFieldLimits> {
 public:
  // Asked for by this id, a row of ours gives itself: ComPtr<RowObject> own = query<RowObject>(buffer).
  static constexpr GUID iid = "{E42741C0-A400-4212-8972-9175FBE79C60}"_guid;

  // A new row or buffer with the defaults of its fields.
  RowObject(ComPtr<TableObject> table, std::shared_ptr<const RowLayout> layout);
  // A row that `reader` stands at. Of a cursor whose rows are changed it knows its filling (GrowingTable::filling).
  RowObject(ComPtr<TableObject> table, std::shared_ptr<const RowLayout> layout, store::RowReader& reader,
            std::optional<std::int64_t> filling);
  ~RowObject() override;

  HRESULT QueryInterface(REFIID id, void** out) override;

  // For cursors.
  void show(store::RowReader& reader,
            std::optional<std::int64_t> filling);  // the reader has moved to another row
  void keepValues();
  ComPtr<RowObject> copy();  // the same row in an object that no cursor moves on
  void leave();              // the reader has nothing more to show
  // Before its first change, while a cursor for changes stands at it: others change it no more as long as the answer
  // lives or the transaction lasts. Throws where they have before, so that it is not what was asked for any more, and
  // wherever its id means another row by now.
  std::shared_ptr<void> hold(bool isToStay);
  bool isGone() const {
    return isGone_;
  }  // others had deleted it by then: who deletes it, too, is answered S_FALSE
  bool isHeldByOthers();
  std::int64_t id() const { return id_; }
  const RowLayout& layout() const { return *layout_; }
  // The row as an insert takes it; good until the row changes.
  std::span<const store::Cell> cells();
  std::optional<std::int64_t> givenId() const;  // an id that was put into a new row
  std::optional<std::int64_t> cellId();         // whatever stands in the id field
  bool keepsGlobalId() const { return globalIdGiven_; }
  // Whether the file of a raster belongs to this row, and not to the one that a table is about to make of it.
  bool keepsItsFile(const TableObject& target) const {
    return layout_->raster >= 0 && (inTable_ || table_.get() != &target);
  }
  store::Cell cell(std::int32_t index);
  void setCell(std::int32_t index, const store::Cell& cell);     // copies the bytes
  void borrowCell(std::int32_t index, const store::Cell& cell);  // for an insert that follows at once
  // Writes the fields that changed since the row came or was last written.
  void writeChanges();
  void writeChangesTo(std::int64_t id) const;
  void inserted(std::int64_t id);
  // In a buffer that is used again: the next row has that of its defaults, unless it is given another one.
  void forgetSubtype() { isSubtypeOld_ = true; }

  HRESULT get_Fields(IFields** fields) override;
  HRESULT get_Value(std::int32_t index, VARIANT* value) override;
  HRESULT put_Value(std::int32_t index, const VARIANT& value) override;
  HRESULT get_HasOID(VARIANT_BOOL* has) override { return answerBool(layout_->info->oid >= 0, has); }
  HRESULT get_OID(std::int32_t* id) override;
  HRESULT get_Table(IClass** table) override;
  HRESULT Store() override;
  HRESULT Delete() override;

  HRESULT get_Shape(IGeometry** shape) override;
  HRESULT get_ShapeCopy(IGeometry** shape) override;
  HRESULT putref_Shape(IGeometry* shape) override;
  HRESULT get_Extent(IEnvelope** extent) override;
  HRESULT get_FeatureType(qiroFeatureType* type) override {
    return answerValue(layout_->info->featureType, type);
  }
  HRESULT SetShape(IGeometry* shape) override { return putref_Shape(shape); }
  HRESULT Project(ISpatialReference* reference) override;

  HRESULT get_SubtypeCode(std::int32_t* code) override;
  HRESULT put_SubtypeCode(std::int32_t code) override;
  HRESULT InitDefaultValues() override;

  HRESULT put_RawValue(std::int32_t index, const VARIANT& value) override;
  HRESULT LeaveToTable(std::int32_t index) override;
  HRESULT put_ObjectID(std::int32_t id) override;
  HRESULT put_GlobalID(std::int32_t index, const wchar_t* id) override;
  HRESULT SetValue(std::int32_t index, const VARIANT& value) override { return put_Value(index, value); }
  HRESULT CanTakeValue(IRowBuffer* source, const FieldPair& fields) override;
  HRESULT TakeValues(IRowBuffer* source, std::int32_t count, const FieldPair* fields) override;
  HRESULT FindBeyond(std::int32_t count, const FieldPair* fields, std::int32_t* index) override;

 private:
  struct Slot {
    std::string bytes;
    bool read = false;
    bool changed = false;
  };

  std::shared_ptr<void> holdInTable(bool isToStay);
  void takeShape(const RowObject& source, std::string_view blob);
  void takeRaster(const RowObject& source, std::int32_t target, std::string_view value);
  bool isField(std::int32_t index) const {
    return index >= 0 && static_cast<std::size_t>(index) < slots_.size();
  }
  HRESULT put(std::int32_t index, const VARIANT& value, bool checked);
  void changed(std::int32_t index);
  HRESULT writeAlone(const std::function<void()>& steps);
  std::wstring nameOfShape() const;  // in messages
  ComPtr<IGeometry> decodeShape();
  std::shared_ptr<const CoordinateSystem> systemToCompareIn() const;
  void decode(const store::Cell& cell, const store::FieldInfo& field, VARIANT* value) const;

  ComPtr<TableObject> table_;
  std::shared_ptr<const RowLayout> layout_;
  store::RowReader* reader_ = nullptr;  // while the cursor stands at this row
  std::vector<Slot> slots_;
  std::vector<store::Cell> cells_;
  std::string offered_;      // the bytes of a value until it is taken: where it is refused the old one stays
  ComPtr<IGeometry> shape_;  // decoded once for get_Shape
  std::int64_t id_ = store::noId;
  bool inTable_ = false;                     // else it is new, or deleted
  std::shared_ptr<const Changes> storedIn_;  // a new row: the transaction; null for none
  std::optional<std::int64_t> filling_;
  bool isGone_ = false;
  bool isHeld_ = false;  // what is written to it here counts no more
  bool globalIdGiven_ = false;
  bool isSubtypeOld_ = false;  // that of the row that was inserted last
};

}  // namespace qiro
