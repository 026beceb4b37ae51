// The sample toolbox. A new tool needs its class, and a line in the table in toolbox.cpp.
#pragma once

#include "qiro/toolbase/gpfunctionbase.h"

namespace sample {

using namespace qiro;

inline constexpr CLSID CLSID_SampleToolbox = "{5C0F7E7A-3D59-4E0B-9C0E-6B7A4D2F1E55}"_guid;

ComPtr<IGPFunction> makeAppend();
ComPtr<IGPFunction> makeClip();
ComPtr<IGPFunction> makeCopyFeatures();
ComPtr<IGPFunction> makeCopyRows();
ComPtr<IGPFunction> makeCountFeatures();
ComPtr<IGPFunction> makeDeleteFeatures();
ComPtr<IGPFunction> makeDescribeDataset();
ComPtr<IGPFunction> makeErase();
ComPtr<IGPFunction> makeIdentity();
ComPtr<IGPFunction> makeIntersect();
ComPtr<IGPFunction> makeNear();
ComPtr<IGPFunction> makeSelectByLocation();
ComPtr<IGPFunction> makeTabulate();
ComPtr<IGPFunction> makeZones();

}  // namespace sample
