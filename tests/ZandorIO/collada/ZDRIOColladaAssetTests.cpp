/*
 * Checks what is read from the header part of a COLLADA document and from its scene-wide extras.
 * The date and authoring-tool helpers are called directly with strings. The other tests splice
 * markup into a minimal document text, load it, and look at the scene, at an option the caller
 * passed in, or at the progress reports. Each splice depends on its marker text being present in
 * that document.
 */
#include "ZandorIO/collada/ZDRIOColladaAssetInternal.h"

#include "Host/Base/HBDate.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorIO/collada/ColladaText.h"

#include <cmath>

TEST(ZDRIOColladaAsset, ReadsDatesInTheirManyForms)
{
    // Seconds since 2001-01-01; 2008 began 2,556 days later.
    const double noon = 2556 * 86400. + 12 * 3600;
    // NAN marks text that must give no date at all. A zone ahead of UTC is subtracted, so 12:00 at
    // +01:00 is 11:00 UTC, or noon - 3600; -0130 adds 5400. Without a zone the time counts as UTC.
    const std::pair<const char*, double> cases[] = {
        {"2008-01-01T12:00:00Z", noon},
        {"2008-01-01T12:00:00", noon},
        {"20080101T120000Z", noon},
        {"2008-01-01T12:00:00+01:00", noon - 3600},
        {"2008-01-01T12:00:00-0130", noon + 5400},
        {"2008-01-01T12:00:00,5", noon + 0.5},
        {"2008-01-01T12:00:00.25+01", noon - 3600 + 0.25},
        {"yesterday", NAN},
        {"2008-01-01T12:00:00+x", NAN},
        {"", NAN},
    };
    for (auto [text, expected] : cases) {
        auto date = ZDRIOCollada::createDateWithISO8601String(text);
        ASSERT_EQ(date != nullptr, !std::isnan(expected)) << text;
        if (date) {
            EXPECT_DOUBLE_EQ(date->seconds, expected) << text;
        }
    }
    // A bare time falls on the current day, so it may lie up to a day before or after now. The
    // remainder by 86400 drops the whole days and leaves 45000.25 seconds.
    auto today = ZDRIOCollada::createDateWithISO8601String("12:30:00.25");
    ASSERT_TRUE(today);
    EXPECT_NEAR(today->seconds, HBDateCreateNow()->seconds, 86400);
    EXPECT_DOUBLE_EQ(std::fmod(today->seconds, 86400), 12.5 * 3600 + 0.25);
}

TEST(ZDRIOColladaAsset, KnowsToolsThatWriteTransparency)
{
    // The SketchUp limit lies between 7.1.0 and 7.1.1, and a missing version counts as old. In the
    // string naming both tools, 8.0 is past that limit, yet Blender 0.1 still makes it true. A
    // number too large for an int must count as new.
    const std::pair<const char*, bool> cases[] = {
        {"Google SketchUp 7.0.10247", true},
        {"SketchUp 7.1.0", true},
        {"SketchUp 7.1.1", false},
        {"SketchUp 2021 (21.0.339)", false},
        {"SketchUp Pro", true},
        {"Blender 0.3.108", true},
        {"blender 2.49", false},
        {"Blender v2.79 (sub 0)", false},
        {"Blender 2.93.1 commit date:2021-06-22, commit time:05:57, hash:1b8d33b18c2f", false},
        {"SketchUp 8.0 for Blender 0.1", true},
        {"SketchUp 99999999999.0", false},
        {"Maya 0.1", false},
        {"", false},
    };
    for (auto [tool, expected] : cases)
        EXPECT_EQ(ZDRIOCollada::invertsOpacity(tool), expected) << tool;
}

TEST(ZDRIOColladaAsset, GivesVertexProgramsToWhoAsksForThem)
{
    auto text = colladaDocument("", "");
    text.insert(text.find("</visual_scene>"),
        "<extra><technique profile=\"OpenCL\"><vertex_program>#define A\n</vertex_program>"
        "<vertex_program>#define B\n</vertex_program></technique></extra>");
    // The caller's own mutable string is the output: loading appends the text of both programs to
    // it in document order.
    auto programs = HBMutableStringCreate();
    auto options = HBDictionaryCreate({{"clVertexProgram"_hb, programs}});
    EXPECT_TRUE(loadText(text, options).scene);
    EXPECT_EQ(programs->text(), "#define A\n#define B\n");
}

TEST(ZDRIOColladaAsset, TellsAxisUnitAndTimes)
{
    struct Case {
        std::string asset;
        ZDRVector3 axis;
        float unit;
    };
    // An empty asset gives the defaults, Y up and a unit of 1. A meter of 0 falls back to 1 too,
    // and blanks around the axis name are ignored.
    const Case cases[] = {
        {"", {0, 1, 0}, 1},
        {"<unit name=\"inch\" meter=\"0.0254\"/><up_axis> Z_UP </up_axis>", {0, 0, 1}, 0.0254f},
        {"<unit meter=\"0\"/><up_axis>X_UP</up_axis>", {1, 0, 0}, 1},
    };
    for (const auto& [asset, axis, unit] : cases) {
        auto text = colladaDocument("", "");
        text.insert(text.find("</asset>"), asset);
        text.insert(text.find("</visual_scene>"),
            "<extra><technique "
            "profile=\"FCOLLADA\"><start_time>2.5</start_time><end_time>4</end_time>"
            "</technique></extra>");
        auto loaded = loadText(text);
        ASSERT_TRUE(loaded.scene);
        EXPECT_EQ(loaded.scene->upAxis, axis) << asset;
        EXPECT_EQ(loaded.scene->unit, unit) << asset;
        EXPECT_EQ(loaded.scene->startTime, 2.5);
        EXPECT_EQ(loaded.scene->endTime, 4);
    }
}

TEST(ZDRIOColladaAsset, FailsWithoutAScene)
{
    auto text = colladaDocument("", "");
    // The 12 is the length of url="#scene" with its quotes, so the whole attribute is exchanged
    // for one that points to no scene.
    text.replace(text.find("url=\"#scene\""), 12, "url=\"#other\"");
    EXPECT_EQ(loadText(text).reports.back(), (LoadReport{1, -1, -5}));
    auto stopped =
        load(ZDRSceneSourceCreateWithData(HBDataCreate(text.data(), int64_t(text.size())).get()),
            nullptr, 0.5f);
    EXPECT_FALSE(stopped.scene);
    EXPECT_EQ(stopped.reports.back(), (LoadReport{0.5f, 12, 0}));
}
