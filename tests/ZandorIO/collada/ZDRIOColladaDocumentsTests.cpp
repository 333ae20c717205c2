#include "ZandorIO/collada/ZDRIOColladaDocumentsInternal.h"

#include "Host/Base/GermanLocale.h"
#include "Host/Base/HBURL.h"
#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"
#include "ZandorIO/collada/ZDRIOColladaTypesInternal.h"

#include <gtest/gtest.h>

#include <cmath>

using ZDRIOCollada::Documents;

static std::string inLibrary(const std::string& text)
{
    return "<COLLADA version=\"1.4.1\"><library_geometries><geometry id=\"g\"><mesh>"
           "<source id=\"s\">"
        + text + "</source></mesh></geometry></library_geometries></COLLADA>";
}

static domCOLLADA* openText(Documents& documents, const std::string& text)
{
    return documents.open(HBURLCreate("file:///nowhere/a.dae").get(), text);
}

TEST(ZDRIOColladaDocuments, NumbersAreReadInAnyLocale)
{
    GermanLocale locale;
    Documents documents;
    auto root = openText(documents,
        inLibrary("<float_array id=\"f\" count=\"10\">+2 .5 5. 1E+2 12abc -INF 1.2.3 -34,5e1 1, 2"
                  "</float_array>"));
    ASSERT_TRUE(root);
    auto source = documents.dae().getDatabase()->typeLookup<domSource>().at(0);
    const auto& values = source->getFloat_array()->getValue();
    const double expected[] = {2, 0.5, 5, 100, 12, -INFINITY, 12.3, -345, 1, 2};
    ASSERT_EQ(values.getCount(), std::size(expected));
    for (size_t i = 0; i < std::size(expected); i++)
        EXPECT_EQ(values[i], expected[i]) << i;
}

TEST(ZDRIOColladaDocuments, RefuseWhatIsNoWholeDocument)
{
    std::string nodes;
    for (int i = 0; i < 100000; i++)
        nodes += "<node>";
    const std::string cases[] = {
        inLibrary("").substr(0, 100),
        "<html/>",
        "<COLLADA xmlns=\"http://www.collada.org/2008/03/COLLADASchema\"/>",
        "<!DOCTYPE COLLADA [<!ENTITY a \"b\">]><COLLADA/>",
        "<COLLADA><library_visual_scenes><visual_scene>" + nodes,
        "",
    };
    for (const auto& text : cases) {
        Documents documents;
        EXPECT_FALSE(openText(documents, text)) << text.substr(0, 100);
        EXPECT_TRUE(documents.roots().empty());
    }
}

TEST(ZDRIOColladaDocuments, KeepNamesAndTextsWhole)
{
    Documents documents;
    auto root = openText(documents,
        "<COLLADA xmlns=\"http://www.collada.org/2005/11/COLLADASchema\"><library_visual_scenes>"
        "<visual_scene><node id=\"K\u00F6rper\" name=\" Left Arm &amp; Hand "
        "\"><unknown><node/></unknown>"
        "<instance_node url=\"#K%C3%B6rper\"/></node></visual_scene></library_visual_scenes>"
        "<library_effects><effect><profile_GLSL><code sid=\"c\"><![CDATA[if (a < b && c)\n]]>;"
        "</code></profile_GLSL></effect></library_effects></COLLADA>");
    ASSERT_TRUE(root);
    auto database = documents.dae().getDatabase();
    auto nodes = database->typeLookup<domNode>();
    ASSERT_EQ(nodes.size(), 1u);
    EXPECT_STREQ(nodes[0]->getName(), "Left Arm & Hand");
    EXPECT_EQ(nodes[0]->getInstance_node_array()[0]->getUrl().getElement().cast(), nodes[0]);
    EXPECT_STREQ(
        database->typeLookup<domFx_code_profile>().at(0)->getValue(), "if (a < b && c)\n;");
}

TEST(ZDRIOColladaDocuments, ReadNamesThatAreNotInTheEncodingThatTheyClaim)
{
    Documents documents;
    ASSERT_TRUE(openText(documents,
        "<?xml version=\"1.0\" encoding=\"utf-8\"?><COLLADA><library_nodes><node id=\"a\"/>"
        "<node name=\"W\xFCrfel \x81\"/></library_nodes></COLLADA>"));
    auto nodes = documents.dae().getDatabase()->typeLookup<domNode>();
    ASSERT_EQ(nodes.size(), 2u);
    EXPECT_STREQ(nodes[1]->getName(), "W\u00FCrfel \u0081");
}

// UTF-16 has zeros from its first letter on.
TEST(ZDRIOColladaDocuments, EndAtTheZeroOfTheirString)
{
    std::string plain = "<COLLADA/>", wide = "\xFF\xFE";
    for (char letter : plain)
        wide += {letter, '\0'};
    for (const std::string& text : {plain + '\0', plain + '\0' + "left over", wide}) {
        Documents documents;
        EXPECT_TRUE(openText(documents, text)) << text;
    }
}

// The schema has a choice or a group in each of these places.
TEST(ZDRIOColladaDocuments, HoldAnyNumberOfElements)
{
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"<library_nodes><node>", "<scale>1 2 3</scale>", "</node></library_nodes>"},
        {"<library_animations><animation>", "<channel/>", "</animation></library_animations>"},
        {"<library_effects><effect><profile_GLSL><technique><pass>", "<blend_func/>",
            "</pass></technique></profile_GLSL></effect></library_effects>"},
    };
    for (auto [begin, element, end] : cases) {
        std::string text = std::string("<COLLADA>") + begin;
        for (int i = 0; i < 20000; i++)
            text += element;
        Documents documents;
        auto parent = openText(documents, text + end + "</COLLADA>");
        ASSERT_TRUE(parent) << begin;
        auto children = ZDRIOCollada::getChildren(parent);
        while (children.size() == 1)
            children = ZDRIOCollada::getChildren(children[0]);
        EXPECT_EQ(children.size(), 20000u) << begin;
    }
}

TEST(ZDRIOColladaDocuments, MakeReferencesOfPaths)
{
    const std::pair<std::string, std::string> cases[] = {
        {"my file.png", "my%20file.png"},
        {"my%20file.png", "my%20file.png"},
        {"100%.png", "100%25.png"},
        {" \n maps\\wood.png\t", "maps/wood.png"},
        {"C:\\art\\wood.png", "file:///C:/art/wood.png"},
        {"file:C:/wood.png", "file:///C:/wood.png"},
        {"file:maps/wood.png", "maps/wood.png"},
        {"file://maps/wood.png", "maps/wood.png"},
        {"file://C:\\art\\wood.png", "file:///C:/art/wood.png"},
        {"file://localhost/wood.png", "file://localhost/wood.png"},
        {"file:///maps/wood.png", "file:///maps/wood.png"},
        {"#a\\b c", "#a%5Cb%20c"},
        {"http://me:key@host:8080/a:b.png", "http://me%3Akey%40host%3A8080/a:b.png"},
        {"", ""},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(ZDRIOCollada::makeURIText(text), expected);
    EXPECT_EQ(ZDRIOCollada::unescapeAuthority("http://me%3Akey%40host%3A8080/a%3Ab.png"),
        "http://me:key@host:8080/a%3Ab.png");
}
