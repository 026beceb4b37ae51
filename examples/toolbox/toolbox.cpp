/*
 * Offers the tools as one COM toolbox. A table ties each tool's name and texts to the function
 * that makes it, the toolbox class passes that table to its base, and a registration makes the
 * class known under the same class id that the tools name as their toolbox.
 */
#include "toolbox.h"

#include "qiro/toolbase/tooltable.h"

namespace sample {
namespace {

// One row per tool: name, label, description, maker. The name is the one the tool itself gives its
// base class, as with "Intersect" or "SelectByLocation", so both have to change together.
constexpr ToolEntry kTools[] = {
    {L"Append", L"Append", L"Adds features to a feature class that is there.", makeAppend},
    {L"Clip", L"Clip", L"Keeps what lies inside of the overlay features.", makeClip},
    {L"CopyFeatures", L"Copy Features", L"Copies features into a new feature class.", makeCopyFeatures},
    {L"CopyRows", L"Copy Rows", L"Copies rows into a new table, without their shapes.", makeCopyRows},
    {L"CountFeatures", L"Count Features", L"Counts features by the values of a field, into a table.",
     makeCountFeatures},
    {L"DeleteFeatures", L"Delete Features", L"Deletes features, all or those of an expression.",
     makeDeleteFeatures},
    {L"DescribeDataset", L"Describe Dataset", L"Tells what a table or feature class holds.",
     makeDescribeDataset},
    {L"Erase", L"Erase", L"Keeps what lies outside of the overlay features.", makeErase},
    {L"Identity", L"Identity", L"Cuts features along the overlay features, which give them their attributes.",
     makeIdentity},
    {L"Intersect", L"Intersect", L"Keeps what features of both layers share, with the attributes of both.",
     makeIntersect},
    {L"Near", L"Near", L"Tells for each feature which one of another layer is nearest, and where.", makeNear},
    {L"SelectByLocation", L"Select By Location", L"Selects features that are in, near or across others.",
     makeSelectByLocation},
    {L"Tabulate", L"Tabulate", L"Tells how much features of both layers share, as a table.", makeTabulate},
    {L"Zones", L"Zones", L"Makes areas of what lies within a distance of features, on all cores.", makeZones},
};

struct SampleToolbox final : Object<ToolTable> {
  SampleToolbox() : Object(CLSID_SampleToolbox, L"Sample Tools", L"sample", kTools) {}
};

// Nothing reads this constant; it is there for its initialization, which registers the class.
// Without it the toolbox could not be created by its class id.
const ClassRegistration registration =
    registerClass<SampleToolbox>(CLSID_SampleToolbox, L"sample.Toolbox", {CATID_GPFunctionFactories});

}  // namespace
}  // namespace sample
