// What layers of features and standalone tables share: where the data lies, the opened data, what is joined
// to it and related, the query, the selections and the fields that are seen.
//
// The data is opened at the first need, and so are the tables joined to it: they are kept as a recipe.
// Selections are stored and copied as object ids; they wait as ids until the data is there. What is selected
// follows the layer to other data by its ids, but never to new data that took the place of its own.
#pragma once

#include <vector>

#include "platform/carto/datalinks.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/name.h"
#include "platform/geodatabase/replaceddata.h"
#include "platform/geodatabase/selection.h"
#include "platform/geodatabase/table.h"
#include "platform/gp/fieldvalues.h"
#include "platform/text/string.h"

namespace qiro {

// A selection, or the ids of one that is still to be made.
class KeptSelection {
 public:
  KeptSelection() = default;
  KeptSelection(const KeptSelection& other) : ids_(other.ids()) {}  // a copy selects for itself
  KeptSelection(KeptSelection&&) = default;
  KeptSelection& operator=(KeptSelection other) noexcept;

  const ComPtr<ISelectionSet>& on(ITable* table);  // null for none, and while there is no table
  void set(ISelectionSet* selection);
  void letGo(ITable& table);    // the ids stay
  void lose(ITable& now);       // the table was replaced meanwhile
  ComPtr<IFIDSet> ids() const;  // a set of its own; null for none

  enum class Loss : std::uint8_t { none, ofSelection, ofRows };  // nothing is selected then, or no row
  HRESULT save(IStream* stream, Loss loss) const;
  HRESULT load(IStream* stream);
  friend bool operator==(const KeptSelection& a, const KeptSelection& b);

 private:
  ComPtr<ISelectionSet> selection_;
  ComPtr<IFIDSet> ids_;
};

class LayerSource {
 public:
  LayerSource() = default;
  LayerSource(const LayerSource& other);
  LayerSource(LayerSource&&) = default;
  LayerSource& operator=(LayerSource other) noexcept;

  const ComPtr<IName>& name();  // as the data is called now
  void setName(IName* name);    // selections belong to the data: they go with it
  void setTable(ITable* table);
  // The data itself, also when it was written anew meanwhile; null when it is not there.
  const ComPtr<ITable>& table();
  // Closes the data until somebody needs it again, where that keeps what is selected.
  void letGo();
  // With all that is joined. Throws when a joined table is not there; null when the data is not.
  const ComPtr<ITable>& shown();
  void join(IRelationshipClass* relationship, qiroJoinType type);
  void removeJoins();

  void relate(IRelationshipClass* relationship);
  void removeRelates() { relates_.clear(); }
  std::vector<ComPtr<IRelationshipClass>> relates();  // throws when a related table is not there

  // The names by which the data, and joined or related tables, are kept. Who changes one calls `linksChanged`.
  std::vector<ComPtr<IName>*> linkedNames(qiroDataLink link);
  void linksChanged(qiroDataLink link);

  const ComPtr<ISelectionSet>& selection() { return selection_.on(shownOrNone().get()); }
  void setSelection(ISelectionSet* selection) { selection_.set(selection); }
  const ComPtr<ISelectionSet>& definitionSelection() { return definitionSelection_.on(shownOrNone().get()); }
  void setDefinitionSelection(ISelectionSet* selection) { definitionSelection_.set(selection); }
  // The rows that the layer is about, selected or not.
  HRESULT search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** rows);
  // Selects among them.
  HRESULT select(IQueryFilter* filter, qiroSelectionResultEnum method, bool justOne);

  String definition;
  String relativeBase;
  String labelField;
  ComPtr<IGPFieldInfo> fieldInfo;

  HRESULT save(IStream* stream);
  HRESULT load(IStream* stream);
  friend bool operator==(const LayerSource& a, const LayerSource& b);

 private:
  struct Join {
    KeptRelationship relationship;  // the side of the layer is left open
    qiroJoinType type = qiroLeftOuterJoin;
    friend bool operator==(const Join&, const Join&) = default;
  };

  HRESULT find(IQueryFilter* filter, bool justOne, ISelectionSet** found);
  const ComPtr<ITable>& shownOrNone();  // the same without a failure
  HRESULT openShown();
  HRESULT saveLinks(IStream* stream) const;
  HRESULT loadLinks(IStream* stream);

  ComPtr<IName> name_;
  ComPtr<ITable> table_;
  ComPtr<ITable> shown_;  // null until somebody asks
  void findAgain(const RecognisesTable& recognises);
  void loseRows();

  RecognisesTable recognises_;  // the table that was closed
  std::vector<Join> joins_;
  std::vector<KeptRelationship> relates_;
  KeptSelection selection_;
  KeptSelection definitionSelection_;
};

}  // namespace qiro
