/*
 * Gives each share group of GL contexts one resource manager, made on the first request that
 * allows it. Registrations are counted for each GL context; at zero the context leaves its group,
 * and the group goes with its last context. Managers are made, and told to forget a context,
 * without the registry's mutex.
 */
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManagerRegistry.h"

#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManager.h"

namespace {

struct Group {
    HBRef<ZDRResourceManager> manager; // null until somebody asks for it
    HBTable<const HGLContext*, int64_t> holders;
};

} // namespace

static constinit HBMutex registryMutex{"resource manager registry"};

using Groups = HBTable<HBRef<HBObject>, Group>; // by share group

// Under the registry's mutex.
static Groups& groups()
{
    // Never deleted, so it can still be used while the process shuts down.
    static constinit Groups* groups = nullptr;
    if (!groups)
        groups = new Groups;
    return *groups;
}

HBRef<ZDRResourceManager> ZDRResourceManagerRegistryGetResourceManagerForContext(
    const HGLContext* glContext, bool create)
{
    HBObject* shareGroup = glContext->shareGroup;
    {
        std::lock_guard lock(registryMutex);
        const Group* group = groups().find(shareGroup);
        if (group && group->manager)
            return group->manager;
    }
    if (!create)
        return nullptr;
    auto made = ZDRResourceManagerCreate(); // locks of its own
    std::lock_guard lock(registryMutex);
    auto& manager = groups()[shareGroup].manager;
    // Another thread may have been quicker. Its manager stays, and the one made here is released
    // after unlocking, as it was declared before the lock.
    if (!manager)
        manager = made;
    return manager;
}

void ZDRResourceManagerRegistryRetainContext(HGLContext* glContext)
{
    std::lock_guard lock(registryMutex);
    groups()[glContext->shareGroup].holders[glContext]++;
}

void ZDRResourceManagerRegistryReleaseContext(ZDRRendererContext*, HGLContext* glContext)
{
    HBRef<ZDRResourceManager> manager; // released after unlocking
    {
        std::lock_guard lock(registryMutex);
        Group* group = groups().find(glContext->shareGroup);
        // With two renderer contexts on one GL context, 2 becomes 1 and nothing more happens; the
        // next call reaches 0 and goes on.
        if (!group || --group->holders[glContext])
            return;
        manager = group->manager;
        group->holders.remove(glContext);
        if (group->holders.empty())
            groups().remove(glContext->shareGroup);
    }
    if (manager)
        ZDRResourceManagerForgetGLContext(manager, glContext);
}
