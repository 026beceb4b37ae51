// Relationship classes, joined tables, attachments.
#pragma once

#include "platform/geodatabase/table.h"

namespace qiro {

enum qiroRelCardinality : std::int32_t {
  qiroRelCardinalityOneToOne = 1,
  qiroRelCardinalityOneToMany = 2,
  qiroRelCardinalityManyToMany = 3,
};

struct IRelationshipClass : IUnknown {
  static constexpr GUID iid = "{E8205499-F2E9-4F7B-8098-07C9A033C4BC}"_guid;
  virtual HRESULT get_OriginClass(IObjectClass** origin) = 0;  // may be a joined table
  virtual HRESULT get_DestinationClass(IObjectClass** destination) = 0;
  virtual HRESULT get_OriginPrimaryKey(BSTR* field) = 0;
  virtual HRESULT get_OriginForeignKey(BSTR* field) = 0;  // a field of the destination class
  virtual HRESULT get_Cardinality(qiroRelCardinality* cardinality) = 0;
  virtual HRESULT get_ForwardPathLabel(BSTR* label) = 0;
  virtual HRESULT get_BackwardPathLabel(BSTR* label) = 0;
  virtual HRESULT get_IsAttachmentRelationship(VARIANT_BOOL* is) = 0;
};

struct IEnumRelationshipClass : IUnknown {
  static constexpr GUID iid = "{01F3894B-20FD-441E-811E-EDED26451870}"_guid;
  virtual HRESULT Next(IRelationshipClass** relationship) = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() = 0;
};

// Marks relationships from which a join can be built again.
struct IRebuildableRelationship : IUnknown {
  static constexpr GUID iid = "{AC9B5F9A-A7B6-48A6-B4CD-206DA812B2ED}"_guid;
};

// A relationship that is kept nowhere: it lives as long as its object, also across workspaces.
struct IRelationshipClassFactory : IUnknown {
  static constexpr GUID iid = "{8929A2A1-8BE0-416C-90A1-6B25D4553B98}"_guid;
  virtual HRESULT OpenRelationshipClass(const wchar_t* name, IObjectClass* origin, const wchar_t* originKey,
                                        IObjectClass* destination, const wchar_t* destinationKey,
                                        const wchar_t* forwardLabel, const wchar_t* backwardLabel,
                                        qiroRelCardinality cardinality, IRelationshipClass** result) = 0;
};
inline constexpr CLSID CLSID_RelationshipClassFactory = "{2CACDABF-6488-4E37-AEA6-2A723E4F784B}"_guid;

// A join of two tables (joinedtable.h). The left-most table is reached by following the source.
struct IRelQueryTable : IUnknown {
  static constexpr GUID iid = "{E9075692-7072-11D3-A11E-0000F8775BF9}"_guid;
  virtual HRESULT get_SourceTable(ITable** source) = 0;
  virtual HRESULT get_DestinationTable(ITable** destination) = 0;
  virtual HRESULT get_RelationshipClass(IRelationshipClass** relationship) = 0;
};
enum qiroJoinType : std::int32_t { qiroLeftOuterJoin = 0, qiroLeftInnerJoin = 1 };
struct IRelQueryTableInfo : IUnknown {
  static constexpr GUID iid = "{60E4702F-F622-4747-8872-5D3876D1816A}"_guid;
  virtual HRESULT get_JoinType(std::int32_t* type) = 0;
};

struct IAttachment : IUnknown {
  static constexpr GUID iid = "{BDC4E430-4BB7-4828-A804-F12548945036}"_guid;
  virtual HRESULT get_AttachmentID(std::int32_t* id) = 0;
  virtual HRESULT get_ParentID(std::int32_t* id) = 0;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_ContentType(BSTR* type) = 0;
  virtual HRESULT get_Data(VARIANT* bytes) = 0;  // an array of VT_UI1; VT_NULL when not loaded
};
struct IAttachmentEdit : IUnknown {
  static constexpr GUID iid = "{40D40E9A-EA41-46DA-8DBD-3488AC07BAA9}"_guid;
  virtual HRESULT put_ParentID(std::int32_t id) = 0;
  virtual HRESULT put_Name(const wchar_t* name) = 0;
  virtual HRESULT put_ContentType(const wchar_t* type) = 0;
  virtual HRESULT put_Data(const VARIANT& bytes) = 0;
};
// IAttachment, IAttachmentEdit
inline constexpr CLSID CLSID_Attachment = "{F11A095E-CE0E-4D2B-B682-5885E694DDF9}"_guid;

struct IEnumAttachment : IUnknown {
  static constexpr GUID iid = "{07335017-739C-4A52-8619-C7ED414A6D99}"_guid;
  virtual HRESULT Next(IAttachment** attachment) = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() = 0;
};
struct IAttachmentManager : IUnknown {
  static constexpr GUID iid = "{7B9151CB-4DC9-4E05-99DD-0A87697F0013}"_guid;
  virtual HRESULT GetAttachmentsByParentIDs(IFIDSet* parents, VARIANT_BOOL withData,
                                            IEnumAttachment** attachments) = 0;
  virtual HRESULT AddAttachment(std::int32_t parent, IAttachment* attachment, std::int32_t* id) = 0;
  virtual HRESULT DeleteAttachment(std::int32_t id) = 0;
};
// Answered by tables of geodatabases.
struct ITableAttachments : IUnknown {
  static constexpr GUID iid = "{880DDA4A-20F6-4124-9E63-FE04CDA820AC}"_guid;
  virtual HRESULT get_HasAttachments(VARIANT_BOOL* has) = 0;
  virtual HRESULT get_AttachmentManager(IAttachmentManager** manager) = 0;
  virtual HRESULT AddAttachments() = 0;     // enables them
  virtual HRESULT DeleteAttachments() = 0;  // with all that are there
};

}  // namespace qiro
