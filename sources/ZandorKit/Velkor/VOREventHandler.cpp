/*
 * Links an event handler to its view through reserved state, which subclasses can extend by way of
 * the protected constructor. The link is weak, so the handler doesn't keep its view alive.
 */
#include "ZandorKit/Velkor/VOREventHandlerInternal.h"

#include "ZandorKit/Velkor/VORView.h"

constinit VORClass kVOREventHandlerClass{{.name = "VOREventHandler", .base = &kVORObjectClass}};

VOREventHandler::VOREventHandler()
    : VOREventHandler(std::make_unique<VOREventHandlerReserved>())
{
}

VOREventHandler::VOREventHandler(std::unique_ptr<VOREventHandlerReserved> reserved)
    : VORObject(std::move(reserved))
{
}

VOREventHandler::~VOREventHandler() = default;

HBRef<VOREventHandler> VOREventHandler::eventHandler()
{
    return HBCreate<VOREventHandler>();
}

HBRef<VORView> VOREventHandler::view() const
{
    auto& own = state<VOREventHandlerReserved>();
    std::lock_guard lock(own.mutex);
    // A strong reference is made while the lock is held; it is null without a view.
    return own.view.get();
}

void VOREventHandler::setView(const HBRef<VORView>& view)
{
    auto& own = state<VOREventHandlerReserved>();
    std::lock_guard lock(own.mutex);
    own.view = view;
}
