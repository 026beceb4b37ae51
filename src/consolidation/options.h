// What the caller of a run has asked for, and what its driver has settled for all who copy.
#pragma once

#include "platform/geometry/geometry.h"
#include "platform/geometry/spatialreference.h"
#include "platform/text/string.h"

namespace qiro::consolidation {

struct Options {
  // How much of the data.
  ComPtr<IEnvelope> extent;                    // null for all
  bool extentForDatabasesOnly = false;         // the extent counts for data from servers alone
  bool schemaOnly = false;                     // tables without rows, and neither rasters nor files
  ComPtr<ISpatialReference> spatialReference;  // of the copies; null: each keeps its own
  String configKeyword;

  // Copy, keep or convert. Who decides about one dataset begins with the first two.
  bool copyDataA = false;  // data of folders and local databases goes into geodatabases of the package
  bool copyDataB = false;  // data of databases on servers is copied
  bool convertAllData = false;
  bool forceSimpleCopy = false;    // all tables go row by row
  bool copySqliteSources = false;  // databases in a file go as files
  bool convertComplexLayers = false;

  // What the server has already, or cannot read.
  bool skipServerSupportTests = false;
  bool preserveAllForPublishing = false;
  bool keepAllByReference = false;
  bool noRemoteDatabaseReference = false;
  bool stagingLayout = false;

  // Packages of maps that work offline.
  bool offlineMode = false;
  bool networkLayers = false, networkOnly = false, vectorOnly = false;
  bool deleteFields = false, readOnly = false;
  bool withTestChanges = false;  // for those who test how such packages are brought up to date

  // All data goes into databases in a file, in a form that small devices read.
  bool isOfflinePackage() const { return offlineMode && convertAllData; }
};

}  // namespace qiro::consolidation
