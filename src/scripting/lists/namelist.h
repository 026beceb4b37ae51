// What the listings of all kinds share: names that match, and words that scripts choose types with.
#pragma once

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/gp/utilities.h"
#include "qiro/scripting/gpscriptbase.h"
#include "qiro/scripting/listing.h"

namespace qiro {

class NameList {
 public:
  NameList(const Listing& wanted, StringArray& names) : wanted_(wanted), names_(names) {}
  bool matches(const String& name) const {
    return utilities_->MatchesWildCard(wanted_.wildCard, name) != S_FALSE;
  }
  void add(const String& name) {
    if (matches(name)) names_.Add(name);
  }
  void addPath(const String& path) { names_.Add(path); }
  const Listing& wanted() const { return wanted_; }
  IGPUtilities& utilities() const { return *utilities_; }

 private:
  const Listing& wanted_;
  StringArray& names_;
  ComPtr<IGPUtilities> utilities_ = create<IGPUtilities>(CLSID_GPUtilities);
};

template <class Meaning>
struct TypeWord {
  const wchar_t* text;
  Meaning meaning;
};

// The first word of the table that a keyword contains; `refusal` is thrown when there is none.
template <class Meaning, std::size_t kCount>
Meaning meaningOf(const TypeWord<Meaning> (&words)[kCount], const String& keyword, const wchar_t* refusal) {
  for (const auto& [text, meaning] : words)
    if (keyword.FindNoCase(std::wstring_view(text)) >= 0) return meaning;
  throw GpScriptBase::ChainError(E_FAIL, refusal);
}

void listFiles(NameList& list);
void listWorkspaces(NameList& list);

}  // namespace qiro
