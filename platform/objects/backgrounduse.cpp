/*
 * An object that holds a single flag, which is true from the moment the object is made and stays
 * so until a caller writes another value.
 */
#include "platform/com/backgrounduse.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"

namespace qiro {
namespace {

class BackgroundUseMarker final : public Object<IBackgroundUse> {
 public:
  HRESULT get_InUseInBackground(VARIANT_BOOL* used) override { return answerValue(used_, used); }
  HRESULT put_InUseInBackground(VARIANT_BOOL used) override { return used_ = used, S_OK; }

 private:
  VARIANT_BOOL used_ = VARIANT_TRUE;
};

const ClassRegistration marker =
    registerClass<BackgroundUseMarker>(CLSID_BackgroundUseMarker, L"qiro.BackgroundUseMarker");

}  // namespace
}  // namespace qiro
