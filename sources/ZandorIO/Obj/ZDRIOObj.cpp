// Wavefront documents: one statement in each line, the first word of which says what it is.

#include "Host/Base/HBTable.h"
#include "ZandorIO/Core/ZDRIOImport.h"
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/Core/ZDRIOPolygon.h"
#include "ZandorIO/Core/ZDRIOURLLoading.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRIndexReader.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Foundation/ZDRError.h"
#include "ZandorRuntime/Utils/ZDRMeshUtils.h"

#include <algorithm>
#include <charconv>

namespace {

// Reads one statement after the other. A backslash at the end of a line takes the next one along.
class Statements {
public:
    explicit Statements(const HBData* data)
        : at(reinterpret_cast<const char*>(data->bytes()))
        , end(at + data->length())
    {
    }

    // The first word of the next line that has one; empty at the end.
    std::string_view next()
    {
        for (;;) {
            while (at != end && !isLineEnd())
                at++;
            while (at != end && isLineEnd())
                at++;
            auto word = readWord();
            if (!word.empty() || at == end)
                return word;
        }
    }
    std::string_view first()
    {
        auto word = readWord();
        return word.empty() && at != end ? next() : word;
    }

    std::string_view readWord()
    {
        skipBlanks();
        const char* start = at;
        while (at != end && !isLineEnd() && *at != ' ' && *at != '\t')
            at++;
        return {start, size_t(at - start)};
    }

    // With the blanks before it.
    std::string_view readRest()
    {
        const char* start = at;
        while (at != end && !isLineEnd())
            at++;
        return {start, size_t(at - start)};
    }

    template <class T> bool readNumber(T* number)
    {
        skipBlanks();
        const char* start = at != end && *at == '+' ? at + 1 : at;
        auto [stop, failure] = std::from_chars(start, end, *number);
        if (stop == start)
            return false;
        if (failure != std::errc())
            *number = 0; // larger than anything that can be shown
        at = stop;
        return true;
    }

    bool skip(char c)
    {
        bool isThere = at != end && *at == c;
        at += isThere;
        return isThere;
    }

private:
    bool isLineEnd() const { return *at == '\n' || *at == '\r' || !*at; }
    void skipBlanks()
    {
        for (; at != end; at++) {
            if (*at == '\\' && at + 1 != end && (at[1] == '\n' || at[1] == '\r'))
                at += 1 + (at + 2 != end && at[1] == '\r' && at[2] == '\n');
            else if (*at != ' ' && *at != '\t')
                return;
        }
    }

    const char* at;
    const char* end;
};

struct Material {
    std::string name = "default";
    ZDRColor4 colors[4] = { // emission, ambient, diffuse, specular
        {0, 0, 0, 1}, {0.2f, 0.2f, 0.2f, 1}, {0.8f, 0.8f, 0.8f, 1}, {0, 0, 0, 1}};
    float shininess = 65;
    HBRef<ZDRImage> image;
};

struct Corner {
    int64_t position = -1, normal = -1, coordinate = -1; // -1: none
};

// The faces of one group that show one material.
struct Part {
    size_t group, material;
    std::vector<uint32_t> indexes;
};

class Reader {
public:
    Reader(HBURL* url, HBDictionary* options)
        : url(url)
        , context(ZDRIOCreateImportContextFromOptions(options, url))
    {
    }

    bool read(const HBData* data);
    HBRef<ZDRScene> createScene();

private:
    void readFace(Statements& text);
    int64_t readIndex(Statements& text, int64_t count);
    void readLibraries(std::string_view names);
    bool readLibrary(std::string_view name);
    HBRef<ZDRImage> readImage(std::string_view rest, const HBURL* library);
    size_t findMaterial(std::string_view name) const;
    size_t findGroup(std::string_view name);

    void triangulate();
    void addTriangle(Part& part, const Corner& a, const Corner& b, const Corner& c);
    uint32_t join(const Corner& corner);
    Part& partFor(size_t group, size_t material);
    ZDRVector3 positionOf(const Corner& corner) const;
    HBRef<ZDRMaterial> createMaterial(size_t index) const;

    HBURL* url;
    HBRef<HBMutableDictionary> context;
    std::vector<float> positions, normals, coordinates;
    std::vector<Corner> corners;
    struct Face {
        size_t end; // in the list of corners
        size_t group, material;
    };
    std::vector<Face> faces;
    std::vector<std::string> groups{"default"};
    std::vector<Material> materials; // the default one first; none without a library
    HBTable<std::string, HBRef<ZDRImage>> images;
    std::string objectName;

    // Vertices that are corners: each combination once, in a chain for its position.
    struct Joined {
        int64_t normal, coordinate;
        uint32_t vertex;
        int64_t next;
    };
    std::vector<int64_t> chains;
    std::vector<Joined> joined;
    std::vector<float> outPositions, outNormals, outCoordinates;
    std::vector<Part> parts;
};

std::string_view withoutBlanks(std::string_view text)
{
    size_t first = text.find_first_not_of(" \t"), last = text.find_last_not_of(" \t");
    return first == text.npos ? std::string_view() : text.substr(first, last - first + 1);
}

template <size_t count> void readNumbers(Statements& text, float (&numbers)[count])
{
    for (float& number : numbers) {
        if (!text.readNumber(&number))
            return;
    }
}

} // namespace

// The document

bool Reader::read(const HBData* data)
{
    Statements text(data);
    size_t group = 0, material = 0;
    for (auto word = text.first(); !word.empty(); word = text.next()) {
        if (word[0] == 'v') {
            float numbers[3] = {};
            readNumbers(text, numbers);
            if (word == "v") {
                positions.insert(positions.end(), numbers, numbers + 3);
            } else if (word[1] == 'n') {
                normals.insert(normals.end(), numbers, numbers + 3);
            } else if (word[1] == 't') {
                coordinates.insert(coordinates.end(), {numbers[0], 1 - numbers[1]});
            } else {
                HBPrint("_readOBJ_firstPass(): Unknown token \"%s\".\n", std::string(word));
                return false;
            }
        } else if (word[0] == 'f') {
            readFace(text);
            faces.push_back({corners.size(), group, material});
        } else if (word[0] == 'g') {
            group = findGroup(text.readRest());
        } else if (word[0] == 'o') {
            objectName = text.readRest();
        } else if (word[0] == 'm') {
            readLibraries(withoutBlanks(text.readRest()));
        } else if (word[0] == 'u') {
            material = findMaterial(withoutBlanks(text.readRest()));
        }
    }
    return !positions.empty();
}

size_t Reader::findGroup(std::string_view name)
{
    auto known = std::find(groups.begin(), groups.end(), name);
    if (known == groups.end())
        known = groups.insert(known, std::string(name));
    return size_t(known - groups.begin());
}

size_t Reader::findMaterial(std::string_view name) const
{
    for (size_t i = 0; i < materials.size(); i++) {
        if (materials[i].name == name)
            return i;
    }
    ZDRIOLogWarn("ZDROBJFindMaterial():  can't find material \"%s\".\n", std::string(name));
    return 0;
}

// From 1 on, or back from the last one so far. The number that is read last decides what is too
// large.
int64_t Reader::readIndex(Statements& text, int64_t count)
{
    int64_t number = 0;
    text.readNumber(&number);
    return std::max<int64_t>(number < 0 ? count + number : number - 1, 0);
}

void Reader::readFace(Statements& text)
{
    for (;;) {
        int64_t number;
        if (!text.readNumber(&number))
            return;
        Corner corner;
        auto count = int64_t(positions.size() / 3);
        corner.position = std::max<int64_t>(number < 0 ? count + number : number - 1, 0);
        if (text.skip('/')) {
            if (!text.skip('/')) {
                corner.coordinate = readIndex(text, int64_t(coordinates.size() / 2));
                if (text.skip('/'))
                    corner.normal = readIndex(text, int64_t(normals.size() / 3));
            } else {
                corner.normal = readIndex(text, int64_t(normals.size() / 3));
            }
        }
        corners.push_back(corner);
    }
}

// Materials

// The whole line may be one name.
void Reader::readLibraries(std::string_view names)
{
    if (readLibrary(names))
        return;
    while (!names.empty()) {
        size_t length = std::min(names.find_first_of(" \t"), names.size());
        readLibrary(names.substr(0, length));
        names = withoutBlanks(names.substr(length));
    }
}

static std::string withSlashes(std::string_view path)
{
    std::string name(path);
    std::replace(name.begin(), name.end(), '\\', '/');
    return name;
}

bool Reader::readLibrary(std::string_view name)
{
    auto folder = HBURLCreateByDeletingLastComponent(url);
    auto wanted = HBURLCreateWithPathInFolder(withSlashes(name), folder);
    auto library = wanted ? ZDRIOCopyResolvedImageURL(wanted, context) : nullptr;
    auto data = library ? ZDRCreateDataWithContentOfURL(library, nullptr) : nullptr;
    if (!data)
        return false;
    if (materials.empty())
        materials.emplace_back();
    size_t current = 0;
    Statements text(data);
    for (auto word = text.first(); !word.empty(); word = text.next()) {
        auto& material = materials[current];
        static constexpr std::string_view kColors[] = {"Ke", "Ka", "Kd", "Ks"};
        auto color = std::find(std::begin(kColors), std::end(kColors), word.substr(0, 2));
        if (color != std::end(kColors)) {
            float numbers[3] = {};
            readNumbers(text, numbers);
            material.colors[color - kColors] = {numbers[0], numbers[1], numbers[2], 1};
        } else if (word.starts_with("Ns")) {
            float number = 0;
            text.readNumber(&number);
            material.shininess = number / 1000;
        } else if (word.starts_with("map_Kd")) {
            material.image = readImage(withoutBlanks(text.readRest()), library);
        } else if (word[0] == 'n') {
            current = materials.size();
            materials.emplace_back().name = withoutBlanks(text.readRest());
        }
    }
    return true;
}

// "-clamp on -o 1 1 1 a picture.png". What belongs to an option is a number or one of these words.
static std::string_view withoutOptions(std::string_view rest)
{
    while (rest.starts_with('-')) {
        bool isOption = true;
        while (isOption && !rest.empty()) {
            size_t length = std::min(rest.find_first_of(" \t"), rest.size());
            rest = withoutBlanks(rest.substr(length));
            auto word = rest.substr(0, rest.find_first_of(" \t"));
            double number;
            auto [stop, failure] = std::from_chars(word.data(), word.data() + word.size(), number);
            isOption = word == "on" || word == "off" || word.size() == 1
                || (failure == std::errc() && stop == word.data() + word.size());
        }
    }
    return rest;
}

HBRef<ZDRImage> Reader::readImage(std::string_view rest, const HBURL* library)
{
    std::string name = withSlashes(withoutOptions(rest));
    if (const auto* known = images.find(name))
        return *known;
    auto folder = HBURLCreateByDeletingLastComponent(library);
    auto file = HBURLCreateWithPathInFolder(name, folder);
    auto image = file ? ZDRIOCreateImageFromURLAndPreloadIfNeeded(file, context) : nullptr;
    if (image)
        ZDREntitySetName(image, HBStringCreate(name).get());
    images.set(name, image);
    return image;
}

HBRef<ZDRMaterial> Reader::createMaterial(size_t index) const
{
    auto made = ZDRMaterialCreate();
    if (materials.empty())
        return made;
    const Material& material = materials[index];
    auto profile = ZDRMaterialGetCommonProfile(made);
    ZDRMaterialSetName(made, HBStringCreate(material.name).get());
    for (int32_t i = 0; i < 4; i++)
        ZDREffectCommonProfileSetColor(profile, i, &material.colors[i]);
    ZDREffectCommonProfileSetFloatProperty(profile, 8, material.shininess);
    if (material.image)
        ZDREffectCommonProfileSetImage(profile, kZDREffectPropertyDiffuse, material.image);
    return made;
}

// Triangles

ZDRVector3 Reader::positionOf(const Corner& corner) const
{
    const float* p = &positions[size_t(corner.position) * 3];
    return {double(p[0]), double(p[1]), double(p[2])};
}

Part& Reader::partFor(size_t group, size_t material)
{
    if (!parts.empty() && parts.back().group == group && parts.back().material == material)
        return parts.back();
    for (Part& part : parts) {
        if (part.group == group && part.material == material)
            return part;
    }
    return parts.emplace_back(Part{group, material, {}});
}

uint32_t Reader::join(const Corner& corner)
{
    int64_t& chain = chains[size_t(corner.position)];
    for (int64_t i = chain; i >= 0; i = joined[size_t(i)].next) {
        const Joined& known = joined[size_t(i)];
        if (known.normal == corner.normal && known.coordinate == corner.coordinate)
            return known.vertex;
    }
    auto vertex = uint32_t(joined.size());
    joined.push_back({corner.normal, corner.coordinate, vertex, chain});
    chain = vertex;
    auto copy = [](std::vector<float>& to, const std::vector<float>& from, int64_t i, int length) {
        for (int k = 0; !from.empty() && k < length; k++)
            to.push_back(i < 0 ? 0 : from[size_t(i * length + k)]);
    };
    copy(outPositions, positions, corner.position, 3);
    copy(outNormals, normals, corner.normal, 3);
    copy(outCoordinates, coordinates, corner.coordinate, 2);
    return vertex;
}

void Reader::addTriangle(Part& part, const Corner& a, const Corner& b, const Corner& c)
{
    for (const Corner* corner : {&a, &b, &c})
        part.indexes.push_back(join(*corner));
}

void Reader::triangulate()
{
    auto clamp = [](int64_t index, size_t count) {
        return count ? std::min(index, int64_t(count) - 1) : -1;
    };
    bool hasNormals = !normals.empty();
    chains.assign(positions.size() / 3, -1);
    size_t first = 0;
    std::vector<ZDRVector3> places;
    std::vector<uint32_t> triangles;
    for (const Face& face : faces) {
        size_t begin = std::exchange(first, face.end), count = face.end - begin;
        if (count < 3)
            continue;
        Corner* corner = &corners[begin];
        bool lacksNormal = false;
        for (size_t i = 0; i < count; i++) {
            corner[i].position = clamp(corner[i].position, positions.size() / 3);
            corner[i].coordinate = clamp(corner[i].coordinate, coordinates.size() / 2);
            corner[i].normal = clamp(corner[i].normal, normals.size() / 3);
            lacksNormal |= corner[i].normal < 0;
        }
        if (hasNormals && lacksNormal) { // others have some: its own
            ZDRVector3 normal;
            ZDRVector3CrossProduct(positionOf(corner[1]) - positionOf(corner[0]),
                positionOf(corner[2]) - positionOf(corner[0]), &normal);
            ZDRVector3Normalize(&normal);
            normals.insert(normals.end(), {float(normal.x), float(normal.y), float(normal.z)});
            for (size_t i = 0; i < count; i++)
                corner[i].normal = int64_t(normals.size() / 3) - 1;
        }
        Part& part = partFor(face.group, face.material);
        if (count == 3) {
            addTriangle(part, corner[0], corner[1], corner[2]);
            continue;
        }
        places.clear();
        triangles.clear();
        for (size_t i = 0; i < count; i++)
            places.push_back(positionOf(corner[i]));
        ZDRIOPolygonTriangulate(places, {}, triangles);
        for (size_t i = 0; i + 2 < triangles.size(); i += 3)
            addTriangle(
                part, corner[triangles[i]], corner[triangles[i + 1]], corner[triangles[i + 2]]);
    }
}

// The scene: the group that was made last comes first.
HBRef<ZDRScene> Reader::createScene()
{
    triangulate();
    std::stable_sort(
        parts.begin(), parts.end(), [](const Part& a, const Part& b) { return a.group > b.group; });
    auto count = int64_t(outPositions.size() / 3);
    auto sources = HBMutableArrayCreate();
    auto add = [&](const std::vector<float>& numbers, ZDRMeshSourceSemantic semantic,
                   int64_t length) {
        auto data = HBDataCreate(numbers.data(), int64_t(numbers.size() * sizeof(float)));
        if (!numbers.empty() && data)
            sources->append(ZDRMeshSourceCreate(data, semantic, count, length, kHBNumberTypeFloat));
    };
    add(outPositions, kZDRMeshSemanticVertex, 3);
    add(outNormals, kZDRMeshSemanticNormal, 3);
    add(outCoordinates, kZDRMeshSemanticTexcoord, 2);
    auto elements = HBMutableArrayCreate();
    for (const Part& part : parts) {
        auto element = ZDRMeshElementCreateWithIndexes(
            kZDRMeshElementTriangles, part.indexes, ZDRBytesPerIndexForVertexCount(count));
        ZDREntitySetName(element, HBStringCreate(groups[part.group]).get());
        elements->append(element);
    }
    auto geometry = ZDRGeometryCreateWithMeshSourcesAndMeshElements(sources, elements);
    for (const Part& part : parts)
        ZDRGeometryAppendMaterial(geometry, createMaterial(part.material).get());

    auto scene = ZDRSceneCreate();
    auto root = ZDRNodeCreate(), node = ZDRNodeCreate();
    ZDRNodeSetGeometry(node, geometry);
    if (!objectName.empty())
        ZDRNodeSetName(node, HBStringCreate(objectName).get());
    ZDRSceneSetRootNode(scene, root);
    ZDRNodeAddChildNode(root, node);
    return scene;
}

HBRef<ZDRScene> ZDRIO_OBJ_LoadScene(HBURL* url, ZDRLibrary*, HBDictionary* options,
    const ZDRSceneSourceStatusBlock& block, HBMutableDictionary*)
{
    HBRef<HBError> error;
    auto data = ZDRCreateDataWithContentOfURL(url, &error);
    Reader reader(url, options);
    if (data && reader.read(data))
        return reader.createScene();
    if (data || !error)
        error = ZDRSceneSourceCreateMalformedDocumentError(false);
    ZDRSceneSourceReportError(block, 1, error);
    return nullptr;
}
