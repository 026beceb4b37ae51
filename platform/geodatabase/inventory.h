// What a table has beside its fields and rows: titles, descriptions, documents, subtypes, domains, indexes,
// drawings, triggers. A copy is offered all of it, keeps what its workspace can keep, and the rest is told
// (platform/com/losses.h).
//
//   const Inventory inventory(source);             // before the copy is made: it may take the source's place
//   const ComPtr<ITable> copy = …;
//   inventory.offerTo(*copy, nameInCopy);
//   … the rows …
//   inventory.offerIndexesTo(*copy, nameInCopy);   // behind them, when they are built faster
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "platform/geodatabase/table.h"

namespace qiro {

// What a field of the source is called in the copy; empty when the copy does not have it.
using NameInCopy = std::function<std::wstring(const std::wstring& field)>;
// What a copy says in place of a document, such as metadata, or of a description.
using ChangeOfNote = std::function<std::wstring(const std::wstring& note)>;

class Inventory {
 public:
  explicit Inventory(ITable& source);  // a join or another table that no workspace keeps has nothing more
  // Changes the documents and descriptions of the table, before they are offered. Empty ones go.
  void changeNotes(const ChangeOfNote& change);
  ~Inventory();
  Inventory(const Inventory&) = delete;
  Inventory& operator=(const Inventory&) = delete;

  // What no copy keeps of a field: "the type 'citext'". Empty for nothing.
  std::wstring lossOf(std::wstring_view field) const;
  // Tells which fields the copy does not have, and which it calls otherwise.
  void tellFields(const NameInCopy& nameInCopy) const;

  void offerTo(ITable& copy, const NameInCopy& nameInCopy) const;
  void offerIndexesTo(ITable& copy, const NameInCopy& nameInCopy) const;

 private:
  struct Contents;
  std::unique_ptr<Contents> contents_;  // null for none
};

// Tells which fields are called otherwise now: pairs of an old and a new name.
void tellNewNames(const std::vector<std::pair<std::wstring, std::wstring>>& names);

// The same for what a whole workspace has beside its datasets: domains that no field uses, tiles.
void copyBelongings(IWorkspace& source, IWorkspace& target);

}  // namespace qiro
