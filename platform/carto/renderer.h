// How the features and cells of a layer are drawn: renderers, labels, legends. Nothing here draws;
// layers carry these objects along.
//
// A feature renderer answers any of the facets that follow it, each of which keeps names of fields.
#pragma once

#include "platform/carto/symbols.h"

namespace qiro {

struct IFeatureClass;
struct IFeatureLayer;
struct IFields;
struct ILayer;
struct IRaster;
struct IRowBuffer;
struct IUID;
struct IWorkspace;

struct IFeatureRenderer : IUnknown {
  static constexpr GUID iid = "{438BD1CB-DB45-4F2E-9D87-D762F159E366}"_guid;
};

// Facets with fields.
struct IUniqueValueFields : IUnknown {
  static constexpr GUID iid = "{FBF816C4-9058-4764-AF89-AAB859E53E50}"_guid;
  virtual HRESULT get_FieldCount(std::int32_t* count) = 0;
  virtual HRESULT get_Field(std::int32_t index, BSTR* name) = 0;
  virtual HRESULT put_Field(std::int32_t index, const wchar_t* name) = 0;
};
struct IClassBreaksFields : IUnknown {
  static constexpr GUID iid = "{D9BEF623-1D7D-4721-8634-5CCD693D9D88}"_guid;
  virtual HRESULT get_Field(BSTR* name) = 0;
  virtual HRESULT put_Field(const wchar_t* name) = 0;
  virtual HRESULT get_SecondField(BSTR* name) = 0;
  virtual HRESULT put_SecondField(const wchar_t* name) = 0;
};
struct ITwoFieldRenderer : IUnknown {
  static constexpr GUID iid = "{3D2C531D-95C1-417E-A78A-92F6BFADA037}"_guid;
  virtual HRESULT get_FirstField(BSTR* name) = 0;
  virtual HRESULT put_FirstField(const wchar_t* name) = 0;
  virtual HRESULT get_SecondField(BSTR* name) = 0;
  virtual HRESULT put_SecondField(const wchar_t* name) = 0;
};
struct IRotationField : IUnknown {
  static constexpr GUID iid = "{975F5285-B96B-4B86-AA21-1FEC0F631727}"_guid;
  virtual HRESULT get_Field(BSTR* name) = 0;
  virtual HRESULT put_Field(const wchar_t* name) = 0;
};
struct ISizeField : IUnknown {
  static constexpr GUID iid = "{E72883BE-FBC4-4275-BBD9-3E4DD189D6FC}"_guid;
  virtual HRESULT get_Field(BSTR* name) = 0;
  virtual HRESULT put_Field(const wchar_t* name) = 0;
};
struct INormalizationField : IUnknown {
  static constexpr GUID iid = "{F602CE1F-D707-4B7D-9E04-1B06833C267F}"_guid;
  virtual HRESULT get_NormalizationField(BSTR* name) = 0;
  virtual HRESULT put_NormalizationField(const wchar_t* name) = 0;
  virtual HRESULT get_NormalizationTotal(double* total) = 0;
};
struct IExpressionRenderer : IUnknown {
  static constexpr GUID iid = "{417C5D7B-61BF-48A0-9FEF-F0119F84882D}"_guid;
  virtual HRESULT get_Expression(BSTR* expression) = 0;
  virtual HRESULT put_Expression(const wchar_t* expression) = 0;
};

// Facets that hold other renderers, or a layer.
struct ILayerHoldingRenderer : IUnknown {
  static constexpr GUID iid = "{B429EEF8-E40E-4BEB-A796-917688807E5D}"_guid;
  virtual HRESULT get_Layer(ILayer** layer) = 0;
  virtual HRESULT putref_Layer(IFeatureLayer* layer) = 0;
};
struct IRendererList : IUnknown {
  static constexpr GUID iid = "{9B4CF505-8CF0-49E6-AAFB-12136254CBC1}"_guid;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT get_Element(std::int32_t index, IUnknown** element) = 0;
  virtual HRESULT putref_Element(std::int32_t index, IUnknown* element) = 0;
};
struct IPairedRenderer : IUnknown {
  static constexpr GUID iid = "{81E5614F-CBDF-493E-938B-5D89ECDD4025}"_guid;
  virtual HRESULT get_First(IFeatureRenderer** renderer) = 0;
  virtual HRESULT putref_First(IFeatureRenderer* renderer) = 0;
  virtual HRESULT get_Second(IFeatureRenderer** renderer) = 0;
  virtual HRESULT putref_Second(IFeatureRenderer* renderer) = 0;
};
// Brings a renderer up to date with the fields of other data.
struct IRendererUpdate : IUnknown {
  static constexpr GUID iid = "{717A5E75-6B34-4408-8E6F-3A8F93B14E26}"_guid;
  virtual HRESULT Update(IFeatureRenderer* renderer, std::int32_t fieldCount, IFields* fields,
                         IWorkspace* workspace) = 0;
};
inline constexpr CLSID CLSID_RendererUpdateExtension = "{53052C00-6463-464F-B2B4-6DCECD874FF8}"_guid;

// What the renderers of features say. Symbols go in and come out as copies.
struct ISimpleRenderer : IUnknown {
  static constexpr GUID iid = "{3EA6BDB5-9DDE-487D-B94F-AD55D4AE49E9}"_guid;
  virtual HRESULT get_Symbol(ISymbol** symbol) = 0;
  virtual HRESULT get_Label(BSTR* label) = 0;
  virtual HRESULT get_Description(BSTR* description) = 0;
  virtual HRESULT put_Symbol(ISymbol* symbol) = 0;
  virtual HRESULT put_Label(const wchar_t* label) = 0;
  virtual HRESULT put_Description(const wchar_t* description) = 0;
};
struct IUniqueValueRenderer : IUnknown {
  static constexpr GUID iid = "{B4DAD877-9EC5-415B-A095-AF23CB923AE2}"_guid;
  virtual HRESULT get_FieldCount(std::int32_t* count) = 0;
  virtual HRESULT get_Field(std::int32_t index, BSTR* name) = 0;
  virtual HRESULT get_ValueCount(std::int32_t* count) = 0;
  virtual HRESULT get_Value(std::int32_t index, BSTR* value) = 0;
  virtual HRESULT get_Label(const wchar_t* value, BSTR* label) = 0;
  virtual HRESULT get_Description(const wchar_t* value, BSTR* description) = 0;
  virtual HRESULT get_Symbol(const wchar_t* value, ISymbol** symbol) = 0;
  virtual HRESULT get_DefaultSymbol(ISymbol** symbol) = 0;
  virtual HRESULT get_DefaultLabel(BSTR* label) = 0;
  // With either of them set, the renderer does not suit other data.
  virtual HRESULT get_UsesStyle(VARIANT_BOOL* uses) = 0;
  virtual HRESULT get_LookupStyle(BSTR* style) = 0;
  // A value that the renderer has already gets the new label and symbol.
  virtual HRESULT AddValue(const wchar_t* value, const wchar_t* label, ISymbol* symbol) = 0;
  virtual HRESULT put_Description(const wchar_t* value, const wchar_t* description) = 0;
  virtual HRESULT put_DefaultSymbol(ISymbol* symbol) = 0;
  virtual HRESULT put_DefaultLabel(const wchar_t* label) = 0;
};
struct IClassBreaksRenderer : IUnknown {
  static constexpr GUID iid = "{98D61C0D-86AB-4A04-A53E-CE344BB978CD}"_guid;
  virtual HRESULT get_Field(BSTR* name) = 0;
  virtual HRESULT get_MinimumBreak(double* value) = 0;
  virtual HRESULT get_BreakCount(std::int32_t* count) = 0;
  virtual HRESULT get_Break(std::int32_t index, double* value) = 0;
  virtual HRESULT get_Label(std::int32_t index, BSTR* label) = 0;
  virtual HRESULT get_Description(std::int32_t index, BSTR* description) = 0;
  virtual HRESULT get_Symbol(std::int32_t index, ISymbol** symbol) = 0;
  virtual HRESULT get_BackgroundSymbol(IFillSymbol** symbol) = 0;  // may be null
  virtual HRESULT put_MinimumBreak(double value) = 0;
  virtual HRESULT put_BreakCount(std::int32_t count) = 0;
  virtual HRESULT put_Break(std::int32_t index, double value) = 0;  // the upper end of the class
  virtual HRESULT put_Label(std::int32_t index, const wchar_t* label) = 0;
  virtual HRESULT put_Description(std::int32_t index, const wchar_t* description) = 0;
  virtual HRESULT put_Symbol(std::int32_t index, ISymbol* symbol) = 0;
  virtual HRESULT put_BackgroundSymbol(IFillSymbol* symbol) = 0;
  virtual HRESULT putref_Method(IUID* method) = 0;  // see IClassificationMethod
};
// Which class a row is drawn with: its number in the order of the renderer's values or breaks; -1 for the
// symbol of all others. Values of several fields stand in one text with ", " between them.
struct IFeatureClassifier : IUnknown {
  static constexpr GUID iid = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B534}"_guid;
  virtual HRESULT ClassOf(IRowBuffer* row, std::int32_t* index) = 0;
};
// Each answers IFeatureRenderer, IFeatureClassifier, IClone, IPersistStream and IXMLSerialize. The first
// draws all features alike; the second also answers IUniqueValueFields; the third IClassBreaksFields,
// IClassificationMethod and INormalizationField.
inline constexpr CLSID CLSID_SimpleRenderer = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B521}"_guid;
inline constexpr CLSID CLSID_UniqueValueRenderer = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B522}"_guid;
inline constexpr CLSID CLSID_ClassBreaksRenderer = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B523}"_guid;
// Both for features and for cells.
struct IClassificationMethod : IUnknown {
  static constexpr GUID iid = "{45516041-5403-4CFD-BA4F-F81FCA40D827}"_guid;
  virtual HRESULT get_Method(IUID** method) = 0;  // one of the ids below; may be null
};
inline constexpr CLSID CLSID_Quantile = "{62144BE9-E05E-11D1-AAAE-00C04FA334B3}"_guid;
inline constexpr CLSID CLSID_NaturalBreaks = "{62144BEA-E05E-11D1-AAAE-00C04FA334B3}"_guid;
inline constexpr CLSID CLSID_NaturalBreaksOld = "{62144BE8-E05E-11D1-AAAE-00C04FA334B3}"_guid;
inline constexpr CLSID CLSID_GeometricalInterval = "{C79EB120-E98E-4AF9-903D-70273E0C140E}"_guid;
inline constexpr CLSID CLSID_StandardDeviation = "{DC6D8015-49C2-11D2-AAFF-00C04FA334B3}"_guid;
inline constexpr CLSID CLSID_EqualInterval = "{62144BE1-E05E-11D1-AAAE-00C04FA334B3}"_guid;

// Renderers of rasters. An order is kept: the raster, the settings, then Update.
struct IRasterRenderer : IUnknown {
  static constexpr GUID iid = "{6F5322D1-3790-11D2-8D26-0000F8780535}"_guid;
  virtual HRESULT CanRender(IRaster* raster, VARIANT_BOOL* can) = 0;
  virtual HRESULT putref_Raster(IRaster* raster) = 0;
  virtual HRESULT Update() = 0;
};
// The raster as its renderer shows it: red, green, blue and opacity as four bands of bytes. It is a raster
// like any other, so a program saves it as a picture:
//
//   query<IRasterPicture>(renderer)->get_Picture(picture.out());
//   query<IRasterSaveAs>(picture)->SaveAs(L"heights.png", folder, L"PNG", nullptr, saved.out());
struct IRasterPicture : IUnknown {
  static constexpr GUID iid = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B510}"_guid;
  virtual HRESULT get_Picture(IRaster** picture) = 0;
};
struct IRasterClassifiedRenderer : IUnknown {
  static constexpr GUID iid = "{2766B4BD-1B1F-4F62-B5D0-47A168B18651}"_guid;
  virtual HRESULT get_ClassField(BSTR* name) = 0;
  virtual HRESULT get_ClassCount(std::int32_t* count) = 0;
  virtual HRESULT put_ClassCount(std::int32_t count) = 0;
  virtual HRESULT get_Break(std::int32_t index, double* value) = 0;  // 0: the minimum
  virtual HRESULT get_Label(std::int32_t index, BSTR* label) = 0;
  virtual HRESULT get_Description(std::int32_t index, BSTR* description) = 0;
  virtual HRESULT get_Symbol(std::int32_t index, ISymbol** symbol) = 0;
  virtual HRESULT put_Symbol(std::int32_t index, ISymbol* symbol) = 0;
};
struct IRasterClassify : IUnknown {
  static constexpr GUID iid = "{75F3C010-7A8C-11D3-9C4F-00C04F5AA6ED}"_guid;
  virtual HRESULT put_ClassificationMethod(IUID* method) = 0;
  virtual HRESULT put_ColorRampName(const wchar_t* name) = 0;
};
struct IRasterUniqueValueRenderer : IUnknown {
  static constexpr GUID iid = "{A0D46156-29A4-4076-AF3B-03B686147AF7}"_guid;
  virtual HRESULT get_Field(BSTR* name) = 0;
  virtual HRESULT put_Field(const wchar_t* name) = 0;
  virtual HRESULT get_HeadingCount(std::int32_t* count) = 0;
  virtual HRESULT get_ClassCount(std::int32_t heading, std::int32_t* count) = 0;
  virtual HRESULT get_ValueCount(std::int32_t heading, std::int32_t index, std::int32_t* count) = 0;
  virtual HRESULT get_Value(std::int32_t heading, std::int32_t index, std::int32_t value, VARIANT* cell) = 0;
  virtual HRESULT get_Label(std::int32_t heading, std::int32_t index, BSTR* label) = 0;
  virtual HRESULT get_Description(std::int32_t heading, std::int32_t index, BSTR* description) = 0;
  virtual HRESULT get_Symbol(std::int32_t heading, std::int32_t index, ISymbol** symbol) = 0;
  virtual HRESULT put_Symbol(std::int32_t heading, std::int32_t index, ISymbol* symbol) = 0;
  virtual HRESULT get_DefaultSymbol(ISymbol** symbol) = 0;
  virtual HRESULT get_DefaultLabel(BSTR* label) = 0;
  virtual HRESULT put_ColorRampName(const wchar_t* name) = 0;
  virtual HRESULT get_UsesColormap(VARIANT_BOOL* uses) = 0;  // it does not suit other data then
};
enum qiroRasterStretchTypesEnum : std::int32_t {
  qiroRasterStretchNone = 0,                // the cells are the numbers of their colours
  qiroRasterStretchStandardDeviations = 3,  // two of them to either side of the mean
  qiroRasterStretchHistogramEqualize = 4,   // as many cells for each colour
  qiroRasterStretchMinimumMaximum = 5,
  qiroRasterStretchPercentClip = 6,  // without the lowest and the highest hundredth of the cells
};
struct IRasterStretchedRenderer : IUnknown {
  static constexpr GUID iid = "{A301A3B1-74D7-11D2-9F29-00C04F8ED1D7}"_guid;
  virtual HRESULT put_ColorRamp(IColorRamp* ramp) = 0;
  virtual HRESULT put_ColorRampName(const wchar_t* name) = 0;
};
struct IRasterStretch : IUnknown {
  static constexpr GUID iid = "{48BB9988-8250-11D3-ABA2-0008C73FCA1C}"_guid;
  virtual HRESULT put_StretchType(qiroRasterStretchTypesEnum type) = 0;
  virtual HRESULT put_Invert(VARIANT_BOOL invert) = 0;
};
struct IRasterColorCount : IUnknown {
  static constexpr GUID iid = "{0F3E50D0-3194-11D4-A66C-0008C7DF8989}"_guid;
  virtual HRESULT get_NumberOfColors(std::int32_t* count) = 0;
  virtual HRESULT put_NumberOfColors(std::int32_t count) = 0;
};
inline constexpr CLSID CLSID_RasterClassifiedRenderer = "{CE8B2F44-A027-11D2-AAE7-00C04FA33416}"_guid;
inline constexpr CLSID CLSID_RasterUniqueValueRenderer = "{0842B595-4F2F-11D2-9F43-00C04F8ECE3D}"_guid;
inline constexpr CLSID CLSID_RasterStretchedRenderer = "{A301A3B2-74D7-11D2-9F29-00C04F8ED1D7}"_guid;

// Drawing that a layer, or the object inside it, keeps apart.
struct IRendererHolder : IUnknown {
  static constexpr GUID iid = "{56DCB994-983D-45CD-93A3-EBFA9CF727F9}"_guid;
  virtual HRESULT get_Renderer(IUnknown** renderer) = 0;
  virtual HRESULT putref_Renderer(IUnknown* renderer) = 0;
};
struct IInnerObjectLayer : IUnknown {
  static constexpr GUID iid = "{3D6A9019-3A7A-4169-A20D-113880BDD48C}"_guid;
  virtual HRESULT get_InnerObject(IUnknown** object) = 0;  // answers the two below
};
struct IInnerObjectSettings : IUnknown {
  static constexpr GUID iid = "{3AFFC151-86C2-4E6D-B81A-09D2B39D3874}"_guid;
  virtual HRESULT get_Text(BSTR* text) = 0;
  virtual HRESULT put_Text(const wchar_t* text) = 0;
  virtual HRESULT get_Setting(std::int32_t* setting) = 0;
  virtual HRESULT put_Setting(std::int32_t setting) = 0;
};
struct ICompanionHolder : IUnknown {
  static constexpr GUID iid = "{9D69A618-CDD1-46B8-94CC-2D54BDC855A5}"_guid;
  virtual HRESULT get_Companion(IUnknown** companion) = 0;
  virtual HRESULT putref_Companion(IUnknown* companion) = 0;
};

// Labels and legends.
struct ILabelField : IUnknown {
  static constexpr GUID iid = "{3A9567A0-8FFA-4910-BF5F-4216D55EF9B2}"_guid;
  virtual HRESULT get_LabelField(BSTR* name) = 0;
  virtual HRESULT put_LabelField(const wchar_t* name) = 0;
};
struct ILabelClass : IUnknown {
  static constexpr GUID iid = "{F0E61FFA-B0CF-4DA5-82C5-9925A98D5779}"_guid;
  virtual HRESULT get_WhereClause(BSTR* clause) = 0;
  virtual HRESULT put_WhereClause(const wchar_t* clause) = 0;
};
struct ILabelExpression : IUnknown {
  static constexpr GUID iid = "{DBD5F9F0-01E8-42C2-81C2-2A1175585127}"_guid;
  virtual HRESULT get_Expression(BSTR* expression) = 0;  // names of fields in brackets
  virtual HRESULT put_Expression(const wchar_t* expression) = 0;
};
// What a label class writes beside a row: its expression with the row's values.
struct ILabelText : IUnknown {
  static constexpr GUID iid = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B530}"_guid;
  virtual HRESULT TextOf(IRowBuffer* row, BSTR* text) = 0;
};
// ILabelClass, ILabelExpression, ILabelText, IClone, IPersistStream, IXMLSerialize. An expression puts fields
// in brackets and texts in double quotes together with "&": [NAME] & " (" & [POP] & ")".
inline constexpr CLSID CLSID_LabelClass = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B531}"_guid;
struct ILabelClassCollection : IUnknown {
  static constexpr GUID iid = "{310164AE-9992-4C5A-B292-ED8893FEE087}"_guid;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT get_LabelClass(std::int32_t index, ILabelClass** labelClass) = 0;
};
struct ILabelClassCollectionEdit : IUnknown {
  static constexpr GUID iid = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B532}"_guid;
  virtual HRESULT AddLabelClass(ILabelClass* labelClass) = 0;
  virtual HRESULT RemoveLabelClasses() = 0;
};
struct ILegendGroup : IUnknown {
  static constexpr GUID iid = "{CF482DA2-64F5-4662-AD1E-C65B04741620}"_guid;
  virtual HRESULT get_Visible(std::int32_t* visible) = 0;
  virtual HRESULT put_Visible(std::int32_t visible) = 0;
  virtual HRESULT get_Editable(std::int32_t* editable) = 0;
  virtual HRESULT put_Editable(std::int32_t editable) = 0;
  virtual HRESULT get_Heading(BSTR* heading) = 0;
  virtual HRESULT put_Heading(const wchar_t* heading) = 0;
};
// ILegendGroup, IClone, IPersistStream, IXMLSerialize
inline constexpr CLSID CLSID_LegendGroup = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B533}"_guid;
struct ILegendInfo : IUnknown {
  static constexpr GUID iid = "{A713194C-E228-4462-9600-D237BB8ED476}"_guid;
  virtual HRESULT get_LegendGroupCount(std::int32_t* count) = 0;
  virtual HRESULT get_LegendGroup(std::int32_t index, ILegendGroup** group) = 0;
};

// The drawing of a layer without its data, as services pass it on. It may answer ILayerEffects.
struct ILayerDrawingDescription : IUnknown {
  static constexpr GUID iid = "{159090D6-7861-4E32-B03A-6EF7798929FC}"_guid;
  virtual HRESULT get_Renderer(IUnknown** renderer) = 0;  // of features or of rasters
  virtual HRESULT putref_Renderer(IUnknown* renderer) = 0;
};
struct IGPLayerDescription : IUnknown {
  static constexpr GUID iid = "{8470E68A-14A4-4AD4-8833-C38E5729E784}"_guid;
  virtual HRESULT get_DrawingDescription(ILayerDrawingDescription** description) = 0;  // may be null
  virtual HRESULT putref_DrawingDescription(ILayerDrawingDescription* description) = 0;
  virtual HRESULT get_Renderer(IUnknown** renderer) = 0;
  virtual HRESULT putref_Renderer(IUnknown* renderer) = 0;
};
struct ILayerDrawingConverter : IUnknown {
  static constexpr GUID iid = "{70BF7EE2-DCF3-4DE9-B643-7406424404C9}"_guid;
  virtual HRESULT Convert(ILayer* layer, ILayerDrawingDescription** description) = 0;  // null when it cannot
};
// ILayerDrawingDescription, ILayerEffects, IClone, IPersistStream, IXMLSerialize
inline constexpr CLSID CLSID_LayerDrawingDescription = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B524}"_guid;
inline constexpr CLSID CLSID_LayerDrawingDescriptionConverter = "{71D90315-F84B-41BB-AD67-DA2E905549B6}"_guid;

}  // namespace qiro
