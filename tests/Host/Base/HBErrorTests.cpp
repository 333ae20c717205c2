/*
 * Checks that an error is a value made of a domain, a code and a dictionary of details, from which
 * a readable text is derived. Adding entries makes a new error out of an old one, so both are
 * looked at afterwards. The last test covers handing an error out through a pointer that may be
 * null.
 */
#include "Host/Base/HBError.h"

#include "Host/Base/HBNumber.h"

#include <gtest/gtest.h>

#include <cstring>

TEST(HBError, CarriesTheSystemsText)
{
    auto error = HBErrorCreatePOSIX(2);
    EXPECT_EQ(error->domain, kHBErrorDomainPOSIX);
    EXPECT_EQ(HBErrorCopyLocalizedDescription(error)->text(), strerror(ENOENT));
}

TEST(HBError, TakesMoreEntries)
{
    auto plain = HBErrorCreate("Domain"_hb, -5, nullptr);
    EXPECT_EQ(HBErrorCopyLocalizedDescription(plain)->text(), "Domain -5");
    EXPECT_EQ(HBErrorCopyLocalizedDescription(nullptr), nullptr);

    auto first = HBDictionaryCreate({{"a"_hb, kHBTrue}, {kHBErrorDescriptionKey, "old"_hb}});
    auto second = HBDictionaryCreate({{kHBErrorDescriptionKey, "new"_hb}});
    // Later entries win: the description goes from "old" to "new", while "a" from the first step
    // stays.
    auto error = HBErrorCreateByAdding(HBErrorCreateByAdding(plain, first).get(), second);
    EXPECT_EQ(error->code, -5);
    EXPECT_EQ(error->userInfo->get("a"_hb), kHBTrue);
    EXPECT_EQ(HBErrorCopyLocalizedDescription(error)->text(), "new");
    EXPECT_EQ(plain->userInfo->count(), 0);
    EXPECT_FALSE(HBEqual(error, plain));
    EXPECT_TRUE(HBEqual(plain, HBErrorCreate(HBStringCreate("Domain").get(), -5, nullptr).get()));
}

TEST(HBError, IsMadeOnlyForWhoAsks)
{
    int made = 0;
    auto make = [&] {
        made++;
        return HBErrorCreatePOSIX(12);
    };
    // With no place to store the error, the maker isn't run at all.
    HBSetError(nullptr, make);
    EXPECT_EQ(made, 0);
    HBRef<HBError> error;
    HBSetError(&error, make);
    EXPECT_EQ(error->code, 12);
}
