// OverlayBase: what overlay tools drive the topology engine with. It settles extents, spatial reference and
// tolerance of the inputs, starts and stops the engine, answers its questions and shows its progress.
//
// A tool derives a small class that is also the engine's client, and makes one object of it for every run:
//
//   const auto overlay = make<Intersection>(inputs, nullptr, output, L"INTERSECT", tolerance, …);
//   TE_Mbr area;
//   if (const HRESULT met = overlay->QueryMBR(&area); met < 0) return met;      // 0x80041964: nothing meets
//   overlay->SetMemoryLimits(low, high);
//   overlay->StartEngine(), overlay->CreateGraph(graphs, counter), overlay->OpenGraph();
//   overlay->PopulateParams(-1, &params);
//   … TE_Overlay(…) …
//   overlay->DeleteGraph(graphs), overlay->StopEngine();
//
// Engine calls answer a TE_Status; GenerateError turns a failed one into an error with words.
// examples/toolbox/overlaytools.cpp is a whole family of such tools.
#pragma once

#include <ctime>
#include <memory>

#include "platform/geodatabase/coverage.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/utilities.h"
#include "platform/topology/coordref.h"
#include "platform/topology/engine.h"
#include "qiro/support/basearray.h"
#include "qiro/support/hash.h"
#include "qiro/support/unknown.h"

namespace qiro {

// A rectangle in which nothing can be found: the output is empty.
inline constexpr HRESULT GP_E_EMPTY_OUTPUT = detail::code(0x80041964);

// An input of an overlay. Tools derive from it what they need beside the class.
struct InputObject {
  ComPtr<IFeatureClass> featureClass;
};
// Members of the set form offer it.
struct IOverlayInput : IUnknown {
  static constexpr GUID iid = "{DCD92D6D-6D53-4D9F-A6F9-9F7EE17284F6}"_guid;
  virtual HRESULT get_Data(IUnknown** data) = 0;
};

class OverlayBase : public Unknown {
 public:
  // `operation`: INTERSECT, CLIP, IDENTITY, ERASE, TABULATE and their kin, in any letter case; it decides how
  // the inputs' extents go together when `extentKind` leaves that open. All throw a TED_Status when a spatial
  // reference cannot be read. The cancel tracker has to outlive the overlay.
  OverlayBase(IFeatureClass* inputClass, IFeatureClass* overlayClass, IFeatureClass* outputClass,
              const wchar_t* operation, double tolerance, double defaultZ, std::int32_t option,
              ITrackCancel* trackCancel, IGPMessages* messages, IEnvelope* extent,
              qiroGPExtentEnum extentKind);
  OverlayBase(const BaseArray<InputObject*>& inputs, IFeatureClass* extraClass, IFeatureClass* outputClass,
              const wchar_t* operation, double tolerance, double defaultZ, std::int32_t option,
              ITrackCancel* trackCancel, IGPMessages* messages, IEnvelope* extent,
              qiroGPExtentEnum extentKind);
  OverlayBase(const BaseArray<InputObject*>& inputs, IFeatureClass* extraClass, ITable* outputTable,
              ISpatialReference* outputSpatialRef, const wchar_t* operation, double tolerance,
              double defaultZ, std::int32_t option, ITrackCancel* trackCancel, IGPMessages* messages,
              IEnvelope* extent, qiroGPExtentEnum extentKind);
  OverlayBase(ISet* inputs, double tolerance, std::int32_t option, ITrackCancel* trackCancel,
              IGPMessages* messages, ISpatialReference* outputSpatialRef);
  OverlayBase(IGeometryBag* geometries, double tolerance, std::int32_t option, ITrackCancel* trackCancel,
              IGPMessages* messages);

  // --- The engine -------------------------------------------------------------------------------------
  TE_Status StartEngine();
  TE_Status StopEngine();
  // In megabytes, from 10 to 4000; -1 leaves a limit unset. Warnings 629 and 630 tell of others.
  void SetMemoryLimits(std::int32_t overlayAllocSize, std::int32_t physicalAllocSize);
  void SetAreaLengthLookup(std::int32_t count, const std::int32_t* keys, const double* values);
  // The tool's table of its open graphs, and the number of the next one.
  using Graphs = Hash<String, const wchar_t*, void*, void*>;
  TE_Status CreateGraph(Graphs& graphs, std::int32_t& counter);
  TE_Status OpenGraph();  // a failure has stopped the engine too
  TE_Status DeleteGraph(Graphs& graphs);
  void PopulateParams(double tolerance, TE_GraphParams* params);  // -1: with the overlay's own tolerance
  // S_OK for a success, else 0x80040559 with the words for the status.
  HRESULT GenerateError(TE_Status status);

  // --- What the engine and its tool ask ---------------------------------------------------------------
  HRESULT IsDataset(VARIANT_BOOL* answer);
  HRESULT GetDataset(IFeatureDataset** dataset);
  HRESULT GetClass(IFeatureClass** featureClass);
  HRESULT GetSpatialRef(ISpatialReference** reference);
  HRESULT GetOutputSpatialRef(ISpatialReference** reference);
  HRESULT GetEnvelope(IEnvelope** envelope);
  HRESULT GetTrackCancel(ITrackCancel** trackCancel);   // without a reference
  HRESULT GetCoordRef(_QeshCoordRefRecord** coordRef);  // stays the overlay's
  HRESULT GetExtent(double* xMin, double* yMin, double* xMax, double* yMax);
  HRESULT GetDefaultZ(double* z);
  HRESULT GetFuzzyTol(double* tolerance);
  HRESULT GetEpsilon(double* epsilon);
  std::int32_t GetBatchLimit(IFeatureClass* featureClass);
  std::int32_t GenerateTERank(std::int32_t rank);
  std::int32_t GetShapeSize(const unsigned char* shapeBuffer);
  HRESULT HasZM(IFeatureClass* featureClass, VARIANT_BOOL* hasZ, VARIANT_BOOL* hasM);
  // S_FALSE for a class that takes no part, 2 for one of other than simple features; its kind is 0 then.
  HRESULT CheckFeatureClass(IFeatureClass* featureClass, TE_FTYPE* type,
                            qiroBuildCoverageFeatureClassType kind);
  // The class named "polygon" beside a class; null for none.
  HRESULT FindPolygonClass(IFeatureClass* featureClass, IFeatureClass** polygonClass);
  HRESULT CreateFeatureFromElement(IFeatureClass* featureClass, std::int32_t subtype, IGeometry* geometry);
  // Where results can lie; S_FALSE when that is everywhere, GP_E_EMPTY_OUTPUT when it is nowhere.
  HRESULT QueryMBR(TE_Mbr* box);
  // A new array, one entry a field: its index, or -1 for areas and lengths that a database derives from the
  // shapes. The caller frees it with delete[].
  HRESULT MapGeometryAttributes(IFields* fields, const wchar_t* prefix, std::int32_t** map,
                                std::int32_t* count);
  // Gives the target's vertices the z, m and ids that the source has there.
  HRESULT TransferVertexAttributes(IGeometry* source, IGeometry* target);
  // False for no date.
  bool OleDateFromTm(const std::tm* time, double& date);
  bool TmFromOleDate(double date, std::tm& time);

  // Fits the coordinates of a record to a rectangle, with the units when they reach that far.
  HRESULT GenerateCoordref(_QeshCoordRefRecord* record, double xyUnits, IEnvelope* envelope);
  HRESULT GenerateCoordref(_QeshCoordRefRecord* record, double xyUnits, double xMin, double yMin, double xMax,
                           double yMax);
  // Widens both ranges by the domains of a reference.
  void UpdateMandZ(ISpatialReference* reference, bool& haveM, double& mMin, double& mMax, bool& haveZ,
                   double& zMin, double& zMax);

  // --- Progress: messages for the stages, and the tracker's progress bar ----------------------------------
  HRESULT StartReading();
  HRESULT StartCracking(int step, int steps);  // step 1 begins a tile, step 15 ends it
  HRESULT StartAssembling();
  void ProcessInputFeatureCount();
  void ProcessOutputFeatureCount();
  std::int32_t GetTileLevel();  // the work has 4^(level - 1) tiles
  HRESULT SetCurrentLevel(std::int32_t level);
  HRESULT ProcessTile(std::int32_t finished);
  HRESULT ProcessPostTile(std::int32_t tile, std::int32_t tiles, std::int32_t done, std::int32_t work);
  HRESULT ProcessStepsCompleted(int completed, int steps);  // -1: none to tell; -1 steps: the stage has ended

 protected:
  ~OverlayBase() override;

  // For the class that derives.
  ComPtr<IFeatureDataset> m_featureDataset;
  ComPtr<IFeatureClass> m_featureClass;
  bool m_skipTypeCheck = false;
  ComPtr<IGPMessages> m_messages;
  ComPtr<IGPUtilities> m_gpUtilities;
  ITrackCancel* m_trackCancel;
  std::int32_t m_option;
  bool m_outputWorkspaceFlag = false;  // the output's workspace can be edited
  TE_Graph* m_graph = nullptr;
  Hash<std::int32_t, std::int32_t, double, double> m_areaLengthLookup;

 private:
  enum class Combination { united, intersected, leftAlone };
  struct Combinations;
  struct InputList;

  OverlayBase(double tolerance, double defaultZ, std::int32_t option, ITrackCancel* trackCancel,
              IGPMessages* messages);
  ComPtr<IEnvelope> extentOf(IUnknown* data);  // of an input; a new one at every call
  void prepareList(const InputList& list);
  void addInput(IFeatureClass* featureClass, bool fillsReference, const Combinations& combinations);
  void finishExtents(IEnvelope* given, qiroGPExtentEnum kind);
  void takeExtent(IEnvelope* envelope);
  void noteReference(ISpatialReference* reference);
  ISpatialReference* systemFor(ISpatialReference* reference) const;
  void makeCoordRef();
  void readOutputWorkspace(IUnknown* dataset);
  void applyMemoryLimits() const;
  void post(std::int32_t code, qiroGPMessageType type = qiroGPMessageTypeInformative);
  void setUpSteps(std::int32_t range, int textId);
  void handBackSteps();

  struct Range {
    bool known = false;
    double low = 0, high = 0;
  };
  struct FreeCoordRef {
    void operator()(_QeshCoordRefRecord* record) const { QeshCoordRefFree(record); }
  };

  ComPtr<ISpatialReference> m_spatialRef;
  ComPtr<ISpatialReference> m_outputSpatialRef;
  ComPtr<IEnvelope> m_envelope;         // what is processed
  ComPtr<IEnvelope> m_overlapEnvelope;  // where results can lie
  ComPtr<IEnvelope> m_allInputs;        // while the extents are settled
  ComPtr<IGeometry> m_mbrEnvelope;
  std::vector<ComPtr<ISpatialReference>> m_inputReferences;
  std::vector<WKSEnvelope> m_inputExtents;
  bool m_extentGiven = false;
  bool m_isFirstExtent = true;
  double m_xMin = -1, m_yMin = -1, m_xMax = 1, m_yMax = 1;
  Range m_mRange, m_zRange;
  std::unique_ptr<_QeshCoordRefRecord, FreeCoordRef> m_coordRef;
  double m_fuzzyTol;
  double m_epsilon = 0;
  double m_defaultZ;

  TE_GraphName m_graphName{};
  TE_Context m_context = nullptr;
  bool m_engineStarted = false;
  std::int32_t m_overlayAllocSize = -1;
  std::int32_t m_physicalAllocSize = -1;

  ComPtr<IProgressor> m_progressor;
  ComPtr<IStepProgressor> m_stepProgressor;
  std::int32_t m_currentLevel = 1;
  std::int32_t m_inputFeatureCount = 0;
  std::int32_t m_outputFeatureCount = 0;
  bool m_readingReported = false;
  bool m_crackingReported = false;
  bool m_assemblingReported = false;
  bool m_tilingStarted = false;
  bool m_assemblingTiles = false;
  bool m_stepsStarted = false;
  double m_tileProgress = 0;
};

}  // namespace qiro
