/*
 * Turns single values and list elements into rows: the overload for list elements makes a name and
 * calls the one for values, which copies the value and calls the one for finished members.
 */
#include "ZandorRuntime/Foundation/ZDRInstanceVariableList.h"

#include "Host/Base/HBFormat.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"

void ZDRInstanceVariableList::append(std::initializer_list<ZDRInstanceVariable> members)
{
    auto made = ZDRInstanceVariablesCreate(members);
    for (HBObject* row : *made)
        rows->append(row);
}

void ZDRInstanceVariableList::append(HBString* name, ZDRBaseType type, const void* value)
{
    // The row points at the bytes of this copy and not at the caller's value, so the copy is
    // handed over along with the pointer.
    auto copy = ZDRValueCreate(type, 1);
    ZDRValueInitFrom(copy, value);
    append({{name, type, ZDRValueGetBytes(copy), kZDRTypeSemanticPlain, copy}});
}

void ZDRInstanceVariableList::append(
    const char* list, size_t index, ZDRBaseType type, const void* value)
{
    append(HBStringCreateWithFormat("%s[%d]", list, index).get(), type, value);
}
