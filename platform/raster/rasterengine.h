// The seam between raster objects and the library that reads and writes raster files.
//
// That library is large, so it stands behind a shared library of its own, which `engine` loads when the first
// raster is opened. Everything above (names, folders, catalogs, formats, rasters as objects) does without.
//
// Contracts
// - Failures are thrown (platform/com/answer.h), also those that the disk tells only when a file is closed.
// - Work that takes long asks `Progress` now and then; an answer of false ends it with E_ABORT.
// - Nothing bigger than a few blocks is held in memory; all blocks together stay below 128 MB.
// - Two threads may work at the same time, each with its own objects, also on the same files.
#pragma once

#include <functional>
#include <map>
#include <span>
#include <string>
#include <vector>

#include "platform/geometry/shape.h"
#include "platform/raster/cells.h"
#include "platform/raster/formats.h"
#include "platform/raster/raster.h"

namespace qiro::raster {

using Progress = std::function<bool(double done)>;  // from 0 to 1; may be empty

// A source, and how its cells are wanted: in another grid, system or type, with another NoData value.
struct View {
  std::shared_ptr<CellSource> source;
  std::vector<std::int32_t> bands;  // of the source; empty for all
  Layout layout;
  rstResamplingTypes resampling = RSP_NearestNeighbor;
  std::shared_ptr<CellSource> watched = {};  // the source as somebody sees it who counts the cells; or null
};

// Whether the source has a cell below the centre of each one that is wanted, as far as no projecting is needed to tell.
bool reaches(const Layout& source, const Layout& wanted);

struct BandStatistics {
  double minimum = 0, maximum = 0, mean = 0, deviation = 0;
};

// As the library below counts them, which knows some more.
enum BandColor : std::int32_t { kNoColor, kRed = 3, kGreen, kBlue, kOpacity };

// What the numbers of a band stand for.
struct BandMeaning {
  std::string name;
  std::int32_t color = kNoColor;
  double scale = 1, offset = 0;
  std::string unit = {};
  std::vector<std::string> categories = {};  // what its values stand for, from 0
};

// What a file has beside its cells, and new files get from their source.
struct Extras {
  std::vector<std::uint32_t> colors;  // of the first band, 0xAABBGGRR; empty for none
  std::map<std::string, std::string> properties;
  std::vector<BandMeaning> bands;
  bool hasAlpha = false;  // the last band tells which cells are missing
  bool hasTable = false;  // inside of the file, of what the values of the first band stand for
};

// How cells lie in a file that are shown otherwise.
struct StoredForm {
  bool isSignedByte = false;  // shown with 16 bits
  bool isLong = false;        // whole numbers of 64 bits
  bool isRotated = false;     // its rows do not run east
};

class RasterFile : public CellSource {
 public:
  // The layout as far as it is known without reading cells: a value for missing ones may still be looked for among
  // them, and so may a type that has room for it.
  virtual const Layout& outline() const { return layout(); }
  virtual StoredForm form() const = 0;
  virtual const std::wstring& path() const = 0;
  virtual const Extras& extras() const = 0;
  virtual std::optional<BandStatistics> statistics(std::int32_t band) const = 0;
  virtual bool hasMask() const = 0;  // tells beside the bands which cells are missing
  virtual std::int32_t pyramidLevels() const = 0;
  virtual std::wstring compression() const = 0;  // "LZW"; empty for none
  virtual std::int32_t tileWidth() const = 0;
  virtual std::int32_t tileHeight() const = 0;
  virtual std::vector<std::wstring> files() const = 0;  // all that belong to it, itself first
};

const Layout& outlineOf(const CellSource& source);  // its layout, if it is no file
bool isMasked(const CellSource& source);            // a file with a mask

struct TargetFile {
  std::wstring path;
  const RasterFormat* format = nullptr;
  std::int32_t tileWidth = 0, tileHeight = 0;  // 0: as the format likes it
  std::int32_t compression = 0;                // qiroRasterCompression
  std::int32_t quality = 0;
  std::int32_t threads = 1;
};

struct Pyramids {
  std::int32_t levels = -1;  // -1 for as many as make sense, 0 removes them
  rstResamplingTypes resampling = RSP_NearestNeighbor;
  std::int32_t compression = 0;
  std::int32_t quality = 0;
  bool skipFirst = false;
};

struct StatisticsRequest {
  std::int32_t skipX = 1, skipY = 1;
  std::vector<std::int32_t> ignored;
};

struct NumberedShape {
  Shape shape;
  std::int32_t number = 0;
};

class Engine {
 public:
  virtual ~Engine() = default;

  virtual std::shared_ptr<RasterFile> open(const std::wstring& path) = 0;
  // The names of several rasters in one file; empty for a file that is a raster.
  virtual std::vector<std::wstring> rastersIn(const std::wstring& file) = 0;
  // The same cells in another grid of such cells: their first column is each of these ones there. What lies between
  // is missing.
  virtual std::shared_ptr<RasterFile> placed(const std::shared_ptr<CellSource>& source, const CellGrid& grid,
                                             const std::vector<std::int32_t>& columns) = 0;
  // What the view shows, to be read block by block.
  virtual std::shared_ptr<CellSource> evaluate(const View& view) = 0;

  // A raster without cells: all are missing, or 0 where there is no NoData value.
  virtual void create(const TargetFile& file, const Layout& layout) = 0;
  // Answers what the view's file says of its cells and the new one has no room for, as words for users.
  virtual std::vector<std::wstring> save(const View& view, const TargetFile& file, const Extras& extras,
                                         const Progress& progress) = 0;

  // One file as it is, also from and to the memory.
  virtual void copyFile(const std::wstring& from, const std::wstring& to, const Progress& progress) = 0;
  // Whether a raster's file names others beside it, as IMAGINE files do.
  virtual bool namesParts(const std::wstring& path) = 0;
  // The file in which such a raster has its cells, there or not; empty for one that has them itself, and for all others.
  virtual std::wstring cellsNamedBy(const std::wstring& path) = 0;
  // Renames such a file with those that it names; does nothing and answers false for all others.
  virtual bool renameWithParts(const std::wstring& from, const std::wstring& to) = 0;
  // Which formats ask a world file ("sheet.wld"), and when, is theirs to know. A raster that would lie elsewhere beside this
  // one gets a world file for itself ("sheet.pgw"), which comes first.
  virtual void keepPlaceBeside(const std::wstring& worldFile, const std::wstring& path) = 0;
  // Gives a copy what its original says and the copied files do not. Answers like `save`.
  virtual std::vector<std::wstring> complete(const std::wstring& copy, const std::wstring& original) = 0;

  // What a file says that no table of tiles has a place for, as words for users.
  virtual std::vector<std::wstring> saidInFilesAlone(const std::wstring& path) = 0;

  virtual void putExtras(const std::wstring& path, const Extras& extras) = 0;
  virtual void putNoData(const std::wstring& path, std::optional<double> noData) = 0;
  virtual void putSystem(const std::wstring& path, const CoordinateSystem* system) = 0;
  virtual void buildPyramids(const std::wstring& path, const Pyramids& pyramids,
                             const Progress& progress) = 0;
  virtual void computeStatistics(const std::wstring& path, const StatisticsRequest& request,
                                 const Progress& progress) = 0;
  // One entry a band, null for one without; no entries at all remove them.
  virtual void putStatistics(const std::wstring& path,
                             const std::vector<std::optional<BandStatistics>>& statistics) = 0;

  // Rasters in memory have paths like files; all else is told by their names alone.
  virtual void removeFromMemory(const std::wstring& path) = 0;

  // Cells whose centre lies in a shape get its number, the last one's where there are several. Points and
  // lines mark the cells that they touch. All others stay.
  virtual void burn(const CellGrid& grid, std::span<const NumberedShape> shapes, std::int32_t* cells) = 0;
};

// Throws when the library cannot be loaded.
Engine& engine();

// What the engine's library exports, by name.
using MakeEngine = Engine* (*)();
inline constexpr const char* kMakeEngine = "qiroMakeRasterEngine";

}  // namespace qiro::raster
