// Reading a binary property list of 20 MB that is shaped like a scene archive, beside libxml2
// reading the same tree as XML.

#include "Host/Base/HBArray.h"
#include "Host/Base/HBNumber.h"
#include "Host/Base/HBPropertyList.h"

#include <benchmark/benchmark.h>
#include <libxml/parser.h>

#include <thread>

// Makes 44,000 dictionaries of seven strings and a transform of 16 numbers each, so about a
// million leaves. The readers and the writer all start from this same tree.
static HBRef<HBObject> makeList()
{
    HBString* const keys[] = {"name"_hb, "identifier"_hb, "geometry"_hb, "material"_hb, "camera"_hb,
        "light"_hb, "parent"_hb};
    auto list = HBMutableArrayCreate();
    for (int i = 0; i < 44000; i++) {
        auto node = HBMutableDictionaryCreate();
        // The number at the end, as in "name-17", makes each string differ from all others, so
        // that none can be stored once for several nodes. The keys, on the other hand, repeat in
        // each node.
        for (HBString* key : keys)
            node->set(key, HBStringCreate(std::string(key->text()) + "-" + std::to_string(i)));
        auto transform = HBMutableArrayCreate();
        for (int j = 0; j < 16; j++)
            transform->append(HBNumberCreate(float(i) + float(j) / 16));
        node->set("transform"_hb, transform);
        list->append(node);
    }
    return list;
}

// Appends the object and all it contains by calling itself for the elements of arrays and
// dictionaries. What is neither of these nor a number is written as a string. Text goes in as it
// is, without escaping, so it must not contain characters such as < or &; the strings of
// makeList() do not.
static void appendXML(std::string& xml, const HBObject* object)
{
    if (auto array = HBCast<HBArray>(object)) {
        xml += "<array>";
        for (HBObject* element : *array)
            appendXML(xml, element);
        xml += "</array>";
    } else if (auto dictionary = HBCast<HBDictionary>(object)) {
        xml += "<dict>";
        for (auto [key, value] : *dictionary) {
            xml += "<key>" + std::string(HBCopyDescription(key)->text()) + "</key>";
            appendXML(xml, value);
        }
        xml += "</dict>";
    } else {
        // The name carries its closing bracket, so that one string ends both tags: "real>" gives
        // <real>2.5</real>.
        std::string element = HBCast<HBNumber>(object) ? "real>" : "string>";
        xml += "<" + element + std::string(HBCopyDescription(object)->text()) + "</" + element;
    }
}

static std::string makeXML()
{
    std::string xml = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<plist version=\"1.0\">";
    auto list = makeList();
    appendXML(xml, list);
    return xml + "</plist>\n";
}

static void readBinary(benchmark::State& state)
{
    auto list = makeList();
    auto data = HBPropertyListCreateData(list);
    // Each round also lets go of the tree it has read, as does the loop with libxml2 by freeing
    // its document.
    for (auto _ : state)
        benchmark::DoNotOptimize(HBPropertyListCreateWithData(data));
    state.SetBytesProcessed(state.iterations() * data->length());
}

static void readXML(benchmark::State& state)
{
    std::string xml = makeXML();
    auto data = HBDataCreate(xml.data(), int64_t(xml.size()));
    // The same function as in readBinary() gets the XML, without being told which format it is.
    for (auto _ : state)
        benchmark::DoNotOptimize(HBPropertyListCreateWithData(data));
    state.SetBytesProcessed(state.iterations() * data->length());
}

static void readXMLWithLibxml2(benchmark::State& state)
{
    std::string xml = makeXML();
    for (auto _ : state)
        xmlFreeDoc(xmlReadMemory(xml.data(), int(xml.size()), nullptr, nullptr, 0));
    // The rate is in bytes of XML, which is longer than the binary form of the same tree. To
    // compare the formats, look at the times, not at the rates.
    state.SetBytesProcessed(state.iterations() * int64_t(xml.size()));
}

static void writeBinary(benchmark::State& state)
{
    auto list = makeList();
    for (auto _ : state)
        benchmark::DoNotOptimize(HBPropertyListCreateData(list));
}

BENCHMARK(readBinary)->Unit(benchmark::kMillisecond);
BENCHMARK(readXMLWithLibxml2)->Unit(benchmark::kMillisecond);
BENCHMARK(readXML)->Unit(benchmark::kMillisecond);
BENCHMARK(writeBinary)->Unit(benchmark::kMillisecond);

int main(int count, char** arguments)
{
    std::thread([] {}).join(); // counting is cheaper in a process that has had one thread only
    benchmark::Initialize(&count, arguments);
    benchmark::RunSpecifiedBenchmarks();
}
