// PerformCopyRows: the rows that a tool copies, by the fields that its user has mapped. One buffer, one buffered insert cursor, one transaction.
// Rows of a feature class come with their shapes, and one that cannot be stored is reported and left out;
// in a plain table it ends the copy, unless it only lacks a value. What is reported as copied is in the output,
// or all of it is undone.
#pragma once

#include "platform/com/losses.h"
#include "platform/geodatabase/selection.h"
#include "platform/geodatabase/table.h"
#include "platform/gp/environment.h"
#include "platform/gp/messages.h"
#include "qiro/outputs/fieldmap.h"
#include "src/copying/copiedids.h"

namespace qiro {

struct CopyTask {
  ITable* input;
  ISelectionSet* selection;  // may be null
  IQueryFilter* filter;      // counts without a selection
  ITable* output;
  bool hasSubtype = false;  // every row gets this one
  std::int32_t subtypeCode = 0;
  const BaseArray<FieldMapObject*>& records;
  bool editing = false;  // the caller runs the edit session
  IGPMessages* messages;
  IGPEnvironmentManager* environments;
  ITrackCancel* cancel;
  IStepProgressor* progressor;
  bool isNewOutput = false;  // made for this copy
};

// Copies the rows, then what belongs to them: attachments, and global ids where the output has no type
// for them.
HRESULT PerformCopyRows(const CopyTask& task);

// The same for the rows that a value selects and, of them, those of the task's selection.
HRESULT CopyChosenRows(IGPValue* input, CopyTask task);

// The same for all other rows: those that a deletion would leave.
HRESULT CopyOtherRows(IGPValue* input, CopyTask task);

// What a copy cannot take along goes to the caller's messages; without any, the running tool's user hears it.
Losses::Teller warningsTo(IGPMessages* messages);
Losses::Teller notesTo(IGPMessages* messages);  // what is good to know, though nothing is lost

}  // namespace qiro
