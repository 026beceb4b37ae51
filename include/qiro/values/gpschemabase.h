// GPSchemaBase: the base of the schemas of output parameters. It keeps the two settings that every
// schema has and offers what deriving an output's description needs.
#pragma once

#include "platform/com/clone.h"
#include "platform/com/object.h"
#include "platform/gp/environment.h"
#include "platform/gp/parameter.h"
#include "platform/text/objectstream.h"
#include "platform/xml/xmlserialize.h"

namespace qiro {

struct IDataElement;
struct IGPUtilities;

class GPSchemaBase : public IGPSchema,
                     public IClone,
                     public IPersistStream,
                     public IXMLSerialize,
                     public IDocumentVersionSupport {
 public:
  using Interfaces = InterfaceList<IGPSchema, IClone, IPersistStream, IXMLSerialize, IDocumentVersionSupport>;

  GPSchemaBase();
  GPSchemaBase(const GPSchemaBase&);
  GPSchemaBase& operator=(const GPSchemaBase&);
  virtual ~GPSchemaBase();

  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  HRESULT get_CloneDependency(VARIANT_BOOL* clone) override;
  HRESULT put_CloneDependency(VARIANT_BOOL clone) override;
  HRESULT get_GenerateOutputCatalogPath(VARIANT_BOOL* generate) override;
  HRESULT put_GenerateOutputCatalogPath(VARIANT_BOOL generate) override;

  HRESULT Assign(IClone* source) override;
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override;

  HRESULT IsDirty() override { return modified_ ? S_OK : S_FALSE; }
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, BOOL clearDirty) override;
  HRESULT GetSizeMax(ULARGE_INTEGER*) override { return S_OK; }
  HRESULT Serialize(IXMLSerializeData* data) override;
  HRESULT Deserialize(IXMLSerializeData* data) override;

  // Schemas came with the fourth release.
  HRESULT IsSupportedAtVersion(qiroTellixVersion release, VARIANT_BOOL* supported) override;
  HRESULT ConvertToSupportedObject(qiroTellixVersion, IUnknown** object) override;

 protected:
  void SetModified(bool modified) { modified_ = modified; }

  // Fills an output with a free default path; S_FALSE when there is none. An empty extension leaves
  // the choice to the framework, a single blank asks for none.
  HRESULT GenerateDefaultOutputPath(const wchar_t* toolName, IGPEnvironmentManager* environments,
                                    IGPParameter* output, IGPValue* input, const String& extension,
                                    std::int32_t flags);
  // Gives a derived output a copy of the input.
  HRESULT UpdateDerivedOutputFromInput(IGPParameter* output, IGPValue* input);
  // Makes an element a copy of another that keeps its own place.
  HRESULT CloneTable(IDataElement* target, IDataElement* source, const wchar_t* catalogPath);

 private:
  ComPtr<IGPUtilities> utilities_;
  VARIANT_BOOL cloneDependency_ = VARIANT_FALSE;
  VARIANT_BOOL generatePath_ = VARIANT_FALSE;
  bool modified_ = false;
};

}  // namespace qiro
