// A model of a toolbox file as a tool.
#include <algorithm>
#include <mutex>

#include "framework/tools/filetool.h"
#include "framework/tools/toolmodel.h"
#include "framework/utilities/givenlayers.h"

namespace qiro {
namespace {

class ModelTool final : public Object<ParameterizedTool, IGPModelTool>, public ToolOfModel {
 public:
  using Object::Object;
  ~ModelTool() override { isGone(); }

  HRESULT get_Model(IToolModel** model) override {
    return answer([&] { return ready(), ComPtr<IToolModel>(model_).copyTo(model); });
  }
  HRESULT putref_Model(IToolModel* model) override {
    auto* const own = dynamic_cast<ToolModel*>(model);
    if (!own) return model ? E_INVALIDARG : E_POINTER;
    return answer([&] { changed(), model_ = ComPtr<ToolModel>(own); });
  }

  // A run works on a copy: the model stays as it is, and may run more than once at a time.
  HRESULT Execute(IArray* parameters, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                  IGPMessages* messages) override {
    return answer([&] {
      const Running running(*this);
      GivenLayers layers;
      const GivenLayers::Part part(&layers);
      const HRESULT hr = copyForRun()->run(parameters, cancel, environments, messages);
      if (SUCCEEDED(hr)) layers.handOn(parameters);
      return hr;
    });
  }
  ComPtr<ToolModel> copyForRun() override {
    const std::lock_guard lock(copying_);
    ready();
    return make<ToolModel>(*model_);
  }

 private:
  // The models that run each other on this thread. One that comes round to itself would never end.
  class Running {
   public:
    explicit Running(const ModelTool& model) {
      if (std::ranges::find(models(), &model) != models().end())
        throw Failure{E_FAIL, L"The model '" + model.tool_.name.str() + L"' runs itself."};
      models().push_back(&model);
    }
    ~Running() { models().pop_back(); }
    Running(const Running&) = delete;
    Running& operator=(const Running&) = delete;

   private:
    static std::vector<const ModelTool*>& models() {
      static thread_local std::vector<const ModelTool*> running;
      return running;
    }
  };

  void read(IStream* content) override {
    ParameterizedTool::read(content);
    const auto model = make<ToolModel>();
    model->load(content);
    model_ = model;
  }
  void write(IStream* content) override {
    ParameterizedTool::write(content);
    model_->save(content);
  }

  ComPtr<ToolModel> model_ = make<ToolModel>();
  std::mutex copying_;
};

}  // namespace

ComPtr<FileTool> makeModelTool(const ComPtr<IGPToolbox>& toolbox, StoredTool tool) {
  return make<ModelTool>(toolbox, std::move(tool));
}

}  // namespace qiro
