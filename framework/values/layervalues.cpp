// The framework's own layers, table views and value tables, from the library's bases.
#include "platform/com/createinstance.h"
#include "platform/gp/tables.h"
#include "qiro/values/gpcompositelayerbase.h"
#include "qiro/values/gpfeaturelayerbase.h"
#include "qiro/values/gptableviewbase.h"
#include "qiro/values/gpvaluetablebase.h"

namespace qiro {
namespace {

// Like the classes below, this one adds nothing but a class id and a name. All behaviour comes
// from the library's base, so a change to it belongs there, or in an override here if only this
// class should differ.
class GPLayer final : public Object<GPLayerBase> {
 public:
  GPLayer() : Object(CLSID_GPLayer, L"GPLayer") {}
};
class GPGroupLayer final : public Object<GPCompositeLayerBase> {
 public:
  GPGroupLayer() : Object(CLSID_GPGroupLayer, L"GPGroupLayer") {}
};
class GPFeatureLayer final : public Object<GPFeatureLayerBase> {
 public:
  GPFeatureLayer() : Object(CLSID_GPFeatureLayer, L"GPFeatureLayer") {}
};
class GPTableView final : public Object<GPTableViewBase> {
 public:
  GPTableView() : Object(CLSID_GPTableView, L"GPTableView") {}
};
class GPValueTable final : public Object<GPValueTableBase> {
 public:
  GPValueTable() : Object(CLSID_GPValueTable, L"GPValueTable") {}
};

// The id in a row has to be the one that the class hands to its constructor, or an object created
// by id would report another class.
const ClassRegistration classes[] = {
    registerClass<GPLayer>(CLSID_GPLayer, L"qiro.GPLayer"),
    registerClass<GPGroupLayer>(CLSID_GPGroupLayer, L"qiro.GPGroupLayer"),
    registerClass<GPFeatureLayer>(CLSID_GPFeatureLayer, L"qiro.GPFeatureLayer"),
    registerClass<GPTableView>(CLSID_GPTableView, L"qiro.GPTableView"),
    registerClass<GPValueTable>(CLSID_GPValueTable, L"qiro.GPValueTable"),
};
// The names are those that the constructors pass. A new class needs a row in both tables, one for
// its id and one for its XML name.
const XmlTypeRegistration xmlTypes[] = {
    {L"GPLayer", CLSID_GPLayer},
    {L"GPGroupLayer", CLSID_GPGroupLayer},
    {L"GPFeatureLayer", CLSID_GPFeatureLayer},
    {L"GPTableView", CLSID_GPTableView},
    {L"GPValueTable", CLSID_GPValueTable},
};

}  // namespace
}  // namespace qiro
