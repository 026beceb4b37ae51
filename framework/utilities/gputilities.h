// GPUtilities: the utilities object. It is made anew for nearly every use: it has no state of its own,
// and what is shared (known layers, the current workspace, options) belongs to the process.
//
// Its operations lie in the files named after what they do: catalogpaths, datavalues, decoding,
// dataoperations, knownlayers, namedlayers, layervalue, currentmap, elements, proposedoutputs, outputsettings,
// validation and editing.
#pragma once

#include "framework/messages/errorservice.h"
#include "platform/geodatabase/selection.h"
#include "platform/gp/layerobjects.h"
#include "platform/gp/utilities.h"
#include "platform/gp/valuetext.h"
#include "platform/text/filesystempath.h"

namespace qiro {

// There are no fields, so what is set through one instance is found through the next. Anything
// that must outlast a call belongs in a variable of the process that several threads can use at
// once, as the atomic option in gputilities.cpp and the locked list in knownlayers.cpp do.
class GPUtilities final : public Object<IGPUtilities, IGPUtilities2, IGPUtilitiesOptions, IGPUtilitiesData,
                                        IGPUtilitiesMap, IGPLayerObjects, ErrorService> {
 public:
  HRESULT InternalValidate(IArray* parameters, IArray* values, VARIANT_BOOL updateValues,
                           VARIANT_BOOL checkExistence, IGPEnvironmentManager* environments,
                           IGPMessages** messages) override;
  HRESULT ValidateParameter(IGPParameter* parameter, IUnknown* element, VARIANT_BOOL input,
                            IGPEnvironmentManager* environments, IGPMessage* message) override;

  // By the rules of COM, an interface that comes back through a double pointer carries a reference
  // that the caller releases. That holds for the other methods here, too.
  HRESULT DecodeFeatureLayer(IGPValue* value, IFeatureClass** classes, IQueryFilter** filter) override;
  HRESULT DecodeTableView(IGPValue* value, ITable** table, IQueryFilter** filter) override;
  HRESULT DecodeLayer(IGPValue* value, ILayer** layer) override;
  HRESULT DecodeStandaloneTable(IGPValue* value, IStandaloneTable** table) override;
  HRESULT DecodeDETable(IGPValue* value, IDETable** element) override;
  HRESULT DecodeDataElement(IGPValue* value, IDataElement** element) override;
  HRESULT GetSelectionSet(IGPValue* value, IUnknown* areaOfInterest, ISelectionSet** selection) override;
  HRESULT OpenDataset(IGPValue* value, IUnknown** dataset) override;
  HRESULT OpenDatasetFromPath(const wchar_t* path, IUnknown** dataset) override;
  HRESULT OpenRaster(IGPValue* value, IRaster** raster) override;

  HRESULT GetNameForPath(const wchar_t* path, IName** name) override;
  HRESULT GetNameForDataElement(IDataElement* element, IName** name) override;
  HRESULT GetContainerName(const wchar_t* path, IName** name) override;
  HRESULT MakeFeatureClassName(const wchar_t* path, IName** name) override;
  HRESULT MakeTableName(const wchar_t* path, IName** name) override;
  HRESULT MakeDatasetName(const wchar_t* path, IName** name) override;
  HRESULT MakeRasterDatasetName(const wchar_t* path, IName** name) override;
  HRESULT MakeRasterCatalogName(const wchar_t* path, IName** name) override;
  HRESULT GetObjectForPath(const wchar_t* path, IUnknown** object) override;

  HRESULT FindLayer(const wchar_t* name, ILayer** layer, IGPValue** value) override;
  HRESULT FindTableView(const wchar_t* name, IUnknown** table, IGPValue** value) override;
  HRESULT FindMapLayer(const wchar_t* name, ILayer** layer) override;
  HRESULT FindMapTable(const wchar_t* name, IStandaloneTable** table) override;
  // Makes the layer known to the run and the server request that the calling thread works for;
  // null gives E_POINTER. An earlier one of the same name, run and request gives way, except that
  // layers made by tools stay side by side while their data lie in different places.
  HRESULT AddLayer(ILayer* layer) override;
  // Tables go into the same list as layers, and the kind is not compared: an application's table
  // "roads" displaces its layer "roads" in the same run and request.
  HRESULT AddTable(IStandaloneTable* table) override;
  HRESULT RemoveLayer(const wchar_t* name) override;

  HRESULT MakeValueForType(const wchar_t* text, IGPDataType* type, IGPValue** value) override;
  HRESULT MakeDataElement(const wchar_t* path, IGPDataType* type, IDataElement** element) override;
  HRESULT MakeDataElementFromName(IName* name, IDataElement** element) override;
  HRESULT QualifyOutputDataElement(IGPValue* value, IGPEnvironmentManager* environments) override;
  HRESULT Exists(IGPValue* value, VARIANT_BOOL* exists) override;
  HRESULT Delete(IGPValue* value) override;
  // The value comes first here and the element second; UnpackValue has them the other way round.
  HRESULT PackValue(IGPValue* value, IUnknown* element) override;
  HRESULT UnpackValue(IUnknown* element, IGPValue** value) override;
  HRESULT GenerateDefaultOutputValue(IGPEnvironmentManager* environments, const wchar_t* tool,
                                     IGPParameter* parameter, IGPValue* input, const wchar_t* extension,
                                     std::int32_t flags, IGPValue** value) override;
  HRESULT IsDatasetType(IGPDataType* type, VARIANT_BOOL* answer) override;
  HRESULT GetFields(IGPValue* value, IFields** fields) override;
  // Answers by S_OK or S_FALSE, not by an error. An empty or null pattern fits whatever the text
  // is: "" and "roads" give S_OK.
  HRESULT MatchesWildCard(const wchar_t* pattern, const wchar_t* text) override;

  HRESULT GetOutputSpatialReference(IGPEnvironmentManager* environments, ISpatialReference* input,
                                    IEnvelope* extent, double zMin, double zMax, double mMin, double mMax,
                                    IUnknown* container, ISpatialReference** reference) override;
  HRESULT DeriveSpatialSettings(IArray* inputs, ITable* extra, ISpatialReference** reference,
                                IEnvelope** extent, VARIANT_BOOL* hasM, double* mMin, double* mMax,
                                VARIANT_BOOL* hasZ, double* zMin, double* zMax) override;
  HRESULT PrepareGeometryDef(IGPEnvironmentManager* environments, IArray* inputs, double grid1, double grid2,
                             double grid3, IWorkspace* workspace, IGeometryDef* definition) override;

  HRESULT OpenToolEditOperation(IWorkspaceEdit* workspace, VARIANT_BOOL privateSession) override;
  HRESULT AbortToolEditOperation(IWorkspaceEdit* workspace) override;
  HRESULT StopToolEditOperation(IWorkspaceEdit* workspace, const wchar_t* name) override;

  HRESULT put_CurrentWorkspace(const wchar_t* path) override;
  // The caller owns the BSTR and frees it with SysFreeString, as with QualifyPath.
  HRESULT get_CurrentWorkspace(BSTR* path) override;

  // A setting that is not there is no error: the result is S_OK and the value null.
  HRESULT GetEnvironmentValue(IGPEnvironmentManager* environments, const wchar_t* name,
                              IGPValue** value) override;
  HRESULT GetExtent(IGPValue* value, IEnvelope** extent) override;
  HRESULT StartEditOperation(IWorkspace* workspace) override;
  HRESULT StopEditOperation(IWorkspace* workspace, VARIANT_BOOL abort) override;
  HRESULT MakeValueOfLayer(IUnknown* object, IGPValue** value) override;
  HRESULT FindLayerMeant(IGPValue* value, IUnknown** object) override;
  HRESULT SaveLayerFile(ILayer* layer, const wchar_t* path) override;
  HRESULT OpenLayerFile(const wchar_t* path, ILayer** layer) override;
  // An instance holds nothing that could be released. The known layers stay, since they belong to
  // the process.
  HRESULT CleanUp() override { return S_OK; }

  HRESULT get_ExclusiveLockBeforeDelete(VARIANT_BOOL* value) override;
  HRESULT put_ExclusiveLockBeforeDelete(VARIANT_BOOL value) override;
  HRESULT get_DataByReference(VARIANT_BOOL* value) override;
  // Holds for the whole process from the next read on, whichever instance is asked. The value is
  // stored as given: a 1 is read back as 1, which is not equal to VARIANT_TRUE (-1), so pass one
  // of the two constants.
  HRESULT put_DataByReference(VARIANT_BOOL value) override;

  HRESULT get_Map(IMap** map) override;
  HRESULT putref_Map(IMap* map) override;
  HRESULT get_Layers(IArray** layers) override;
  HRESULT get_StandaloneTables(IArray** tables) override;
  HRESULT FindLayerByPath(const wchar_t* path, ILayer* group, ILayer** layer) override;
  HRESULT MakeValueFromLayer(ILayer* layer, IGPValue** value) override;
  HRESULT MakeLayer(IGPValue* value, const wchar_t* name, IUnknown* symbology, ILayer** layer) override;

  HRESULT Copy(IGPValue* from, IGPValue* to) override;
  HRESULT Rename(IGPValue* from, IGPValue* to) override;
  HRESULT FindField(IGPValue* value, const wchar_t* name, IField** field) override;
  HRESULT ExpandChildren(IDataElement* element, IUnknown* options) override;
  HRESULT MakeValueFromName(IName* name, IGPValue** value) override;
  HRESULT QualifyPath(const wchar_t* path, BSTR* qualified) override;
  HRESULT GetTransformations(ISpatialReference* from, ISpatialReference* to,
                             IGPCodedValueDomain* choices) override;
  // The path is completed by fullPath first. The result is null whenever opening fails, and
  // REGDB_E_CLASSNOTREG means that the factory for toolbox workspaces could not be created.
  HRESULT OpenToolbox(const wchar_t* path, IUnknown** toolbox) override;
  // The value is not looked at, so null gets S_OK as well.
  HRESULT AnnounceOutput(IGPValue*) override { return S_OK; }

 private:
  // OpenToolbox relies on this before it splits a path into folder and file.
  String fullPath(const wchar_t* path) const;
  // Belongs to no interface, so only members reach it. The number of arguments tells it from the
  // public one, which also takes a name and a symbology.
  HRESULT MakeLayer(IGPValue* value, ILayer** layer);
};

// Needs no instance. It is empty where no workspace is set, and currentPlace then takes the
// current folder instead.
String currentWorkspace();  // of this thread's calls

}  // namespace qiro
