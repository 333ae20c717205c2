#include "ZandorKit/Vorlane.h"
#include "ZandorRuntime/Core/MeshFixtures.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"

#include "LogLines.h"
#include "TemporaryFolder.h"

static HBRef<ZDRGeometry> load(const TemporaryFolder& folder, const std::string& text)
{
    auto url = HBURLCreateWithFileSystemPath(folder.write("model.obj", text));
    auto scene = VORScene::sceneWithURL(url);
    auto node = scene ? scene->rootNode()->childNodes().at(0) : nullptr;
    return node && node->geometry() ? node->geometry()->geometryRef() : nullptr;
}

static double areaOf(ZDRMesh* mesh)
{
    ZDRVertexReader positions(ZDRMeshGetVertices(mesh));
    double area = 0;
    for (int64_t i = 0; i < ZDRMeshGetElementsCount(mesh); i++) {
        for (auto [a, b, c] : trianglesOf(ZDRMeshGetElementAtIndex(mesh, i))) {
            ZDRVector3 cross;
            ZDRVector3CrossProduct(positions.vector3(b) - positions.vector3(a),
                positions.vector3(c) - positions.vector3(a), &cross);
            area += cross.z / 2;
        }
    }
    return area;
}

static const std::string kSquare = "v 0 0 0\nv 1 0 0\nv 1 1 0\nv 0 1 0\n";

TEST(ZDRIOObj, GivesEachMaterialOfAGroupItsElement)
{
    TemporaryFolder folder;
    folder.write("the colours.mtl",
        "newmtl a\nKd 1 0 0\nNs 500\nnewmtl b b\nKd 0 0 1\nmap_Kd -s 2 2 1 missing\\picture.png\n");
    LogLines log;
    auto geometry = load(folder,
        "mtllib the colours.mtl\n" + kSquare
            + "usemtl a\ng one\nf 1 2 3\nusemtl b b\nf 1 3 4\ng two\nf 1 2 4");
    ASSERT_TRUE(geometry);
    std::string found;
    ZDRMesh* mesh = ZDRGeometryGetMesh(geometry);
    for (int64_t i = 0; i < ZDRMeshGetElementsCount(mesh); i++) {
        found += HBFormat("%@:%@ ", ZDREntityGetName(ZDRMeshGetElementAtIndex(mesh, i)),
            ZDRMaterialGetName(ZDRGeometryGetMaterialAtIndex(geometry, i)));
    }
    EXPECT_EQ(found, " two:b b  one:a  one:b b ");
    EXPECT_EQ(ZDREffectCommonProfileGetFloatProperty(
                  ZDRMaterialGetCommonProfile(ZDRGeometryGetMaterialAtIndex(geometry, 1)), 8),
        0.5f);
}

TEST(ZDRIOObj, ReadsWhatOtherProgramsWrite)
{
    TemporaryFolder folder;
    auto area = [&](const std::string& text) {
        return areaOf(ZDRGeometryGetMesh(load(folder, text).get()));
    };
    EXPECT_NEAR(
        area("v 0 0 0\nv 2 0 0\nv 2 1 0\nv 1 1 0\nv 1 2 0\nv 0 2 0\nf 1 2 3 4 5 6\n"), 3, 1e-6);
    EXPECT_NEAR(area(kSquare + "f -4 -3 -2 \\\n-1"), 1, 1e-6);
    EXPECT_NEAR(area(kSquare + "f 1 2\nf 1 2 3 4"), 1, 1e-6);
    for (const char* end : {"\n", "\r\n", "\r"}) {
        std::string text = "v +1 1.5E1\t-2e-1 0.5 0.5 0.5\nv 0 0 0\nv 1 0 0\nf 1 2 3\n";
        for (size_t at = 0; (at = text.find('\n', at)) != text.npos; at += strlen(end))
            text.replace(at, 1, end);
        auto geometry = load(folder, text);
        ASSERT_TRUE(geometry);
        auto first = ZDRVertexReader(ZDRMeshGetVertices(ZDRGeometryGetMesh(geometry))).vector3(0);
        EXPECT_EQ(first, (ZDRVector3{1, 15, double(-0.2f)}));
    }
}

TEST(ZDRIOObj, JoinsEqualCornersAndGivesFacesTheirOwnNormals)
{
    TemporaryFolder folder;
    auto geometry = load(folder,
        kSquare
            + "vt 0.25 0.75\nvn 1 0 0\nf 1/1/1 2/1/1 3/1/1\nf 1/1/1 3/1/1 4/1/1\nf 1/1 2/1 3/1\n");
    ASSERT_TRUE(geometry);
    ZDRMesh* mesh = ZDRGeometryGetMesh(geometry);
    auto normals = numbersOf(ZDRMeshGetNormals(mesh));
    ASSERT_EQ(normals.size(), 7u * 3);
    EXPECT_EQ(normals[0], 1);
    EXPECT_EQ(normals[20], 1); // up
    auto coordinates = ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticTexcoord, 0);
    EXPECT_EQ(ZDRVertexReader(coordinates).vector2(0), (ZDRVector2{0.25, 0.25}));
}

TEST(ZDRIOObj, SaysWhatIsWrong)
{
    TemporaryFolder folder;
    HBRef<HBError> error;
    auto load = [&](const std::string& path) {
        error = nullptr;
        return VORScene::sceneWithURL(HBURLCreateWithFileSystemPath(path), nullptr, &error);
    };
    EXPECT_FALSE(load(folder / "missing.obj"));
    EXPECT_TRUE(error);
    EXPECT_FALSE(load(folder.write("empty.obj", "# nothing\n")));
    EXPECT_TRUE(error);
    std::string text = kSquare + "vt 0 0\nvn 0 0 1\nusemtl a\nf 1/1/1 2/1/1 3/1/1 4/1/1\n";
    for (size_t i = 0; i < text.size() * 8; i += 5) {
        std::string damaged = text;
        damaged[i / 8] = char(damaged[i / 8] ^ 1 << i % 8);
        load(folder.write("damaged.obj", damaged)); // a scene or an error
    }
}
