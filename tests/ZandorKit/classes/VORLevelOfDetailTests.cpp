#include "ZandorKit/Vorlane.h"

#include <gtest/gtest.h>

TEST(VORLevelOfDetail, AnswersOneOfTwoThresholds)
{
    auto geometry = VORGeometry::geometry();
    auto level = VORLevelOfDetail::levelOfDetailWithGeometryScreenSpaceRadius(geometry, 20);
    EXPECT_EQ(level->screenSpaceRadius(), 20);
    EXPECT_EQ(level->worldSpaceDistance(), 0);
    EXPECT_EQ(level->geometry(), geometry);
    auto far = VORLevelOfDetail::levelOfDetailWithGeometryWorldSpaceDistance(geometry, 5)->copy();
    EXPECT_EQ(far->screenSpaceRadius(), 0);
    EXPECT_EQ(far->worldSpaceDistance(), 5);
    EXPECT_EQ(VORLevelOfDetail::levelOfDetailWithLODRef(nullptr), nullptr);
    EXPECT_TRUE(far->description()->contains("threshold:5.000000 useDistance:1"));
}
