#pragma once

#include "Host/Base/HBArray.h"
#include "Host/Base/HBFile.h"
#include "Host/Base/HBFormat.h"
#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"

#include <string_view>

struct HBError;

typedef struct _xmlDoc xmlDoc;
typedef struct _xmlError xmlError;

namespace ZDRIOCollada {

// What is wrong with an open document, for its author: one error that holds a detailed one for each
// fault, with the element or the line. Each check answers the number of faults. The test takes
// exact copies of elements and inputs that lead nowhere out of the document.
class Coherencytest {
public:
    // The text is that of the first document.
    Coherencytest(DAE* dae, std::string_view text)
        : dae(dae)
        , text(text)
    {
    }

    bool runChecks(HBRef<HBError>* error); // true: no faults

private:
    // Codes of detailed errors
    enum : int64_t {
        kReference = 1000,
        kCount = 1001,
        kRange = 1002, // also identifiers that occur twice
        kChild = 1003,
        kAttribute = 1004,
        kSchema = 1005,
    };

    int CHECK_schema();
    int CHECK_xmlfile(const char* baseURL);
    int CHECK_validateDocument(xmlDoc* document, const char* baseURL);
    struct SchemaFaults;
    static void addSchemaError(void* faults, xmlError* error);

    int CHECK_unique_id();
    int CHECK_links();
    int CHECK_vertices_inputs();
    int CHECK_texture();
    int CHECK_skin();
    int CHECK_skin_joints(domInstance_controller* instance, domSkin* skin);
    int CHECK_Circular_Reference();

    int CHECK_counts();
    int CHECK_Geometry(domGeometry* geometry);
    int CHECK_Controller(domController* controller);
    int checkSkinGeometryCompatibility(domSkin* skin, domGeometry* geometry);
    int CHECK_InstanceGeometry(domInstance_geometry* instance);
    int CHECK_material_symbols(
        domGeometry* geometry, daeElement* instance, domBind_material* bindMaterial);
    int CHECK_Source(domSource* source);
    template <class T> int checkSimpleCounts(T* primitive, uint64_t corners);
    template <class T> int checkStripCounts(T* primitive, uint64_t corners);
    int checkPolygons(domPolygons* polygons);
    int checkPolylist(domPolylist* polylist);

    int CHECK_inputs(
        daeElement* element, const std::vector<std::string>& semantics, const char* semantic);
    int checkChildCount(
        daeElement* element, const char* childName, uint64_t actual, uint64_t expected);
    int checkCountAttribute(daeElement* element, uint64_t count, uint64_t expected);
    int checkResolvableURI(daeElement* element, const daeURI& uri);
    template <class T> int checkURI(daeElement* element, const daeURI& uri, const char* name);

    // The format is looked up in the application's translations.
    template <class... Arguments>
    int addError(daeElement* element, int64_t code, HBString* format, const Arguments&... arguments)
    {
        if (detailedErrors)
            detailedErrors->append(createError(element, code,
                HBStringCreateWithFormat(HBLocalizedString(format)->text(), arguments...).get()));
        return 1;
    }
    HBRef<HBError> createError(daeElement* element, int64_t code, HBString* reason);

    const std::vector<daeElement*>& cacheRootNodes();
    const std::unordered_set<std::string>& findSIDs(daeElement* root);

    DAE* dae;
    std::string_view text;
    HBRef<HBMutableArray> detailedErrors; // null when nobody wants them
    std::vector<daeElement*> rootNodes;
    std::unordered_map<daeElement*, std::unordered_set<std::string>> sids;
};

// "(type=node, ID=arm)"
std::string elementStringDescription(daeElement* element);
void warnAbout(daeElement* element, std::string_view message);

// Never wraps around.
inline uint64_t multiply(uint64_t a, uint64_t b)
{
    uint64_t result;
    return __builtin_mul_overflow(a, b, &result) ? UINT64_MAX : result;
}
inline uint64_t add(uint64_t a, uint64_t b)
{
    uint64_t result;
    return __builtin_add_overflow(a, b, &result) ? UINT64_MAX : result;
}

} // namespace ZDRIOCollada
