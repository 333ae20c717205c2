#include "Host/Base/HBNumber.h"

#include "Host/Base/HBString.h"

constinit HBClass kHBBooleanClass{
    .name = "HBBoolean",
    .copyDescription =
        [](const HBObject* object) {
            return HBRef<HBString>(
                static_cast<const HBBoolean*>(object)->value ? "true"_hb : "false"_hb);
        },
    .typeID = kHBBooleanTypeID,
};

constinit HBClass kHBNullClass{.name = "HBNull", .typeID = kHBNullTypeID};

namespace {

struct ConstantBoolean : HBBoolean {
    constexpr explicit ConstantBoolean(bool value)
        : HBBoolean(value)
    {
    }
};

struct ConstantNull : HBNull { };

constinit ConstantBoolean constantTrue(true);
constinit ConstantBoolean constantFalse(false);
constinit ConstantNull constantNull;

} // namespace

HBBoolean* const kHBTrue = &constantTrue;
HBBoolean* const kHBFalse = &constantFalse;
HBNull* const kHBNull = &constantNull;
