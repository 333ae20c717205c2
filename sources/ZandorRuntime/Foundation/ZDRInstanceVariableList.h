#pragma once

#include "ZandorRuntime/Foundation/ZDRType.h"

// The rows of the inspector for an object that works some of its members out, or has lists of them.
class ZDRInstanceVariableList {
public:
    void append(std::initializer_list<ZDRInstanceVariable> members);
    // A copy of the value, which has the width of its type.
    void append(HBString* name, ZDRBaseType type, const void* value);
    void append(const char* list, size_t index, ZDRBaseType type, const void* value); // list[index]

    const HBRef<HBMutableArray> rows = HBMutableArrayCreate();
};
