// Opening large COLLADA documents, beside assimp, and its lists of numbers, beside std::from_chars.

#include "Host/Base/HBData.h"
#include "Host/Base/HBNumber.h"
#include "ProcessorTime.h"
#include "ZandorIO/Core/ZDRIOImport.h"
#include "ZandorIO/ZDRSceneSource.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorIO/collada/ZDRIOColladaTypesInternal.h"
#include "ZandorRuntime/Core/ZDRScene.h"

#include <assimp/Importer.hpp>
#include <assimp/postprocess.h>
#include <assimp/scene.h>
#include <benchmark/benchmark.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <fstream>

// Documents

static void append(std::string& text, double number)
{
    char digits[32];
    // snprintf returns the length without the final zero, and that length is appended, so it must
    // stay below 32. The numbers made here are short: "512.000000 " takes 11 characters. The
    // trailing space separates the list's items.
    int length = std::snprintf(digits, sizeof digits, "%.6f ", number);
    text.append(digits, size_t(length));
}

// Writes a source element with its float array and accessor. The array's id is the source's id
// with an "a" behind it, and the accessor refers to it by that. Twelve numbers of three components
// give an array count of 12, an accessor count of 4 and a stride of 3. The size of `numbers`
// should be a multiple of componentCount, as the division drops a remainder.
static std::string makeSource(
    const std::string& id, int componentCount, const std::vector<double>& numbers)
{
    std::string count = std::to_string(numbers.size());
    std::string text =
        "<source id=\"" + id + "\"><float_array id=\"" + id + "a\" count=\"" + count + "\">";
    for (double number : numbers)
        append(text, number);
    text += "</float_array><technique_common><accessor source=\"#" + id + "a\" count=\""
        + std::to_string(numbers.size() / size_t(componentCount)) + "\" stride=\""
        + std::to_string(componentCount) + "\">";
    for (int i = 0; i < componentCount; i++)
        text += "<param name=\"XYZ\" type=\"float\"/>";
    return text + "</accessor></technique_common></source>";
}

// A hilly field of 2 × width × height triangles. Positions, normals and coordinates have their own
// indices.
static std::string makeField(const std::string& id, int width, int height)
{
    std::vector<double> positions, normals, coordinates;
    // Both loops include their upper bound, because a field of width × height squares has (width +
    // 1) × (height + 1) corners. The index arithmetic below relies on these rows of width + 1.
    for (int y = 0; y <= height; y++) {
        for (int x = 0; x <= width; x++) {
            positions.insert(
                positions.end(), {double(x), std::sin(x * 0.1) * std::cos(y * 0.1), double(y)});
            double slope = std::cos(x * 0.1), length = std::hypot(slope, 1);
            normals.insert(normals.end(), {-slope / length, 1 / length, 0});
            coordinates.insert(coordinates.end(), {double(x) / width, double(y) / height});
        }
    }
    std::string text = "<geometry id=\"" + id + "\"><mesh>" + makeSource(id + "p", 3, positions)
        + makeSource(id + "n", 3, normals) + makeSource(id + "t", 2, coordinates)
        + "<vertices id=\"" + id + "v\"><input semantic=\"POSITION\" source=\"#" + id
        + "p\"/></vertices><triangles count=\"" + std::to_string(2 * width * height)
        + "\"><input semantic=\"VERTEX\" source=\"#" + id
        + "v\" offset=\"0\"/><input semantic=\"NORMAL\" source=\"#" + id
        + "n\" offset=\"1\"/><input semantic=\"TEXCOORD\" source=\"#" + id
        + "t\" offset=\"2\" set=\"0\"/><p>";
    for (int y = 0; y < height; y++) {
        for (int x = 0; x < width; x++) {
            // The corners of one square: a and b in this row, c and d in the next. With a width of
            // 2 the first square has a = 0, b = 1, c = 3 and d = 4, which makes the triangles 0 3
            // 1 and 1 3 4.
            int a = y * (width + 1) + x, b = a + 1, c = a + width + 1, d = c + 1;
            for (int corner : {a, c, b, b, c, d}) {
                std::string index = std::to_string(corner) + " ";
                // Written three times, once for each of the inputs at offsets 0, 1 and 2. The
                // numbers are equal, yet a reader still has to handle three separate indices for
                // each corner.
                text += index + index + index;
            }
        }
    }
    return text + "</p></triangles></mesh></geometry>";
}

// `geometries` lands inside library_geometries and `nodes` inside the visual scene, both
// unchecked. Callers that need another library close library_geometries in their text and open it
// again at the end, so that the tags written here still match.
static std::string makeDocument(const std::string& geometries, const std::string& nodes)
{
    return "<?xml version=\"1.0\"?><COLLADA xmlns=\"http://www.collada.org/2005/11/COLLADASchema\" "
           "version=\"1.4.1\"><asset><up_axis>Y_UP</up_axis></asset><library_geometries>"
        + geometries + "</library_geometries><library_visual_scenes><visual_scene id=\"s\">" + nodes
        + "</visual_scene></library_visual_scenes><scene><instance_visual_scene "
          "url=\"#s\"/></scene>"
          "</COLLADA>";
}

// Half a million triangles in as many meshes.
static const std::string& getFields(int64_t count)
{
    // Each document is made once for a count and kept until the process ends, so both
    // OpenTriangles benchmarks read the same text. References into a std::map stay valid when
    // other counts are added. An empty string means that the text has yet to be made.
    static std::map<int64_t, std::string> documents;
    auto& text = documents[count];
    if (text.empty()) {
        std::string geometries, nodes;
        for (int64_t i = 0; i < count; i++) {
            std::string id = "g" + std::to_string(i);
            // The rows are shared out among the meshes: one mesh has 512 rows, 16 have 32 each,
            // and both come to 524,288 triangles. The total holds only for counts that divide 512.
            geometries += makeField(id, 512, int(512 / count));
            nodes += "<node id=\"n" + id + "\"><instance_geometry url=\"#" + id + "\"/></node>";
        }
        text = makeDocument(geometries, nodes);
    }
    return text;
}

// Memory

static double readStatus(const std::string& name)
{
    std::ifstream file("/proc/self/status");
    for (std::string line; std::getline(file, line);) {
        if (line.starts_with(name))
            return std::stod(line.substr(name.size() + 1)) / 1024;
    }
    return 0;
}

// The most that the process has had since this was made, in megabytes, beyond what it had then.
class PeakMemory {
public:
    PeakMemory()
    {
        // Writing 5 resets the kernel's record of the peak resident size to the present size. The
        // temporary stream is closed at the end of the statement, so the reset is done before
        // VmRSS is read. Without it, VmHWM would still hold the peak of an earlier iteration or
        // benchmark.
        std::ofstream("/proc/self/clear_refs") << "5";
        before = readStatus("VmRSS:");
    }
    double get() const { return readStatus("VmHWM:") - before; }

private:
    // Resident megabytes at construction, which get() subtracts from the peak.
    double before;
};

static HBRef<ZDRScene> open(HBData* data)
{
    // The source is a temporary that lives until the end of this statement, so only the scene
    // outlasts the call. A null result means failure, and callers have to test for it.
    return ZDRSceneSourceCreateSceneAtIndex(ZDRSceneSourceCreateWithData(data).get(), 0, nullptr);
}

static void OpenTriangles(benchmark::State& state)
{
    const auto& text = getFields(state.range(0));
    auto data = HBDataCreate(text.data(), int64_t(text.size()));
    double peak = 0;
    for (auto _ : state) {
        // Made anew for each iteration, so that each peak is counted from its own start. The scene
        // is released right after the test below, but the kernel's peak still includes it when
        // get() reads it.
        PeakMemory memory;
        if (!open(data))
            return state.SkipWithError("no scene");
        peak = std::max(peak, memory.get());
    }
    state.counters["MB"] = peak;
}
BENCHMARK(OpenTriangles)->Arg(1)->Arg(16)->Unit(benchmark::kMillisecond)->MinTime(2);

static void openWithAssimp(benchmark::State& state, const std::string& text)
{
    Assimp::Importer importer;
    // Text in memory has no file name, so "dae" tells the importer which format to expect. The
    // importer owns the scene it reads and frees it on return, so the measured time includes the
    // release, as it does for open().
    if (!importer.ReadFileFromMemory(text.data(), text.size(),
            aiProcess_Triangulate | aiProcess_JoinIdenticalVertices, "dae"))
        state.SkipWithError(importer.GetErrorString());
}

static void OpenTriangles_assimp(benchmark::State& state)
{
    const auto& text = getFields(state.range(0));
    double peak = 0;
    for (auto _ : state) {
        PeakMemory memory;
        openWithAssimp(state, text);
        peak = std::max(peak, memory.get());
    }
    state.counters["MB"] = peak;
}
BENCHMARK(OpenTriangles_assimp)->Arg(1)->Arg(16)->Unit(benchmark::kMillisecond)->MinTime(2);

static void OpenEmptyNodes(benchmark::State& state)
{
    std::string nodes;
    // Nodes with an id and nothing else, so hardly anything but the handling of nodes is left to
    // measure. Between the two arguments the count grows tenfold, and time that grows much more
    // than that shows a cost above linear.
    for (int64_t i = 0; i < state.range(0); i++)
        nodes += "<node id=\"n" + std::to_string(i) + "\"/>";
    auto text = makeDocument("", nodes);
    auto data = HBDataCreate(text.data(), int64_t(text.size()));
    for (auto _ : state) {
        if (!open(data))
            return state.SkipWithError("no scene");
    }
}
BENCHMARK(OpenEmptyNodes)->Arg(30000)->Arg(300000)->Unit(benchmark::kMillisecond);

// What it takes to open a document: its text, and everything from there to the scene. Then other
// units and axes.
struct Opening {
    // Each gets one value per call of measure(), apart from `converting` and the others when a
    // scene could not be made.
    Fastest parsing, reading, converting;

    explicit Opening(const std::string& text)
        : data(HBDataCreate(text.data(), int64_t(text.size())))
    {
    }

    bool measure()
    {
        // All three begin equal, so if the handler does not report a stage, its time cannot come
        // from an uninitialised value.
        double start = processorTime(), parsed = start, read = start;
        auto source = ZDRSceneSourceCreateWithData(data);
        auto scene = ZDRSceneSourceCreateSceneAtIndex(
            source, 0, nullptr, [&](float progress, ZDRSceneSourceStatus, HBError*, bool*) {
                // Progress of one half marks the end of parsing, and 1 the end of reading. Both
                // numbers are exact in binary, so comparing with == is sound here as long as
                // exactly these values are reported.
                if (progress == 0.5f)
                    parsed = processorTime();
                if (progress == 1)
                    read = processorTime();
            });
        if (!scene)
            return false;
        parsing.add(parsed - start);
        reading.add(read - parsed);
        // The scene is declared to have z up, and the options ask for y up and another unit, so
        // that the conversion below has both to do.
        ZDRSceneSetUpAxis(scene, {0, 0, 1});
        auto options = HBDictionaryCreate({{kZDRIOSceneSourceConvertToYUpIfNeeded, kHBTrue},
            {kZDRIOSceneSourceConvertToUnit, HBNumberCreate(0.01f).get()}});
        // The clock starts again here, so that making the options is not counted. The source is
        // held in a variable, unlike in open(), because its library is needed after the scene has
        // been made.
        start = processorTime();
        ZDRIOFinalizeLoadScene(scene, source->library, options, nullptr);
        converting.add(processorTime() - start);
        return true;
    }

private:
    HBRef<HBData> data;
};

// Nodes side by side that show one mesh.
static std::string makeInstances(int64_t count)
{
    std::string nodes;
    for (int64_t i = 0; i < count; i++)
        nodes += "<node id=\"n" + std::to_string(i)
            + "\"><translate>1 2 3</translate><rotate>0 1 0 30</rotate><instance_geometry "
              "url=\"#g\"/></node>";
    // The mesh has only two triangles, so nearly all of the text and of the work is in the nodes.
    return makeDocument(makeField("g", 1, 1), nodes);
}

// "reading" is compared with parsing, the others with a tenth of the nodes.
static void OpenInstances(benchmark::State& state)
{
    // Both documents are made before the loop, and each iteration measures the two in turn, so
    // that a slow spell of the machine can affect both.
    Opening all(makeInstances(state.range(0))), tenth(makeInstances(state.range(0) / 10));
    for (auto _ : state) {
        if (!all.measure() || !tenth.measure())
            return state.SkipWithError("no scene");
    }
    state.counters["reading"] = all.reading.time / all.parsing.time;
    // Ten times the nodes should give about 10: 30 ms against 3 ms is linear, while 300 ms against
    // 3 ms would be quadratic.
    state.counters["reading growth"] = all.reading.time / tenth.reading.time;
    state.counters["converting growth"] = all.converting.time / tenth.converting.time;
}
BENCHMARK(OpenInstances)->Arg(10000)->Arg(100000)->Iterations(5)->Unit(benchmark::kMillisecond);

// Each moves a node of its own, with 100 keys.
static void OpenAnimations(benchmark::State& state)
{
    // Starts by closing library_geometries, which makeDocument has opened. The text passed to it
    // below opens that element again, to match the closing tag that makeDocument writes.
    std::string nodes, animations = "</library_geometries><library_animations>";
    for (int64_t i = 0; i < state.range(0); i++) {
        std::string id = std::to_string(i);
        nodes += "<node id=\"n" + id + "\"><translate sid=\"t\">1 2 3</translate></node>";
        std::vector<double> times, values;
        for (int key = 0; key < 100; key++) {
            // Thirty keys a second, so the last of the hundred is at 3.3 s.
            times.push_back(key / 30.);
            values.push_back(std::sin(key * 0.1));
        }
        std::string modes;
        for (int key = 0; key < 100; key++)
            modes += "LINEAR ";
        // Ids are a letter and the node's number: t for times, v for values, m for modes, s for
        // the sampler. For number 5 the channel's target is "n5/t.X", the x of the translation
        // whose sid is "t" in node n5. A change to the sid or to the node ids has to be made here
        // too.
        animations += "<animation id=\"a" + id + "\">" + makeSource("t" + id, 1, times)
            + makeSource("v" + id, 1, values) + "<source id=\"m" + id + "\"><Name_array id=\"m" + id
            + "a\" count=\"100\">" + modes + "</Name_array><technique_common><accessor source=\"#m"
            + id + "a\" count=\"100\" stride=\"1\"><param name=\"INTERPOLATION\" "
            + "type=\"name\"/></accessor></technique_common></source><sampler id=\"s" + id
            + "\"><input semantic=\"INPUT\" source=\"#t" + id
            + "\"/><input semantic=\"OUTPUT\" source=\"#v" + id
            + "\"/><input semantic=\"INTERPOLATION\" source=\"#m" + id
            + "\"/></sampler><channel source=\"#s" + id + "\" target=\"n" + id
            + "/t.X\"/></animation>";
    }
    Opening opening(makeDocument(animations + "</library_animations><library_geometries>", nodes));
    for (auto _ : state) {
        if (!opening.measure())
            return state.SkipWithError("no scene");
    }
    // How long reading takes as a share of parsing: 0.5 means that it took half as long.
    state.counters["reading"] = opening.reading.time / opening.parsing.time;
}
BENCHMARK(OpenAnimations)->Arg(1000)->Iterations(20)->Unit(benchmark::kMillisecond);

// Old tools write a list of indices for each polygon.
static std::string makePolygons(int64_t count)
{
    std::string polygons;
    // All polygons are the same square over four shared points, so the size of the document grows
    // with the number of lists alone.
    for (int64_t i = 0; i < count; i++)
        polygons += "<p>0 1 2 3</p>";
    return makeDocument("<geometry id=\"g\"><mesh>"
            + makeSource("p", 3, {0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1, 0})
            + "<vertices id=\"v\"><input semantic=\"POSITION\" source=\"#p\"/></vertices><polygons "
              "count=\""
            + std::to_string(count) + "\"><input semantic=\"VERTEX\" source=\"#v\" offset=\"0\"/>"
            + polygons + "</polygons></mesh></geometry>",
        "<node><instance_geometry url=\"#g\"/></node>");
}

static void OpenPolygons(benchmark::State& state)
{
    auto text = makePolygons(state.range(0));
    auto data = HBDataCreate(text.data(), int64_t(text.size()));
    for (auto _ : state) {
        if (!open(data))
            return state.SkipWithError("no scene");
    }
}
static void OpenPolygons_assimp(benchmark::State& state)
{
    auto text = makePolygons(state.range(0));
    for (auto _ : state)
        openWithAssimp(state, text);
}
BENCHMARK(OpenPolygons)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond);
BENCHMARK(OpenPolygons_assimp)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond);

// Half triangles and half polygons, each group with a material of its own.
static void OpenGroups(benchmark::State& state)
{
    std::string groups, materials, bindings;
    for (int64_t i = 0; i < state.range(0); i++) {
        // Even numbers become triangles and odd ones a polylist, which also needs a vcount. Each
        // group has one triangle, so the cost lies in the groups and their materials.
        std::string name = "m" + std::to_string(i), kind = i % 2 ? "polylist" : "triangles";
        groups += "<" + kind + " count=\"1\" material=\"" + name
            + "\"><input semantic=\"VERTEX\" source=\"#v\" offset=\"0\"/>"
            + (i % 2 ? "<vcount>3</vcount>" : "") + "<p>0 1 2</p></" + kind + ">";
        materials += "<material id=\"" + name + "\"/>";
        // The symbol that the group names and the id of the material are the same string, and the
        // binding connects the two.
        bindings += "<instance_material symbol=\"" + name + "\" target=\"#" + name + "\"/>";
    }
    // The materials need a library of their own, so library_geometries is closed before it and
    // opened again behind it, as makeDocument writes the final closing tag.
    auto text =
        makeDocument("<geometry id=\"g\"><mesh>" + makeSource("p", 3, {0, 0, 0, 1, 0, 0, 0, 1, 0})
                + "<vertices id=\"v\"><input semantic=\"POSITION\" source=\"#p\"/></vertices>"
                + groups + "</mesh></geometry></library_geometries><library_materials>" + materials
                + "</library_materials><library_geometries>",
            "<node><instance_geometry url=\"#g\"><bind_material><technique_common>" + bindings
                + "</technique_common></bind_material></instance_geometry></node>");
    auto data = HBDataCreate(text.data(), int64_t(text.size()));
    for (auto _ : state) {
        if (!open(data))
            return state.SkipWithError("no scene");
    }
}
BENCHMARK(OpenGroups)->Arg(3000)->Arg(30000)->Unit(benchmark::kMillisecond);

// Lists of a million numbers

static std::string makeList(bool isWhole)
{
    std::string text;
    for (int i = 0; i < 1000000; i++) {
        if (isWhole)
            text += std::to_string(i * 7 % 262144) + " ";
        else
            append(text, std::sin(i) * 100);
    }
    return text;
}

template <class Type, class Array> static void parseList(benchmark::State& state, bool isWhole)
{
    DAE dae(nullptr, nullptr, "1.4.1");
    Type type(dae);
    std::string text = makeList(isWhole);
    for (auto _ : state) {
        // A new array for each iteration, so its growth is part of the measured time.
        Array array;
        type.stringToArray(text.data(), array);
        benchmark::DoNotOptimize(array.getRawData());
    }
}

template <class Number> static void parsePlain(benchmark::State& state, bool isWhole)
{
    std::string text = makeList(isWhole);
    for (auto _ : state) {
        // Allocated in the loop, as in parseList, but with its full size known beforehand.
        std::vector<Number> numbers(1000000);
        // from_chars does not skip leading spaces, so each step has to land on a digit or a sign.
        // Its ptr is just behind the number, and + 1 passes the space: in "12 7 " the first number
        // ends at 2 and the next starts at 3. After the last number `at` is the end of the text.
        const char* at = text.data();
        for (Number& number : numbers)
            at = std::from_chars(at, text.data() + text.size(), number).ptr + 1;
        benchmark::DoNotOptimize(numbers.data());
    }
}

static void ParseFloats(benchmark::State& state)
{
    parseList<ZDRIOCollada::DoubleType, daeDoubleArray>(state, false);
}
static void ParseFloats_from_chars(benchmark::State& state)
{
    parsePlain<double>(state, false);
}
static void ParseIndexes(benchmark::State& state)
{
    parseList<ZDRIOCollada::ULongType, daeTArray<daeULong>>(state, true);
}
static void ParseIndexes_from_chars(benchmark::State& state)
{
    parsePlain<uint64_t>(state, true);
}
BENCHMARK(ParseFloats)->Unit(benchmark::kMillisecond);
BENCHMARK(ParseFloats_from_chars)->Unit(benchmark::kMillisecond);
BENCHMARK(ParseIndexes)->Unit(benchmark::kMillisecond);
BENCHMARK(ParseIndexes_from_chars)->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
