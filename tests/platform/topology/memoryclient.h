// A client of the topology engine whose inputs are lists of shapes, and which keeps what it is given.
#pragma once

#include <map>

#include "platform/topology/engine.h"

namespace qiro::test {

struct MemoryClient final : TE_Client {
  struct Result {
    TE_Keep kind;
    std::vector<std::int32_t> from;  // ids, one of every input
    Shape shape;
  };

  explicit MemoryClient(std::vector<std::vector<Shape>> shapes)
      : inputs(std::move(shapes)), at(inputs.size()) {}

  HRESULT Find(std::int32_t input, const TE_Mbr& box) override;
  HRESULT Next(std::int32_t input, std::int32_t* id, TE_Mbr* box) override;
  HRESULT Load(std::int32_t input, TE_Feature& feature) override;
  HRESULT Write(TE_Keep kind, Shape&& shape, const TE_Feature* const* from, std::int32_t count) override;
  HRESULT Stage(TE_Stage stage, std::int32_t done, std::int32_t of) override;
  void Complain(std::int32_t input, std::int32_t id, const wchar_t* why) override;

  std::vector<std::vector<Shape>> inputs;  // ids are positions
  std::vector<Result> results;
  std::map<std::pair<std::int32_t, std::int32_t>, std::wstring> complaints;
  int tiles = 0;  // that were ended
  int loads = 0;
  HRESULT writing = S_OK;
  double toldSize = 1;  // of boxes, as a share of what they should be

 private:
  struct Search {
    WKSEnvelope box;
    std::int32_t next = 0;
  };
  std::vector<Search> at;
};

// Runs the engine from start to stop over the extent of all shapes. `megabytes`: 0 for no limit.
TE_Status overlay(MemoryClient& client, int keep, double tolerance = 0, std::int32_t level = 1,
                  std::int32_t megabytes = 0);

}  // namespace qiro::test
