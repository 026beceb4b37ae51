// Marks by which data types and values tell what parameters accept them. They have no operations.
#pragma once

#include "platform/com/comptr.h"
#include "platform/gp/value.h"

namespace qiro {

inline constexpr IID kTypeForLayersAndTables = "{2A3E65FD-9D5B-4BAA-8A3B-39824FC8C587}"_guid;
inline constexpr IID kTypeForGroups = "{A9AFD68A-E20B-49EF-8842-C754F29B604A}"_guid;
inline constexpr IID kTypeForFeatureLayers = "{34607462-B409-42F6-B020-7849C6FCFB76}"_guid;
inline constexpr IID kTypeNotForFeatureLayers = "{DC9010E2-5D1A-4238-BD6F-A42C9A6EFF2A}"_guid;
inline constexpr IID kFeatureClassType = "{47A096BB-F338-428A-A403-FF6E8DE9EF94}"_guid;
inline constexpr IID kFeatureClassTypeExcluded = "{D3A432E3-8922-4835-9D23-400ABE0D36F6}"_guid;
inline constexpr IID kTypeForTableViews = "{8210D3A5-AB1D-4038-A5EC-4B8EC02DEFD3}"_guid;
inline constexpr IID kSecondTypeForTableViews = "{694B287C-7297-4B99-BB59-C2DFAF48F6A0}"_guid;
inline constexpr IID kFeatureLayerValueExcluded = "{EEB86307-91F0-4A6B-8303-D33EA2B0DB88}"_guid;
inline constexpr IID kFeatureClassValueExcluded = "{8F9C9DC8-9AB1-49ED-B1CC-C6FBFDE09567}"_guid;

inline bool isMarked(IUnknown* object, REFIID mark) {
  ComPtr<IUnknown> answer;
  return object && SUCCEEDED(object->QueryInterface(mark, answer.outVoid()));
}

// Whether a value stands for another one of the kind, or for one that is not known yet.
template <class Kind>
bool standsFor(IGPValue* value) {
  const auto wrapped = query<IGPWrappedValue>(value);
  ComPtr<IGPValue> inner;
  return wrapped && SUCCEEDED(wrapped->get_Value(inner.out())) && (!inner || query<Kind>(inner));
}

}  // namespace qiro
