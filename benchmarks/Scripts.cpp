// What scripts cost beside the same in C++, and what dropped objects leave behind.

#include "ZandorKit/Scripts.h"
#include "../tests/PeakMemory.h"
#include "ProcessorTime.h"

#include <benchmark/benchmark.h>
#include <js/CallArgs.h>
#include <js/PropertyAndElement.h>
#include <jsapi.h>

// Times a statement run many times in a script beside the same work in C++, and reports
// nanoseconds for each run with the ratio of the two. Scripts makes a context whose globals are
// the very nodes the C++ side uses, and its loop() turns a statement into a function. measure()
// runs script and peer in turn for several rounds and keeps the fastest, which is why the
// benchmarks ask the library for a single iteration. The last one weighs memory instead of time.
static constexpr int kCount = 20'000;
static constexpr int kRounds = 30;

namespace {

struct Scripts {
    HBRef<VORJSBGlobalContext> context = VORJSBGlobalContext::context();
    HBRef<VORNode> node = VORNode::node(), child = VORNode::node();

    Scripts()
    {
        // Comes first, as the lines below hand nodes to the script.
        VORInitializeJavascriptContext(context);
        context->globalValue()->setValue(node, "node"_hb);
        context->globalValue()->setValue(child, "child"_hb);
    }

    // A function that runs the statement so often, with `i` as its number.
    HBRef<VORJSBFunctionValue> loop(const char* statement)
    {
        // The outer parentheses make this an expression whose value is the function. Nothing has
        // run yet, so parsing stays out of the time. The sum is returned so that the values read
        // are put to use.
        auto function = context->evaluateScript(HBStringCreateWithFormat(
            "(() => { let x = 0; for (let i = 0; i < %d; i++) { %s } return x; })", kCount,
            statement));
        return HBCast<VORJSBFunctionValue>(std::move(function));
    }
};

} // namespace

// Nanoseconds for each of them, the least of several rounds in turn.
template <class... Functions>
static std::array<double, sizeof...(Functions)> measure(const Functions&... functions)
{
    std::array<Fastest, sizeof...(Functions)> fastest;
    for (int round = 0; round < kRounds; round++) {
        // The fold runs the functions from left to right, each with its own slot. As every round
        // runs all of them once, a slow spell of the machine strikes them alike.
        size_t i = 0;
        (
            [&] {
                double start = processorTime();
                functions();
                fastest[i++].add(processorTime() - start);
                // Comes after the time is taken, so work left in the transaction is neither
                // counted nor left for the next function.
                VORTransaction::flush();
            }(),
            ...);
    }
    std::array<double, sizeof...(Functions)> times;
    // From seconds for the whole loop to nanoseconds for one run: 0.002 s / 20,000 is 100 ns.
    for (size_t i = 0; i < times.size(); i++)
        times[i] = fastest[i].time / kCount * 1e9;
    return times;
}

static void report(benchmark::State& state, double script, double peer)
{
    state.counters["script_ns"] = script;
    state.counters["peer_ns"] = peer;
    // Above 1 the script is slower than its peer.
    state.counters["ratio"] = script / peer;
}

static void setOpacity(benchmark::State& state)
{
    Scripts scripts;
    // The value alternates, so each assignment is a change and can't be passed over as equal to
    // the last.
    auto loop = scripts.loop("node.opacity = i & 1 ? 0.5 : 0.25;");
    for (auto _ : state) {
        auto [script, peer] = measure([&] { loop->callWithThis(nullptr); },
            [&] {
                for (int i = 0; i < kCount; i++)
                    scripts.node->setOpacity(i & 1 ? 0.5 : 0.25);
            });
        report(state, script, peer);
    }
}
BENCHMARK(setOpacity)->Iterations(1);

static bool readConstant(JSContext*, unsigned count, JS::Value* values)
{
    // Does nothing but return a number, so what it costs is the engine's call of a native getter.
    // Returning true tells the engine that no exception is pending.
    JS::CallArgsFromVp(count, values).rval().setDouble(0.5);
    return true;
}

// Its peer is what can't be saved: the row of the class, and a bare accessor of the engine.
static void readOpacity(benchmark::State& state)
{
    Scripts scripts;
    scripts.node->setOpacity(0.5);
    JSContext* cx = scripts.context->JSContext();
    {
        // The engine's collector may run during the calls below, so the values are held in rooted
        // handles. The block ends their lives, and leaves the realm, before any script runs.
        JS::RootedValue global(
            cx, JS::Value::fromRawBits(scripts.context->globalValue()->JSValue()));
        JS::RootedObject object(cx, &global.toObject());
        // The new object has to be made inside the global's realm, so this is entered first.
        JSAutoRealm entered(cx, object);
        JS::RootedObject bare(cx, JS_NewPlainObject(cx));
        // A getter without a setter, to match a plain read of a property.
        JS_DefineProperty(cx, bare, "opacity", readConstant, nullptr, 0);
        JS_DefineProperty(cx, object, "bare", bare, 0);
    }
    auto loop = scripts.loop("x += node.opacity;"), bareLoop = scripts.loop("x += bare.opacity;");
    // Looked up once, so that only the read through the row is timed.
    const VORMember* row = VORClassGetMember(kVORNodeClass, "opacity"_hb);
    for (auto _ : state) {
        auto [script, bare, native] =
            measure([&] { loop->callWithThis(nullptr); }, [&] { bareLoop->callWithThis(nullptr); },
                [&] {
                    for (int i = 0; i < kCount; i++)
                        benchmark::DoNotOptimize(row->get(scripts.node));
                });
        // The script's read is compared with the sum of both parts, so the ratio shows what it
        // costs beyond them.
        report(state, script, bare + native);
    }
}
BENCHMARK(readOpacity)->Iterations(1);

static void addAndRemoveNode(benchmark::State& state)
{
    Scripts scripts;
    // Adding and removing go together so that each run finds the child without a parent. The time
    // is for the pair.
    auto loop = scripts.loop("node.addChildNode(child); child.removeFromParentNode();");
    for (auto _ : state) {
        auto [script, peer] = measure([&] { loop->callWithThis(nullptr); },
            [&] {
                for (int i = 0; i < kCount; i++) {
                    scripts.node->addChildNode(scripts.child);
                    scripts.child->removeFromParentNode();
                }
            });
        report(state, script, peer);
    }
}
BENCHMARK(addAndRemoveNode)->Iterations(1);

static void dropAMillionNodes(benchmark::State& state)
{
    Scripts scripts;
    for (auto _ : state) {
        // Made before the script starts, so that its whole run is covered.
        PeakMemory memory;
        // No node is kept by the script, so each is garbage at once. The flush comes at every
        // thousandth, a thousand times in all, and no collection is asked for before the memory is
        // read.
        scripts.context->evaluateScript("for (let i = 0; i < 1e6; i++) {"
                                        "    new VORNode();"
                                        "    if (i % 1000 == 0) VORTransaction.flush();"
                                        "}"_hb);
        state.counters["megabytes"] = double(memory.megabytes());
    }
}
BENCHMARK(dropAMillionNodes)->Iterations(1)->Unit(benchmark::kSecond);

BENCHMARK_MAIN();
