#include "ZandorRuntime/Foundation/ZDRList.h"

#include "ZandorRuntime/Foundation/ZDRListNode.h"

#include <gtest/gtest.h>

#include <algorithm>

class ZDRListOfNodes : public testing::Test {
protected:
    // The nodes' positions in `nodes`, read forward by index and backward by link.
    std::string order()
    {
        std::string forward, backward;
        for (int64_t i = 0; i < ZDRListGetCount(list); i++)
            forward += name(ZDRListGetLinkableObjectAtIndex(list, i));
        for (auto object = ZDRListGetLastLinkableObject(list); object; object = object->previous)
            backward.insert(backward.begin(), name(object));
        EXPECT_EQ(forward, backward);
        return forward;
    }

    char name(const ZDRLinkable* object) const
    {
        return char('A' + (std::find(nodes, nodes + 4, object) - nodes));
    }

    HBRef<ZDRList> list = ZDRListCreate();
    HBRef<ZDRListNode> nodes[4] = {
        ZDRListNodeCreate(), ZDRListNodeCreate(), ZDRListNodeCreate(), ZDRListNodeCreate()};
    ZDRListNode *a = nodes[0], *b = nodes[1], *c = nodes[2], *d = nodes[3];
};

TEST_F(ZDRListOfNodes, KeepTheirOrderThroughEveryChange)
{
    ZDRListAddLinkableObjectFirst(list, a);
    ZDRListAddLinkableObjectFirst(list, b);
    ZDRListAddLinkableObjectFirst(list, c);
    EXPECT_EQ(order(), "CBA");
    ZDRListAddLinkableObjectLast(list, d);
    EXPECT_EQ(order(), "CBAD");
    ZDRListMoveLinkableObjectFirst(list, d);
    EXPECT_EQ(order(), "DCBA");
    ZDRListMoveLinkableObjectFirst(list, b);
    EXPECT_EQ(order(), "BDCA");
    EXPECT_EQ(ZDRListGetLinkableObjectAtIndex(list, 2), c);
    ZDRListRemoveLinkableObject(list, c); // the one that the cursor is at
    EXPECT_EQ(order(), "BDA");
    EXPECT_EQ(ZDRListGetLinkableObjectAtIndex(list, 3), nullptr);
    ZDRListRemoveAllObjects(list);
    EXPECT_EQ(order(), "");
}

TEST_F(ZDRListOfNodes, AreLeftAloneWhenTheyAreNotInTheList)
{
    ZDRListAddLinkableObjectLast(list, a);
    ZDRListAddLinkableObjectLast(list, b);
    ZDRListAddLinkableObjectLast(list, c);
    ZDRListRemoveLinkableObject(list, b);
    ZDRListMoveLinkableObjectFirst(list, b); // its old links still name a and c
    ZDRListRemoveLinkableObject(list, b);
    EXPECT_EQ(order(), "AC");
    EXPECT_EQ(b->retainCount(), 1u);
}

TEST_F(ZDRListOfNodes, MoveInFrontOfAnotherListsAndDieWithIt)
{
    auto other = ZDRListCreate();
    ZDRListAddLinkableObjectLast(other, a);
    ZDRListAddLinkableObjectLast(other, b);
    ZDRListAddLinkableObjectLast(list, c);
    EXPECT_EQ(order(), "C");
    ZDRListTransferObjects(other, list);
    EXPECT_EQ(order(), "ABC");
    ZDRListTransferObjects(list, other);
    ZDRListTransferObjects(list, other);
    EXPECT_EQ(order(), "");
    EXPECT_EQ(ZDRListGetCount(other), 3);
    other = nullptr;
    EXPECT_EQ(a->retainCount(), 1u);
}
