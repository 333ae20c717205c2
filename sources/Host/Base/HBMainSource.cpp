#include "Host/Base/HBMainSource.h"

#include <algorithm>
#include <climits>
#include <glib.h>

namespace {

struct FunctionSource {
    GSource source;
    int64_t (*nextTime)();
    void (*function)();
};

} // namespace

static FunctionSource* cast(GSource* source)
{
    return reinterpret_cast<FunctionSource*>(source);
}

static gboolean prepare(GSource* source, int* timeout)
{
    int64_t time = cast(source)->nextTime();
    int64_t delay = std::max<int64_t>(time - g_get_monotonic_time(), 0);
    bool isNever = time == HBMainSource::kNever;
    *timeout = isNever ? -1 : int(std::min<int64_t>((delay + 999) / 1000, INT_MAX));
    return !delay;
}

static gboolean check(GSource* source)
{
    return cast(source)->nextTime() <= g_get_monotonic_time();
}

static gboolean dispatch(GSource* source, GSourceFunc, void*)
{
    cast(source)->function();
    return G_SOURCE_CONTINUE;
}

static constinit GSourceFuncs functions{prepare, check, dispatch, nullptr, nullptr, nullptr};

HBMainSource::HBMainSource(int64_t (*nextTime)(), void (*function)())
    : source(g_source_new(&functions, sizeof(FunctionSource)))
{
    cast(source)->nextTime = nextTime;
    cast(source)->function = function;
    g_source_set_can_recurse(source, true); // a nested loop goes on with what is left
    g_source_attach(source, nullptr);
}

void HBMainSource::timeChanged() const
{
    // The loop's own thread asks for the time before it waits; waking it would cost an empty pass.
    if (!g_main_context_is_owner(nullptr))
        g_main_context_wakeup(nullptr);
}
