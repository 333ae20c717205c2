/*
 * Finds the class methods of a transaction by name and calls them on the shared instance, sets
 * values through string keys, and checks that the static getters see the same state, with the text
 * "2" read as the number 2.
 */
#include "ZandorKit/Vorlane.h"

#include <gtest/gtest.h>

TEST(VORTransaction, CanBeUsedByName)
{
    HBRef<VORObject> transaction = VORTransaction::jsInstance();
    auto send = [&](HBString* message) {
        VORClassGetMember(VORTransaction::kClass, message)->call(transaction, {});
    };
    send("begin"_hb);
    EXPECT_EQ(VORTransaction::currentState(), 1);
    EXPECT_EQ(transaction->valueForKey<double>("animationDuration"_hb), 0.25);
    transaction->setValue("2"_hb, "animationDuration"_hb);
    transaction->setValue("easeOut"_hb, "animationTimingFunction"_hb);
    EXPECT_EQ(VORTransaction::animationDuration(), 2);
    EXPECT_EQ(VORTransaction::animationTimingFunction()->c2x, 0.58f);
    send("commit"_hb);
    EXPECT_EQ(VORTransaction::currentState(), 0);
}
