/*
 * Runs the deindexer on small COLLADA documents written as strings and compares the lists it
 * leaves behind with lists worked out by hand. makeGeometry and makeMorph build the text, deindex
 * parses it and runs the conditioner, and valuesOf reads a source back by its identifier.
 * Positions mostly carry their own index in x, so the expected numbers show which old position a
 * new vertex came from. The Documents object of a test has to outlive the root and the elements
 * taken from it. Two more tests cover the separation of meshes that share sources and the
 * conditioner's inputs and options.
 */
#include "ZandorIO/collada/ColladaText.h"
#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"
#include "ZandorIO/conditioners/DeindexerInternal.h"
#include "ZandorIO/conditioners/MeshSeparationInternal.h"

using ZDRIOCollada::Deindexer;
using ZDRIOCollada::Documents;
using ZDRIOCollada::findElementWithID;

// Parses the libraries under a made-up address and runs the conditioner on them in place, so the
// returned root shows the result. A test of a refusal passes the code that it expects from
// execute() in place of 0.
static domCOLLADA* deindex(Documents& documents, const std::string& libraries, int expected = 0)
{
    auto root = documents.open(
        HBURLCreate("file:///nowhere/a.dae").get(), "<COLLADA>" + libraries + "</COLLADA>");
    Deindexer deindexer;
    deindexer.setDAE(&documents.dae());
    EXPECT_EQ(deindexer.execute(), expected);
    return root;
}

// Turns whatever number type an array holds into double, so that indexes, counts and coordinates
// compare with one kind of list. A joint of -1 keeps its sign.
template <class Array> static std::vector<double> copyValues(const Array& array)
{
    std::vector<double> values;
    for (size_t i = 0; i < array.getCount(); i++)
        values.push_back(double(array[i]));
    return values;
}

// Gives an empty list for an unknown identifier. A known one has to belong to a source with a
// float_array, as the cast isn't checked.
static std::vector<double> valuesOf(domCOLLADA* root, const std::string& source)
{
    auto element = findElementWithID(root, source);
    return element ? copyValues(static_cast<domSource*>(element)->getFloat_array()->getValue())
                   : std::vector<double>();
}

// Names the sources id + "p" and id + "n" and the vertices id + "v", by which the tests find them
// again. The indexes are pairs of position and normal, thus six numbers a triangle: a list of 12
// gives a count of 2.
static std::string makeGeometry(const std::string& id, const std::vector<double>& positions,
    const std::vector<double>& normals, const std::vector<double>& indexes)
{
    return colladaGeometry(id,
        colladaSource(id + "p", 3, positions) + colladaSource(id + "n", 3, normals)
            + colladaVertices(id + "v", colladaInput("POSITION", id + "p")) + "<triangles count=\""
            + std::to_string(indexes.size() / 6) + "\">" + colladaInput("VERTEX", id + "v", 0)
            + colladaInput("NORMAL", id + "n", 1) + "<p>" + colladaList(indexes)
            + "</p></triangles>");
}

TEST(Deindexer, LetsWeightsFollowTheirPositions)
{
    std::vector<double> positions, normals;
    for (int i = 0; i < 4; i++)
        positions.insert(positions.end(), {double(i), 0, 0});
    for (int i = 0; i < 2; i++)
        normals.insert(normals.end(), {0, double(i), 0});
    // The counts 1 2 1 1 split the pairs in v by position: 0 has (0 0), 1 has (1 1) and (-1 2), 2
    // has (2 3) and 3 has (3 4).
    auto skin = "<library_controllers><controller id=\"c\"><skin source=\"#g\"><vertex_weights "
                "count=\"4\">"
        + colladaInput("JOINT", "j", 0) + colladaInput("WEIGHT", "w", 1)
        + "<vcount>1 2 1 1</vcount><v>0 0 1 1 -1 2 2 3 3 4</v></vertex_weights></skin></controller>"
          "</library_controllers>";
    Documents documents;
    // As pairs of position and normal the corners are (3,0) (0,0) (0,1) and (1,0) (3,0) (0,0).
    // Four of them differ. Position 0 becomes two vertices, and position 2, which no corner uses,
    // disappears.
    auto root = deindex(documents,
        "<library_geometries>"
            + makeGeometry("g", positions, normals, {3, 0, 0, 0, 0, 1, 1, 0, 3, 0, 0, 0})
            + "</library_geometries>" + skin);
    // The new vertices are positions 3, 0, 0 and 1.
    auto weights = documents.dae().getDatabase()->typeLookup<domSkin>().at(0)->getVertex_weights();
    EXPECT_EQ(weights->getCount(), 4u);
    // Both vertices made from position 0 repeat its pair, and the two pairs of position 1 move to
    // the end, so the counts become 1 1 1 2.
    EXPECT_EQ(copyValues(weights->getVcount()->getValue()), (std::vector<double>{1, 1, 1, 2}));
    EXPECT_EQ(copyValues(weights->getV()->getValue()),
        (std::vector<double>{3, 4, 0, 0, 0, 0, 1, 1, -1, 2}));
    EXPECT_EQ(valuesOf(root, "gp"), (std::vector<double>{3, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0}));
}

// Writes a morph with a single target, as the count is fixed at 1. The target's name stands in the
// source id + "t", where tests look after the run to see which geometry the morph refers to now.
static std::string makeMorph(
    const std::string& id, const std::string& base, const std::string& targets)
{
    return "<controller id=\"" + id + "\"><morph source=\"#" + base + "\"><source id=\"" + id
        + "t\"><Name_array count=\"1\">" + targets + "</Name_array></source><targets>"
        + colladaInput("MORPH_TARGET", id + "t") + "</targets></morph></controller>";
}

// Position x of a target is position x of its base and 10 more, or 20 more.
TEST(Deindexer, KeepsMorphTargetsInTheOrderOfTheirBases)
{
    auto positions = [](double first) {
        return std::vector<double>{first, 0, 0, first + 1, 0, 0, first + 2, 0, 0};
    };
    const std::vector<double> normals{0, 0, 1, 0, 1, 0};
    // Corners (2,0) (1,0) (0,0) and (2,1) (0,0) (1,0): position 2 comes with two normals, so the
    // base gets four vertices, at positions 2, 1, 0 and 2.
    const std::vector<double> split{2, 0, 1, 0, 0, 0, 2, 1, 0, 0, 1, 0};
    // y is a target of both a and b. Base a wants the order 2 1 0 2 and base b the order 1 2 0,
    // which one list of positions can't satisfy.
    auto geometries = makeGeometry("a", positions(0), normals, split)
        + makeGeometry("mesh", positions(10), normals, split) // like its base, and a tag's name
        + makeGeometry("y", positions(20), normals, {0, 0, 1, 1, 2, 0})
        + makeGeometry("b", positions(0), normals, {1, 0, 2, 0, 0, 0});
    auto morphs =
        makeMorph("m1", "a", "mesh") + makeMorph("m2", "a", "y") + makeMorph("m3", "b", "y");
    Documents documents;
    auto root = deindex(documents,
        "<library_geometries>" + geometries + "</library_geometries><library_controllers>" + morphs
            + "</library_controllers>");

    auto expectBelonging = [&](const std::string& base, const std::string& target,
                               double distance) {
        // Vertex i of the target has to belong to vertex i of the base. The step of 3 compares x
        // alone, since y and z are 0 in all these positions.
        auto from = valuesOf(root, base + "p"), to = valuesOf(root, target + "p");
        ASSERT_EQ(from.size(), to.size()) << target;
        for (size_t i = 0; i < from.size(); i += 3)
            EXPECT_EQ(to[i], from[i] + distance) << target << i;
    };
    EXPECT_EQ(valuesOf(root, "ap").size(), 12u); // four vertices
    expectBelonging("a", "mesh", 10);
    // The corners of "mesh" equal those of its base, so its normals have to be split in the same
    // way.
    EXPECT_EQ(valuesOf(root, "an"), valuesOf(root, "meshn"));
    expectBelonging("a", "y", 20);

    // Its other base has another order, so that morph got a copy.
    auto names = static_cast<domSource*>(findElementWithID(root, "m3t"))->getName_array();
    std::string copy = names->getValue()[0];
    EXPECT_NE(copy, "y");
    auto geometry = static_cast<domGeometry*>(findElementWithID(root, copy));
    ASSERT_TRUE(geometry);
    auto mesh = geometry->getMesh();
    // makeGeometry writes the positions first, so source 0 of the copy holds them.
    std::string source = ZDRIOCollada::getAttribute(mesh->getSource_array()[0], "id");
    auto from = valuesOf(root, "bp"), to = valuesOf(root, source);
    ASSERT_EQ(from.size(), to.size());
    // Base b starts with position 1, so its first x is 1 and that of the copy 21.
    EXPECT_EQ(from[0] + 20, to[0]);
    // The copy's vertices have to refer to the source inside the copy. With a reference to that of
    // y they would show the order made for a.
    EXPECT_EQ(
        ZDRIOCollada::resolve<domSource>(mesh->getVertices()->getInput_array()[0]->getSource()),
        findElementWithID(root, source));

    // Shown by itself, a target with other corners still has its triangle.
    auto triangles =
        static_cast<domGeometry*>(findElementWithID(root, "y"))->getMesh()->getTriangles_array()[0];
    // After the run p has one index a corner, which leads straight to a position. The triangle
    // named positions 0, 1 and 2 with x 20, 21 and 22, and has to do so however the vertices are
    // ordered now.
    std::vector<double> corners;
    for (double index : copyValues(triangles->getP()->getValue()))
        corners.push_back(valuesOf(root, "yp")[size_t(index) * 3]);
    EXPECT_EQ(corners, (std::vector<double>{20, 21, 22}));
}

// It has other corners than its base, of which none is at position 1.
static void expectCopyOfShownTarget(const std::string& begin, const std::string& end)
{
    // The corners of a are (0,0) (1,1) (2,0), those of t (2,1) (0,0) (2,0). By itself t therefore
    // shows x 12, 10, 12 and normals with y 1, 0, 0, while the morph needs 10, 11, 12 in the order
    // of its base.
    auto geometries =
        makeGeometry("a", {0, 0, 0, 1, 0, 0, 2, 0, 0}, {0, 0, 1, 0, 1, 0}, {0, 0, 1, 1, 2, 0})
        + makeGeometry("t", {10, 0, 0, 11, 0, 0, 12, 0, 0}, {0, 0, 1, 0, 1, 0}, {2, 1, 0, 0, 2, 0});
    Documents documents;
    // The instance shows t outside the morph, so its own corners have to survive and the morph has
    // to name a copy.
    auto root = deindex(documents,
        "<library_geometries>" + begin + geometries + end
            + "</library_geometries><library_controllers>" + makeMorph("m", "a", "t")
            + "</library_controllers><library_nodes><node><instance_geometry url=\"#t\"/></node>"
              "</library_nodes>");
    auto mesh = static_cast<domGeometry*>(findElementWithID(root, "t"))->getMesh();
    std::vector<double> places, heights;
    for (double index : copyValues(mesh->getTriangles_array()[0]->getP()->getValue())) {
        places.push_back(valuesOf(root, "tp")[size_t(index) * 3]);
        heights.push_back(valuesOf(root, "tn")[size_t(index) * 3 + 1]);
    }
    EXPECT_EQ(places, (std::vector<double>{12, 10, 12}));
    EXPECT_EQ(heights, (std::vector<double>{1, 0, 0}));

    auto names = static_cast<domSource*>(findElementWithID(root, "mt"))->getName_array();
    auto copy = static_cast<domGeometry*>(findElementWithID(root, names->getValue()[0]));
    ASSERT_TRUE(copy);
    std::string source = ZDRIOCollada::getAttribute(copy->getMesh()->getSource_array()[0], "id");
    EXPECT_EQ(valuesOf(root, "ap"), (std::vector<double>{0, 0, 0, 1, 0, 0, 2, 0, 0}));
    EXPECT_EQ(valuesOf(root, source), (std::vector<double>{10, 0, 0, 11, 0, 0, 12, 0, 0}));
}

// Runs once with the geometries directly in their library and once with them inside a technique,
// as the targets have to be handled alike in both places.
TEST(Deindexer, LeavesTargetsAloneThatAreShownThemselves)
{
    expectCopyOfShownTarget("", "");
    expectCopyOfShownTarget("<extra><technique>", "</technique></extra>"); // where anything may be
}

// Each morph would get a copy of all that its target holds.
TEST(Deindexer, CopiesNoMillionsOfElementsWithoutValues)
{
    // If one morph kept the target and the 19 others got full copies, there would be 20 x 20000 =
    // 400000 extras, which is the upper limit below.
    static constexpr size_t kMorphs = 20, kExtras = 20000;
    const std::vector<double> positions{0, 0, 0, 1, 0, 0, 2, 0, 0}, normals{0, 0, 1, 0, 1, 0};
    auto geometries = makeGeometry("t", positions, normals, {0, 0, 1, 1, 2, 0});
    std::string extras, morphs;
    for (size_t i = 0; i < kExtras; i++)
        extras += "<extra/>";
    // At this point geometries holds just t, so the last end tag is its own and the extras become
    // part of the target.
    geometries.insert(geometries.rfind("</geometry>"), extras);
    for (size_t i = 0; i < kMorphs; i++) {
        std::string base = "b" + std::to_string(i);
        // Base 0 has its corners at 0, 2, 0 and the others at 1, 2, 0, so no single order of the
        // target suits all of them.
        geometries += makeGeometry(base, positions, normals, {i ? 1. : 0, 0, 2, 0, 0, 0});
        morphs += makeMorph("m" + std::to_string(i), base, "t");
    }
    Documents documents;
    deindex(documents,
        "<library_geometries>" + geometries + "</library_geometries><library_controllers>" + morphs
            + "</library_controllers>");
    size_t count = documents.dae().getDatabase()->typeLookup<domExtra>().size();
    // More than the original 20000 shows that some copy was made together with its extras.
    EXPECT_GT(count, kExtras);
    EXPECT_LT(count, kExtras * kMorphs);
}

// Each mesh gets its own, however many there are. Huge ones aren't copied without end, even if only
// their names are long.
TEST(MeshSeparation, CopiesSmallSourcesForAllMeshesThatShareThem)
{
    // The first case has to end with 30 x 1901 = 57030 sources: 30 for each mesh and the 30
    // originals. In the second, one source has a name of 1 << 22 = 4194304 characters. Some mesh
    // still has to get a copy, but not all ten.
    struct {
        size_t sources, meshes, nameLength;
        bool areAllCopied;
    } cases[] = {{30, 1900, 1, true}, {1, 10, 1 << 22, false}};
    for (const auto& [sourceCount, meshCount, nameLength, areAllCopied] : cases) {
        std::string sources, inputs, meshes;
        for (size_t i = 0; i < sourceCount; i++) {
            std::string id = "s" + std::to_string(i), source = colladaSource(id, 3, {0, 0, 0});
            // The first '>' ends the start tag, so the name becomes an attribute of the source.
            source.insert(source.find('>'), " name=\"" + std::string(nameLength, 'n') + "\"");
            sources += source;
            inputs += colladaInput("POSITION", id);
        }
        // These meshes have vertices but no sources. Their inputs refer to the ones in geometry g.
        for (size_t i = 0; i < meshCount; i++)
            meshes += colladaGeometry("g" + std::to_string(i), colladaVertices("v", inputs));
        Documents documents;
        documents.open(HBURLCreate("file:///nowhere/a.dae").get(),
            "<COLLADA><library_geometries>" + colladaGeometry("g", sources) + meshes
                + "</library_geometries></COLLADA>");
        ZDRIOCollada::separateMeshes(documents.dae().getDatabase());
        size_t count = documents.dae().getDatabase()->typeLookup<domSource>().size();
        EXPECT_GT(count, sourceCount);
        EXPECT_EQ(count == sourceCount * (1 + meshCount), areAllCopied) << count;
    }
}

// The target has no primitives and thus no corners to go by, so it has to follow its base. The
// base lists NORMAL ahead of POSITION, which means that its positions aren't the first input. Its
// triangle 2 1 0 reverses the vertices, and q has to be reversed along with p.
TEST(Deindexer, AcceptsTargetsThatHaveOnlyPositions)
{
    const std::vector<double> positions{0, 0, 0, 1, 0, 0, 2, 0, 0};
    auto base = colladaSource("n", 3, positions) + colladaSource("p", 3, positions)
        + colladaVertices("v", colladaInput("NORMAL", "n") + colladaInput("POSITION", "p"))
        + "<triangles count=\"1\">" + colladaInput("VERTEX", "v", 0) + "<p>2 1 0</p></triangles>";
    auto target =
        colladaSource("q", 3, positions) + colladaVertices("w", colladaInput("POSITION", "q"));
    Documents documents;
    auto root = deindex(documents,
        "<library_geometries>" + colladaGeometry("a", base) + colladaGeometry("b", target)
            + "</library_geometries><library_controllers>" + makeMorph("m", "a", "b")
            + "</library_controllers>");
    EXPECT_EQ(valuesOf(root, "p"), (std::vector<double>{2, 0, 0, 1, 0, 0, 0, 0, 0}));
    EXPECT_EQ(valuesOf(root, "q"), valuesOf(root, "p"));
}

// A base of three positions can't be blended with a target of two, so execute() has to return 1.
TEST(Deindexer, RefusesTargetsWithOtherNumbersOfPositions)
{
    Documents documents;
    deindex(documents,
        "<library_geometries>"
            + makeGeometry("a", {0, 0, 0, 1, 0, 0, 2, 0, 0}, {0, 0, 1}, {0, 0, 1, 0, 2, 0})
            + makeGeometry("x", {0, 0, 0, 1, 0, 0}, {0, 0, 1}, {0, 0, 1, 0, 1, 0})
            + "</library_geometries><library_controllers>" + makeMorph("m", "a", "x")
            + "</library_controllers>",
        1);
}

// Lines know nothing of normals. Their corners are those of the triangles where positions agree.
TEST(Deindexer, LetsPrimitivesWithOtherInputsShareVertices)
{
    // The triangle uses the pairs (0,0) (1,1) (2,0). The line's corner at position 1 can share the
    // triangle's vertex 1 and its normal, but position 3 occurs in no triangle and needs a vertex
    // of its own.
    auto mesh = colladaSource("p", 3, {0, 0, 0, 1, 0, 0, 2, 0, 0, 3, 0, 0})
        + colladaSource("n", 3, {0, 0, 1, 0, 1, 0})
        + colladaVertices("v", colladaInput("POSITION", "p")) + "<lines count=\"1\">"
        + colladaInput("VERTEX", "v", 0) + "<p>1 3</p></lines>" + "<triangles count=\"1\">"
        + colladaInput("VERTEX", "v", 0) + colladaInput("NORMAL", "n", 1)
        + "<p>0 0 1 1 2 0</p></triangles>";
    Documents documents;
    auto root = deindex(
        documents, "<library_geometries>" + colladaGeometry("g", mesh) + "</library_geometries>");
    auto lines = documents.dae().getDatabase()->typeLookup<domLines>().at(0);
    EXPECT_EQ(copyValues(lines->getP()->getValue()), (std::vector<double>{1, 3}));
    // Four vertices of three numbers each: the normals grow from two to one a vertex, including
    // the one that just the line uses.
    EXPECT_EQ(valuesOf(root, "n").size(), 12u);
}

// Output 0 follows input 0, and setOutput refuses a name until setOutputProperties has been called
// with false as its second argument. There is no input 1: setting it fails, and reading it gives
// an empty string.
TEST(Conditioner, KnowsItsInputsAndOptions)
{
    Deindexer conditioner;
    EXPECT_TRUE(conditioner.setInput(0, "in"));
    EXPECT_EQ(conditioner.getOutput(0), "in"); // they are linked at first
    EXPECT_FALSE(conditioner.setOutput(0, "out"));
    EXPECT_FALSE(conditioner.setOutputProperties(0, true, true));
    EXPECT_TRUE(conditioner.setOutputProperties(0, false, true));
    EXPECT_TRUE(conditioner.setOutput(0, "out"));
    EXPECT_EQ(conditioner.getOutput(0), "out");
    EXPECT_FALSE(conditioner.setInput(1, "in"));
    EXPECT_EQ(conditioner.getInput(1), "");

    conditioner.addFloatOption("size", "Size", "How large", 2);
    // A second option of the same name doesn't replace the first, so the default stays 2.
    conditioner.addFloatOption("size", "Size", "How large", 3);
    float size = 0;
    EXPECT_TRUE(conditioner.getFloatOption("size", size));
    EXPECT_EQ(size, 2);
    EXPECT_FALSE(conditioner.setFloatOption("width", 1));
}
