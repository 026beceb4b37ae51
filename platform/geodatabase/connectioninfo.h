// What the client of databases makes of a connection: the instance "pld:postgresql:HOST" of a kind of
// database with its connection text, and these of an instance.
//
// A handle is filled, asked and freed by the thread that made it. Functions that answer a number answer 0, or
// a negative one for what cannot be.
#pragma once

#include <cstdint>

namespace qiro {

using ZEQ_CONNECTIONINFO = struct ZeqConnectionInfoRecord*;

// The properties of a handle.
inline constexpr std::int32_t ZEQ_INSTANCE = 1;
inline constexpr std::int32_t ZEQ_ENVIRONMENT = 11;
inline constexpr std::int32_t ZEQ_PROJECT_INSTANCE = 13;
inline constexpr std::int32_t ZEQ_DB_CONNECTION_PROPERTIES = 14;

inline constexpr std::int32_t ZEQ_INVALID_HANDLE = -1;
inline constexpr std::int32_t ZEQ_INVALID_PROPERTY = -2;

std::int32_t ZEQ_connectioninfo_create(ZEQ_CONNECTIONINFO* info);
void ZEQ_connectioninfo_free(ZEQ_CONNECTIONINFO info);
std::int32_t ZEQ_connectioninfo_set_connection_stringsW(ZEQ_CONNECTIONINFO info, const wchar_t* server,
                                                        const wchar_t* instance, const wchar_t* database,
                                                        const wchar_t* user, const wchar_t* password);

// A DbmsKind; 0 for an instance that names none.
std::int32_t ZEQ_connectioninfo_get_connection_type(ZEQ_CONNECTIONINFO info, std::int32_t* kind);
std::int32_t ZEQ_connectioninfo_set_connection_type(ZEQ_CONNECTIONINFO info, std::int32_t kind);

// The length counts characters; `text` has room for one more.
std::int32_t ZEQ_connectioninfo_get_property_len(ZEQ_CONNECTIONINFO info, std::int32_t id,
                                                 std::int32_t* length);
std::int32_t ZEQ_connectioninfo_get_propertyW(ZEQ_CONNECTIONINFO info, std::int32_t id, wchar_t* text);
std::int32_t ZEQ_connectioninfo_set_propertyW(ZEQ_CONNECTIONINFO info, std::int32_t id, const wchar_t* text);

// Whether databases of that name can be opened from here.
bool ZEQ_rdbms_dc_driver_is_installed(const char* name);

}  // namespace qiro
