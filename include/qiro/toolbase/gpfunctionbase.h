// GPFunctionBase: the base of every tool. A tool derives from it, says what its parameters are and
// what it does; the framework names it, validates it and runs it.
//
//   class CountFeatures final : public Object<GPFunctionBase> {
//    public:
//     CountFeatures() : Object(L"CountFeatures", CLSID_MyFactory) {}
//     HRESULT get_ParameterInfo(IArray** parameters) override;
//     HRESULT Execute(IArray* values, ITrackCancel*, IGPEnvironmentManager*, IGPMessages*) override;
//   };
//
// Beside that it is the toolbox of tools: static members that read and write parameter values and
// settings, test values and report messages. They take what the framework hands to a tool and treat
// whatever is missing as "not given".
#pragma once

#include "platform/com/object.h"
#include "platform/gp/function.h"
#include "platform/gp/utilities.h"
#include "platform/raster/raster.h"
#include "platform/text/format.h"
#include "platform/text/variantvalue.h"
#include "qiro/outputs/fieldmap.h"

namespace qiro {

struct IClass;
struct IDatasetEditInfo;
struct IDatasetName;
struct IDETable;
struct IDomain;
struct IEnumDataset;
struct IEnumDatasetName;
struct IFeatureClassName;
struct IFeatureDataset;
struct IFeatureWorkspace;
struct IFieldsEdit;
struct IGeometryDef;
struct IGeographicCoordinateSystem;
struct IGeometry;
struct IGPFieldInfo;
struct IGPFieldMapping;
struct IGPRasterGDBEnvCompression;
struct IGPRasterGDBEnvPyramid;
struct IGPRasterGDBEnvTileSize;
struct IPnt;
struct IProjectedCoordinateSystem;
struct IPoint;
struct IRasterCatalog;
struct IRasterDataset;
struct IRasterDef;
struct IRasterStorageDef;
struct IRow;
struct IRowBuffer;
struct ITableName;
struct IWorkspaceDomains;
enum qiroFeatureType : std::int32_t;
enum qiroGeometryType : std::int32_t;

class GPFunctionBase : public IGPFunction2 {
 public:
  // Display name, help and metadata file come from the tool's factory; an alias that is given is not
  // asked for. A factory that does not know the tool leaves them empty.
  GPFunctionBase(const wchar_t* name, REFGUID factory);
  GPFunctionBase(const wchar_t* name, REFGUID factory, const wchar_t* alias);
  // Everything given; the display name by its id in the module's string table.
  GPFunctionBase(const wchar_t* name, REFGUID factory, const wchar_t* helpFile, std::int32_t helpContext,
                 const wchar_t* metadataFile, std::int32_t displayName, HINSTANCE module);
  // A copy takes no edit session with it.
  GPFunctionBase(const GPFunctionBase& other);
  GPFunctionBase& operator=(const GPFunctionBase& other);
  virtual ~GPFunctionBase();

  HRESULT get_Name(BSTR* name) override;
  HRESULT get_DisplayName(BSTR* name) override;
  HRESULT get_DialogCLSID(IUID** dialog) override;
  HRESULT get_FullName(IName** name) override;
  HRESULT get_HelpFile(BSTR* file) override;
  HRESULT get_HelpContext(std::int32_t* context) override;
  HRESULT get_MetadataFile(BSTR* file) override;
  HRESULT GetRenderer(IGPParameter* parameter, VARIANT* renderer) override;
  HRESULT Validate(IArray* values, VARIANT_BOOL updateValues, IGPEnvironmentManager* environments,
                   IGPMessages** messages) override;
  HRESULT UpdateParameters(IArray*, IGPEnvironmentManager*) override { return S_OK; }
  HRESULT UpdateMessages(IArray*, IGPEnvironmentManager*, IGPMessages*) override { return S_OK; }

  // --- Parameter values ---------------------------------------------------------------------------
  // The value that an element stands for: parameters, variables and settings are opened until a plain
  // value is found. The answer may be null; `derived` tells whether a derived variable was met.
  static HRESULT UnpackGPValue(IUnknown* element, IGPValue** value, bool* derived = nullptr);
  static HRESULT UnpackGPValue(IArray* values, std::int32_t index, IGPValue** value, bool* derived = nullptr);
  static HRESULT PackGPValue(IGPValue* value, IUnknown* element);
  static HRESULT PackGPValue(IGPValue* value, IArray* values, std::int32_t index);
  static HRESULT UnpackDataElement(IArray* values, std::int32_t index, IDataElement** element);
  static HRESULT UnpackOutputFCDataElement(IArray* values, std::int32_t index, IGPUtilities* utilities,
                                           IDataElement** element);
  // False, and nothing but the stated default, for a missing or empty value or one of another kind.
  static bool GetDoubleValue(IArray* values, std::int32_t index, double* value);  // 0
  static bool GetLongValue(IArray* values, std::int32_t index, std::int32_t* value);
  static bool GetBSTRValue(IArray* values, std::int32_t index, BSTR* value);  // an empty text
  static bool GetFieldNameValue(IArray* values, std::int32_t index, BSTR* value);
  static bool GetBooleanValue(IArray* values, std::int32_t index, bool* value);
  static void SetBSTRValue(IArray* values, std::int32_t index, const wchar_t* value);
  static void SetBooleanValue(IArray* values, std::int32_t index, bool value);
  static void SetLongValue(IArray* values, std::int32_t index, std::int32_t value);
  static void SetDoubleValue(IArray* values, std::int32_t index, double value);
  static void EnableParameter(IArray* values, std::int32_t index, VARIANT_BOOL enabled);

  // --- Environment settings: a missing or empty one gives the default ---------------------------------
  static bool GetBooleanEnv(IGPEnvironmentManager* environments, const wchar_t* name);       // false
  static double GetDoubleEnv(IGPEnvironmentManager* environments, const wchar_t* name);      // not a number
  static std::int32_t GetLongEnv(IGPEnvironmentManager* environments, const wchar_t* name);  // -1
  static String GetStringEnv(IGPEnvironmentManager* environments, const wchar_t* name);      // empty
  static String GetCurrentWorkspace(IGPEnvironmentManager* environments);
  static String GetCONFIGKeyword(IGPEnvironmentManager* environments);
  static rstResamplingTypes GetRasterEnvResampleType(IGPEnvironmentManager* environments);
  static BString GetRasterEnvNoData(IGPEnvironmentManager* environments);  // "NONE"
  static void GetMemoryLimits(IGPEnvironmentManager* environments, std::int32_t* low, std::int32_t* high);
  static VARIANT_BOOL GetOverwriteOutputs(IGPEnvironmentManager* environments);  // true
  static ComPtr<ISpatialReference> GetOutputSpatialRef(IGPEnvironmentManager* environments);
  static ComPtr<IRaster> GetOutputSnapRaster(IGPEnvironmentManager* environments);
  // The extent setting, as a copy in the given reference.
  static ComPtr<IEnvelope> GetAOI(IGPEnvironmentManager* environments, ISpatialReference* reference);
  static qiroGPExtentEnum GetAOIType(IGPEnvironmentManager* environments);
  static ComPtr<IPnt> GetCellsize(IGPEnvironmentManager* environments);  // null for a keyword
  static ComPtr<IGPRandomNumberGenerator> GetRandomNumberGenerator(IGPEnvironmentManager* environments);
  static bool IsGeometryValid(IGeometry* geometry);

  // --- Messages ----------------------------------------------------------------------------------
  static HRESULT CheckTrackCancel(ITrackCancel* cancel, IGPMessages* messages);  // E_ABORT when cancelled
  static HRESULT DialogStartup(ITrackCancel* cancel, IGPFunction* function, IGPMessages* messages);
  // Warning 117 when the output of a successful run has no row; other codes pass through.
  static HRESULT CheckForEmptyOutput(HRESULT hr, IGPUtilities* utilities, IGPValue* output,
                                     IGPMessages* messages);
  static HRESULT CheckForEmptyOutput(HRESULT hr, IGPUtilities* utilities, const String& path,
                                     IGPMessages* messages);
  static HRESULT CheckForEmptyOutput(HRESULT hr, IGPUtilities* utilities, IArray* outputs,
                                     IGPMessages* messages);
  static HRESULT CheckForErrors(HRESULT hr, IGPMessages* messages);
  static HRESULT PrintError(HRESULT hr, const String& text, IGPMessages* messages);
  static HRESULT GPChainOtherError(HRESULT hr, const String& text);
  static HRESULT ReplaceBadParameter(IGPMessages* messages, std::int32_t index, qiroGPMessageType type,
                                     std::int32_t code, const wchar_t* text);
  static void SetBadParameter(const String& text, std::int32_t index, IGPMessages* messages);
  static void SetWarningParameter(const String& text, std::int32_t index, IGPMessages* messages);
  static void SetBadParameter(std::int32_t code, std::int32_t index, IGPMessages* messages,
                              const String& text);
  static void SetWarningParameter(std::int32_t code, std::int32_t index, IGPMessages* messages,
                                  const String& text);
  static void BadParameter(const String& first, const String& second, std::int32_t index,
                           IGPMessages* messages);
  static void BadDomainMember(const String& text, std::int32_t index, IGPMessages* messages);
  static void InputParameterNoExist(const String& text, IUnknown* object, std::int32_t index,
                                    IGPMessages* messages);
  static void ParameterEmpty(const String& text, std::int32_t index, IGPMessages* messages);
  static HRESULT BadParameterCount(std::int32_t given, std::int32_t expected);
  // The format with its directives filled, be they "%s" or "%1". A format without any stands as it is, "%%"
  // included.
  template <class... Inserts>
  static String MessageFormat(const wchar_t* format, const Inserts&... inserts) {
    return Formatted(format, std::initializer_list<FormatArg>{FormatArg(inserts)...});
  }
  // The catalogue's text of the code, so filled with the inserts.
  template <class... Inserts>
  static HRESULT AddMessageArgs(qiroGPMessageType type, std::int32_t code, IGPMessages* messages,
                                const Inserts&... inserts) {
    return AddFormatted(type, code, messages, std::initializer_list<FormatArg>{FormatArg(inserts)...});
  }
  template <class... Inserts>
  static HRESULT SetMessageArgs(qiroGPMessageType type, std::int32_t code, std::int32_t index,
                                IGPMessages* messages, const Inserts&... inserts) {
    return SetFormatted(type, code, index, messages, std::initializer_list<FormatArg>{FormatArg(inserts)...});
  }
  template <class... Inserts>
  static HRESULT ChainMessageArgs(qiroGPMessageType type, std::int32_t code, const Inserts&... inserts) {
    return ChainFormatted(type, code, std::initializer_list<FormatArg>{FormatArg(inserts)...});
  }

  // --- Checks of values ----------------------------------------------------------------------------
  // S_OK; S_FALSE with error 622 and the tool's own messages; E_FAIL with error 688 for no answer.
  static HRESULT ValidateValues(IGPFunction* function, IArray* values, IGPEnvironmentManager* environments,
                                IGPMessages* messages);
  // A list with error 584 for every parameter: the validation could not take place.
  static HRESULT InvalidValidate(IArray* parameters, IGPMessages** messages);

  // --- Tests of parameters: each writes the standard message at the parameter's index and sets `failed` ----
  static void TestStringParameter(IArray* parameters, std::int32_t index, const String& name, bool& failed,
                                  IGPMessages* messages, IGPCodedValueDomain* choices);
  static void TestLongParameter(IArray* parameters, std::int32_t index, const String& name, bool& failed,
                                IGPMessages* messages);
  static void TestDoubleParameter(IArray* parameters, std::int32_t index, const String& name, bool& failed,
                                  IGPMessages* messages);
  static void TestBooleanParameter(IArray* parameters, std::int32_t index, const String& name, bool& failed,
                                   IGPMessages* messages);
  static void TestRequiredParameter(IArray* parameters, std::int32_t index, const String& name, bool& failed,
                                    IGPMessages* messages);
  static void TestFieldGPValue(IGPValue* value, std::int32_t index, const String& name, bool& failed,
                               IGPMessages* messages, IDETable* table, bool warningOnly);
  static void TestGPField(IGPValue* value, std::int32_t index, const String& name, bool& failed,
                          IGPMessages* messages, ITable* table, bool warningOnly);
  static bool TestFieldInTable(IDETable* table, IField* field);
  // Field maps with one input take its value as it is.
  static void TestFieldMapping(IGPFieldMapping* mapping, std::int32_t index, IGPMessages* messages);
  static void TestInputDataElementParameter(IGPUtilities* utilities, IArray* parameters, std::int32_t index,
                                            const String& name, bool& failed, IGPMessages* messages,
                                            bool checkExistence);
  static void TestOutputDataElementParameter(IGPUtilities* utilities, IArray* parameters, std::int32_t index,
                                             const String& name, bool& failed, IGPMessages* messages,
                                             IGPEnvironmentManager* environments);
  // The output must not lie where the data of an input lies. -1 stands for no second input.
  static void TestInputNotOutput(IGPUtilities* utilities, IArray* parameters, IArray* values,
                                 std::int32_t firstInput, std::int32_t secondInput, std::int32_t output,
                                 IGPMessages* messages);
  static void TestForDotsInOutput(IGPUtilities* utilities, IArray* parameters, IArray* values,
                                  std::int32_t input, std::int32_t output, IGPMessages* messages);
  static bool TestChildOfCompositeLayer(IGPUtilities* utilities, IArray* values, std::int32_t index);
  // Whether a workspace takes a new table of that name (a whole path).
  static HRESULT TestTableName(IGPUtilities* utilities, const wchar_t* name, bool isFeatureClass,
                               IGPMessages* messages);
  // By the rules of the format that the name stands for. -1 takes the number of bands from the input.
  static void TestOutputRasterFileName(IArray* values, IGPMessages* messages, std::int32_t bands,
                                       std::int32_t input, std::int32_t output);
  static void RCWarningAndRNameLen(IArray* values, IGPMessages* messages, std::int32_t index);
  static void TestCoverFCHasFAT(IArray* values, std::int32_t index, IGPMessages* messages);

  // --- Places for outputs that nobody named --------------------------------------------------------------
  // A free path beside the one that the element has.
  static HRESULT GenerateScratchDE(IGPUtilities* utilities, IDataElement* element);
  // A new element in the scratch workspace.
  static HRESULT GenerateScratchDE2(IGPUtilities* utilities, IGPEnvironmentManager* environments,
                                    IDataElement** element);
  static HRESULT GetScratchWorkspace(IGPEnvironmentManager* environments, BSTR* path);  // null when not set
  static HRESULT QualifyOutputDataElement(IGPUtilities* utilities, std::int32_t index, IArray* values);
  // S_FALSE when there is nothing to propose. An input of -1 is none; an extension of " " asks for none.
  static HRESULT GenerateDefaultOutputPath(IGPEnvironmentManager* environments, IGPFunction* tool,
                                           IArray* parameters, IArray* values, IGPMessages* messages,
                                           std::int32_t output, std::int32_t input, const String& extension,
                                           std::int32_t flags);
  static HRESULT GenerateDefaultOutputPath(IGPEnvironmentManager* environments, const wchar_t* tool,
                                           IArray* parameters, IArray* values, IGPMessages* messages,
                                           std::int32_t output, std::int32_t input, const String& extension,
                                           std::int32_t flags);

  // --- Values of rasters -----------------------------------------------------------------------------------
  static std::int32_t ToPyramidLevel(std::int32_t value);  // its logarithm to the base 2
  // Behind what was written; null for types that it does not write.
  static unsigned char* StoreRasterValue(double value, rstPixelType type, unsigned char* to);
  static double GetMaximumClusterTolerance(ISpatialReference* reference);  // -1 without one

  // --- Inputs: opened class or table, and a filter with the layer's query and selection ----------------
  static HRESULT DecodeFeatureLayer(IGPValue* value, IGPUtilities* utilities, IFeatureClass** featureClass,
                                    IQueryFilter** filter);
  static HRESULT DecodeTableView(IGPValue* value, IGPUtilities* utilities, ITable** table,
                                 IQueryFilter** filter);
  static HRESULT DecodeFeatureLayerWithMapping(IGPValue* value, IGPUtilities* utilities,
                                               IFeatureClass** featureClass, IQueryFilter** filter,
                                               IGPFieldInfo** fieldInfo);
  static HRESULT DecodeTableViewWithMapping(IGPValue* value, IGPUtilities* utilities, ITable** table,
                                            IQueryFilter** filter, IGPFieldInfo** fieldInfo);

  // --- Distances and areas in the units of a coordinate system -----------------------------------------
  static double GetLinearDistanceFromSR(IGPValue* distance, ISpatialReference* reference);
  static double GetLinearDistance(IGPValue* distance, IGeoDataset* dataset);
  static double GetAreaAndConvert(IGPValue* area, ISpatialReference* reference, bool squareMetresInGeographic,
                                  bool* unitless);
  static double GetAreaAndConvert(IGPValue* area, IGeoDataset* dataset, bool squareMetresInGeographic,
                                  bool* unitless);
  static HRESULT CreateEqualAreaPCS(IGeographicCoordinateSystem* geographic, double centralMeridian,
                                    double latitude, IProjectedCoordinateSystem** projected);

  // --- Values in validation and in rows ------------------------------------------------------------
  static void UpdateValue(IArray* values, std::int32_t index, IGPCodedValueDomain* domain);
  // A layer without a description takes that of another one, or its own name.
  static void AddLayerDescription(ILayer* source, ILayer* target);
  static HRESULT MakeBooleanDomain(const wchar_t* trueName, const wchar_t* falseName,
                                   IGPCodedValueDomain** domain);
  static void UpdateOutputAsInputValue(IArray* values, std::int32_t output, std::int32_t input);
  static double GetRatio(IGeometry* whole, IGeometry* part);
  static void UpdateValueByRatio(Variant& value, double ratio, bool apply);
  static std::int32_t FindField(ITable* table, IGPFieldInfo* fieldInfo, const wchar_t* name);
  static void SetDefaultValue(IRowBuffer* row, std::int32_t field, bool nullForSpecialKinds,
                              bool nullWhenAllowed);

  // --- Outputs and edit sessions -------------------------------------------------------------------
  static String GetParentFromString(const String& path, bool withoutSeparator);
  static HRESULT DoesFileExistInWorkspace(const wchar_t* path, IGPUtilities* utilities, IGPMessages* messages,
                                          IName** existing);
  static HRESULT DeleteOutput(IDataElement* output, VARIANT_BOOL overwrite, IGPUtilities* utilities,
                              IGPMessages* messages);
  // The workspace of a table; of the left-most one for a join.
  static HRESULT GetLeftMostWS(IDataset* dataset, IWorkspace** workspace);
  static bool HasPrivateEditSession(IDataset* dataset);
  static bool CanEdit(IDatasetEditInfo* dataset);

  // --- New outputs by path ---------------------------------------------------------------------------
  // `mode`, `listedCount` and `listed` choose the attributes (fieldmap.h); `inputs` are open tables,
  // `fieldInfos` their field infos (either list may be shorter), `extra` one more table, `given` more
  // fields. The records point at the fields that the output really has. What exists already is refused
  // with GP_E_OUTPUT_EXISTS.
  using GP_ATTRIBUTES = qiro::GP_ATTRIBUTES;
  using FieldMapObject = qiro::FieldMapObject;
  using AutoCleanupFieldMapObject = qiro::AutoCleanupFieldMapObject;
  using FieldMap = BaseArray<FieldMapObject*>;

  static HRESULT CreateFeatureClassFromString(
      IGPUtilities* utilities, const wchar_t* path, GP_ATTRIBUTES mode, std::int32_t listedCount,
      const std::int32_t* listed, IArray* inputs, ITable* extra, IFields* given, IFeatureClass** newClass,
      qiroGeometryType geometryType, qiroFeatureType featureType, IGPEnvironmentManager* environments,
      FieldMap& records, const wchar_t* keyword, double grid1, double grid2, double grid3,
      bool transferRepresentations, IGPValue* xyTolerance);
  // With the caller's spatial settings; without a reference they come from the inputs, but whether
  // there are m and z stays the caller's word.
  static HRESULT CreateFeatureClassFromStringEx(
      IGPUtilities* utilities, const wchar_t* path, GP_ATTRIBUTES mode, std::int32_t listedCount,
      const std::int32_t* listed, IArray* inputs, ITable* extra, IFields* given, IFeatureClass** newClass,
      qiroGeometryType geometryType, qiroFeatureType featureType, IGPEnvironmentManager* environments,
      FieldMap& records, ComPtr<ISpatialReference> reference, IEnvelope* extent, VARIANT_BOOL hasM,
      double mMin, double mMax, VARIANT_BOOL hasZ, double zMin, double zMax, const wchar_t* keyword,
      double grid1, double grid2, double grid3, bool transferRepresentations, IGPValue* xyTolerance);
  static HRESULT CreateFeatureClassFromStringWithMapping(
      IGPUtilities* utilities, const wchar_t* path, GP_ATTRIBUTES mode, std::int32_t listedCount,
      const std::int32_t* listed, IArray* inputs, IArray* fieldInfos, ITable* extra, IGPFieldInfo* extraInfo,
      IFields* given, IFeatureClass** newClass, qiroGeometryType geometryType, qiroFeatureType featureType,
      IGPEnvironmentManager* environments, FieldMap& records, const wchar_t* keyword, double grid1,
      double grid2, double grid3, bool transferRepresentations, IGPValue* xyTolerance);
  static HRESULT CreateFeatureClassFromStringWithMappingEx(
      IGPUtilities* utilities, const wchar_t* path, GP_ATTRIBUTES mode, std::int32_t listedCount,
      const std::int32_t* listed, IArray* inputs, IArray* fieldInfos, ITable* extra, IGPFieldInfo* extraInfo,
      IFields* given, IFeatureClass** newClass, qiroGeometryType geometryType, qiroFeatureType featureType,
      IGPEnvironmentManager* environments, FieldMap& records, double derivation, VARIANT_BOOL hasM,
      VARIANT_BOOL hasZ, const wchar_t* keyword, double grid1, double grid2, double grid3,
      bool transferRepresentations, IGPValue* xyTolerance);
  static HRESULT CreateTableFromString(IGPUtilities* utilities, const wchar_t* path, GP_ATTRIBUTES mode,
                                       std::int32_t listedCount, const std::int32_t* listed, IArray* inputs,
                                       ITable* extra, IFields* given, ITable** table,
                                       IGPEnvironmentManager* environments, FieldMap& records,
                                       const wchar_t* keyword);
  static HRESULT CreateTableFromStringWithMapping(IGPUtilities* utilities, const wchar_t* path,
                                                  GP_ATTRIBUTES mode, std::int32_t listedCount,
                                                  const std::int32_t* listed, IArray* inputs,
                                                  IArray* fieldInfos, ITable* extra, IGPFieldInfo* extraInfo,
                                                  IFields* given, ITable** table,
                                                  IGPEnvironmentManager* environments, FieldMap& records,
                                                  const wchar_t* keyword);

  // --- Existing outputs by path: opened, with records for the fields that they have --------------------
  static HRESULT OpenFeatureClassFromString(IGPUtilities* utilities, const wchar_t* path, GP_ATTRIBUTES mode,
                                            IArray* inputs, ITable* extra, IFeatureClass** featureClass,
                                            FieldMap& records);
  static HRESULT OpenFeatureClassFromStringWithMapping(IGPUtilities* utilities, const wchar_t* path,
                                                       GP_ATTRIBUTES mode, IArray* inputs, IArray* fieldInfos,
                                                       ITable* extra, IGPFieldInfo* extraInfo,
                                                       IFeatureClass** featureClass, FieldMap& records);
  static HRESULT OpenTableFromString(IGPUtilities* utilities, const wchar_t* path, GP_ATTRIBUTES mode,
                                     IArray* inputs, ITable* extra, ITable** table, FieldMap& records);
  static HRESULT OpenTableFromStringWithMapping(IGPUtilities* utilities, const wchar_t* path,
                                                GP_ATTRIBUTES mode, IArray* inputs, IArray* fieldInfos,
                                                ITable* extra, IGPFieldInfo* extraInfo, ITable** table,
                                                FieldMap& records);
  static HRESULT OpenRasterCatalogFromString(IGPUtilities* utilities, const wchar_t* path, GP_ATTRIBUTES mode,
                                             IArray* inputs, IRasterCatalog** catalog, FieldMap& records);
  // Records for an output that is open: 1 a table, 2 a feature class, 3 a raster catalog. Without an
  // output it is the input at that index.
  static HRESULT AssignMappingToOutput(IGPUtilities* utilities, std::int32_t kind, IDataset* output,
                                       GP_ATTRIBUTES mode, IArray* inputs, IArray* fieldInfos, ITable* extra,
                                       IGPFieldInfo* extraInfo, FieldMap& records);

  // --- Fields of outputs ---------------------------------------------------------------------------
  // All fields of an output, with names that its workspace takes. `kind`: 1 table, 2 feature class,
  // 3 raster catalog; negative for an output that exists.
  static HRESULT GenerateFields(IGPUtilities* utilities, IGPEnvironmentManager* environments,
                                GP_ATTRIBUTES mode, std::int32_t listedCount, const std::int32_t* listed,
                                IArray* inputs, IArray* fieldInfos, ITable* extra, IGPFieldInfo* extraInfo,
                                IDatasetName* output, IFields* given, IFields** fields, FieldMap& records,
                                std::int32_t kind, bool keepRepresentationFields);
  // Adds the fields of one input to those of the output.
  static HRESULT AddAdditionalFields(ITable* input, IGPFieldInfo* fieldInfo, IFieldsEdit* output,
                                     std::int32_t inputIndex, GP_ATTRIBUTES mode, std::int32_t listedCount,
                                     const std::int32_t* listed, FieldMap& records, std::int32_t kind,
                                     VARIANT_BOOL targetIsDirectory, VARIANT_BOOL targetIsShapefile,
                                     VARIANT_BOOL targetIsPld, bool keepRepresentationFields);
  static HRESULT AddAdditionalFields2(IFields* inputFields, IGPFieldInfo* fieldInfo,
                                      const wchar_t* shapeFieldName, const wchar_t* tableName,
                                      std::int32_t rasterFieldIndex, IFieldsEdit* output,
                                      std::int32_t inputIndex, GP_ATTRIBUTES mode, std::int32_t listedCount,
                                      const std::int32_t* listed, FieldMap& records, std::int32_t kind,
                                      VARIANT_BOOL makeNullable, VARIANT_BOOL targetIsDirectory,
                                      VARIANT_BOOL targetIsShapefile, VARIANT_BOOL targetIsPld,
                                      IFeatureClass* featureClass, bool keepRepresentationFields);
  // The same told before the tool runs, from descriptions of the inputs. An input that describes no feature
  // class adds nothing.
  static HRESULT GenerateDEFields(IGPUtilities* utilities, IGPEnvironmentManager* environments,
                                  GP_ATTRIBUTES mode, std::int32_t listedCount, const std::int32_t* listed,
                                  IArray* inputs, IArray* fieldInfos, IDETable* extra,
                                  IGPFieldInfo* extraInfo, IDatasetName* output, IFields* given,
                                  IFields** fields, std::int32_t kind);
  static HRESULT AddAdditionalDEFields(IDETable* input, IGPFieldInfo* fieldInfo, IFieldsEdit* output,
                                       std::int32_t inputIndex, GP_ATTRIBUTES mode, std::int32_t listedCount,
                                       const std::int32_t* listed, std::int32_t kind);
  static HRESULT AddAdditionalDEFields2(IFields* inputFields, IGPFieldInfo* fieldInfo,
                                        const wchar_t* shapeFieldName, const wchar_t* idCarrier,
                                        IFieldsEdit* output, std::int32_t inputIndex, GP_ATTRIBUTES mode,
                                        std::int32_t listedCount, const std::int32_t* listed,
                                        std::int32_t kind);
  // Whether a database derives the field from the shapes: their areas or lengths.
  static bool IsGeometryAttribute(IField* field, const wchar_t* shapeFieldName);
  // Whether an index is in the list; a list of no entries holds all.
  static bool TestFieldIndex(std::int32_t count, const std::int32_t* indexes, std::int32_t index);
  // The fields that a kind of class must have, followed by the other ones of the list.
  static HRESULT MergeFieldsWithRequiredFields(IFields* fields, GUID classDescription, IFields** merged);

  // --- Field mappings ----------------------------------------------------------------------------------
  // Resets the mapping when its inputs are others now; S_FALSE when they are the same.
  static HRESULT ResetFieldMapping(IGPFieldMapping* mapping, IArray* newInputs);
  // Fills in "%packageworkspace%" at the beginning of the paths that the mapping knows.
  static void ResolveFieldMappingPackageWorkspace(IGPFieldMapping* mapping,
                                                  IGPEnvironmentManager* environments);

  // --- New outputs by name object ----------------------------------------------------------------------
  // The first input gives the geometry type (for 0), and its metadata.
  static HRESULT CreateFeatureClassFromNameEx(
      IGPUtilities* utilities, IArray* inputs, ITable* extra, IFields* fields, qiroGeometryType geometryType,
      qiroFeatureType featureType, IGPEnvironmentManager* environments, IFeatureClassName* name,
      IFeatureClass** newClass, FieldMap& records, ISpatialReference* reference, IEnvelope* extent,
      VARIANT_BOOL hasM, double mMin, double mMax, VARIANT_BOOL hasZ, double zMin, double zMax,
      const wchar_t* keyword, double grid1, double grid2, double grid3, bool transferRepresentations,
      IGPValue* xyTolerance);
  static HRESULT CreateTableFromName(IFields* fields, ITableName* name, ITable** table,
                                     IGPEnvironmentManager* environments, FieldMap& records,
                                     const wchar_t* keyword);
  // `source` may be null; otherwise subtypes, representations and annotation settings are its own.
  // The domains of `fields` become those of the workspace.
  static HRESULT CreateFeatureClass(IFeatureClass* source, IFeatureDataset* featureDataset,
                                    IFeatureWorkspace* workspace, const wchar_t* name, IFields* fields,
                                    qiroFeatureType featureType, const wchar_t* shapeFieldName,
                                    const wchar_t* keyword, IFeatureClass** newClass,
                                    bool transferRepresentations, FieldMap* records);

  // --- Kinds of workspaces ---------------------------------------------------------------------------
  static bool IsWorkspaceFactory(IDataset* dataset, GUID factoryClass);
  static bool IsWorkspaceNameFactory(IDatasetName* name, const String& progIdPart);
  static bool IsWorkspaceMarnet(IDataset* dataset);  // a workspace of coverages

  // --- Domains and subtypes ----------------------------------------------------------------------------
  // 1: an equal domain is there; -1: another one has the name; 0: neither.
  static int DomainExist(IWorkspaceDomains* workspace, IDomain* domain);
  // Gives the workspace a copy, under a numbered name where another domain has the name.
  static HRESULT AddDomain(IWorkspaceDomains* workspace, IDomain* domain, IDomain** added);
  static HRESULT AddDomainsFromFields(IFields* fields, IWorkspace* workspace);
  static HRESULT TransferSubtypes(ITable* source, ITable* target);
  static VARIANT_BOOL GetDomainPrecision(IFeatureWorkspace* workspace, IFeatureDataset* featureDataset);

  // --- Representation classes: S_OK and null when there are none ---------------------------------------
  static HRESULT GetRepresentationNames(IFeatureClass* featureClass, IEnumDatasetName** names);
  static HRESULT GetRepresentationClasses(IFeatureClass* featureClass, IEnumDataset** classes);
  static HRESULT ClearGeomOverrides(IFeatureClass* featureClass);
  static bool IsRepresentationField(IFeatureClass* featureClass, const wchar_t* fieldName);
  static void TransferRepClassProps(IFeatureClass* input, IFeatureClass* output, const FieldMap* records);
  static HRESULT BlockRepresentationFieldsInDomain(IArray* parameters, std::int32_t input,
                                                   std::int32_t fieldParameter);
  // Null unless the output is a shapefile and there was something to strip.
  static HRESULT StripRepresentationFields(IFeatureClass* input, IWorkspace* outputWorkspace, IFields* fields,
                                           IFields** stripped);

  // --- Raster outputs (more in rasters.h) --------------------------------------------------------------
  // Saves what a tool computed as the dataset that its output names: clipped to the extent, aligned to the
  // snap raster, in the reference, with the settings of the call. An old raster stays until the new one is
  // whole. All pointers but the first, the output and the raster may be null; resampling -1 is that of the
  // settings.
  static HRESULT SaveRasterAsRasterDataset(IGPUtilities* utilities, IGPEnvironmentManager* environments,
                                           IDataElement* output, IRaster* raster, IEnvelope* extent,
                                           ISpatialReference* reference, IRaster* snapRaster,
                                           const wchar_t* noData, std::int32_t resampling,
                                           IGPMessages* messages, ITrackCancel* cancel);
  // Both change what the raster delivers. S_FALSE, and no change, for an area that misses the raster.
  static HRESULT SetClipArea(IRaster* raster, IEnvelope* area, IPnt* cellSize, ISpatialReference* reference);
  static HRESULT SetClipArea(IRaster* raster, IEnvelope* area, ISpatialReference* reference);
  static HRESULT SnapRaster(IRaster* raster, IRaster* snapRaster, IEnvelope* area,
                            ISpatialReference* reference);

  // Empty rasters at a path. S_FALSE when the format gave them another pixel type.
  static HRESULT CreateRasterDatasetFromStringEx(IGPUtilities* utilities, const wchar_t* path,
                                                 double cellSize, const wchar_t* pixelType,
                                                 ISpatialReference* spatialReference, std::int32_t bandCount,
                                                 IGPEnvironmentManager* environments,
                                                 rstPixelType* pixelTypeOut, IRasterDataset** rasterDataset,
                                                 IPoint* origin, std::int32_t rowCount,
                                                 std::int32_t columnCount);
  static HRESULT CreateRasterDatasetFromString(IGPUtilities* utilities, const wchar_t* path, double cellSize,
                                               IGPPoint* originValue, const wchar_t* pixelType,
                                               ISpatialReference* spatialReference, std::int32_t bandCount,
                                               const wchar_t* configKeyword, IGPRasterGDBEnvPyramid* pyramid,
                                               IGPRasterGDBEnvTileSize* tileSize,
                                               IGPRasterGDBEnvCompression* compression,
                                               IGPEnvironmentManager* environments,
                                               rstPixelType* pixelTypeOut, IRasterDataset** rasterDataset);
  static HRESULT CreateRasterDatasetFromStringImpl(
      IGPUtilities* utilities, const wchar_t* path, IPoint* origin, double cellSize, std::int32_t rowCount,
      std::int32_t columnCount, IGPPoint* originValue, const wchar_t* pixelType,
      ISpatialReference* spatialReference, std::int32_t bandCount, const wchar_t* configKeyword,
      IGPRasterGDBEnvPyramid* pyramid, IGPRasterGDBEnvTileSize* tileSize,
      IGPRasterGDBEnvCompression* compression, IGPEnvironmentManager* environments,
      rstPixelType* pixelTypeOut, IRasterDataset** rasterDataset);
  // An empty raster of another one's shape, and a whole copy of it.
  static HRESULT CreateRasterDatasetFromRaster(IGPUtilities* utilities, const wchar_t* path, IRaster* raster,
                                               const wchar_t* configKeyword, bool toEightBitUnsigned,
                                               bool expandColormap, IGPEnvironmentManager* environments,
                                               IRasterDataset** rasterDataset, bool oneCell,
                                               const wchar_t* format, IRasterStorageDef* storage);
  static HRESULT ConvertRasterDatasetToRasterDataset(IGPUtilities* utilities, const wchar_t* path,
                                                     IRaster* raster, IGPEnvironmentManager* environments,
                                                     const wchar_t* configKeyword,
                                                     IRasterDataset** rasterDataset, std::int32_t resampling,
                                                     const wchar_t* format, IGPMessages* messages,
                                                     ITrackCancel* cancel);

  // Raster catalogs: feature classes whose rows hold a raster each. A negative row id stands for a new row.
  static HRESULT CreateRasterCatalogFromString(IGPUtilities* utilities, const wchar_t* path,
                                               GP_ATTRIBUTES mode, IArray* inputs, IRasterCatalog** catalog,
                                               IGPEnvironmentManager* environments, FieldMap& records,
                                               const wchar_t* keyword, double grid1, double grid2,
                                               double grid3);
  static HRESULT CreateRasterDatasetWithinCatalog(IRasterCatalog* catalog, std::int32_t rowId,
                                                  const wchar_t* name, std::int32_t bandCount,
                                                  rstPixelType pixelType, IRasterStorageDef* storage,
                                                  const wchar_t* keyword, IRasterDef* rasterDef,
                                                  IGeometryDef* geometryDef, IRasterDataset** dataset);
  static HRESULT CreateRasterDatasetWithinCatalog(const wchar_t* name, IRasterCatalog* catalog,
                                                  std::int32_t bandCount, rstPixelType pixelType,
                                                  IRasterStorageDef* storage, const wchar_t* keyword,
                                                  IRasterDef* rasterDef, IGeometryDef* geometryDef,
                                                  IRasterDataset** dataset);
  static HRESULT ReplaceRasterDatasetInCatalog(IGPUtilities* utilities, IRasterCatalog* catalog,
                                               std::int32_t rowId, const wchar_t* name, IRaster* raster,
                                               const wchar_t* keyword, bool eightBit, bool colorMapToRgb,
                                               IGPEnvironmentManager* environments, IRasterDataset** dataset,
                                               bool unused);
  static HRESULT LoadRasterDatasetIntoCatalog(IGPUtilities* utilities, IRasterDataset* source,
                                              IRasterCatalog* catalog, String name, const wchar_t* path,
                                              IGPEnvironmentManager* environments);
  static HRESULT ParsingRCRDSName(IRasterCatalog* catalog, String& name, String& second,
                                  std::int32_t* objectId, String& itemName, IRow** row);

  // The path of the data behind an image service; S_FALSE when nobody knows it. Other paths come back as they
  // are.
  static HRESULT GetImageServiceDataPath(IName* name, BSTR* dataPath, bool connect);
  static HRESULT GetImageServiceDataPath(const wchar_t* path, BSTR* dataPath);
  // Fetches the data of a portal's item, whose id ends the address, into a file.
  static HRESULT Download(const wchar_t* url, const wchar_t* target);

  // Formats follow from paths: "TIFF" from ".tif", "GRID" from a path without extension.
  static HRESULT DeriveRasterFormat(const wchar_t* path, BSTR* format);
  static HRESULT UpdateRasterFormat(const wchar_t* path, IArray* parameters, std::int32_t index);
  static bool IsCloudRasterDataset(IGPValue* value);
  // The pixel type that the format would store; -1 when it cannot store such cells.
  static HRESULT CanCreateCopyAs(const wchar_t* path, const wchar_t* format, rstPixelType pixelType,
                                 std::int32_t bandCount, VARIANT_BOOL hasColorMap, rstPixelType& storedType);
  static HRESULT InitializeStorageDefinition(IRasterStorageDef* storage, IPoint* origin,
                                             const wchar_t* format, rstPixelType pixelType,
                                             std::int32_t bandCount, std::int32_t columnCount,
                                             std::int32_t rowCount);
  static HRESULT ApplyRasterGDBEnvironmentToRasterStorageDef(IGPEnvironmentManager* environments,
                                                             IRasterStorageDef* storage);
  static HRESULT TestRasterGDBCompression(IRasterStorageDef* storage, rstPixelType pixelType);

  // The NoData value of an output, and what the "nodata" setting makes of it and of the cells.
  static HRESULT SetRasterNoData(IRaster* raster, IWorkspace* workspace, const wchar_t* noData,
                                 const wchar_t* mapping, IRaster** result);
  static void UpdateNoDataValue(IRaster* raster, double value);
  static HRESULT AdjustSaveAsPixelTypeNoData(IRasterDataset* rasterDataset, IRaster* raster);
  static Variant ParseIgnoreValueList(const wchar_t* list);  // "0;255"

  static bool CanBuildRasterPyramid(IGPEnvironmentManager* environments);
  static HRESULT BuildRasterPyramid(IRasterDataset* dataset, IGPEnvironmentManager* environments,
                                    ITrackCancel* cancel);
  static HRESULT CopyRasterDatasetMetadata(IRasterDataset* source, IRasterDataset* target);
  static bool CanCalculateRasterStatistics(IGPEnvironmentManager* environments);
  static HRESULT CalculateRasterStatistics(IRasterDataset* dataset, IGPEnvironmentManager* environments,
                                           ITrackCancel* cancel);

  // "4" instances or "50%" of the machine; -1, and a message, for what is no such factor.
  static std::int32_t GetNumberOfInstances(IGPEnvironmentManager* environments, const wchar_t* defaultFactor,
                                           IGPMessages* messages, IName* server);
  static HRESULT GetImageProcessingServerObject(IGPEnvironmentManager* environments, IGPMessages* messages,
                                                IName** server);
  static HRESULT ReportParallelProcessingInstances(IGPMessages* messages, std::int32_t count);
  static void UpdateCellSize(std::int32_t index, IArray* parameters, IEnvelope* extent, IPnt* cellSize,
                             ISpatialReference* fromReference, ISpatialReference* toReference,
                             IGPMessages* messages);

 protected:
  static HRESULT CloneArray(IArray* source, IArray** copy);
  static HRESULT GetAltered(IArray* values, std::int32_t index, VARIANT_BOOL* altered);
  static HRESULT PutAltered(IArray* values, std::int32_t index, VARIANT_BOOL altered);
  static HRESULT GetValidated(IArray* values, std::int32_t index, VARIANT_BOOL* validated);
  static HRESULT PutValidated(IArray* values, std::int32_t index, VARIANT_BOOL validated);
  static HRESULT GetDomain(IArray* values, std::int32_t index, IGPDomain** domain);
  static HRESULT PutDomain(IArray* values, std::int32_t index, IGPDomain* domain);

  // Whether two envelopes are the same within the tolerance and resolution of the first one's reference.
  static bool CheckEnvelopesForCheckGeometry(IEnvelope* first, IEnvelope* second);
  // Computes a geometry's envelope anew; false when the one that it had was wrong.
  static bool CheckAndRecalculateEnvelope(IGeometry* geometry);
  // Plain numbers are metres; the largest double for other values and for unknown units.
  static double GetMetersFromLinearDistance(IGPValue* value);

  // E_FAIL for a required value that is missing; no message is made.
  static HRESULT CheckRequired(qiroGPParameterType type, IGPValue* value, IGPMessage** message);
  static HRESULT CheckRequired(IGPParameter* parameter, IGPValue* value, IGPMessage** message);
  static HRESULT TestValue(IGPDataType* type, IGPDomain* domain, IGPValue* value, IGPMessage** message);
  static HRESULT TestParameterValue(IGPParameter* parameter, IGPValue* value, IGPMessage** message);
  static HRESULT TestMultiValue(IGPDataType*, IGPDomain*, IGPValue*, IGPMessage**) { return S_OK; }

  // An edit session in the workspace of a class that needs one: set up before the rows are written,
  // cleaned up once afterwards. A tool that goes with its session open discards the edits. S_FALSE where one
  // is forced and there is none, as in folders: nothing can be undone there.
  static bool CheckEditSession(IClass* classObject);
  HRESULT SetupEditSession(IClass* classObject, bool force);
  HRESULT CleanupEditSession(IGPFunction* function, bool abort);

 public:
  // Of a session that a run has left open: the framework discards them, and the run has failed.
  bool hasOpenEdits() const { return operationOpen_; }
  void discardEdits();

 private:
  static String Formatted(const wchar_t* format, std::span<const FormatArg> inserts);
  static HRESULT AddFormatted(qiroGPMessageType type, std::int32_t code, IGPMessages* messages,
                              std::span<const FormatArg> inserts);
  static HRESULT SetFormatted(qiroGPMessageType type, std::int32_t code, std::int32_t index,
                              IGPMessages* messages, std::span<const FormatArg> inserts);
  static HRESULT ChainFormatted(qiroGPMessageType type, std::int32_t code,
                                std::span<const FormatArg> inserts);
  void describeFromFactory(const wchar_t* alias);

  BString name_;
  String displayName_;
  GUID factory_;
  BString helpFile_;
  std::int32_t helpContext_ = 0;
  BString metadataFile_;

  ComPtr<IWorkspaceEdit> editWorkspace_;
  bool sessionStarted_ = false;
  bool operationOpen_ = false;
};

}  // namespace qiro
