/*
 * Finds, adds, changes and removes elements of an XML document by paths such as "a/b", which start
 * below the root and match names without regard to case. Lookups walk the path one name at a time
 * and take the first child that fits. Removed nodes are only unlinked and stay in removed_ until
 * the tree is destroyed, so pointers to them remain valid until then.
 */
#include "platform/xml/xmltree.h"

#include <libxml/tree.h>

#include <algorithm>

#include "platform/os/files.h"
#include "platform/xml/xmlletters.h"

namespace qiro {
namespace {

xmlNode* childNamed(xmlNode* parent, std::wstring_view name) {
  for (xmlNode* child = xmlFirstElementChild(parent); child; child = xmlNextElementSibling(child)) {
    if (equalNoCase(XmlTree::nameOf(child), name)) return child;
  }
  return nullptr;
}

// Takes the first name off a path.
std::wstring_view takeName(std::wstring_view& path) {
  // "a/b" gives "a" and leaves "b"; a last name without a slash leaves an empty path, which ends
  // the callers' loops.
  const std::size_t end = std::min(path.find(L'/'), path.size());
  const std::wstring_view name = path.substr(0, end);
  path.remove_prefix(std::min(end + 1, path.size()));
  return name;
}

void addLeaves(xmlNode* element, const std::wstring& path, std::vector<std::wstring>& leaves) {
  for (xmlNode* child = xmlFirstElementChild(element); child; child = xmlNextElementSibling(child)) {
    const std::wstring name = path + XmlTree::nameOf(child);
    if (xmlFirstElementChild(child)) {
      addLeaves(child, name + L"/", leaves);
    } else if (std::none_of(leaves.begin(), leaves.end(),
                            [&](const std::wstring& known) { return equalNoCase(known, name); })) {
      leaves.push_back(name);
    }
  }
}

}  // namespace

// The nodes are no longer part of the document, so nothing else frees them. This runs before the
// members are destroyed, while the document that the nodes point to still exists.
XmlTree::~XmlTree() {
  for (xmlNode* const node : removed_) xmlFreeNode(node);
}

xmlNode* XmlTree::root() const { return xmlDocGetRootElement(document_.get()); }

xmlNode* XmlTree::find(std::wstring_view path) const {
  xmlNode* element = path.empty() ? nullptr : root();
  while (element && !path.empty()) element = childNamed(element, takeName(path));
  return element;
}

xmlNode* XmlTree::findOrAdd(std::wstring_view path) {
  // The whole path is checked first, so that a wrong one leaves no half of itself behind.
  for (std::wstring_view rest = path; !rest.empty();) {
    // An empty name is not valid either, so "a//b" is refused.
    if (xmlValidateNCName(BAD_CAST toUtf8(takeName(rest)).c_str(), 0) != 0) return nullptr;
  }
  xmlNode* element = path.empty() ? nullptr : root();
  while (element && !path.empty()) {
    const std::wstring_view name = takeName(path);
    xmlNode* const child = childNamed(element, name);
    element = child ? child : add(element, name);
  }
  return element;
}

xmlNode* XmlTree::add(xmlNode* parent, std::wstring_view name, int index) {
  const std::string text = toUtf8(name);
  if (!parent || xmlValidateNCName(BAD_CAST text.c_str(), 0) != 0) return nullptr;
  xmlNode* const element = xmlNewDocNode(document_.get(), nullptr, BAD_CAST text.c_str(), nullptr);
  // Counts elements only, not the text between them. With children A and B, index 1 inserts before
  // B; a negative index or one past the end appends.
  xmlNode* next = index < 0 ? nullptr : xmlFirstElementChild(parent);
  for (int i = 0; next && i < index; ++i) next = xmlNextElementSibling(next);
  return next ? xmlAddPrevSibling(next, element) : xmlAddChild(parent, element);
}

void XmlTree::setText(xmlNode* element, std::wstring_view text) {
  while (element->children) remove(element->children);
  // Control characters cannot stand in a document.
  std::wstring safe(text);
  std::ranges::replace_if(safe, isForbiddenInXml, L'\xFFFD');
  xmlAddChild(element, xmlNewDocText(document_.get(), BAD_CAST toUtf8(safe).c_str()));
}

void XmlTree::remove(xmlNode* node) {
  // Each node may come here only once, since the destructor frees every entry.
  removed_.push_back(node);
  xmlUnlinkNode(node);
}

std::vector<std::wstring> XmlTree::leaves() const {
  std::vector<std::wstring> paths;
  addLeaves(root(), L"", paths);
  return paths;
}

String XmlTree::textOf(xmlNode* element) {
  xmlChar* const text = xmlNodeGetContent(element);
  const String result = text ? String(fromUtf8(reinterpret_cast<const char*>(text))) : String();
  xmlFree(text);
  return result;
}

std::wstring XmlTree::nameOf(const xmlNode* element) {
  return fromUtf8(reinterpret_cast<const char*>(element->name));
}

}  // namespace qiro
