/*
 * Checks how values cross between scripts and native objects, in both directions. The first tests
 * let scripts write and read properties and compare the results as text; the later ones take
 * script values from the C++ side as objects, lists, dictionaries and structures. Tests that care
 * about warnings create a LogLines before running scripts and empty it with take(), so that each
 * count covers just what ran since the last call. A ScriptContext keeps its globals between
 * scripts, which lets a later script see what an earlier one declared.
 */
#include "LogLines.h"
#include "ScriptContext.h"
#include "TemporaryFolder.h"

#include <gtest/gtest.h>

// Each row holds a script and the text of its last expression. The rows run in order in one
// context and share one node, so state carries over: the row that reads node.light.color needs the
// row before it, which has set the light to null. Rows that declare names do so within braces, as
// a second const of the same name at the top level would be an error. Whole numbers are cut and
// wrapped to 32 bits: 3.9 gives 3, and 2 ** 32 + 7 gives 7.
static const std::pair<const char*, const char*> kValues[] = {
    // Numbers, booleans and texts
    {"node.opacity = 0.5; node.opacity", "0.5"},
    {"node.opacity = '0.25'; node.opacity", "0.25"},
    {"node.renderingOrder = 3.9; node.renderingOrder", "3"},
    {"node.renderingOrder = 2 ** 32 + 7; node.renderingOrder", "7"},
    {"node.renderingOrder = NaN; node.renderingOrder", "0"},
    {"node.hidden = true; node.hidden", "true"},
    {"node.hidden = 0; node.hidden", "false"},
    {"node.hidden = 'yes'; node.hidden", "true"},
    {"node.hidden = undefined; node.hidden", "false"},
    {"node.name = 'Å\\0𝄞'; node.name === 'Å\\0𝄞'", "true"},
    {"node.name = 12; node.name", "12"},
    {"node.name = null; node.name", "undefined"},

    // Vectors and transforms are copies
    {"node.position = new VORVector3(1, 2, 3); node.position.x = 5; String(node.position)",
        "vec3{1.000000 2.000000 3.000000}"},
    {"node.position === node.position", "false"},
    {"node.rotation = new VORVector4(0, 1, 0, 2); node.rotation.w", "2"},
    {"node.scale = new VORVector3(2, 2, 2); node.transform.m22", "2"},
    {"node.transform = new VORTransform(); node.scale.x", "1"},
    {"node.worldTransform = new VORTransform([2]); node.worldTransform.m11", "1"},
    {"{ const p = new VORMaterial().diffuse, t = new VORTransform(); t.makeTranslation(0.5, 0, 0);"
     "p.contentsTransform = t; p.contentsTransform.m41 }",
        "0.5"},

    // Objects
    {"node.light = new VORLight(); node.light === node.light", "true"},
    {"node.light = null; node.light", "undefined"},
    {"node.light.color = 1", "TypeError: node.light is undefined at test.js:1"},
    {"node.targetNode = node; node.targetNode === node", "true"},
    {"{ const m = new VORMaterial(); m.diffuse.contents = new VORColor(0, 1, 0);"
     "m.diffuse.contents.g }",
        "1"},
    {"{ const m = new VORMaterial(), l = new VORLayer(); l.contents = new VORColor(0, 1, 0);"
     "m.diffuse.contents = l; m.diffuse.contents instanceof VORColor }",
        "true"},
    {"{ const m = new VORMaterial(); m.diffuse.contents = m;"
     "String(m).split('contents=<VORMaterial>').length }",
        "2"},
    {"{ const m = new VORMaterial().presentationMaterial, p = m.reflective;"
     "p.removeAnimationForKey('fade'); m.multiply.contents.r }",
        "1"},
    {"{ const a = new VORAnimation(); a.toValue = new VORImage(); a.toValue }", "undefined"},
    {"node.constructor === VORNode && node instanceof VORNode", "true"},
    {"node instanceof VORVector3 || {} instanceof VORNode", "false"},
    {"new VORVector3(1, 2, 3) instanceof VORVector3", "true"},
    {"node.addChildNode === node.addChildNode", "true"},
    {"node.childNodes === node.childNodes", "true"},

    // Value classes
    {"{ const c = new VORColor(); [c.r, c.g, c.b, c.a].join() }", "1,0,0,1"},
    {"{ const c = new VORColor(0.5); [c.r, c.g, c.b, c.a].join() }", "0.5,0.5,0.5,1"},
    {"{ const c = new VORColor(0.5, 0.25); [c.r, c.g, c.b, c.a].join() }", "0.5,0.5,0.5,0.25"},
    {"{ const c = new VORColor(0.5, 0.25, 1); [c.r, c.g, c.b, c.a].join() }", "0.5,0.25,1,1"},
    {"String(new VORColor(1, 0, 0))", "(1, 0, 0, 1)"},
    {"new VORVector3(1, 2).z", "0"},
    {"new VORVector2(0.1, 0).x === Math.fround(0.1)", "true"},
    {"{ const v = new VORVector3(); v.x = 0.1; v.x }", "0.1"},
    {"new VORVector3(1, 2, 3).dot(new VORVector3(4, 5, 6))", "32"},
    {"new VORVector3(3, 4, 0).length()", "5"},
    {"{ const t = new VORTransform(); t.makeTranslation(10, 0, 0);"
     "String(new VORVector3(1, 2, 3).multMatrix4x4(t)) }",
        "vec3{11.000000 2.000000 3.000000}"},
    {"{ const t = new VORTransform(); t.makeScale(0, 0, 0); t.invert().m11 }", "1"},
    {"{ const t = new VORTransform([2, 0, 0, 0, 0, 4]); t.invert().m22 }", "0.25"},
    {"{ const b = new VORBoundingBox(); b.min = new VORVector3(1, 1, 1); b.min.x }", "0"},
    {"{ const s = new VORBoundingSphere(); s.radius = 2; s.radius }", "2"},
    {"node.getBoundingBox()", "undefined"},
    {"{ const n = new VORNode(); n.geometry = new VORBox(); n.geometry.width = 4;"
     "n.getBoundingBox().max.x + n.geometry.getBoundingSphere().radius > 4 }",
        "true"},

    // Animations
    {"{ const a = new VORAnimation(); a.keyPath = 'position'; a.toValue = new VORVector3(1, 2, 3);"
     "a.duration = 0.1; a.repeatCount = 2; a.timingFunction = new VORTimingFunction('easeIn');"
     "node.addAnimationForKey(a, 'way'); const b = node.animationForKey('way');"
     "[b instanceof VORAnimation, b.keyPath, b.toValue, b.duration, b.repeatCount,"
     "b.timingFunction instanceof VORTimingFunction, node.animationKeys()].join() }",
        "true,position,vec3{1.000000 2.000000 3.000000},0.1,2,true,way"},
    {"new VORAnimation().timingFunction", "undefined"},
    {"VORTransaction.begin(); VORTransaction.animationTimingFunction = 'easeOut';"
     "{ const f = VORTransaction.animationTimingFunction; VORTransaction.commit(); String(f) }",
        "<VORTimingFunction"},

    // Arguments that are missing or too many
    {"node.childNodeWithName()", "undefined"},
    {"{ const c = new VORNode(); node.insertChildNodeAtIndex(c, 0, 'more'); c.parentNode === node "
     "}",
        "true"},
};

// Runs the whole table against one node. An exception also comes back as text from run(), which is
// how a row can expect a TypeError.
TEST(ScriptValues, GoBothWays)
{
    LogLines log;
    ScriptContext scripts;
    scripts.run("const node = new VORNode();");
    for (auto& [script, expected] : kValues) {
        auto result = scripts.run(script);
        // An expected text that starts with '<' is only a beginning, as the rest of such a
        // description is left open. For "<VORTimingFunction" the result is cut to its first 18
        // characters before the comparison.
        if (std::string_view(expected).starts_with('<'))
            result = result.substr(0, strlen(expected));
        EXPECT_EQ(result, expected) << script;
    }
    // No row may log a line, not even one whose value isn't kept, such as the image given as
    // toValue, which reads back as undefined.
    EXPECT_EQ(log.take(), std::vector<std::string>());
}

// The node is made natively and handed to the script as a global, so the script writes to the very
// object that is examined here. What is read is the presentation instance, not the node itself,
// and this happens after the flush.
TEST(ScriptValues, ReachTheSceneWithTheNextFlush)
{
    ScriptContext scripts;
    auto node = VORNode::node();
    scripts.context->globalValue()->setValue(node, "node"_hb);
    scripts.run("node.position = new VORVector3(1, 2, 3)");
    VORTransaction::flush();
    auto shown = HBCast<VORNode>(node->presentationInstance())->position();
    EXPECT_EQ(shown, (VORVector3{1, 2, 3}));
}

// What is no vector leaves the node where it is.
TEST(ScriptValues, RefuseWhatIsNoVectorWithALine)
{
    // Pairs a script with the setter that its log line must name. A vector of the wrong size is
    // refused rather than cut or filled up, as with four numbers for a position or three for a
    // rotation. Null is refused for a transform, though it is a valid way to clear a light.
    static const std::pair<const char*, const char*> kCases[] = {
        {"node.position = new VORVector4(5, 5, 5, 5)", "VORNode::setPosition"},
        {"node.position = '5 5 5'", "VORNode::setPosition"},
        {"node.scale = 3", "VORNode::setScale"},
        {"node.rotation = new VORVector3()", "VORNode::setRotation"},
        {"node.pivot = {}", "VORNode::setPivot"},
        {"node.transform = null", "VORNode::setTransform"},
        {"new VORMaterial().diffuse.contentsTransform = 1",
            "VORMaterialProperty::setContentsTransform"},
    };
    LogLines log;
    ScriptContext scripts;
    scripts.run("const node = new VORNode(); node.position = new VORVector3(1, 2, 3);");
    for (auto& [script, setter] : kCases) {
        scripts.run(script);
        // Taking the lines in each round keeps one case from being counted in the next. The
        // assertion on the size must come before lines[0] is read, which would be out of bounds if
        // nothing had been logged.
        auto lines = log.take();
        ASSERT_EQ(lines.size(), 1u) << script;
        EXPECT_EQ(lines[0],
            HBFormat("[VORKit ERROR] error in %s - invalid argument (test.js:1)", setter));
    }
    // The leading line break moves the statement to the second line, which shows that the logged
    // place follows the script and isn't a fixed text.
    scripts.run("\nnode.position = [1, 2, 3]");
    EXPECT_TRUE(log.take().at(0).ends_with("(test.js:2)"));
    // Had part of a refused vector or text got through, a 5 would show up here.
    EXPECT_EQ(scripts.run("String(node.position)"), "vec3{1.000000 2.000000 3.000000}");
}

// Writes a scene natively and opens it again from a script. The file name contains a space, and
// the script gets the plain path, not a URL.
TEST(ScriptValues, IncludeScenesFromFiles)
{
    TemporaryFolder folder;
    auto path = HBStringCreate(folder / "a ship.zdr");
    auto scene = VORScene::scene();
    auto ship = VORNode::node();
    ship->setName("ship"_hb);
    scene->rootNode()->addChildNode(ship);
    ASSERT_TRUE(scene->writeToURL(HBURLCreateWithFileSystemPath(path->text())));
    LogLines log;
    ScriptContext scripts;
    scripts.context->globalValue()->setValue(path, "path"_hb);
    EXPECT_EQ(scripts.run("new VORScene(path).rootNode.childNodes[0].name"), "ship");
    EXPECT_EQ(log.take(), std::vector<std::string>());
    // A path without a file throws nothing: the script still gets a scene with an empty root node,
    // and the log gets one line. The log was emptied just before, so that line belongs to this
    // script.
    EXPECT_EQ(scripts.run("new VORScene(path + 'x').rootNode.childNodes.length"), "0");
    EXPECT_EQ(log.take().size(), 1u);
}

// From the application's side.

TEST(ScriptValues, BecomeObjectsOfTheWantedClass)
{
    ScriptContext scripts;
    auto value = [&](const char* script) { return scripts.evaluate(script); };
    // The wanted class decides about conversion: the text '3' becomes the number 3 when a number
    // is asked for, but stays a text when no class is named.
    EXPECT_EQ(value("'3'")->objectValueOfClass<HBNumber>()->doubleValue(), 3);
    EXPECT_TRUE(HBCast<HBString>(value("'3'")->objectValue()));
    EXPECT_EQ(value("true")->objectValue(), kHBTrue);
    EXPECT_EQ(value("null")->objectValue(), nullptr);
    // Script dates count milliseconds from the start of 1970, while the native seconds start
    // 978307200 seconds later: 978307201000 / 1000 - 978307200 = 1.
    EXPECT_EQ(value("new Date(978307201000)")->dateValue()->seconds, 1);
    // Duplicates merge in a set, so the three elements 1, 1 and 'a' leave two.
    EXPECT_EQ(value("[1, 1, 'a']")->objectValueOfClass<HBSet>()->count(), 2);
    EXPECT_EQ(value("new Set([1, 2])")->objectValueOfClass<HBSet>()->count(), 2);
    auto list = HBCast<HBArray>(value("[1, null, {a: [2]}]")->objectValue());
    ASSERT_TRUE(list && list->count() == 3);
    // Within a list null becomes the object kHBNull, which keeps its place and the count of 3.
    // Null on its own, as tested above, becomes a null pointer instead.
    EXPECT_EQ(list->at(1), kHBNull);
    // Conversion goes down into nested values: the object within the list is a dictionary, and the
    // list within that is an array.
    EXPECT_TRUE(list->at<HBDictionary>(2)->get<HBArray>("a"_hb));
    EXPECT_TRUE(
        HBEqual(value("new VORVector3(1, 2, 3)")->objectValue(), VORBoxValue(VORVector3{1, 2, 3})));
    EXPECT_TRUE(HBCast<HGColor>(value("new VORColor()")->objectValue()));
    EXPECT_TRUE(HBCast<VORJSBFunctionValue>(value("() => 1")->objectValue()));
    EXPECT_EQ(value("VORNode")->classValue(), &kVORNodeClass);
    EXPECT_EQ(value("1")->type(), kVORJSBTypeNumber);
    EXPECT_TRUE(value("[]")->isArray() && value("new Date()")->isDate());
    EXPECT_TRUE(value("new VORNode()")->isInstanceOfConstructor("VORNode"_hb));
}

TEST(ScriptValues, AreListsAndDictionariesThatCanBeChanged)
{
    ScriptContext scripts;
    auto list = scripts.evaluate("const list = [1, 2]; list");
    // The list goes from [1, 2] to ["first", 1, 2], then to ["first", null, 2] and at last to
    // ["first", null]. A null pointer is stored as null and doesn't remove the element.
    list->insertObjectInSelfAtIndex("first"_hb, 0);
    list->replaceObjectInSelfAtIndex(1, nullptr);
    EXPECT_EQ(list->countOfSelf(), 3);
    EXPECT_EQ(list->objectInSelfAtIndex(1), kHBNull);
    list->removeObjectFromSelfAtIndex(2);
    // Reading the list by its name in a script shows that the calls changed the script's own array
    // and not a converted copy.
    EXPECT_EQ(scripts.run("JSON.stringify(list)"), "[\"first\",null]");
    EXPECT_EQ(scripts.evaluate("({})")->countOfSelf(), 0);

    // The proxy works on the script's object in the same way: {a: 1} gains b and then loses a. A
    // key that is gone gives a null pointer.
    auto object = VORJSBDictionaryProxy::proxyWithValue(scripts.evaluate("const o = {a: 1}; o"));
    object->setObject(2, "b"_hb);
    object->removeObjectForKey("a"_hb);
    EXPECT_EQ(object->count(), 1);
    EXPECT_TRUE(HBEqual(object->objectForKey("b"_hb), HBNumberCreate(2)));
    EXPECT_EQ(object->objectForKey("a"_hb), nullptr);
    EXPECT_EQ(scripts.run("JSON.stringify(o)"), "{\"b\":2}");
}

// A native object may pass from one context to another: the second one sees it as a node of its
// own VORNode class, while the native object behind both values stays the same. A function can't
// be carried over like that, so setting it logs an error instead.
TEST(ScriptValues, OfAnotherContextAreMadeAnew)
{
    ScriptContext first, second;
    auto node = first.evaluate("new VORNode()");
    second.context->globalValue()->setValue(node, "node"_hb);
    EXPECT_EQ(second.run("node instanceof VORNode"), "true");
    EXPECT_EQ(second.evaluate("node")->object(), node->object());
    LogLines log;
    second.context->globalValue()->setValue(first.evaluate("() => 1"), "function"_hb);
    EXPECT_EQ(log.take(),
        std::vector<std::string>{"JS Exception Error: this function belongs to another context"});
}

TEST(ScriptValues, IncludeStructuresThatTheApplicationRegisters)
{
    // Registration takes a function for each direction and is a static call, made without a
    // context. The first function fills a new script object, the second reads one and returns
    // whether it could.
    VORJSBValue::registerStructType<HGRect>(
        [](VORJSBValue* object, const HGRect& rect) {
            object->setValue(rect.x, "x"_hb);
            object->setValue(rect.width, "width"_hb);
        },
        [](const VORJSBValue* object, HGRect* rect) {
            // Only an object is asked for its key, so a plain number such as 5 ends up without a
            // width and is refused. The rectangle is written to only once a width has been found.
            auto width = object->isObject() ? object->valueForKey("width"_hb) : nullptr;
            if (width)
                rect->width = width->numberValue();
            return width != nullptr;
        });
    ScriptContext scripts;
    HGRect rect{1, 2, 3, 4};
    scripts.context->globalValue()->setValue(scripts.context->valueWithStruct(rect), "r"_hb);
    // Just the members that the first function sets appear: of 1, 2, 3, 4 the script sees x as 1
    // and width as 3.
    EXPECT_EQ(scripts.run("JSON.stringify(r)"), "{\"x\":1,\"width\":3}");
    EXPECT_TRUE(scripts.evaluate("({width: 7})")->structValue(&rect));
    EXPECT_EQ(rect.width, 7);
    LogLines log;
    EXPECT_FALSE(scripts.evaluate("5")->structValue(&rect));
    EXPECT_EQ(log.take().size(), 1u);
}
