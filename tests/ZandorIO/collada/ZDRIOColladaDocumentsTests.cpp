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

static domCOLLADA* openText(
    Documents& documents, const std::string& text, const char* url = "file:///nowhere/a.dae")
{
    return documents.open(HBURLCreate(url).get(), text);
}

static std::string nest(int depth)
{
    std::string begin, end;
    for (int i = 0; i < depth; i++) {
        begin += "<node>";
        end += "</node>";
    }
    return "<COLLADA><library_nodes>" + begin + end + "</library_nodes></COLLADA>";
}

TEST(ZDRIOColladaDocuments, NumbersAreReadInAnyLocale)
{
    GermanLocale locale;
    Documents documents;
    auto root = openText(documents,
        inLibrary("<float_array id=\"f\" count=\"11\">+2 .5 5. 1E+2 12abc -INF 1.2.3 -34,5e1 1, 2 "
                  "3e0.5</float_array>"));
    ASSERT_TRUE(root);
    auto source = documents.dae().getDatabase()->typeLookup<domSource>().at(0);
    const auto& values = source->getFloat_array()->getValue();
    const double expected[] = {2, 0.5, 5, 100, 12, -INFINITY, 12.3, -345, 1, 2, 3};
    ASSERT_EQ(values.getCount(), std::size(expected));
    for (size_t i = 0; i < std::size(expected); i++)
        EXPECT_EQ(values[i], expected[i]) << i;
}

TEST(ZDRIOColladaDocuments, RefuseWhatIsNoWholeDocument)
{
    std::string attributes, defaults, choices, namespaces;
    for (int i = 0; i < 100000; i++)
        attributes += " a" + std::to_string(i) + "=\"\"";
    for (int i = 0; i < 1000; i++)
        defaults += " a" + std::to_string(i) + " CDATA \"\"";
    for (int i = 0; i < 50000; i++)
        choices += "b|";
    for (int i = 0; i < 1001; i++)
        namespaces += " xmlns:a" + std::to_string(i) + "=\"b\"";
    const std::string cases[] = {
        inLibrary("").substr(0, 100),
        "<html/>",
        "<COLLADA xmlns=\"http://www.collada.org/2008/03/COLLADASchema\"/>",
        "<!DOCTYPE COLLADA [<!ENTITY a \"b\">]><COLLADA/>",
        "<!DOCTYPE COLLADA [<!ATTLIST COLLADA" + defaults + ">]><COLLADA/>",
        "<!DOCTYPE COLLADA [<!ATTLIST COLLADA a (" + choices + "b) \"b\">]><COLLADA/>",
        "<COLLADA" + attributes + "/>",
        "<COLLADA" + namespaces + "/>",
        "<COLLADA><library_nodes><node/></COLLADA>",
        nest(1087),
        nest(100000),
        "",
    };
    for (const auto& text : cases) {
        Documents documents;
        EXPECT_FALSE(openText(documents, text)) << text.substr(0, 100);
        EXPECT_TRUE(documents.roots().empty());
        ASSERT_TRUE(openText(documents, "<COLLADA/>"));
        EXPECT_FALSE(openText(documents, text, "file:///nowhere/b.dae")) << text.substr(0, 100);
        EXPECT_EQ(documents.roots().size(), 1u);
        EXPECT_TRUE(documents.dae().getDatabase()->typeLookup<domNode>().empty());
    }
}

TEST(ZDRIOColladaDocuments, AreNestedAsDeeplyBesideOthers)
{
    Documents documents;
    EXPECT_TRUE(openText(documents, nest(1086)));
    EXPECT_TRUE(openText(documents, nest(1086), "file:///nowhere/b.dae"));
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

// Behind the memory for a name, others lie. An "any" would be freed twice.
TEST(ZDRIOColladaDocuments, LeaveOutNamesThatTheModelCannotHold)
{
    Documents documents;
    std::string longest(127, 'a');
    auto root = openText(documents,
        "<COLLADA><extra><technique><a" + longest + "/><" + longest + "><any id=\"b\"/></" + longest
            + "></technique></extra></COLLADA>");
    ASSERT_TRUE(root);
    auto children = ZDRIOCollada::getChildren(root->getExtra_array()[0]->getTechnique_array()[0]);
    ASSERT_EQ(children.size(), 1u);
    EXPECT_EQ(children[0]->getElementName(), longest);
    EXPECT_TRUE(ZDRIOCollada::getChildren(children[0]).empty());
}

// To add one, the model looks through those that are there.
TEST(ZDRIOColladaDocuments, LeaveOutUnknownAttributesBeyondHundreds)
{
    std::string many;
    for (int i = 0; i < 5000; i++)
        many += " a" + std::to_string(i) + "=\"b\"";
    Documents documents;
    auto root = openText(documents,
        "<COLLADA><extra><technique" + many + " profile=\"c\"><unknown" + many
            + "/></technique></extra></COLLADA>");
    ASSERT_TRUE(root);
    auto technique = root->getExtra_array()[0]->getTechnique_array()[0];
    EXPECT_STREQ(technique->getProfile(), "c");
    auto unknown = ZDRIOCollada::getChild(technique, "unknown");
    EXPECT_EQ(ZDRIOCollada::getAttribute(unknown, "a255"), "b");
    EXPECT_EQ(ZDRIOCollada::getAttribute(unknown, "a256"), "");
}

// Each takes a kilobyte and more, wherever it stands. Those with a text are never too many.
TEST(ZDRIOColladaDocuments, LeaveOutEmptyUnknownElementsBeyondThousands)
{
    const std::pair<std::string, bool> cases[] = {{"<a/>", false}, {"<a>1</a>", true}};
    for (const auto& [element, areAllKept] : cases) {
        std::string technique = "<technique>", techniques;
        for (int i = 0; i < 1000; i++)
            technique += element;
        for (int i = 0; i < 60; i++)
            techniques += technique + "</technique>";
        Documents documents;
        auto root = openText(documents, "<COLLADA><extra>" + techniques + "</extra></COLLADA>");
        ASSERT_TRUE(root);
        size_t count = 0;
        for (auto place : ZDRIOCollada::getChildren(root->getExtra_array()[0]))
            count += ZDRIOCollada::getChildren(place).size();
        EXPECT_GE(count, 50000u);
        EXPECT_EQ(count == 60000, areAllKept) << count;
    }
}

// Else a million letters there are a million for each node.
TEST(ZDRIOColladaDocuments, LeaveOutAttributesThatOnlyTheirHeadHas)
{
    Documents documents;
    ASSERT_TRUE(openText(documents,
        "<!DOCTYPE COLLADA [<!ATTLIST node name CDATA \"a\">]><COLLADA><library_nodes>"
        "<node id=\"b\"/></library_nodes></COLLADA>"));
    auto node = documents.dae().getDatabase()->typeLookup<domNode>().at(0);
    EXPECT_EQ(ZDRIOCollada::getAttribute(node, "id"), "b");
    EXPECT_EQ(ZDRIOCollada::getAttribute(node, "name"), "");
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

// The schema has a choice, a group or anything at all in each of these places.
TEST(ZDRIOColladaDocuments, HoldAnyNumberOfElements)
{
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"<library_nodes><node>", "<scale>1 2 3</scale>", "</node></library_nodes>"},
        {"<library_animations><animation>", "<channel/>", "</animation></library_animations>"},
        {"<library_effects><effect><profile_GLSL><technique><pass>", "<blend_func/>",
            "</pass></technique></profile_GLSL></effect></library_effects>"},
        {"<extra><technique>", "<anything/>", "</technique></extra>"},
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

TEST(ZDRIOColladaDocuments, CopyElementsWithAllThatTheyHold)
{
    std::string blending;
    for (int i = 0; i < 2000; i++)
        blending += "<blend_func/>";
    Documents documents;
    ASSERT_TRUE(openText(documents,
        inLibrary("<float_array id=\"f\" count=\"2\">1 2</float_array><technique profile=\"a\">"
                  "<b id=\"c\" d=\"e\">text<b/></b><profile_GLSL><technique><pass>"
            + blending + "</pass></technique></profile_GLSL></technique>")));
    auto source = documents.dae().getDatabase()->typeLookup<domSource>().at(0);
    EXPECT_EQ(daeElement::compare(*source, *ZDRIOCollada::copyElement(source)), 0);
    auto other = ZDRIOCollada::copyElement(source, "-2");
    EXPECT_STREQ(other->getID(), "s-2");
    EXPECT_STREQ(ZDRIOCollada::getChild(other, "float_array")->getID(), "f-2");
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
        {std::string(5000, 'a') + "/../b.dae#c", ""}, // which would keep the model busy
        {"", ""},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(ZDRIOCollada::makeURIText(text), expected);
    EXPECT_EQ(ZDRIOCollada::unescapeAuthority("http://me%3Akey%40host%3A8080/a%3Ab.png"),
        "http://me:key@host:8080/a%3Ab.png");
}
