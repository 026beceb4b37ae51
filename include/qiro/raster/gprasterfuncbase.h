// GPRasterFuncBase: the base of raster tools. A tool describes its parameters as a table of records and says
// what computes its cells; the base reads the values, settles where the cells lie, names and describes the
// outputs, tells what is wrong, and puts the result where it belongs.
//
// A toolbox adds a driver of its own, which calls the operations here in their order; examples/rastertools
// has one, with tools that need only their parameters and their computation. A run goes like this:
//
//   Validate   ValidateEnvironment, CreateOutputEnvironment, UpdateOutputEnvironment: where cells will lie;
//              then each parameter is updated and tested, and the outputs are described
//   Execute    DialogStartup, ValidateFromExecute, the getters, PrepareExecute, the operator, Connect…,
//              FinishExecute
//
// Conventions: a getter answers S_FALSE when the parameter has no value. Whoever reports a problem answers
// E_FAIL for an error and S_FALSE for a warning. Operations that only ask answer a BOOL. A tool object serves
// one call at a time.
#pragma once

#include <vector>

#include "platform/com/object.h"
#include "platform/gp/function.h"
#include "platform/gp/rastersupport.h"
#include "platform/gp/utilities.h"
#include "platform/raster/raster.h"
#include "platform/raster/rasteroperator.h"
#include "platform/text/bstring.h"
#include "platform/text/filesystempath.h"
#include "platform/text/variantvalue.h"
#include "qiro/raster/paramrecord.h"
#include "qiro/support/basearray.h"

namespace qiro {

class BroadcastRasterStatusEvent;
class Place;
struct IDEFeatureClass;
struct IDERasterCatalog;
struct IDEWorkspace;
struct IField;
struct IFieldsEdit;
struct IGPFieldDomain;
struct IGPLayer;
struct IPointCollection;
struct IPolygon;
struct IRasterErrorState;
struct IRasterLayer;

class GPRasterFuncBase : public IGPFunction {
 public:
  using ParamRecord = GPGSXFunc::ParamRecord;
  using OutputParamExtra = GPGSXFunc::OutputParamExtra;

  // Throws E_FAIL when the framework's objects cannot be made. The tool sets its records.
  GPRasterFuncBase();
  // Copies share the records and the extras of the outputs: only one of them may clear them.
  GPRasterFuncBase(const GPRasterFuncBase& other);
  GPRasterFuncBase& operator=(const GPRasterFuncBase& other);
  virtual ~GPRasterFuncBase();

  HRESULT get_Name(BSTR* name) override;
  HRESULT get_DisplayName(BSTR* name) override;
  HRESULT get_ParameterInfo(IArray** parameters) override;
  HRESULT get_DialogCLSID(IUID** dialog) override;
  HRESULT get_FullName(IName** name) override;
  HRESULT get_HelpFile(BSTR* file) override;
  HRESULT get_HelpContext(std::int32_t* context) override;
  HRESULT get_MetadataFile(BSTR* file) override;

  virtual HRESULT CheckCoclassCtorResult() const { return m_ctorResult; }

  // What an element stands for: variables and parameters are opened until a plain value is found. The answer
  // may be null; `derived` (may be null) tells whether a derived variable was met.
  static HRESULT GetGPValue(IUnknown* element, VARIANT_BOOL* derived, IGPValue** value);
  static HRESULT UnpackGPValue(IArray* values, std::int32_t index, VARIANT_BOOL* derived, IGPValue** value);

  static String QuoteName(const String& text);                          // as a literal in a query
  static HRESULT WStringToDouble(const wchar_t* text, double* number);  // in the user's locale

 protected:
  // --- What the tool supplies ----------------------------------------------------------------------------
  virtual HRESULT InitParamFromRecord(IGPParameterEdit* parameter, ParamRecord* record) = 0;
  // Whether an output raster has whole numbers, and so an attribute table.
  virtual HRESULT QueryOutputPixelType(OutputParamExtra* extra, IArray* values, VARIANT_BOOL* integer) = 0;
  // For the tool's own driver; the base calls none of them.
  virtual HRESULT MakeOperator(IRasterAnalysisPrivate** rasterOp) = 0;
  virtual HRESULT UpdateParams(IArray* parameters, IGPMessages* messages) = 0;
  virtual HRESULT ValidateParams(IArray* parameters, IGPMessages* messages) = 0;

  // --- The tool and its records ----------------------------------------------------------------------------
  // Names the tool, as its factory knows it. Without an alias the factory's own is taken.
  HRESULT Create(const BString& name, REFGUID factory, std::int32_t value, const wchar_t* alias);
  void ClearGPRasterFuncBase();  // before the tool goes: lets go of what the records hold
  bool IsInServer();

  void SetOutputParamRecords(std::int32_t paramIndex, const BString& toolName, double code);
  HRESULT GetOutputParamIndex(std::int32_t position, std::int32_t& paramIndex);
  void AddOutputParamFields(std::int32_t paramIndex, IArray* fields, std::int32_t flag);
  OutputParamExtra* GetOutParamExtraxFromIndex(std::int32_t paramIndex);  // null for none

  // What a parameter takes. The record holds a domain of the right kind already.
  HRESULT SetGeoDataDomain(ParamRecord* record, VARIANT_BOOL integerOnly, VARIANT_BOOL textFields);
  HRESULT SetFeatureDomain(ParamRecord* record, VARIANT_BOOL textFields);
  HRESULT SetPointFeatureDomain(ParamRecord* record);
  HRESULT SetLineFeatureDomain(ParamRecord* record);
  HRESULT SetAreaFeatureDomain(ParamRecord* record);
  HRESULT SetMultipatchFeatureDomain(ParamRecord* record);
  HRESULT SetPointLineFeatureDomain(ParamRecord* record);
  HRESULT SetRasterDomain(ParamRecord* record, VARIANT_BOOL integerOnly, VARIANT_BOOL textFields);
  HRESULT SetRasterDomain2(ParamRecord* record, VARIANT_BOOL integerOnly, VARIANT_BOOL textFields);
  HRESULT SetRasterPlusFomulatedDomain(ParamRecord* record);  // numbers too
  HRESULT SetMultiRasterDomain(ParamRecord* record, VARIANT_BOOL integerOnly, VARIANT_BOOL numbersToo);
  HRESULT SetSurfaceDomain(ParamRecord* record);
  HRESULT CreateDefaultGeoData(ParamRecord* record, IGPGSXGeoDataDomain* domain);
  HRESULT SetFieldDomain(ParamRecord* record, VARIANT_BOOL textFields);
  HRESULT SetFieldDomainImpl(IGPFieldDomain* domain, VARIANT_BOOL textFields);
  HRESULT SetNoFloatFieldDomain(ParamRecord* record, VARIANT_BOOL unused);
  HRESULT SetNumericFieldDomain(ParamRecord* record, VARIANT_BOOL integersOnly);
  HRESULT SetNumericFieldDomain2(ParamRecord* record, VARIANT_BOOL integersOnly, VARIANT_BOOL objectId);
  HRESULT SetZMFieldDomain(ParamRecord* record);
  HRESULT SetZMnoneFieldDomain(ParamRecord* record);
  HRESULT SetNumericDomain(ParamRecord* record, VARIANT_BOOL hasLimit, double limit, VARIANT_BOOL included);
  bool FieldDomainHasType(IGPFieldDomain* domain, qiroFieldType type);

  // --- Messages by their code ----------------------------------------------------------------------------
  // `kind`: E_FAIL an error, S_FALSE a warning, S_OK no problem. It is answered.
  HRESULT AddError(HRESULT kind, std::int32_t code, const String& text, IGPMessages* messages);
  HRESULT ReplaceError(HRESULT kind, std::int32_t code, const String& text, std::int32_t index,
                       IGPMessages* messages);
  HRESULT AddGoodErrorCode(IGPMessages* messages);
  HRESULT SetGoodErrorCode(IGPMessage* message);
  HRESULT CreateErrorMessage(std::int32_t type, std::int32_t code, IGPMessage** message);
  // The catalogue's text with the parameter's name and the insert; without a record the insert alone.
  HRESULT GetParameterErrorString(std::int32_t code, const ParamRecord* record, const BString& insert,
                                  String& text);

  HRESULT ReportExecuteFail(IGPName* tool, IGPMessages* messages);
  HRESULT ReportBadEnvDomain(IGPEnvironment* environment, IGPMessage* reason, IGPMessages* messages);
  HRESULT ReportInvalidParameterCount(std::int32_t least, std::int32_t most, IGPMessages* messages);
  HRESULT ReportEmptyParameter(const ParamRecord* record, IGPMessages* messages);
  HRESULT ReportBadParameterType(const ParamRecord* record, IGPMessages* messages);
  HRESULT ReportInvalidParameter(const ParamRecord* record, IGPValue* value, IGPMessages* messages);
  HRESULT ReportUnableSetOutProps(std::int32_t index, const ParamRecord* record, IGPMessages* messages);
  HRESULT ReportOutputWorkspaceNoExistWarning(std::int32_t index, const ParamRecord* record,
                                              const BString& path, IGPMessages* messages);
  HRESULT ReportBadDomainMember(const ParamRecord* record, IGPMessage* reason, IGPMessages* messages);
  HRESULT ReportInputNoExist(const ParamRecord* record, const BString& path, IGPMessages* messages);
  HRESULT ReportInvalidMultiInputItem(const ParamRecord* record, const BString& path, IGPMessages* messages);
  HRESULT ReportInputNotGridOrStack(const ParamRecord* record, IGPMessages* messages);
  HRESULT ReportInvalidCellSize(const ParamRecord* record, IGPMessages* messages);
  HRESULT ReportGraphUnsupported(IGPMessages* messages);
  HRESULT ReportInvalidDependent(const ParamRecord* record, const ParamRecord* dependent,
                                 IGPMessages* messages);
  HRESULT ReportFieldNoExist(const ParamRecord* record, const BString& field, VARIANT_BOOL asWarning,
                             IGPMessages* messages);
  HRESULT ReportNoZunitsWarning(const ParamRecord* record, IGPMessages* messages);
  HRESULT ReportOutputExistWarning(const ParamRecord* record, IDataElement* element, IGPMessages* messages);
  HRESULT ReportDeleteOutputFail(const ParamRecord* record, IDataElement* element, IGPMessages* messages);
  HRESULT ReportOutputExist(const ParamRecord* record, IDataElement* element, IGPMessages* messages);
  HRESULT ReportWorkspaceNoExist(const ParamRecord* record, const BString& path, IGPMessages* messages);
  HRESULT ReportInvalidRCWorkspace(const ParamRecord* record, const BString& path, IGPMessages* messages);
  HRESULT ReportInvalidOutputWorkspace(const ParamRecord* record, const BString& path, IGPMessages* messages);
  HRESULT ReportInvalidOutputRasterFormat(const ParamRecord* record, const BString& path,
                                          IGPMessages* messages);
  HRESULT ReportInvalidOutputGridSpace(const ParamRecord* record, const BString& path, IGPMessages* messages);
  // A limit of 13 is that of a grid, any other that of a stack.
  HRESULT ReportInvalidOutputGridLength(const ParamRecord* record, const BString& path, std::int32_t limit,
                                        IGPMessages* messages);
  HRESULT ReportInvalidOutputInMemoryRasterExtension(const ParamRecord* record, IGPMessages* messages);
  HRESULT ReportInvalidOutputFeatureExtension(const ParamRecord* record, const String& extension,
                                              IGPMessages* messages);
  HRESULT ReportInvalidOutputTableExtension(const ParamRecord* record, const String& extension,
                                            IGPMessages* messages);
  HRESULT ReportOutputCoverageExist(const ParamRecord* record, const String& name, IGPMessages* messages);
  HRESULT ReportEmptyExtension(const ParamRecord* record, IDataElement* element, IGPMessages* messages);
  HRESULT ReportNoVat(const ParamRecord* record, const BString& path, IGPMessages* messages);
  HRESULT ReportInvalidExtension(const ParamRecord* record, IDataElement* element, IGPMessages* messages);
  HRESULT ReportOutputIsSameAsInput(const ParamRecord* record, const BString& input, const BString& output,
                                    IGPMessages* messages);
  HRESULT ReportInvalidRescaleToScale(const ParamRecord* record, IGPMessages* messages);
  HRESULT ReportInvalidTopoTolerance(const ParamRecord* record, IGPMessages* messages);
  HRESULT ReportPrjFileExistsWarning(const ParamRecord* record, const BString& path,
                                     IGPMessages* messages);  // says nothing

  // --- Around a run ----------------------------------------------------------------------------------------
  HRESULT DialogStartup(ITrackCancel* trackCancel, IGPMessages* messages);  // E_ABORT when cancelled already
  HRESULT ValidateFromExecute(IArray* parameters, IGPEnvironmentManager* environments, IGPMessages* messages);
  // Opens snap raster and mask, and hands all that is known to the operator, which may be null.
  HRESULT PrepareExecute(IRasterAnalysisPrivate* rasterOp);
  HRESULT CheckTrackCancel();
  HRESULT PrintMessage(const wchar_t* text);  // writes nothing: the same as CheckTrackCancel
  // The last call of every run, however it went: what the operator left as an error, a cancel, or `hr`.
  HRESULT FinishExecute(HRESULT hr);
  // Adds the messages of a validation to those of the tool; S_FALSE when there are errors among them.
  HRESULT ChainErrors(IGPMessages* validation, IGPMessages* messages);

  // --- Values during a run, by the index of their parameter ----------------------------------------------
  HRESULT GetParamValueUnknown(std::int32_t index, IUnknown** value);  // or the default
  HRESULT GetGeoDataset(std::int32_t index, IGeoDataset** dataset);    // numbers become endless rasters
  HRESULT GetDEGeoDataset(std::int32_t index, IDEGeoDataset** element);
  HRESULT GetGeoDatasetAndField2(std::int32_t index, std::int32_t fieldIndex, IGeoDataset** dataset);
  HRESULT GetGeoDatasetAndField(std::int32_t index, IGeoDataset** dataset);  // the field stands behind it
  HRESULT GetGeoDatasetAndWhereClause2(std::int32_t index, std::int32_t clauseIndex, IGeoDataset** dataset);
  HRESULT GetGeoDatasetAndWhereClause(std::int32_t index, IGeoDataset** dataset);
  HRESULT GetRasterDescriptor(std::int32_t index, IRasterDescriptor** descriptor);
  HRESULT GetDERasterDataset(std::int32_t index, IDERasterDataset** element);
  HRESULT GetDERasterCatalog(std::int32_t index, IDERasterCatalog** element);
  HRESULT GetGPRasterLayer(std::int32_t index, IGPRasterLayer** layer);
  HRESULT GetDEFeatureClass(std::int32_t index, IDEFeatureClass** element);
  HRESULT GetDETable(std::int32_t index, IDETable** element);
  HRESULT GetField(std::int32_t index, IField** field);
  HRESULT GetRasterLayer(std::int32_t index, IGPEnvironmentManager* environments, IRasterLayer** layer);
  HRESULT GetTable(std::int32_t index, ITable** table);
  HRESULT GetWorkspace(std::int32_t index, IWorkspace** workspace);
  // The reference becomes that of the analysis, or, with `clear`, the analysis loses its own.
  HRESULT GetSpatialReference(std::int32_t index, ISpatialReference** reference, BOOL clear);
  HRESULT PutLayerAndLabelName(std::int32_t index, IUnknown* value, IGeoDataset* dataset);

  // An empty parameter gives 0, false or null; …WithDefault leaves what the caller has.
  HRESULT GetDouble(std::int32_t index, double* value);
  HRESULT GetDoubleWithDefault(std::int32_t index, double* value);
  HRESULT GetLong(std::int32_t index, std::int32_t* value);
  HRESULT GetLongWithDefault(std::int32_t index, std::int32_t* value);
  HRESULT GetBSTR(std::int32_t index, BSTR* value);
  HRESULT GetBool(std::int32_t index, VARIANT_BOOL* value);
  HRESULT GetAsText(std::int32_t index, BSTR* text);
  HRESULT GetBSTRFromField(std::int32_t index, BSTR* name);
  HRESULT GetBackgroundBool(std::int32_t index, VARIANT_BOOL* value);   // false for "NODATA"
  HRESULT GetOutDatatypeBool(std::int32_t index, VARIANT_BOOL* value);  // false for "FLOAT"
  HRESULT GetFilename(std::int32_t index, BSTR* path);
  HRESULT GetResampleEnum(std::int32_t index, qiroGeoAnalysisResampleEnum* value);
  HRESULT GetMosaicEnum(std::int32_t index, rstMosaicOperatorType* value);
  HRESULT GetTransformEnum(std::int32_t index, qiroGeoTransTypeEnum* value);

  // These two become the analysis's own; with `unset` the analysis goes back to none.
  HRESULT GetCellSize(std::int32_t index, double* size, BOOL unset);
  HRESULT GetAnalysisCellSize(std::int32_t index, double* size, BOOL unset);
  // Geometries without a reference get that of the analysis, or else the dataset's, which may be null.
  HRESULT GetExtent(std::int32_t index, IGeoDataset* reference, IEnvelope** extent, BOOL unset,
                    VARIANT_BOOL handOut);
  HRESULT GetPoint(std::int32_t index, IGeoDataset* reference, IPoint** point);
  HRESULT GetPolygonFromPoints(std::int32_t index, IGeoDataset* reference, IPolygon** polygon);

  // Lists. Members that are empty, or of another kind, do not count.
  HRESULT GetMultiPoints(std::int32_t index, IGeoDataset* reference, IPointCollection** points);
  HRESULT GetGPMultiPoints(IGPMultiValue* list, ISpatialReference* reference, IPointCollection** points);
  HRESULT GetLongList(std::int32_t index, VARIANT* numbers);
  HRESULT GetGPLongList(IGPMultiValue* list, VARIANT* numbers);
  HRESULT GetDoubleList(std::int32_t index, VARIANT* numbers);
  HRESULT GetGPDoubleList(IGPMultiValue* list, VARIANT* numbers);
  // Rasters, bands and numbers as one raster, where all of them have cells. Without an environment its extent
  // stays that of the first. `badItem` gets the path of a member that has no bands; all but `raster` may be
  // null.
  HRESULT GetMultiRaster(std::int32_t index, IGeoDataset** raster);
  HRESULT GetGPMultiRaster(IGPMultiValue* list, IGeoDataset** raster, IGPLayer** layer,
                           IRasterAnalysisEnvironment* environment, BSTR* badItem);

  // For operators that take variants: numbers, texts, points, opened data. An empty value changes nothing.
  HRESULT GetVariant(std::int32_t index, Variant* value);
  virtual HRESULT GetGPVariant(IGPValue* value, Variant* result);

  // Mosaics, and rasters without a table, for tools that cannot work on them.
  bool NeedConvertMosaic(std::int32_t index);
  HRESULT ConvertMosaic(IGeoDataset* mosaic, IGPEnvironmentManager* environments, bool materialize,
                        IGeoDataset** result);
  HRESULT CreateOutputEnvManager(IGPEnvironmentManager** environments, IGeoDataset* first,
                                 IGeoDataset* second, IGeoDataset* third);
  HRESULT GetGeoDatasetMSC(std::int32_t index, IGPEnvironmentManager* environments, IGeoDataset** dataset);
  HRESULT GetGeoDatasetAndField2MSC(std::int32_t index, std::int32_t fieldIndex,
                                    IGPEnvironmentManager* environments, IGeoDataset** dataset);
  HRESULT GetGeoDatasetAndFieldMSC(std::int32_t index, IGPEnvironmentManager* environments,
                                   IGeoDataset** dataset);

  // --- Parameters while the user fills them in -----------------------------------------------------------
  // False when there is nothing to work on; …Output takes variables of models too.
  BOOL UnpackGPValueForUpdate(IArray* parameters, std::int32_t index, IGPValue** value, BOOL* altered);
  BOOL UnpackGPValueForUpdateOutput(IArray* parameters, std::int32_t index, IGPValue** value, BOOL* altered);
  BOOL UnpackGPValueForUpdateEmpty(IArray* parameters, std::int32_t index, IGPValue** value, BOOL* altered);
  BOOL IsAltered(IArray* parameters, std::int32_t index);
  HRESULT IsParameterAltered(std::int32_t index, IArray* parameters, VARIANT_BOOL* altered);
  void ClearParameterAltered(IArray* parameters, std::int32_t index);
  HRESULT CheckParameterCount(IArray* parameters, IGPMessages* messages);
  HRESULT CreateDefaultGPValue(ParamRecord* record);
  // Parameters that were not validated again (flag 0) keep the message that they had.
  HRESULT UpdateMessages(IGPMessages* messages, const std::int32_t* validated);

  // Which parameters a parameter depends on. -1, or false, when there is none.
  std::int32_t GetSingleDependIndex(std::int32_t index);
  std::int32_t GetSingleDependIndexByRecord(const ParamRecord* record);
  std::int32_t GetNthDependDependIndex(std::int32_t index, std::int32_t n);
  std::int32_t GetNthParamDependIndex(std::int32_t index, std::int32_t other);
  BOOL GetDependValue(std::int32_t index, IArray* parameters, IGPValue** value);
  BOOL GetSingleDependValue(std::int32_t index, IArray* parameters, IGPValue** value);
  BOOL GetSingleDependValueByRecord(const ParamRecord* record, IArray* parameters, IGPValue** value);
  BOOL GetNthDependDependValue(std::int32_t index, std::int32_t n, IArray* parameters, IGPValue** value);
  HRESULT SetDepdendentees(std::int32_t index, IArray* parameters, std::int32_t* marks);

  virtual HRESULT UpdateDefaultOutputName(std::int32_t index, IArray* values, IArray* parameters,
                                          const wchar_t* workspace, IGPEnvironmentManager* environments);
  virtual HRESULT UpdateDefaultOutputName2(std::int32_t index, IArray* values, IArray* parameters,
                                           const wchar_t* workspace, IGPEnvironmentManager* environments,
                                           const wchar_t* defaultExtension);
  virtual void UpdateAnalysisCellSize(std::int32_t index, IArray* parameters, ISpatialReference* reference,
                                      IGPMessages* messages);
  virtual HRESULT SetDefaultAnalysisCellSize(std::int32_t, IGPValue*) { return E_NOTIMPL; }
  virtual HRESULT UpdateExtent(std::int32_t index, IArray* parameters);
  // With `fillIn` missing fields get a default, without it they are reported.
  virtual HRESULT UpdateField(std::int32_t index, IArray* parameters, VARIANT_BOOL fillIn,
                              IGPMessages* messages);
  HRESULT UpdateGeoTransform(std::int32_t index, IArray* parameters, VARIANT_BOOL unused,
                             IGPMessages* messages);
  void UpdateSpatialReference(std::int32_t index, IArray* parameters, ISpatialReference** replaced);
  void UpdateNumberOfBands(std::int32_t index, IArray* parameters, VARIANT_BOOL mayChange);
  HRESULT MakeFieldCodedValueDomain(IGPValue* value, IGPFieldDomain* fields, IGPCodedValueDomain** domain);
  HRESULT BlockRepresentationFieldsInDomain(IArray* parameters, std::int32_t inputIndex,
                                            std::int32_t fieldIndex);

  // --- Where the cells lie -------------------------------------------------------------------------------
  // Tests the settings of a call and merges them into the analysis environment. `workspacePath` gets that of
  // the scratch workspace, or else of the current one.
  virtual HRESULT ValidateEnvironment(IGPEnvironmentManager* environments, IGPMessages* messages,
                                      BString& workspacePath);
  virtual HRESULT MergeEnvrionment(std::int32_t index, IGPEnvironment* environment, BString& workspacePath,
                                   BOOL* workspaceSet);
  // The data that a setting names, such as the mask. Null for an empty one; a path without data is told as a
  // bad setting.
  HRESULT GetSettingData(IGPEnvironment* setting, IGPMessages* messages, IDEGeoDataset** data);
  // The environment of the outputs: that of the analysis, and from the inputs what it leaves open.
  HRESULT CreateOutputEnvironment(IArray* parameters, IArray* inputDatasets);
  virtual HRESULT UpdateOutputEnvironment(IArray* parameters);
  virtual HRESULT NeedToUseSnapRaster(BOOL* need);
  // Whether the extent is widened; `kind` 1: only for a single input of features.
  virtual BOOL NeedExpandExtent(BOOL* kind);

  // The environment's own, else what follows from the inputs; E_FAIL when nothing does.
  HRESULT DetermineSpatialReference(IArray* inputs, IRasterAnalysisEnvironment* environment,
                                    ISpatialReference** reference);
  HRESULT CalcCellSize(IArray* inputs, ISpatialReference* reference, IRasterAnalysisEnvironment* environment,
                       double* size);
  HRESULT CalcExtent(IArray* inputs, ISpatialReference* reference, IRasterAnalysisEnvironment* environment,
                     IEnvelope** extent);
  HRESULT ProjectExtent(IEnvelope* extent, ISpatialReference* reference, IEnvelope** projected);
  BOOL TestDoubleIsInteger(double value);  // of 32 bits
  HRESULT GetSnapCellSize(double* size);
  HRESULT GetSnapOr250RuleCellSize(IEnvelope* extent, double* size);  // or the shorter side by 250

  HRESULT GetCONFIGKeyword(BSTR* keyword);
  HRESULT ApplyPPF(std::int32_t& count);  // how many instances may work, by the parallel processing factor
  HRESULT GetRstResmapleType(qiroGeoAnalysisResampleEnum method, rstResamplingTypes* type);

  // --- Inputs --------------------------------------------------------------------------------------------
  // `skipIndex`: a parameter that is left out, or -1.
  HRESULT CollectionInputGeos(IArray* values, std::int32_t skipIndex, IArray** inputs, bool numbersToo);
  virtual HRESULT CollectInputDETypeData(IArray* values, std::int32_t skipIndex);
  HRESULT GetFirstInputForDefaultOutputName(IArray* values, IGPValue** input);
  HRESULT GetFirstRasterOutput(IArray* values, std::int32_t* index, IGPValue** value);
  HRESULT GetNthDEGeoInput(std::int32_t n, IArray* values, VARIANT_BOOL skipEmpty, IDEGeoDataset** element);
  HRESULT UnpackMultiElement(IGPMultiValue* list, std::int32_t index, IGPValue** value);
  HRESULT CollectDEBandsFromGPRL(IGPRasterLayer* layer, IArray** bands);
  HRESULT GetBandCount(IGPValue* value, std::int32_t* count);
  HRESULT IsDEGeoInteger(IDEGeoDataset* element, VARIANT_BOOL* integer);
  HRESULT IsFieldInteger(IField* field, VARIANT_BOOL* integer);
  HRESULT GetCombinedRasterDataType(IArray* inputs, VARIANT_BOOL* integer);
  HRESULT GetDatasetZMFlags(IGPValue* value, VARIANT_BOOL* hasZ, VARIANT_BOOL* hasM);
  HRESULT HasZs(IGPValue* value, VARIANT_BOOL* hasZ);
  void GetPopulationFieldName(IGPValue* value, BSTR* name);                                    // "NONE"
  void GetZoneField(IArray* parameters, std::int32_t index, BSTR* name, qiroFieldType* type);  // "VALUE"

  // --- Paths, workspaces and formats ---------------------------------------------------------------------
  void GetGxFullPath(const BString& name, FileSystemPath& path);
  BOOL OutputDEHasFullPath(IDataElement* element);
  BOOL IsFullFileSystemPath(const wchar_t* path);
  void CreateFullPath(IWorkspace* workspace, const BString& name, FileSystemPath& path);
  String GetParentFromString(const String& path, bool withoutSeparator, bool resolve);
  HRESULT CreateParentFromCatalogPath(const wchar_t* path, IName** name, bool resolve);
  HRESULT GetOutDEWorkspaceInfo(IDataElement* element, BOOL* inDatabase, BString& path, IName** workspace);
  HRESULT MakeRasterWorkspace(IDEWorkspace* element, IWorkspace** workspace);
  BOOL IsSameSourceWorkspace(IWorkspace* one, IWorkspace* other);  // of the same kind
  BOOL IsShapefileWorkspace(IWorkspace* workspace);
  enum GPRA_WSF_ENUM : std::int32_t {
    GPRA_WSF_OTHER = 0,
    GPRA_WSF_SHAPEFILE = 2,
    GPRA_WSF_COVERAGE = 3,
    GPRA_WSF_PGDB = 7,
    GPRA_WSF_FILEGDB = 8,
    GPRA_WSF_PLD = 9,
  };
  GPRA_WSF_ENUM GetFCWorkspaceFactoryEnum(IName* workspace, const String& extension);

  HRESULT GetInputRasterFormat(IDEGeoDataset* element, BString& format);
  HRESULT GetOutputRasterFormat(const BString& path, BString& format, IName* workspace);
  BOOL GetExtensionFromOutRasterFormat(const wchar_t* format, BString& extension);
  virtual HRESULT IsOutputStack(std::int32_t index, IArray* values, VARIANT_BOOL* isStack);
  HRESULT GetOutputRasterNameLenLimit(std::int32_t outputIndex, IArray* parameters, IGPValue* input,
                                      std::int32_t* limit);
  HRESULT SetDefaultOutputExtension(IGPDataType* type, std::int32_t index, const ParamRecord* record,
                                    IArray* parameters, String& extension);
  HRESULT GetInputPaths(IGPValue* input, BString& path, BString& containerPath);
  HRESULT GetDefaultOutputWorkspaceInfo(const BString& inputPath, const BString& containerPath,
                                        IGPDataType* type, String& workspace, BOOL* notWorkspace,
                                        IName** workspaceName, BOOL* reserved);
  HRESULT GetOutputWorkspaceQualifier(IName* workspace, String& qualifier);
  // The place that a raster store gives to a relative path, and {"uri" : "…"}; S_FALSE when there is none.
  HRESULT ValidateRasterDatastoreExistence(std::int32_t index, IGPValue* value, BSTR* json);
  static HRESULT s_CheckGenerateRasterStorePath(IRasterStoreHelper* store, BString& path, String& json);

  // --- What outputs will look like -----------------------------------------------------------------------
  virtual HRESULT SetOutputParamProps(std::int32_t index, IArray* values, IGPMessages* messages);
  virtual HRESULT SetOutputParamBandCount(IArray* values);
  HRESULT SetBandCountToParams(std::int32_t firstIndex, IArray* parameters, std::int32_t count);
  virtual HRESULT GetOutputBandCount(OutputParamExtra* extra, IArray* values, std::int32_t* count);
  virtual HRESULT BuildDEBandFields(IDERasterBand* band, OutputParamExtra* extra, IArray* values);
  HRESULT SetSameOutBandProps(IGPValue* output, OutputParamExtra* extra, IArray* values);
  HRESULT SetOutputBandSpatial(IDERasterBand* band);
  HRESULT AjdustDEBandSpatial(IDERasterBand* band, OutputParamExtra* extra, IArray* values);
  virtual HRESULT SetOutDETableProps(IDETable* table, OutputParamExtra* extra, IArray* values);
  HRESULT AddVCFields(IDETable* table);  // VALUE and COUNT alone
  HRESULT AddExtraFields(IDETable* table, OutputParamExtra* extra, IArray* values);
  HRESULT AddBasicFCFields(IFieldsEdit* fields, qiroGeometryType shapeType, IName* workspace,
                           const String& extension, ISpatialReference* reference, OutputParamExtra* extra,
                           IArray* values);
  virtual HRESULT GetStringField(std::int32_t index, IArray* values, IField** field);
  HRESULT CreateField(const wchar_t* name, qiroFieldType type, IField** field, VARIANT_BOOL notNullable);
  // After the run: the element as the dataset is, but for its path.
  HRESULT AssignDatasetProps(IDataset* dataset, IDataElement* element, VARIANT_BOOL unused);

  // --- Tests before a run --------------------------------------------------------------------------------
  // With `mayFix` a missing extension is added, and an output without a place goes into the workspace.
  virtual HRESULT ValidateDEExtension(std::int32_t index, IArray* values, IArray* parameters, BOOL mayFix,
                                      IGPMessages* messages);
  virtual HRESULT ValidateExistence(std::int32_t index, IGPValue* output, IArray* values, IArray* parameters,
                                    IGPMessages* messages, BOOL mayFix, IGPEnvironmentManager* environments);
  virtual HRESULT ValidateDomain(std::int32_t index, IGPValue* value, IArray* parameters,
                                 IGPMessages* messages, BOOL isGeoData);
  virtual HRESULT ValidateSpecial(std::int32_t, IArray*, IGPMessages*) { return S_FALSE; }  // the tool's own
  virtual HRESULT CheckOutputIsSameAsInput(std::int32_t index, IGPValue* output, IGPMessages* messages);
  virtual HRESULT CheckAdditionalFileExist(std::int32_t index, IDEGeoDataset* output, IGPMessages* messages);

  // --- Operators -----------------------------------------------------------------------------------------
  HRESULT GetRasterFileInfo(IDEGeoDataset* element, BString& name, BString& format, IWorkspace** workspace);
  HRESULT GetFeatureFileInfo(IDEGeoDataset* element, BString& name, IWorkspace** workspace);
  HRESULT GetOutputDatasetName(IDataElement* element, IDatasetName** name);
  HRESULT SendOutputNameToOp(IRasterOpBase* rasterOp, std::int32_t output, IDataElement* element);
  // Null elements are passed over.
  HRESULT SendOutputNamesToOp(IRasterOpBase* rasterOp, IDataElement* output0, IDataElement* output1,
                              IDataElement* output2, IDataElement* output3, IDataElement* output4,
                              IDataElement* output5, IDataElement* output6, IDataElement* output7);
  HRESULT SendOutputPixelTypesToOp(IRasterOpBaseSPS* rasterOp);
  HRESULT SendOutputBandCountToOp(IRasterOpBaseSPS* rasterOp);
  HRESULT SendF2RCallbackParamsToOp(IRasterOpBaseSPS* rasterOp, IArray* parameters,
                                    std::int32_t cellSizeIndex, std::int32_t otherIndex);

  // --- Results to outputs: each takes over the caller's reference (`result.detach()`) --------------------
  HRESULT ConnectOutRasterToDERasterDataset2(IGeoDataset* raster, IDERasterDataset* output);  // any raster
  HRESULT ConnectOutRasterToDERasterDataset(IGeoDataset* raster, IDERasterDataset* output);
  HRESULT ConnectOutRDSToDERDS(IRasterDataset* dataset, IDERasterDataset* output);
  HRESULT ConnectOutMultiRasterToDERasterDataset(IGeoDataset* raster, IDERasterDataset* output);
  HRESULT ConnectOutFCToDEFC(IGeoDataset* features, IDEFeatureClass* output,
                             IGPEnvironmentManager* environments);
  HRESULT ConnectOutTableToDETable(ITable* table, IDETable* output);
  HRESULT RefreshParent(BString path);  // nothing needs it

  // --- Members -------------------------------------------------------------------------------------------
  ParamRecord* m_paramRecords = nullptr;  // the tool's
  std::int32_t m_paramCount = 0;
  std::int32_t m_maxParamCount = 0;  // how many values a call has at least
  BaseArray<OutputParamExtra*> m_outputExtras;
  // Whether rasters of several bands are written as one grid a band (4 always, 0 never), and whose band count
  // the outputs have: 0 one band, 1 and 2 that of the first or second parameter, 9 left alone, else the
  // smallest.
  std::int32_t m_outputStackMode = 0;

  std::int32_t m_validatingFromExecute = 0;
  ComPtr<IArray> m_paramValues;  // plain values, one a parameter, which the getters read
  ComPtr<IRasterAnalysisEnvironment> m_analysisEnvironment;
  ComPtr<IRasterAnalysisEnvironment> m_outputEnvironment;
  ComPtr<IUnknown> m_envObjects[4];  // the output coordinate system; domains of XY, Z and M
  String m_configKeyword;
  double m_toolValues[3] = {};  // sizes of the spatial grids
  ComPtr<IGPEnvironmentManager> m_envManager;
  ComPtr<IArray> m_inputTypeData;            // all inputs of this validation
  ComPtr<IGPMessages> m_validationMessages;  // one a parameter, from the last update

  ComPtr<ITrackCancel> m_trackCancel;
  IGPMessages* m_messages = nullptr;  // the caller's
  ComPtr<BroadcastRasterStatusEvent> m_statusBroadcaster;
  ComPtr<IRasterErrorState> m_errorState;

  ComPtr<IRasterSupport> m_rasterHelper;
  ComPtr<IGPUtilities> m_utilities;
  ComPtr<IDatasetAccess> m_dataHelper;
  ComPtr<IRasterStoreHelper> m_rasterStoreHelper;
  ComPtr<IGPName> m_functionName;
  String m_metadataFile;
  HRESULT m_ctorResult = S_OK;

  // The tool may keep in these what it likes.
  std::int32_t m_toolIndexes[8] = {-1, -1, -1, -1, -1, -1, -1, -1};
  double m_toolValue4 = 0;
  ComPtr<IUnknown> m_toolObject;
  BaseArray<std::int32_t> m_toolArray;
  String m_toolText2;
  std::int32_t m_toolWord = 0;

 private:
  struct FieldChoice;       // a field parameter while it is updated
  class OutputDescription;  // an output while it is described
  class OutputNaming;       // an output while a name is proposed for it
  class ExistenceTest;      // a parameter while its data is looked for
  struct Corners {
    VARIANT_BOOL lowerLeft = VARIANT_FALSE, upperRight = VARIANT_FALSE;
  };

  HRESULT report(HRESULT kind, std::int32_t code, const ParamRecord* record, const BString& insert,
                 IGPMessages* messages);
  String toolName();
  ParamRecord* recordAt(std::int32_t index) {  // null for none
    return index >= 0 && index < m_paramCount ? &m_paramRecords[index] : nullptr;
  }

  // The value at an index through an interface; S_FALSE for an empty one.
  template <class Kind>
  HRESULT valueAs(std::int32_t index, Kind** out);
  // The value as one of the typed kinds, else the record's default; null for neither.
  template <class Kind>
  ComPtr<Kind> typedValue(std::int32_t index) {
    const ParamRecord* const record = recordAt(index);
    const auto value = elementAt<Kind>(m_paramValues.get(), index);
    return value || !record ? value : query<Kind>(record->defaultValue);
  }
  HRESULT isOtherThan(std::int32_t index, const wchar_t* keyword, VARIANT_BOOL* value);
  // The reference of the analysis, or else that of a dataset, which may be null; null for none that is known.
  ComPtr<ISpatialReference> referenceFor(IGeoDataset* dataset);
  // Every input that has a value, with its record.
  template <class Visit>
  HRESULT forEachInput(IArray* values, std::int32_t skipIndex, Visit visit);

  void narrowFields(FieldChoice& field);
  HRESULT chooseField(FieldChoice& field, IGPMessages* messages);
  HRESULT judgeMissingField(FieldChoice& field, const String& name, IDERasterBand* band,
                            IGPMessages* messages);
  HRESULT takeFirstField(FieldChoice& field, IDERasterBand* band);
  ComPtr<IDEGeoDataset> namedData(IGPValue* value);
  void mergeExtent(IGPValue* value);
  bool mergeWorkspace(IGPValue* value, BString& workspacePath, bool mayBecomeOutput);
  void placeGivenExtent(IArray* parameters, IArray* inputDatasets);
  void widenExtent(IArray* parameters, IEnvelope* extent, double distance, const Corners& aligned);
  void widenForCells(IArray* parameters, double size);
  bool hasSingleFeatureInput(IArray* parameters);
  void deleteConvertedInputs();
  HRESULT appendMember(IRasterBandCollection* bands, IGPValue* member, IArray* extents);
  HRESULT checkGridName(std::int32_t index, const BString& path, IArray* values, IGPMessages* messages);
  HRESULT checkFileExtension(const ParamRecord& record, IDataElement& element, bool mayFix,
                             IGPMessages* messages);
  HRESULT checkRowsExtension(const ParamRecord& record, IDataElement& element, bool mayFix,
                             IGPMessages* messages);
  HRESULT checkNameInDatabase(const ParamRecord& record, const BString& path, IGPMessages* messages);
  HRESULT checkRasterPlace(std::int32_t index, IDataElement& element, const BString& path, IName* workspace,
                           IArray* values, IGPMessages* messages);
  bool isInputGrid(IDataElement* output, IDataElement* input);
  HRESULT addField(IFieldsEdit* fields, const wchar_t* name, qiroFieldType type);
  HRESULT putInPlace(IDataset& produced, const Place& place, IDataElement& output);
  HRESULT saveAsOutput(IRaster* raster, IDERasterDataset* output);
  bool isItemOfCatalog(const String& path);
  HRESULT saveAsItem(IRaster* raster, IDataElement* output);
  HRESULT finishOutput(IDataset* saved, IDERasterDataset* output);

  std::vector<ComPtr<IDataset>> m_convertedInputs;  // rasters made for this run
};

}  // namespace qiro
