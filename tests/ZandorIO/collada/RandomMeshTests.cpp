/*
 * Builds random COLLADA meshes as text, remembers which index every corner has for every source,
 * loads the text and compares the loaded corner values with those indexes. RandomMesh makes both
 * the text and the list of groups in its constructor, and expectedValue computes a value from
 * source and index alone, so no table of numbers is needed. The groups are sorted by kind before
 * the comparison, as element k of the mesh is compared with group k.
 */
#include "ZandorIO/collada/ColladaText.h"

#include <algorithm>
#include <random>

// Random documents, against what they say. Component k of value i of source s is 100 s + 10 i + k.

static constexpr struct {
    const char* semantic;
    size_t componentCount;
} kSources[] = {{"POSITION", 3}, {"NORMAL", 3}, {"COLOR", 3}, {"TEXCOORD", 2}, {"TEXCOORD", 2}};
// With at most six values of three components, 100 s + 10 i + k is different for each number. 341
// is source 3, value 4, component 1.
static constexpr int kSourceCount = std::size(kSources), kValueCount = 6;

// As meshes list them.
static constexpr std::pair<const char*, int> kKinds[] = {
    {"lines", 2}, {"triangles", 3}, {"polylist", 3}, {"polygons", 3}};

struct Group {
    // An index into kKinds, by which the groups are sorted.
    int kind;
    std::vector<std::array<int, kSourceCount>> corners; // the index for each source, -1 for none
};

class RandomMesh {
public:
    explicit RandomMesh(std::mt19937& random)
        : random(random)
        , vertexSourceCount(1 + pick(3))
    {
        // The first one to three sources belong to the vertices and share the offset of VERTEX.
        // POSITION is always among them. The rest may become inputs of the primitives.
        std::string inputs;
        for (int i = 0; i < kSourceCount; i++) {
            addSource(i);
            if (i < vertexSourceCount)
                inputs += colladaInput(kSources[i].semantic, "s" + std::to_string(i));
        }
        text += colladaVertices("v", inputs);
        for (int i = 1 + pick(4); i > 0; i--)
            addGroup(pick(std::size(kKinds)));
        // The text keeps its random order of primitives. A stable sort leaves groups of one kind
        // in the order of the text.
        std::ranges::stable_sort(groups, {}, &Group::kind);
    }

    std::string text;
    std::vector<Group> groups;

private:
    int pick(int end) { return int(random() % unsigned(end)); }

    void addSource(int source)
    {
        size_t count = kSources[source].componentCount;
        // Padding before and between the values keeps the -1, so a reader that ignores offset or
        // stride gets wrong numbers. With three components, offset 2 and stride 5, value 1 starts
        // at number 7.
        int offset = pick(3), stride = int(count) + pick(3);
        std::vector<double> numbers(size_t(offset + kValueCount * stride), -1);
        for (int i = 0; i < kValueCount; i++) {
            for (int k = 0; k < int(count); k++)
                numbers[size_t(offset + i * stride + k)] = 100 * source + 10 * i + k;
        }
        text += colladaSource("s" + std::to_string(source), count, numbers,
            "count=\"" + std::to_string(kValueCount) + "\" stride=\"" + std::to_string(stride)
                + "\" offset=\"" + std::to_string(offset) + "\"");
    }

    // Inputs use offsets of their own, share one, or leave one out.
    void addGroup(int kind)
    {
        std::array<int, kSourceCount> offsets;
        offsets.fill(-1);
        int vertexOffset = pick(3);
        std::string inputs = colladaInput("VERTEX", "v", vertexOffset);
        for (int i = 0; i < kSourceCount; i++) {
            if (i < vertexSourceCount) {
                offsets[size_t(i)] = vertexOffset;
            } else if (pick(4)) {
                offsets[size_t(i)] = pick(4);
                inputs += colladaInput(
                    kSources[i].semantic, "s" + std::to_string(i), offsets[size_t(i)], i);
            }
        }
        Group group{kind, {}};
        std::string list, name = kKinds[kind].first;
        for (int i = 0; i < kKinds[kind].second; i++) {
            std::array<int, 4> indexes;
            // Offsets up to the highest one get a number, even if no input reads it: with VERTEX
            // at 1 and another input at 3, a corner has four numbers. The maximum is at least 0,
            // because source 0 has the offset of VERTEX.
            for (int k = 0; k <= std::ranges::max(offsets); k++)
                list += std::to_string(indexes[size_t(k)] = pick(kValueCount)) + " ";
            auto& corner = group.corners.emplace_back();
            std::ranges::transform(offsets, corner.begin(),
                [&](int offset) { return offset < 0 ? -1 : indexes[size_t(offset)]; });
        }
        text += "<" + name + " count=\"1\">" + inputs + (kind == 2 ? "<vcount>3</vcount>" : "")
            + "<p>" + list + "</p></" + name + ">";
        groups.push_back(group);
    }

    // Has to be declared before vertexSourceCount, whose initial value is already drawn from it.
    std::mt19937& random;
    int vertexSourceCount;
};

// Sources of two components have their second one turned over on loading: value 2 of source 3 is
// 320, 321 in the text and 320, 1 - 321 = -320 in the mesh.
static ZDRVector3 expectedValue(int source, int index)
{
    double first = 100 * source + 10 * index;
    return kSources[source].componentCount == 3 ? ZDRVector3{first, first + 1, first + 2}
                                                : ZDRVector3{first, 1 - (first + 1), 0};
}

TEST(ZDRIOColladaMeshes, HaveWhatRandomDocumentsSay)
{
    // Each run of the test draws another seed. The trace prints it with the text, and the loop
    // ends after the first document that fails.
    unsigned seed = std::random_device()();
    std::mt19937 random(seed);
    for (int run = 0; run < 100 && !HasFailure(); run++) {
        RandomMesh expected(random);
        SCOPED_TRACE("seed " + std::to_string(seed) + "\n" + expected.text);
        auto loaded = loadText(colladaMeshDocument(expected.text));
        auto mesh = meshOf(loaded.scene, "n");
        ASSERT_TRUE(mesh);
        ASSERT_EQ(ZDRMeshGetElementsCount(mesh), int64_t(expected.groups.size()));
        auto sources = ZDRMeshCopyAllSources(mesh);
        for (int64_t i = 0; i < sources->count(); i++) {
            auto source = sources->at<ZDRMeshSource>(i);
            // The identifiers are "s0" to "s4", so one digit is enough to tell the source.
            int place = ZDREntityGetID(source)->text()[1] - '0';
            for (size_t k = 0; k < expected.groups.size(); k++) {
                auto values = cornersOf(mesh, int64_t(k), source);
                const auto& corners = expected.groups[k].corners;
                ASSERT_EQ(values.size(), corners.size());
                for (size_t n = 0; n < corners.size(); n++) {
                    int index = corners[n][size_t(place)];
                    // Where a group has no input for a source, the text says nothing about the
                    // values, so they aren't compared.
                    if (index >= 0) {
                        EXPECT_EQ(values[n], expectedValue(place, index)) << place << k << n;
                    }
                }
            }
        }
    }
}
