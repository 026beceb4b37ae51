// Other programs write tables anew while somebody has them open, or has rows of them selected. Such rows are
// no more, and their ids mean others in the new data: who uses them is told so.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "platform/com/comptr.h"

namespace qiro {

struct IFIDSet;
struct IName;
struct ISelectionSet;
struct ITable;

// Whether new data lies where this open table was found, or none. Who opens its place gets what is there.
// A server is trusted for a moment, and asked anew for `byNow`.
bool isReplaced(IUnknown* table, bool byNow = false);
// The table in which these rows were selected, if it is replaced; else null.
ComPtr<ITable> replacedTableOf(IFIDSet* rows);

// The same, or all of these rows are gone by others, who have put new ones there.
bool areReplaced(IFIDSet* rows);
// What whoever uses them is to be told when only some are gone so; empty for nothing.
std::wstring toldOfReplaced(IFIDSet* rows);
// How often this process, with those that it has forked, has deleted rows of a table: others have where it has not.
std::uint32_t ownDeletionsIn(ITable* table);
// Another number as soon as others have written to the table's geodatabase, as long as that stays open. None where nobody can
// tell.
std::optional<std::int64_t> writesOfOthersNear(ITable* table);
// Another text as soon as anybody has written to this very table. Of programs that keep no note of it only new rows are seen. It
// is empty where there is none.
std::string stateOfTable(ITable* table);

// For who closes a table and will open it again: whether its rows have their ids still. Null where it had
// better stay open, as on a server or in memory.
using RecognisesTable = std::function<bool(ITable& now)>;
RecognisesTable recognitionOf(ITable* table);
// Stands for a table in the sets of ids that were selected there: they hold it open until its layers let go of it, and know
// it again behind that. Without a test its rows are lost.
ComPtr<IUnknown> tableForSets(const ComPtr<IUnknown>& table);
void letGoOfSets(ITable* table, IName* name, const RecognisesTable& recognises);
// The table itself, under the name that it has now in the workspace of its old one; null for none.
ComPtr<ITable> renamedTable(IName* oldName, const RecognisesTable& recognises);
// The same rows as of a table that was replaced while it was closed, and a selection of them: who uses either
// is told.
ComPtr<IFIDSet> lostRows(IFIDSet* rows, ITable& now);
ComPtr<ISelectionSet> lostSelection(IFIDSet* rows, ITable& now);
// Stored ids know no table, and mean the rows of any. For who knows that theirs was written anew; null for ids that know
// their table themselves.
ComPtr<IFIDSet> lostStoredRows(IFIDSet* rows, const std::wstring& nameOfTable);

// Throw when they are.
void refuseReplaced(IUnknown* selectedIn);
void refuseReplaced(IFIDSet* rows);

}  // namespace qiro
