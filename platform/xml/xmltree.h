// The tree of a document that several objects hold on to. Elements that are taken out of it stay
// in memory until the tree goes, so that nobody holds a dead one.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/text/string.h"
#include "platform/xml/document.h"

struct _xmlNode;

namespace qiro {

class XmlTree {
 public:
  explicit XmlTree(XmlDocument document) : document_(std::move(document)) {}
  ~XmlTree();
  XmlTree(const XmlTree&) = delete;
  XmlTree& operator=(const XmlTree&) = delete;

  _xmlDoc* document() const { return document_.get(); }
  _xmlNode* root() const;

  // The element at a path of names below the root; null when there is none.
  _xmlNode* find(std::wstring_view path) const;
  // The same, made when it is missing; null when a part of the path cannot be an element's name.
  _xmlNode* findOrAdd(std::wstring_view path);
  _xmlNode* add(_xmlNode* parent, std::wstring_view name, int index = -1);
  void setText(_xmlNode* element, std::wstring_view text);
  void remove(_xmlNode* node);

  // The paths of all elements that hold no others, each once, in order.
  std::vector<std::wstring> leaves() const;
  static String textOf(_xmlNode* element);
  static std::wstring nameOf(const _xmlNode* element);

 private:
  XmlDocument document_;
  std::vector<_xmlNode*> removed_;
};

}  // namespace qiro
