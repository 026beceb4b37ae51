// One table on the server: reading, writing, and what goes with its rows.
#pragma once

#include <chrono>

#include "platform/geodatabase/postgres/serverstore.h"
#include "platform/geodatabase/postgres/tableschema.h"
#include "platform/geodatabase/store/growingtable.h"

namespace qiro::store::postgres {

class ServerTable final : public TableStore,
                          public GrowingTable,
                          public std::enable_shared_from_this<ServerTable> {
 public:
  ServerTable(std::shared_ptr<ServerStore> store, const TableName& name);
  ~ServerTable() override;

  std::shared_ptr<const TableInfo> info() override;
  bool isInPlace() override;
  std::optional<std::int64_t> lastRow() override;
  std::int64_t filling() override;
  std::int64_t fillingNow() override;
  std::unique_ptr<RowReader> read(const RowQuery& query) override;
  std::int64_t count(const RowQuery& query) override;
  Box extent() override;

  std::unique_ptr<RowWriter> writer() override;
  std::unique_ptr<RowWriter> writerOf(const TableInfo& known) override;
  void update(std::int64_t id, std::span<const std::int32_t> fields, std::span<const Cell> values) override;
  void updateOf(const TableInfo& known, std::int64_t id, std::span<const std::int32_t> fields,
                std::span<const Cell> values) override;
  void remove(std::span<const std::int64_t> ids) override;
  void flush() override;
  bool takesIds(const std::function<std::int64_t()>& last) override;

  void addField(const FieldInfo& field) override;
  void deleteField(std::wstring_view name) override;
  void alter(const TableInfo& info) override;
  void setReference(ISpatialReference* reference) override;
  std::int32_t idOfReference(ISpatialReference* reference) override;
  std::vector<IndexInfo> indexes() override;
  void addIndex(const IndexInfo& index) override;
  void deleteIndex(std::wstring_view name) override;

  ServerStore& store() { return *store_; }
  std::shared_ptr<const ServerSchema> schema();
  // The schema that somebody got his description of the table from; the current one for null.
  std::shared_ptr<const ServerSchema> schemaOf(const TableInfo* known);
  // The same for who knows rows by their ids: these mean others once the table was replaced. Throws then.
  std::shared_ptr<const ServerSchema> schemaOfRows(const TableInfo* known = nullptr);
  // This program has renamed it, or has undone that.
  void follow(const TableName& name);
  void unfollow();
  // Its rows are those of another table now.
  void moveTo(const TableName& name);

 private:
  void readSchema(Session& session);  // unless it is the same; with the lock taken
  void lookAgain();                   // with the next question
  std::int64_t knownFilling();
  bool markFilling();
  // Writes for this thread, which hears first what became of its earlier changes. What fails leaves no
  // transaction open that nobody has begun.
  void write(const std::function<void(Session&, const std::shared_ptr<Author>&)>& steps);
  std::shared_ptr<Author> author();  // of this thread's changes and deletions
  void removeRows(Session& session, std::span<const std::int64_t> ids);
  void removeOf(Session& session, const ServerSchema& schema, std::span<const std::int64_t> ids,
                const std::string& place);
  bool isReplaced(Session& session) const;
  void changeSchema(const std::function<void(Connection&, const ServerSchema&)>& steps);

  const std::shared_ptr<ServerStore> store_;
  std::atomic<std::uint32_t> id_;
  std::atomic<std::uint64_t> filledIn_ = 0;  // the lock period in which it was asked for the filling
  std::mutex mutex_;                         // for what follows
  TableIdentity opened_;                     // by now it may be another one
  std::string openedAs_;  // its quoted name; empty where the next one that it is found under counts
  bool isFollowed_ = false, isNameTaken_ = false;  // by another table
  std::wstring name_;
  std::shared_ptr<const ServerSchema> schema_;
  std::vector<std::weak_ptr<const ServerSchema>> earlier_;
  std::map<ThreadNumber, std::shared_ptr<Author>> authors_;
  std::int64_t filling_ = 0;
  std::string version_;           // of what the schema was read from
  std::uint64_t generation_ = 0;  // of the store, when it was looked at last
  std::pair<ComPtr<ISpatialReference>, std::int32_t> ownReference_;  // of the last shape that has one
  std::chrono::steady_clock::time_point lookedAt_;
  struct {
    std::string state, question;  // what was seen, and how it was asked for
    Box box;
  } extentOfRows_;
};

}  // namespace qiro::store::postgres
