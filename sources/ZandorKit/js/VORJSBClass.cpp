/*
 * Keeps, for each native class, the list of properties and functions that an application adds for
 * scripts. classForNativeClass() finds or makes the one record of a class, the expose methods all
 * end in expose(), and properties() hands out the result. One mutex covers the table of records
 * and their lists.
 */
#include "ZandorKit/js/VORJSBClass.h"

#include "Host/Base/HBLock.h"
#include "Host/Base/HBLog.h"
#include "Host/Base/HBTable.h"
#include "ZandorKit/classes/VORObject.h"

#include <algorithm>

static constinit HBMutex mutex{"classes of scripts"}; // guards all that is exposed

VORJSBClass& VORJSBClass::classForNativeClass(HBClass& type)
{
    // Made with new and never deleted, like the records in it, so references handed out stay valid
    // until the process ends.
    static auto& classes = *new HBTable<const HBClass*, VORJSBClass*>;
    std::lock_guard lock(mutex);
    VORJSBClass*& known = classes[&type];
    if (!known)
        known = new VORJSBClass(type);
    return *known;
}

// The pointers outlast the lock because nothing is taken out of the list, and its growth moves the
// owners but not the properties.
std::vector<const VORJSBProperty*> VORJSBClass::properties() const
{
    std::lock_guard lock(mutex);
    std::vector<const VORJSBProperty*> properties;
    for (auto& property : exposed)
        properties.push_back(property.get());
    return properties;
}

// Looks at the rows of this class alone, not at those of its bases, and passes over hidden ones.
static bool hasRow(const HBClass& type, const HBString* key)
{
    if (!HBClassIsKindOf(&type, &kVORObjectClass))
        return false;
    auto members = static_cast<const VORClass&>(type).members;
    return std::any_of(members.begin(), members.end(), [&](const VORMember& member) {
        return !(member.flags & kVORMemberHidden) && member.name->equals(key);
    });
}

void VORJSBClass::expose(VORJSBProperty property)
{
    auto added = std::make_unique<const VORJSBProperty>(std::move(property));
    // Points into the property, which is moved into the list only when the key is free; otherwise
    // it is still here for the message below.
    const HBString* key = added->key;
    {
        // Test and insertion share one lock, or two threads could both find the same key free.
        std::lock_guard lock(mutex);
        bool isTaken = hasRow(type, key)
            || std::any_of(exposed.begin(), exposed.end(),
                [&](const auto& known) { return known->key->equals(key); });
        if (!isTaken) {
            exposed.push_back(std::move(added));
            return;
        }
    }
    HBConsoleLine(
        HBFormat("%s: failed attempt to override %@ for %s", "VORJSBClass", key, type.name));
}

void VORJSBClass::exposePropertyForKey(const HBRef<HBString>& key, VORJSBProperty::Getter getter,
    VORJSBProperty::Setter setter, bool isEnumerable)
{
    expose({HBStringCreateCopy(key), std::move(getter), std::move(setter), isEnumerable, nullptr});
}

void VORJSBClass::exposeConstantString(const HBRef<HBString>& string, const HBRef<HBString>& key)
{
    // The value is made at each read, in the context that is running, because a script value
    // belongs to one context.
    exposePropertyForKey(key, [string](const HBRef<HBObject>&) {
        return VORJSBGlobalContext::currentContext()->valueWithString(string);
    });
}

void VORJSBClass::exposeConstantNumber(double number, const HBRef<HBString>& key)
{
    exposePropertyForKey(key, [number](const HBRef<HBObject>&) {
        return VORJSBGlobalContext::currentContext()->valueWithNumber(number);
    });
}

void VORJSBClass::exposeFunctionForKey(const HBRef<HBString>& key, VORJSBBlock block)
{
    expose({HBStringCreateCopy(key), nullptr, nullptr, false, std::move(block)});
}
