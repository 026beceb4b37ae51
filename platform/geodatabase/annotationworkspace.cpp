// Annotation classes of a geodatabase: feature classes whose rows are texts on the map.
#include "platform/geodatabase/workspaceobject.h"

namespace qiro {

// Scale, symbols and the linked class belong to the class's extension, which keeps them where it is
// installed.
HRESULT WorkspaceObject::CreateAnnotationClass(const wchar_t* name, IFields* fields, IUID* rowClass,
                                               IUID* extensionClass, const wchar_t* shapeField,
                                               const wchar_t* keyword, IFeatureDataset* dataset,
                                               IFeatureClass*, IUnknown*, IUnknown*, IUnknown*, VARIANT_BOOL,
                                               IFeatureClass** annotationClass) {
  return dataset ? dataset->CreateFeatureClass(name, fields, rowClass, extensionClass, qiroFTAnnotation,
                                               shapeField, keyword, annotationClass)
                 : CreateFeatureClass(name, fields, rowClass, extensionClass, qiroFTAnnotation, shapeField,
                                      keyword, annotationClass);
}

}  // namespace qiro
