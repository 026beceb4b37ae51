// Connections to servers as texts and back: "SERVER=db.example.org;DATABASE=city;USER=anna".
//
// Connection files hold the same, a line for each property. A password is written as ENCRYPTED_PASSWORD,
// which only the user who wrote it can read; a text from elsewhere may also say PASSWORD.
#pragma once

#include <string>

#include "platform/com/comptr.h"
#include "platform/com/propertyset.h"

namespace qiro {

std::wstring connectionText(IPropertySet& connection, wchar_t separator = L';');
ComPtr<IPropertySet> connectionOf(std::wstring_view text);  // null for a text that is none

// A property as a text without blanks around it; empty when there is none.
std::wstring connectionPart(IPropertySet& connection, const wchar_t* name);
// What leads to the server, and as whom: a password is encrypted for this use. Who copies a stored one into
// another connection has nothing.
std::string connectionPlace(IPropertySet& connection);
// The password in the clear. Throws for one that this user cannot read.
std::wstring connectionPassword(IPropertySet& connection);

// A copy to keep or hand out: its password is encrypted.
ComPtr<IPropertySet> sealedConnection(IPropertySet& connection);
// A copy for others: without a password, so that the login of whoever reads it counts.
ComPtr<IPropertySet> connectionForOthers(IPropertySet& connection);

// Whether both lead to the same data as the same user, whatever their passwords are.
bool isSameConnection(IPropertySet& a, IPropertySet& b);

}  // namespace qiro
