/*
 * Makes the renderer of a copied layer fit the copied data. The drawing of the source is cloned
 * into the copy, then the fields it names are brought to their new names, and a layer held by a
 * renderer is packed along with it. Renderers may contain others, so the work repeats for each
 * inner one. The drawing has to be taken over before the names are fixed, since it replaces the
 * renderer. Names should be fixed once only: if A becomes B and B becomes C, a second pass would
 * turn the former A into C.
 */
#include "platform/carto/layerkinds.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/runningtracker.h"
#include "platform/text/bstring.h"
#include "qiro/support/texthelpers.h"
#include "src/consolidation/maps/fieldfixes.h"
#include "src/consolidation/maps/layercopy.h"

namespace qiro::consolidation {
namespace {

// Brings one field that an object names to its new name.
template <class Get, class Put>
void fix(const FieldFinder& find, Get get, Put put) {
  // A field that cannot be read, is not set or is unknown to the finder is left alone, and nothing
  // is written if the name stays the same.
  BString name;
  if (FAILED(get(name.out())) || name.IsEmpty()) return;
  const auto now = find(name.c_str());
  if (now && !(now->whole() == name.c_str())) check(put(now->whole()));
}
template <class Facet>
void fix(const FieldFinder& find, Facet& facet, HRESULT (Facet::*get)(BSTR*),
         HRESULT (Facet::*put)(const wchar_t*)) {
  fix(
      find, [&](BSTR* name) { return (facet.*get)(name); },
      [&](const wchar_t* name) { return (facet.*put)(name); });
}

// The layer's data comes along. One that a package of schemas refuses on the map is welcome here: the
// renderer is nothing without it.
void packHeldLayer(PackageRun& run, ILayerHoldingRenderer& renderer, IMap* map) {
  ComPtr<ILayer> held;
  if (FAILED(renderer.get_Layer(held.out())) || !held) return;
  const ClonedLayer clone = cloneLayer(run, held, map);
  if (!clone.layer) return;
  const bool schemaOnly = run.options.schemaOnly;
  // Rows are let in just for a held layer that schemas refuse: with schemaOnly set, such a layer
  // is packed with the option off, any other with it on. The option belongs to the whole run, so
  // it is put back on both ways out, or later layers would come with their rows.
  run.options.schemaOnly = schemaOnly && !isRefusedInSchemas(clone.layer.get());
  try {
    packLayer(run, held, clone.layer, map);
  } catch (...) {
    run.options.schemaOnly = schemaOnly;
    throw;
  }
  run.options.schemaOnly = schemaOnly;
  if (const auto features = query<IFeatureLayer>(clone.layer)) check(renderer.putref_Layer(features.get()));
}

}  // namespace

void fixFields(IFeatureRenderer* renderer, const FieldFinder& find) {
  // Class breaks have it as their second field, too. Its new name may be the old one of another field.
  BString normalization;
  // Read before any field is changed, and written at the very end. An object without this facet
  // leaves the name empty.
  const auto part = query<INormalizationField>(renderer);
  if (part) part->get_NormalizationField(normalization.out());
  if (const auto values = query<IUniqueValueFields>(renderer)) {
    std::int32_t count = 0;
    check(values->get_FieldCount(&count));
    for (std::int32_t i = 0; i < count; ++i)
      fix(
          find, [&](BSTR* name) { return values->get_Field(i, name); },
          [&](const wchar_t* name) { return values->put_Field(i, name); });
  }
  if (const auto breaks = query<IClassBreaksFields>(renderer)) {
    fix(find, *breaks, &IClassBreaksFields::get_Field, &IClassBreaksFields::put_Field);
    fix(find, *breaks, &IClassBreaksFields::get_SecondField, &IClassBreaksFields::put_SecondField);
  }
  if (const auto two = query<ITwoFieldRenderer>(renderer)) {
    fix(find, *two, &ITwoFieldRenderer::get_FirstField, &ITwoFieldRenderer::put_FirstField);
    fix(find, *two, &ITwoFieldRenderer::get_SecondField, &ITwoFieldRenderer::put_SecondField);
  }
  if (const auto rotation = query<IRotationField>(renderer))
    fix(find, *rotation, &IRotationField::get_Field, &IRotationField::put_Field);
  if (const auto size = query<ISizeField>(renderer))
    fix(find, *size, &ISizeField::get_Field, &ISizeField::put_Field);
  // Works with the name from the start. Suppose A becomes B and B becomes C: the second field of
  // class breaks has just been set to B, and reading the normalization now could give that B and
  // wrongly bring it to C. An empty name ends the step before the facet is used, so it may be
  // null.
  fix(
      find, [&](BSTR* name) { return answerText(normalization.view(), name); },
      [&](const wchar_t* name) { return part->put_NormalizationField(name); });
}

// Own fields come first, then a held layer, then the update with the new fields, and inner
// renderers last, each by the same steps with the same finder. A null renderer ends the descent,
// which lets a pair have an empty side. Without fields the update gets a count of zero.
void fixRenderer(PackageRun& run, IFeatureRenderer* renderer, const FieldFinder& find, IFields* fields,
                 IWorkspace* source, IMap* map) {
  RunningTracker::goOn();
  if (!renderer) return;
  fixFields(renderer, find);
  if (const auto holder = query<ILayerHoldingRenderer>(renderer)) packHeldLayer(run, *holder, map);
  std::int32_t count = 0;
  if (fields) check(fields->get_FieldCount(&count));
  if (const auto extension = create<IRendererUpdate>(CLSID_RendererUpdateExtension))
    extension->Update(renderer, count, fields, source);

  const auto inner = [&](IFeatureRenderer* each) { fixRenderer(run, each, find, fields, source, map); };
  if (const auto list = query<IRendererList>(renderer)) {
    std::int32_t elements = 0;
    check(list->get_Count(&elements));
    for (std::int32_t i = 0; i < elements; ++i) {
      ComPtr<IUnknown> element;
      check(list->get_Element(i, element.out()));
      const auto each = query<IFeatureRenderer>(element);
      if (!each) continue;
      inner(each.get());
      // Put back after the change, so that it takes hold even if the list handed out a copy. The
      // pair below is treated the same way.
      check(list->putref_Element(i, element.get()));
    }
  }
  if (const auto pair = query<IPairedRenderer>(renderer)) {
    ComPtr<IFeatureRenderer> first, second;
    check(pair->get_First(first.out()));
    inner(first.get());
    check(pair->putref_First(first.get()));
    check(pair->get_Second(second.out()));
    inner(second.get());
    check(pair->putref_Second(second.get()));
  }
  if (const auto text = query<IExpressionRenderer>(renderer)) {
    BString expression;
    check(text->get_Expression(expression.out()));
    check(text->put_Expression(expressionWithNewNames(expression.c_str(), find)));
  }
}

// Some layers keep their renderer in an inner object. If both sides have one, its companion, text
// and setting are taken over as well, and the renderer is exchanged between the inner objects;
// otherwise between the layers themselves.
void takeOverDrawing(IUnknown* source, IUnknown* copy) {
  auto from = query<IRendererHolder>(source), to = query<IRendererHolder>(copy);
  const auto holder = query<IInnerObjectLayer>(source), otherHolder = query<IInnerObjectLayer>(copy);
  if (holder && otherHolder) {
    ComPtr<IUnknown> inner, otherInner;
    check(holder->get_InnerObject(inner.out()));
    check(otherHolder->get_InnerObject(otherInner.out()));
    const auto companion = query<ICompanionHolder>(inner),
               otherCompanion = query<ICompanionHolder>(otherInner);
    if (companion && otherCompanion) {
      ComPtr<IUnknown> object, clone;
      check(companion->get_Companion(object.out()));
      if (object && SUCCEEDED(CloneObject(object.get(), clone.out())))
        check(otherCompanion->putref_Companion(clone.get()));
    }
    const auto settings = query<IInnerObjectSettings>(inner),
               others = query<IInnerObjectSettings>(otherInner);
    if (settings && others) {
      BString text;
      std::int32_t setting = 0;
      check(settings->get_Text(text.out()));
      check(others->put_Text(text));
      check(settings->get_Setting(&setting));
      check(others->put_Setting(setting));
    }
    from = query<IRendererHolder>(inner), to = query<IRendererHolder>(otherInner);
  }
  if (!from || !to) return;
  ComPtr<IUnknown> drawing, clone;
  check(from->get_Renderer(drawing.out()));
  // The copy gets a clone, because fixing the names in a shared renderer would change the source
  // layer, too. Without a renderer, or when cloning fails, the copy keeps its own.
  if (drawing && SUCCEEDED(CloneObject(drawing.get(), clone.out()))) check(to->putref_Renderer(clone.get()));
}

}  // namespace qiro::consolidation
