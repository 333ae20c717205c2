#include "Host/Base/HBBox.h"

static bool equalBoxes(const HBObject* a, const HBObject* b)
{
    return static_cast<const HBBox*>(a)->equals(static_cast<const HBBox*>(b));
}

// Not every type of value can be hashed.
static size_t hashBox(const HBObject* box)
{
    return static_cast<const HBBox*>(box)->valueType().hash_code();
}

constinit HBClass kHBBoxClass{.name = "HBBox", .equal = equalBoxes, .hash = hashBox};
constinit HBClass kHBCallableClass{.name = "HBCallable"};
