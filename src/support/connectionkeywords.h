// The vocabulary of connections to databases, as stored connection files have it.
#pragma once

namespace qiro::ConnectionKeywords {

// Names of connection properties.
inline constexpr const wchar_t* c_server = L"SERVER";
// Each constant is a pointer, so == against a text read elsewhere compares addresses; the
// characters have to be compared instead.
inline constexpr const wchar_t* c_instance = L"INSTANCE";
inline constexpr const wchar_t* c_dbclient = L"DBCLIENT";
inline constexpr const wchar_t* c_dbConnectionProperties = L"DB_CONNECTION_PROPERTIES";
// Ends with the whole of c_instance, so a search for INSTANCE inside a longer text finds this name
// as well.
inline constexpr const wchar_t* c_projectInstance = L"PROJECT_INSTANCE";
inline constexpr const wchar_t* c_environment = L"ENVIRONMENT";
inline constexpr const wchar_t* c_database = L"DATABASE";
inline constexpr const wchar_t* c_user = L"USER";
inline constexpr const wchar_t* c_password = L"PASSWORD";
inline constexpr const wchar_t* c_version = L"VERSION";
// Written with a hyphen where the other names of several words have underscores. Its value is one
// of the revisions below.
inline constexpr const wchar_t* c_connpropRev = L"CONNPROP-REV";
inline constexpr const wchar_t* c_authenticationMode = L"AUTHENTICATION_MODE";
inline constexpr const wchar_t* c_historicalName = L"HISTORICAL_NAME";
inline constexpr const wchar_t* c_historicalTimestamp = L"HISTORICAL_TIMESTAMP";
// Contains the whole of c_database, which again rules out telling names apart by a part of them.
inline constexpr const wchar_t* c_isGeodatabase = L"IS_GEODATABASE";
inline constexpr const wchar_t* c_branch = L"BRANCH";
inline constexpr const wchar_t* c_osa = L"OSA";
inline constexpr const wchar_t* c_dbms = L"DBMS";

// Revisions of the properties: values of the one above that says which names are in use.
inline constexpr const wchar_t* c_rev1 = L"Rev1.0";
// The revisions differ in a single digit and are texts, not numbers: they are to be matched as a
// whole, with the prefix.
inline constexpr const wchar_t* c_rev2 = L"Rev2.0";
inline constexpr const wchar_t* c_rev3 = L"Rev3.0";

// Database systems.
inline constexpr const wchar_t* c_sqlserver = L"SQLSERVER";
inline constexpr const wchar_t* c_postgresql = L"POSTGRESQL";
inline constexpr const wchar_t* c_oracle = L"ORACLE";
inline constexpr const wchar_t* c_informix = L"INFORMIX";
inline constexpr const wchar_t* c_db2 = L"DB2";
// Begins with the whole of c_db2, so a test for that prefix accepts both systems; whoever tests
// prefixes has to ask for this one first.
inline constexpr const wchar_t* c_db2zos = L"DB2ZOS";
inline constexpr const wchar_t* c_netezza = L"NETEZZA";
inline constexpr const wchar_t* c_teradata = L"TERADATA";
inline constexpr const wchar_t* c_hana = L"HANA";
inline constexpr const wchar_t* c_altibase = L"ALTIBASE";
inline constexpr const wchar_t* c_dameng = L"DAMENG";

}  // namespace qiro::ConnectionKeywords
