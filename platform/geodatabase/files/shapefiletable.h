// A shapefile, or a dBASE table without shapes, as a table. Its ids are the places of its rows, from 0 on;
// a deleted row leaves its place empty until the file is packed, which happens when the last user of the
// table goes.
//
// Threads may share a table: readers have windows of their own, changes wait for each other.
#pragma once

#include <atomic>
#include <functional>
#include <mutex>

#include "platform/geodatabase/files/rowboxes.h"
#include "platform/geodatabase/files/shapefilereader.h"
#include "platform/geodatabase/files/tablelock.h"
#include "platform/geodatabase/store/growingtable.h"
#include "platform/geodatabase/store/keptpositions.h"
#include "platform/geodatabase/store/knownrecords.h"
#include "platform/geodatabase/store/recognisedtable.h"
#include "platform/geodatabase/store/searchbox.h"

namespace qiro::store {

class ShapefileWriter;

class ShapefileTable final : public TableStore,
                             public KeptPositions,
                             public RecognisedTable,
                             public GrowingTable,
                             public std::enable_shared_from_this<ShapefileTable> {
 public:
  // `base`: the path without its extension; `name`: what the workspace calls the table. Under the name of its
  // .dbf a shapefile is a table without shapes.
  ShapefileTable(const std::wstring& base, const std::wstring& name, RandomFile::Mode mode);
  ~ShapefileTable() override;

  static void create(const std::wstring& base, const TableInfo& info);

  // For whoever moves or deletes the files: no other program may have them open.
  bool takeAlone() { return lock_.takeAlone(); }
  void share() {
    if (!removed_) lock_.share();
  }
  void removed() { removed_ = true; }
  // Its files wait aside for a run of another machine. `refuse` is called before the first change, and throws.
  void letWait(std::function<void()> refuse) { refuseChange_ = std::move(refuse); }
  // Tables that are still open, in whose place others have put these files. Rows that are added here may look like theirs: from the
  // first change on they know theirs by the mark alone.
  void follow(std::vector<std::weak_ptr<ShapefileTable>> replaced) { replaced_ = std::move(replaced); }
  // The same for as long as a caller wants it, who changes fields or rows meanwhile.
  void lockSchema(bool exclusive);
  void renamed(const std::wstring& base, const std::wstring& name);

  bool isInPlace() override;
  Test recognise() override;
  std::optional<std::int64_t> lastRow() override;
  std::shared_ptr<const TableInfo> info() override;
  std::unique_ptr<RowReader> read(const RowQuery& query) override;
  std::int64_t count(const RowQuery& query) override;
  bool isSmall() override { return rows() <= kFewRows; }
  Box extent() override;
  std::unique_ptr<RowWriter> writer() override;
  std::unique_ptr<RowWriter> writerOf(const TableInfo& known) override;
  void update(std::int64_t id, std::span<const std::int32_t> fields, std::span<const Cell> values) override;
  void updateOf(const TableInfo& known, std::int64_t id, std::span<const std::int32_t> fields,
                std::span<const Cell> values) override;
  void remove(std::span<const std::int64_t> ids) override;
  void flush() override;
  void keepPositions() override { keepsPositions_ = true; }

  // For readers: how many rows there are by now, and which of them may lie in an area; all where nothing tells.
  struct Candidates {
    std::uint32_t end = 0;
    std::optional<std::vector<std::int64_t>> rows;
  };
  Candidates candidates(const std::optional<SearchBox>& area);
  // How many others had added by the last such look, since the table was opened.
  std::uint64_t rowsOfOthers() const { return rowsOfOthers_; }
  // Other programs wait with their changes as long as the answer lives.
  std::shared_ptr<void> holdRows();

  void setReference(ISpatialReference* reference) override;
  void addField(const FieldInfo& field) override;
  void deleteField(std::wstring_view name) override;
  void addIndex(const IndexInfo& index) override;

 private:
  friend class ShapefileWriter;
  struct Places {
    std::uint32_t begin = 0, end = 0;
  };
  // These need the lock that the caller has taken, as the steps of a change below do. changeFields takes it itself.
  std::uint32_t rows() const { return parts_.attributes->count(); }
  const RecordFile& records() const;  // by which the table is known
  void describe();
  bool hasOwnRows() const;
  std::uint32_t insert(std::span<const Cell> row, std::optional<std::int64_t> id);
  void leaveEmpty(std::int64_t end);
  void learnRows();
  void markRows();
  void takeBack(std::span<const Places> inserted);
  void cutBack(std::uint32_t count);
  void dropNewRows() noexcept;
  std::string recordOf(const Cell& shape) const;
  void pack();
  void findExtent();
  std::optional<std::vector<std::int64_t>> rowsMeeting(const SearchBox& area);
  void changeFields(const DbfFile::Changes& changes);
  void widen(std::size_t attribute);

  // Changes see what other programs have written, and keep them out until they are flushed.
  class Changing;
  void startChanging();
  void refresh();
  void shapesChange();
  void attributesChange();

  std::recursive_mutex mutex_;
  std::wstring base_;
  std::wstring name_;
  RandomFile::Mode mode_;
  TableLock lock_;
  OpenShapefile parts_;
  KnownRecords knownRecords_;
  bool keepsPositions_ = false;
  std::uint64_t mark_ = 0;  // that the file has, or gets when somebody changes it
  bool isMarked_ = false;
  std::vector<std::weak_ptr<ShapefileTable>> replaced_;
  std::atomic<bool> mayBeLookalikes_ = false;
  bool changing_ = false;
  std::function<void()> refuseChange_;
  std::uint64_t rowsOfOthers_ = 0;
  std::uint32_t flushed_ = 0;              // the rows when the changing began
  std::vector<ShapefileWriter*> writers_;  // they hear of rows that are gone
  bool deleted_ = false;                   // rows, whose places are still there
  bool removed_ = false;                   // the files themselves
  bool shapesChanged_ = false;             // removed or replaced ones: the extent may have shrunk
  bool extentIsOld_ = false;
  bool shapeIndexesGone_ = false, attributeIndexesGone_ = false;      // those of other programs
  bool shapeIndexesSought_ = false, attributeIndexesSought_ = false;  // in any letters

  // Built for the second question about an area, and good while no shape changes.
  std::unique_ptr<RowBoxes> index_;
  std::optional<ShpFile::State> asked_;
};

}  // namespace qiro::store
