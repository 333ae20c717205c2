/*
 * Renders a small animated COLLADA scene twice, once loaded without options and once with
 * metresWithYUp(), and expects the same pictures from both. The string builders make two
 * documents: a stage with geometry, a skin, materials and animations, and a studio with the camera
 * and the light, which the stage refers to by relative URL. Both must be in one folder before the
 * stage is loaded. Snapshots at three times are then compared across the loadings, where they
 * should agree, and across the times, where they should not.
 */
#include "ZandorIO/collada/ColladaAnimationText.h"
#include "ZandorKit/Vorlane.h"

// A small stage in centimetres with Z up

// Rectangles between the points of a grid, from (low, low) to (high, high).
static std::string makeGrid(const std::string& id, int columns, int rows,
    const std::vector<double>& normal, const std::function<ZDRVector3(int, int)>& pointAt)
{
    // Points are stored row by row, columns + 1 to a row. The corners are pairs of a point index
    // and a normal index, and the latter stays 0 because the whole grid shares one normal.
    std::vector<double> points, corners;
    for (int row = 0; row <= rows; row++) {
        for (int column = 0; column <= columns; column++) {
            auto [x, y, z] = pointAt(column, row);
            points.insert(points.end(), {x, y, z});
            // A cell starts at first, and above is the point one row further. With one column, the
            // cell in row 1 has first = 2 and above = 4 and gets the corners 2, 3, 5, 4, which go
            // around the rectangle without crossing it.
            double first = row * (columns + 1) + column, above = first + columns + 1;
            // The last row and the last column have points but start no cell: 1 by 8 cells need 2
            // by 9 = 18 points.
            if (row < rows && column < columns)
                for (double corner : {first, first + 1, above + 1, above})
                    corners.insert(corners.end(), {corner, 0});
        }
    }
    auto count = std::to_string(rows * columns);
    // Four corners with two offsets make 8 numbers in the p list for each 4 in the vcount list.
    // The three have to change together.
    return colladaGeometry(id,
        colladaSource(id + "-p", 3, points) + colladaSource(id + "-n", 3, normal)
            + colladaVertices(id + "-v", colladaInput("POSITION", id + "-p")) + "<polylist count=\""
            + count + "\" material=\"m\">" + colladaInput("VERTEX", id + "-v", 0)
            + colladaInput("NORMAL", id + "-n", 1) + "<vcount>"
            + colladaList(std::vector<double>(size_t(rows * columns), 4)) + "</vcount><p>"
            + colladaList(corners) + "</p></polylist>");
}

static std::string makeColor(const std::string& id, const std::string& color)
{
    // The material takes the id itself, and its effect the id with "-fx", so that one name is
    // enough to bind it. The colour is the text of four numbers.
    return "<library_effects><effect id=\"" + id
        + "-fx\"><profile_COMMON><technique sid=\"t\"><lambert><diffuse><color>" + color
        + "</color></diffuse></lambert></technique></profile_COMMON></effect></library_effects>"
          "<library_materials><material id=\""
        + id + "\"><instance_effect url=\"#" + id + "-fx\"/></material></library_materials>";
}

static std::string bind(const std::string& material)
{
    // The symbol has to be the material name that makeGrid gives its polylist, or the target is
    // not applied to the rectangles.
    return "<bind_material><technique_common><instance_material symbol=\"m\" target=\"#" + material
        + "\"/></technique_common></bind_material>";
}

// A reed that bends, a leaf that circles around it, and a floor below them.
static std::string makeStage()
{
    auto reed = makeGrid("reed", 1, 8, {0, -1, 0}, [](int column, int row) {
        return ZDRVector3{column * 40.0 - 20, 0, row * 25.0};
    });
    std::string influences, counts;
    // Vertices 0 to 7 are the four lowest rows, up to a height of 75, and follow joint 0. The
    // other ten, from 100 to 200, follow joint 1. The second number of a pair points to the single
    // weight 1 in source "w".
    for (int vertex = 0; vertex < 18; vertex++) {
        counts += "1 ";
        influences += vertex < 8 ? "0 0 " : "1 0 ";
    }
    // The second inverse bind matrix moves by -100 in Z, which undoes the stalk's translation of
    // 100. The reed therefore keeps its shape while the angle is 0, and the two numbers must stay
    // opposite.
    auto skin =
        "<library_controllers><controller id=\"skin\"><skin source=\"#reed\"><source "
        "id=\"j\"><Name_array id=\"jn\" count=\"2\">root stalk</Name_array></source>"
        "<source id=\"b\"><float_array id=\"bn\" count=\"32\">1 0 0 0 0 1 0 0 0 0 1 0 0 0 0 "
        "1 1 0 0 0 0 1 0 0 0 0 1 -100 0 0 0 1</float_array><technique_common><accessor "
        "source=\"#bn\" count=\"2\" stride=\"16\"><param type=\"float4x4\"/></accessor>"
        "</technique_common></source>"
        + colladaSource("w", 1, {1}) + "<joints>" + colladaInput("JOINT", "j")
        + colladaInput("INV_BIND_MATRIX", "b") + "</joints><vertex_weights count=\"18\">"
        + colladaInput("JOINT", "j", 0) + colladaInput("WEIGHT", "w", 1) + "<vcount>" + counts
        + "</vcount><v>" + influences
        + "</v></vertex_weights></skin></controller></library_controllers>";
    auto floor = makeGrid("floor", 16, 16, {0, 0, 1}, [](int column, int row) {
        return ZDRVector3{column * 25.0 - 200, row * 25.0 - 200, 0};
    });
    // The leaf lies from 100 to 140 in X, away from the Z axis, so a turn of its node about Z
    // carries it along a circle.
    auto leaf = makeGrid("leaf", 1, 1, {0, -1, 0}, [](int column, int row) {
        return ZDRVector3{100 + column * 40.0, 0, 50 + row * 40.0};
    });
    // An animation finds its target by a node's id and the sid of a transform, so these names must
    // agree with the node text below. The eye's translate stands before its lookat, so it lifts
    // the camera without changing its direction.
    return inCentimetresWithZUp(colladaDocument("<library_geometries>" + reed + floor + leaf
            + "</library_geometries>" + skin + makeColor("red", "1 0.2 0.1 1")
            + makeColor("green", "0.2 1 0.2 1") + makeColor("grey", "0.8 0.8 0.8 1")
            + colladaAnimations(colladaAnimation("bend", "stalk/a.ANGLE", {{0, 1}, {0, 60}})
                + colladaAnimation("circle", "leaf-node/a.ANGLE", {{0, 1}, {0, 90}})
                + colladaAnimation("rise", "eye/t.Z", {{0, 1}, {0, 50}})),
        "<node id=\"root\" sid=\"root\"><node id=\"stalk\" sid=\"stalk\"><translate>0 0 100"
        "</translate><rotate sid=\"a\">0 1 0 0</rotate></node></node><node name=\"reed\">"
        "<instance_controller url=\"#skin\"><skeleton>#root</skeleton>"
            + bind("red") + "</instance_controller></node>"
            + colladaNode("floor", "#floor", bind("grey"))
            + "<node id=\"leaf-node\" name=\"leaf\"><rotate sid=\"a\">0 0 1 0</rotate>"
              "<instance_geometry url=\"#leaf\">"
            + bind("green")
            + "</instance_geometry></node><node id=\"eye\" name=\"eye\"><translate sid=\"t\">0 0 0"
              "</translate><lookat>0 -500 300 0 0 70 0 0 1</lookat><instance_camera "
              "url=\"studio.dae#camera\"/></node><node><lookat>100 -200 400 0 0 0 0 0 1</lookat>"
              "<instance_light url=\"studio.dae#spot\"/></node>"));
}

static std::string makeStudio()
{
    // The stage asks for the ids "camera" and "spot". The eye is about 550 from the point it looks
    // at, well between the near and far distances, which are lengths and depend on the unit like
    // the points do.
    return inCentimetresWithZUp(colladaDocument(
        "<library_cameras><camera id=\"camera\"><optics><technique_common><orthographic>"
        "<ymag>200</ymag><aspect_ratio>1</aspect_ratio><znear>100</znear><zfar>1000</zfar>"
        "</orthographic></technique_common></optics></camera></library_cameras><library_lights>"
        "<light id=\"spot\"><technique_common><spot><color>1 1 1</color><falloff_angle>40"
        "</falloff_angle></spot></technique_common></light></library_lights>",
        ""));
}

// The number of pixels that differ by more than rounding.
static int compare(const HGImage* a, const HGImage* b)
{
    // Both pictures must have the same size and bytes per row, as the layout of a is used to read
    // b too.
    int count = 0;
    for (int64_t y = 0; y < a->layout.height; y++) {
        for (int64_t x = 0; x < a->layout.width; x++) {
            int64_t place = y * a->layout.bytesPerRow + 4 * x;
            int difference = 0;
            for (int i = 0; i < 4; i++)
                difference =
                    std::max(difference, std::abs(a->bytes()[place + i] - b->bytes()[place + i]));
            // The channel that differs most decides. A difference of 4 is let through, and one of
            // 5 counts the pixel once, however many channels differ.
            count += difference > 4;
        }
    }
    return count;
}

TEST(ZDRIOColladaStage, LooksTheSameInOtherUnitsAndAxes)
{
    TemporaryFolder folder;
    folder.write("studio.dae", makeStudio());
    auto url = urlOf(folder.write("stage.dae", makeStage()));
    std::vector<HBRef<HGImage>> pictures;
    // Pictures 0 to 2 come from the loading without options and 3 to 5 from the other, in the same
    // order of times. The comparisons below rely on this order.
    for (const auto& options : {HBRef<HBDictionary>(), metresWithYUp()}) {
        auto scene = VORScene::sceneWithURL(url, options);
        ASSERT_TRUE(scene);
        auto renderer = VORRenderer::offscreenRendererWithSize({256, 256});
        renderer->setScene(scene);
        renderer->setPointOfView(scene->rootNode()->childNodeWithName("eye"_hb));
        for (double time : {0.0, 0.5, 1.0}) {
            renderer->setCurrentTime(time);
            pictures.push_back(renderer->copySnapshotWithSize({256, 256}));
            ASSERT_TRUE(pictures.back());
        }
    }
    // Of 65536 pixels fewer than 100 may differ between the loadings. Each time must also differ
    // from the next in more than 1000, with 2 compared to 0, because a scene that stood still
    // would pass the first check.
    for (size_t i = 0; i < 3; i++) {
        EXPECT_LT(compare(pictures[i], pictures[i + 3]), 100) << i;
        EXPECT_GT(compare(pictures[i], pictures[(i + 1) % 3]), 1000) << i;
    }
}
