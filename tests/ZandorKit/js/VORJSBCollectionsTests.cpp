/*
 * Runs short scripts against native arrays and dictionaries that are set as globals, and compares
 * the text or error message that comes back. The first tests change one collection from script and
 * then look at it from C++, so both sides must see the same object. The later ones go the other
 * way: arrays made by scripts are copied into native ones, where sharing, cycles, depth and length
 * matter.
 */
#include "ScriptContext.h"

#include <gtest/gtest.h>

// The rows run in order on one list. Cut to two items and then written at index 4, it has length 5
// with null at 2 and 3. The refused lengths after that must leave it at 5.
static const std::pair<const char*, const char*> kOnAnArray[] = {
    {"list.length", "3"},
    {"list[1]", "2"},
    {"list['']", "1"},
    {"list[7]", "undefined"},
    {"String(list)", "1,2,3"},
    {"list.nonsense = 5; list.nonsense", "undefined"},
    {"list.length = 2; list.join()", "1,2"},
    {"list[4] = 'x'; JSON.stringify(list)", "[1,2,null,null,\"x\"]"},
    {"list.length = 4e9", "RangeError: invalid array length at test.js:1"},
    {"list[4e8] = 1", "RangeError: invalid array length at test.js:1"},
    {"list.length = -1", "RangeError: invalid array length at test.js:1"},
    {"list.length", "5"},
    {"Object.keys(list).join()", "0,1,2,3,4"},
    {"list === same", "true"},
    {"list[0] = list", "Error: a collection can't contain itself at test.js:1"},
};

TEST(VORJSBCollections, KeepArraysLive)
{
    ScriptContext scripts;
    auto list = HBMutableArrayCreate();
    for (int number : {1, 2, 3})
        list->append(HBNumberCreate(number));
    scripts.context->globalValue()->setValue(list, "list"_hb);
    // Kept for a later row, which checks that reading the global again gives the identical script
    // object.
    scripts.run("const same = list");
    for (auto& [script, expected] : kOnAnArray)
        EXPECT_EQ(scripts.run(script), expected) << script;
    EXPECT_EQ(list->count(), 5);
    EXPECT_EQ(list->at(2), kHBNull);
    EXPECT_EQ(scripts.evaluate("list")->objectValue(), list);
}

// Each gives what it gives for a script's own array, and leaves the same behind.
TEST(VORJSBCollections, TakeTheFunctionsOfArrays)
{
    ScriptContext scripts;
    for (const char* operation : {"a.map(x => x * 2)", "a.sort()", "a.splice(1, 2, 'x')",
             "a.splice(0, 0, 7, 8)", "[...a, 1]", "a.pop()", "a.shift()", "a.push(9)",
             "a.unshift(0, 1)", "a.reverse()", "a.concat([4])", "a.indexOf(1)", "a.fill(0, 1)",
             "a.filter(x => x > 1)", "Array.isArray(a)", "a.entries().next().value",
             "[...a.keys()]", "a.slice(-2)", "a.includes(3)", "Array.from(a)", "1 in a"}) {
        auto list = HBMutableArrayCreate();
        for (int number : {3, 1, 2, 5})
            list->append(HBNumberCreate(number));
        scripts.context->globalValue()->setValue(list, "ours"_hb);
        // The braces keep a and r out of the global scope, so the text can run again and again.
        // For a.pop() both arrays must give [5,[3,1,2]].
        auto test = [&](const char* array) {
            return scripts.run(HBFormat(
                "{ const a = %s; const r = %s; JSON.stringify([r, a]) }", array, operation));
        };
        EXPECT_EQ(test("ours"), test("[3, 1, 2, 5]")) << operation;
    }
}

// An entry called toString hides the inherited function until it is deleted. The cycle in the last
// row runs through a script's own array and object, and is still found.
static const std::pair<const char*, const char*> kOnADictionary[] = {
    {"dictionary.a", "1"},
    {"dictionary.b = [2]; JSON.stringify(dictionary)", "{\"a\":1,\"b\":[2]}"},
    {"dictionary.toString = 3; dictionary.toString", "3"},
    {"delete dictionary.toString", "true"},
    {"delete dictionary.nonsense", "true"},
    {"'a' in dictionary && !('c' in dictionary)", "true"},
    {"{ const keys = []; for (const key in dictionary) keys.push(key); keys.join() }", "a,b"},
    {"typeof dictionary.toString", "function"},
    {"dictionary.b = [{dictionary}]", "Error: a collection can't contain itself at test.js:1"},
};

TEST(VORJSBCollections, KeepDictionariesLive)
{
    ScriptContext scripts;
    auto dictionary = HBMutableDictionaryCreate();
    dictionary->set("a"_hb, HBNumberCreate(1));
    scripts.context->globalValue()->setValue(dictionary, "dictionary"_hb);
    for (auto& [script, expected] : kOnADictionary)
        EXPECT_EQ(scripts.run(script), expected) << script;
    EXPECT_TRUE(dictionary->get<HBArray>("b"_hb));
}

TEST(VORJSBCollections, RefuseToChangeWhatIsImmutable)
{
    ScriptContext scripts;
    // On the empty list push writes index 0 first, hence its message.
    for (auto& [script, error] : std::initializer_list<std::pair<const char*, const char*>>{
             {"new VORNode().childNodes[0] = 1", "TypeError: 0 is read-only at test.js:1"},
             {"new VORNode().childNodes.push(1)", "TypeError: 0 is read-only at test.js:1"},
             {"new VORNode().childNodes.length = 0", "TypeError: length is read-only at test.js:1"},
         })
        EXPECT_EQ(scripts.run(script), error);
}

// An object that is there often is copied once.
TEST(VORJSBCollections, ShareWhatScriptsShare)
{
    ScriptContext scripts;
    // Sixty doublings share one array per level. Copied without sharing, they would become 2^60
    // leaves.
    auto tree = scripts
                    .evaluate("let tree = [1]; for (let i = 0; i < 60; i++) tree = [tree, tree];"
                              "tree")
                    ->arrayValue();
    EXPECT_EQ(tree->at(0), tree->at(1));
}

TEST(VORJSBCollections, AreCopiedFromScriptsUnlessTheyContainThemselves)
{
    ScriptContext scripts;
    // The closing 0 is the script's result, which would otherwise be the deep array itself.
    scripts.run("const property = new VORMaterial().diffuse; const ring = [1]; ring.push([ring]);"
                "let deep = []; for (let i = 0; i < 1e6; i++) deep = [deep]; 0");
    EXPECT_EQ(scripts.run("property.contents = ring"),
        "Error: an object that contains itself can't be copied at test.js:1");
    EXPECT_EQ(
        scripts.run("property.contents = deep"), "InternalError: too much recursion at test.js:1");
    // Scripts may have this length, as it is below 2^32, so the error comes from the copying.
    EXPECT_EQ(scripts.run("{ const wide = []; wide.length = 4e9; property.contents = wide }"),
        "RangeError: invalid array length at test.js:1");
}
