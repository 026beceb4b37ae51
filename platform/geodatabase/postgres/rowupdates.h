// Changes of rows that wait to be sent together: a statement for each row would wait for the server each
// time.
#pragma once

#include <set>

#include "platform/geodatabase/postgres/tableschema.h"

namespace qiro::store::postgres {

class RowUpdates final : public UnsentRows {
 public:
  explicit RowUpdates(Session& session) : UnsentRows(false), session_(session) {}

  // Sends those that wait first when they are of other fields, or of the same row.
  void add(const std::shared_ptr<Author>& author, const std::shared_ptr<const ServerSchema>& schema,
           std::int64_t id, std::span<const std::int32_t> fields, std::span<const Cell> values);
  const std::shared_ptr<Author>& author() const override { return author_; }
  void send() override;
  void abandon() noexcept override;

 private:
  std::string statementFor(std::size_t first, std::size_t count, std::vector<Parameter>& parameters) const;
  void sendRows(std::size_t first, std::size_t count, std::exception_ptr& refusal);
  std::exception_ptr keptOf(std::int64_t rows) const;  // by a rule; null for none
  std::exception_ptr missingOf(std::size_t first, std::size_t count, const Answer& changed) const;

  Session& session_;
  std::shared_ptr<Author> author_;
  std::shared_ptr<const ServerSchema> schema_;
  std::vector<std::int32_t> fields_;
  std::vector<std::int64_t> ids_;
  std::set<std::int64_t> known_;
  struct Column {
    std::string values;             // in binary form, each with its length in front
    std::vector<std::size_t> ends;  // of each of them
  };
  std::vector<Column> columns_;
  std::size_t bytes_ = 0;
};

}  // namespace qiro::store::postgres
