// Environment settings: what all tools of a call are tuned by.
#pragma once

#include "platform/gp/value.h"

namespace qiro {

struct IGPDomain;

struct IGPEnvironment : IUnknown {
  static constexpr GUID iid = "{5547046F-7777-4AB6-B52D-A7E76C824C6F}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_DisplayName(BSTR* name) = 0;
  virtual HRESULT get_Value(IGPValue** value) = 0;
  virtual HRESULT putref_Value(IGPValue* value) = 0;
  virtual HRESULT get_DataType(IGPDataType** type) = 0;
  virtual HRESULT get_Domain(IGPDomain** domain) = 0;
};
inline constexpr CLSID CLSID_GPEnvironment = "{D1A2B3C4-5E6F-4071-8293-A4B5C6D7E801}"_guid;

// Whether the setting was given explicitly.
struct IGPEnvironmentSetFlag : IUnknown {
  static constexpr GUID iid = "{D7715B79-5150-4A70-8C0E-79A4AB5F69DE}"_guid;
  virtual HRESULT put_IsSet(VARIANT_BOOL set) = 0;
  virtual HRESULT get_IsSet(VARIANT_BOOL* set) = 0;
};

// An object behind it means that the setting belongs to a parent and is copied before writing.
struct IGPEnvironmentLink : IUnknown {
  static constexpr GUID iid = "{88F22DF4-DF9C-4EAD-8A22-7878AEA615FE}"_guid;
  virtual HRESULT get_Link(IUnknown** owner) = 0;
};

struct IGPEnvironmentManager : IUnknown {
  static constexpr GUID iid = "{D1A2B3C4-5E6F-4071-8293-A4B5C6D7E802}"_guid;
  // By name, without regard to case, here and then in the parent; S_OK and null when unknown.
  virtual HRESULT FindEnvironment(const wchar_t* name, IGPEnvironment** environment) = 0;
  // Replaces one of the same name.
  virtual HRESULT AddEnvironment(IGPEnvironment* environment) = 0;
  virtual HRESULT Remove(IGPEnvironment* environment) = 0;
  virtual HRESULT GetEnvironments(IArray** environments) = 0;
  virtual HRESULT SetEnvironmentValue(IGPEnvironment* environment, const VARIANT& value) = 0;
  virtual HRESULT GetEnvironmentValue(IGPEnvironment* environment, VARIANT* value) = 0;
  virtual HRESULT putref_Parent(IGPEnvironmentManager* parent) = 0;
  // Gives parameters that name a default environment, and have no value, that setting's value.
  virtual HRESULT ApplyTo(IArray* parameters) = 0;
};
// IGPEnvironmentManager, …Settings, …Prepare, IGPVariableManager, IGPClaimedOutputs, IClone, IPersistStream
inline constexpr CLSID CLSID_GPEnvironmentManager = "{2AAF2B97-8381-469B-A2A7-FBD19AE43688}"_guid;

struct IGPEnvironmentManagerSettings : IUnknown {
  static constexpr GUID iid = "{E6A5B1C0-C8BE-4F8A-93F7-EA90324B5B33}"_guid;
  virtual HRESULT get_OverwriteOutput(VARIANT_BOOL* value) = 0;
  virtual HRESULT put_OverwriteOutput(VARIANT_BOOL value) = 0;
  virtual HRESULT get_AddOutputsToMap(VARIANT_BOOL* value) = 0;
  virtual HRESULT put_AddOutputsToMap(VARIANT_BOOL value) = 0;
  virtual HRESULT get_TemporaryMapLayers(VARIANT_BOOL* value) = 0;
  virtual HRESULT put_TemporaryMapLayers(VARIANT_BOOL value) = 0;
  virtual HRESULT get_LogHistory(VARIANT_BOOL* value) = 0;
  virtual HRESULT put_LogHistory(VARIANT_BOOL value) = 0;
};

struct IGPEnvironmentManagerPrepare : IUnknown {
  static constexpr GUID iid = "{BDAD9D1F-DA91-4312-9C59-D2657BE87670}"_guid;
  virtual HRESULT Prepare() = 0;
  virtual HRESULT LookUp(const wchar_t* name, IGPEnvironment** environment) = 0;
};

// Default output paths that were given out in this call, so that later ones differ.
struct IGPClaimedOutputs : IUnknown {
  static constexpr GUID iid = "{6D214B1D-D469-4EE1-8837-6427C2FFEB14}"_guid;
  virtual HRESULT IsClaimed(const wchar_t* path) = 0;  // S_OK when another output has it
  virtual HRESULT Claim(const wchar_t* path) = 0;
};

struct IGPRandomNumberGenerator : IUnknown {
  static constexpr GUID iid = "{D1A2B3C4-5E6F-4071-8293-A4B5C6D7E804}"_guid;
  virtual HRESULT Initialise(std::int32_t seed, std::int32_t algorithm) = 0;
  virtual HRESULT Uniform(double* value) = 0;  // from 0 up to, not including, 1
};
inline constexpr CLSID CLSID_GPRandomNumberGenerator = "{A5C6674B-BCA6-46C8-8205-B5B958EEAEB9}"_guid;

}  // namespace qiro
