// What layers of features and standalone tables share: where the data lies, the opened data, what is joined
// to it and related, the query, the selections and the fields that are seen.
//
// The data is opened at the first need, and so are the tables joined to it: they are kept as a recipe.
// Selections are stored and copied as object ids; they wait as ids until the data is there. What is selected
// follows the layer to other data by its ids, but never to new data that took the place of its own.
//
// Several threads may ask a layer at once. Nobody waits for another who opens the data, as that one may wait for
// him in turn: what is known of the data is a state that never changes, and who opens more puts a new one in its place.
#pragma once

#include <memory>
#include <mutex>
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

// A selection, or the ids of one that is still to be made. Copies mean the same selection.
class KeptSelection {
 public:
  KeptSelection() = default;
  explicit KeptSelection(ISelectionSet* selection) : selection_(selection) {}

  bool isMadeOn(ITable* table) const;           // as far as it can be
  ComPtr<ISelectionSet> makeOn(ITable* table);  // null for none, and while there is no table
  const ComPtr<ISelectionSet>& made() const { return selection_; }

  KeptSelection ofItsOwn() const;     // its ids, for a copy of the layer
  KeptSelection inOtherData() const;  // the rows that have the ids there
  void letGo(ITable& table);          // the ids stay
  void lose(ITable& now);             // the table was replaced meanwhile
  ComPtr<IFIDSet> ids() const;        // a set of its own; null for none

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
  LayerSource& operator=(const LayerSource& other);

  ComPtr<IName> name();       // as the data is called now
  void setName(IName* name);  // selections belong to the data: they go with it
  void setTable(ITable* table);
  // The data itself, also when it was written anew meanwhile; null when it is not there.
  ComPtr<ITable> table();
  bool isThere();  // an open table outlives its files, and those who use it are told that
  // Closes the data until somebody needs it again, where that keeps what is selected.
  void letGo();
  // Data in memory is looked for anew, by its name, where this thread has its own: the same rows are selected there.
  void letGoOfMemory();
  // With all that is joined. Throws when a joined table is not there; null when the data is not.
  ComPtr<ITable> shown();
  void join(IRelationshipClass* relationship, qiroJoinType type);
  void removeJoins();

  void relate(IRelationshipClass* relationship);
  void removeRelates();
  std::vector<ComPtr<IRelationshipClass>> relates();  // throws when a related table is not there

  // The names by which the data, and joined or related tables, are kept.
  std::vector<ComPtr<IName>> linkedNames(qiroDataLink link);
  bool putLinkedName(qiroDataLink link, std::size_t index, IName* name);  // false where there is none

  // Whether its data is closed between two calls of a script, as that of a tool's layers is (letGoOfLayers).
  void closeWhenIdle(bool closes);
  ComPtr<ISelectionSet> selection() { return rowsOf(&State::selection); }
  void setSelection(ISelectionSet* selection);
  ComPtr<ISelectionSet> definitionSelection() { return rowsOf(&State::definitionSelection); }
  void setDefinitionSelection(ISelectionSet* selection);
  // The rows that the layer is about, selected or not.
  HRESULT search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** rows);
  // Selects among them.
  HRESULT select(IQueryFilter* filter, qiroSelectionResultEnum method, bool justOne);

  String definition() const { return state()->definition; }
  void setDefinition(const String& condition);
  String relativeBase() const { return state()->relativeBase; }
  void setRelativeBase(const String& folder);
  String labelField() const { return state()->labelField; }
  void setLabelField(const String& name);
  ComPtr<IGPFieldInfo> fieldInfo() const { return state()->fieldInfo; }
  void setFieldInfo(const ComPtr<IGPFieldInfo>& info);

  HRESULT save(IStream* stream);
  HRESULT load(IStream* stream);
  friend bool operator==(const LayerSource& a, const LayerSource& b);

 private:
  struct Join {
    KeptRelationship relationship;  // the side of the layer is left open
    qiroJoinType type = qiroLeftOuterJoin;
    friend bool operator==(const Join&, const Join&) = default;
  };

  // What is known of the data at one moment.
  struct State {
    ComPtr<IName> name;
    ComPtr<ITable> table;
    ComPtr<ITable> shown;        // null until somebody asks
    RecognisesTable recognises;  // the table that was closed, until it is open again
    bool wasSought = false;      // under other names
    std::vector<Join> joins;
    std::vector<KeptRelationship> relates;
    bool closesWhenIdle = false;
    KeptSelection selection;
    KeptSelection definitionSelection;
    String definition;
    String relativeBase;
    String labelField;
    ComPtr<IGPFieldInfo> fieldInfo;

    bool isOpen() const;
    bool isShown() const;
    ComPtr<IName> nameNow() const;  // of an open table, which may have been renamed
    void open();
    void show();
    void showIfPossible();
    void letGo();
    void letGoOfMemory();
    void findAgain();
    void loseRows();
    void selectAnew();
    std::vector<ComPtr<IName>*> links(qiroDataLink link);
    HRESULT saveLinks(IStream* stream) const;
    HRESULT loadLinks(IStream* stream);
  };
  using Known = std::shared_ptr<const State>;

  // Where the present state is. Who closes the data of idle layers has it in his hand when a layer goes.
  struct Current {
    std::mutex mutex = {};
    Known state = std::make_shared<const State>();
  };
  using Shared = std::shared_ptr<Current>;
  class IdleOnes;
  friend bool areLayersOpen();
  friend bool letGoOfLayers();

  static Known stateOf(const Shared& current);
  static bool replace(const Shared& current, const Known& before,
                      const Known& now);  // false where it is another one by then
  // Does the step with the present state, and again where another thread has changed that meanwhile.
  template <class Step>
  static Known change(const Shared& current, const Step& step);

  Known state() const { return stateOf(current_); }
  void put(State state);
  template <class Step>
  Known after(const Step& step);
  ComPtr<ISelectionSet> rowsOf(KeptSelection State::*rows);
  HRESULT find(ITable& shown, IQueryFilter* filter, bool justOne, ISelectionSet** found);
  HRESULT openShown(ComPtr<ITable>& table);

  const Shared current_ = std::make_shared<Current>();
};

}  // namespace qiro
