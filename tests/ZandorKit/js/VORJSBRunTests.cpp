/*
 * Runs scripts through the bridge and checks what comes back: results, error messages with their
 * lines, log lines and calls in both directions. Errors take different ways, which the tests tell
 * apart: to a script's own catch, to a handler, or to the log where no handler is set. The last
 * tests end scripts from outside and check that a failed script leaves no lock or transaction
 * open.
 */
#include "LogLines.h"
#include "ScriptContext.h"

#include <gtest/gtest.h>

#include <thread>

// The struct refers to the class and the class creates the struct, so this is declared first and
// defined after both.
extern VORClass kRaftClass;

namespace {

struct Raft : VORNode {
    static constexpr VORClass& kClass = kRaftClass;
};

} // namespace

constinit VORClass kRaftClass{
    {.name = "Raft", .base = &kVORNodeClass, .create = HBCreateInstance<Raft>}};

// The language

TEST(VORJSBRun, KnowsTheLanguageOfToday)
{
    ScriptContext scripts;
    // The counter reaches 3 by adding 1 and then 2, and the names give ab. A node without a light
    // yields undefined for the colour, hence dark.
    scripts.run(R"(
        class Counter extends VORNode {
            #count = 0;
            add({by = 1} = {}) { this.#count += by; return this; }
            get count() { return this.#count; }
        }
        const root = new Counter().add().add({by: 2});
        for (const name of ["a", "b"])
            root.addChildNode(Object.assign(new VORNode(), {name}));
        let names = "";
        for (const {name} of root.childNodes)
            names += name;
        let text;
        (async () => {
            const [first] = await Promise.all([Promise.resolve(`${names}${root.count}`)]);
            text = first + (root.light?.color ?? "dark");
        })();
    )");
    // Read by a second script, because the code after await goes on only when the first one is
    // through.
    EXPECT_EQ(scripts.run("text"), "ab3dark");
}

TEST(VORJSBRun, LetsScriptsHearWhatHasBeenCollected)
{
    ScriptContext scripts;
    // The steps are scripts of their own, because a WeakRef that was made or read keeps its target
    // until the running job ends.
    scripts.run(
        "let gone = 0; const registry = new FinalizationRegistry(value => gone = value);"
        "let node = new VORNode(); const weak = new WeakRef(node); registry.register(node, 7)");
    EXPECT_EQ(scripts.run("weak.deref() === node"), "true");
    scripts.run("node = null");
    scripts.context->garbageCollect();
    // The registry calls back in a job after the collection, so an empty script goes in between
    // before gone is read.
    scripts.run("");
    EXPECT_EQ(scripts.run("`${gone} ${weak.deref()}`"), "7 undefined");
}

// Errors

static const struct {
    // The line is the one where the error arose, so some scripts start with line breaks to move it
    // away from 1. It must stay right when the error passes through a native function or comes
    // from an async one. A thrown value that is no error is shown as its text.
    const char *script, *error;
} kErrors[] = {
    {"1;\n2;\nnonsense + 1", "ReferenceError: nonsense is not defined at test.js:3"},
    {"1;\nlet = = 2", "SyntaxError: expected expression, got '=' at test.js:2"},
    {"VORNode()", "Error: Constructor for VORNode called without new operator at test.js:1"},
    {"\nnode.geometry = new VORLight()",
        "Error: Unable to convert value to VORGeometry at test.js:2"},
    {"new VORVector3().dot(new VORVector4())",
        "Error: Unable to convert value to VORVector3 at test.js:1"},
    {"new VORBox().materials = {}", "Error: Unable to convert value to Array at test.js:1"},
    {"node.addAnimation({})", "Error: Unable to convert value to VORAnimation at test.js:1"},
    {"new VORAnimation().timingFunction = 'easeIn'",
        "Error: Unable to convert value to VORTimingFunction at test.js:1"},
    {"{ const child = new VORNode(); node.addChildNode(child);\nchild.addChildNode(node) }",
        "Error: attempt to add a parent node as a child node at test.js:2"},
    {"native(() => {\nthrow new RangeError('mine') })", "RangeError: mine at test.js:2"},
    {"native(() => {\nthrow 5 })", "5 at test.js:2"},
    {"node.addChildNode.call({}, node)", "Error: Unable to convert value to VORNode at test.js:1"},
    {"VORNode.prototype.name", "Error: Unable to convert value to VORNode at test.js:1"},
    {"(() => { 'use strict'; node.parentNode = node })()",
        "TypeError: setting getter-only property \"parentNode\" at test.js:1"},
    {"(async () => {\nthrow new Error('late') })()", "Error: late at test.js:2"},
};

TEST(VORJSBRun, ReportsErrorsWithTheirLines)
{
    ScriptContext scripts;
    // Calls the function it is given, so that a script's error has to pass through native code on
    // its way out.
    auto native = scripts.context->valueWithBlock([](auto&, auto& arguments) {
        return HBCast<VORJSBFunctionValue>(arguments.at(0))->callWithThis(nullptr);
    });
    scripts.context->globalValue()->setValue(native, "native"_hb);
    scripts.run("const node = new VORNode();");
    for (auto& [script, error] : kErrors) {
        EXPECT_EQ(scripts.run(script), error);
        // A failed script must leave neither itself as the current context nor a handler behind.
        EXPECT_EQ(VORJSBGlobalContext::currentContext(), nullptr);
        EXPECT_EQ(scripts.context->exceptionHandler(), nullptr);
        // Two kinds can't be caught this way. A syntax error would spoil the whole script with the
        // try, and an async function rejects its promise instead of throwing.
        if (!strstr(error, "SyntaxError") && !strstr(script, "async")) {
            EXPECT_EQ(
                scripts.run(HBFormat("try { %s } catch (error) { 'caught' }", script)), "caught");
        }
    }
}

TEST(VORJSBRun, PrintsErrorsThatNobodyHandles)
{
    LogLines log;
    auto context = VORJSBGlobalContext::context();
    EXPECT_FALSE(context->evaluateScript("\nx"_hb, "a.js"_hb));
    context->throwException("no %s", "way");
    context->evaluateScript(nullptr, "b.js"_hb);
    EXPECT_EQ(log.take(),
        (std::vector<std::string>{"JS Exception ReferenceError: x is not defined (a.js:2)",
            "JS Exception Error: no way", "JS Exception Error: b.js is no text in UTF-8"}));
}

// Their toString is what describes them.
TEST(VORJSBRun, ReportsErrorsThatCannotBeDescribed)
{
    LogLines log;
    auto context = VORJSBGlobalContext::context();
    // The thrown object's toString throws as well, so its text can't be had and the log names the
    // value's class instead.
    context->evaluateScript("throw {toString() { throw this }}"_hb);
    EXPECT_EQ(log.take(), std::vector<std::string>{"JS Exception <VORJSBValue> (line 1)"});
    int count = 0;
    // Asking for the text throws again inside the handler, which must give null and not call the
    // handler a second time.
    context->evaluateScript(
        "throw {toString() { throw this }}"_hb, nullptr, [&](const HBRef<VORJSBValue>& exception) {
            count++;
            EXPECT_EQ(exception->stringValue(), nullptr);
        });
    EXPECT_EQ(count, 1);
    EXPECT_EQ(log.take().size(), 1u);
}

TEST(VORJSBRun, LetsHandlersRunScriptsAndReplaceThemselves)
{
    LogLines log;
    auto context = VORJSBGlobalContext::context();
    std::string errors;
    // The x in here fails too, and goes to the log instead of back into the handler. After the
    // first rejection errors is "1 " with 2 characters, so the handler stays. After the second it
    // has 4, and the handler removes itself while it runs, so the third rejection is logged.
    context->setExceptionHandler([&](const HBRef<VORJSBValue>& exception) {
        errors += HBFormat("%@ ", exception);
        context->evaluateScript("x"_hb);
        if (errors.size() > 2)
            context->setExceptionHandler(nullptr);
    });
    context->evaluateScript("Promise.reject(1); Promise.reject(2); Promise.reject(3)"_hb);
    EXPECT_EQ(errors, "1 2 ");
    EXPECT_EQ(log.take(),
        (std::vector<std::string>{"JS Exception ReferenceError: x is not defined (line 1)",
            "JS Exception ReferenceError: x is not defined (line 1)", "JS Exception 3"}));
}

TEST(VORJSBRun, EndsRecursionThroughNativeCode)
{
    ScriptContext scripts(false);
    // Each round of the recursion goes through this function, so the engine's limit has to hold
    // across native frames. The context must be usable afterwards.
    auto native = scripts.context->valueWithBlock([](auto&, auto& arguments) {
        return HBCast<VORJSBFunctionValue>(arguments.at(0))->callWithThis(nullptr);
    });
    scripts.context->globalValue()->setValue(native, "native"_hb);
    EXPECT_EQ(scripts.run("const endless = () => native(endless); endless()"),
        "InternalError: too much recursion at test.js:1");
    EXPECT_EQ(scripts.run("1 + 1"), "2");
}

// Calls between scripts and the application

TEST(VORJSBRun, CallsBothWays)
{
    ScriptContext scripts;
    // The three calls give 3, then 10 + 1 = 11, then the text for no arguments. Added from the
    // left they make 14 and then "14nothing".
    auto add = scripts.context->valueWithBlock([](auto& self, auto& arguments) {
        auto context = VORJSBGlobalContext::currentContext();
        if (arguments.isEmpty())
            return context->valueWithString("nothing"_hb);
        double sum = self->isObject() ? self->valueForKey("start"_hb)->numberValue() : 0;
        for (VORJSBValue* argument : arguments)
            sum += argument->numberValue();
        return context->valueWithNumber(sum);
    });
    scripts.context->globalValue()->setValue(add, "add"_hb);
    EXPECT_EQ(scripts.run("add(1, 2) + add.call({start: 10}, 1) + add()"), "14nothing");
    auto object = scripts.evaluate("({start: 5, add(x) { return this.start + x }})");
    // The method is called with the object as this, so it adds 5 and 2.
    EXPECT_EQ(object->callMethod("add"_hb, {HBNumberCreate(2)})->numberValue(), 7);
    LogLines log;
    // There is such a property, but it is a number. The call gives null and says so in the log.
    EXPECT_FALSE(object->callMethod("start"_hb));
    EXPECT_EQ(log.take(),
        std::vector<std::string>{"JS Exception Error: [object Object] has no method named start"});
}

TEST(VORJSBRun, KnowsTheCurrentContextOfAThread)
{
    ScriptContext first, second;
    VORJSBGlobalContext::setCurrentContext(first.context);
    // The block runs with the second context as the current one, and the first comes back after
    // it.
    second.context->executeBlock(
        [&] { EXPECT_EQ(VORJSBGlobalContext::currentContext(), second.context); });
    EXPECT_EQ(VORJSBGlobalContext::currentContext(), first.context);
    VORJSBGlobalContext::setCurrentContext(nullptr);
    EXPECT_EQ(VORJSBGlobalContext::currentContext(), nullptr);
}

TEST(VORJSBRun, ShowsWhatTheApplicationExposes)
{
    LogLines log;
    // The class is filled before any context of this test exists, and the script below finds it
    // all.
    auto& raft = VORJSBClass::classForNativeClass(kRaftClass);
    raft.exposePropertyForKey(
        "twice"_hb,
        [](const HBRef<HBObject>& object) {
            auto opacity = static_cast<VORNode*>(object.get())->opacity();
            return VORJSBGlobalContext::currentContext()->valueWithNumber(2 * opacity);
        },
        [](const HBRef<HBObject>& object, const HBRef<VORJSBValue>& value) {
            static_cast<VORNode*>(object.get())->setOpacity(value->numberValue() / 2);
        });
    raft.exposeConstantNumber(42, "answer"_hb);
    raft.exposeFunctionForKey("self"_hb, [](auto& self, auto&) { return self; });
    EXPECT_EQ(log.take().size(), 0u);
    // A name that is taken keeps its first value, so the script below still reads 42, also after
    // its own attempt to assign 1.
    raft.exposeConstantString("other"_hb, "answer"_hb);
    EXPECT_EQ(log.take(),
        (std::vector<std::string>{"VORJSBClass: failed attempt to override answer for Raft"}));
    ScriptContext scripts;
    scripts.context->globalValue()->setValue(
        scripts.context->valueWithClass(kRaftClass), "Raft"_hb);
    EXPECT_EQ(scripts.run("const n = new Raft(); n.twice = 1; n.answer = 1;"
                          "[n.opacity, n.twice, n.answer, n.self() === n].join()"),
        "0.5,1,42,true");
}

TEST(VORJSBRun, HandsErrorsFromContextToContext)
{
    ScriptContext first, second;
    // The error starts in the first context, on the second line of its script, and passes through
    // a native function there.
    auto inner = first.context->valueWithBlock(
        [&](auto&, auto&) { return first.context->evaluateScript("\nthrow {code: 7}"_hb); });
    first.context->globalValue()->setValue(inner, "inner"_hb);
    auto outer = second.context->valueWithBlock([&](auto&, auto&) {
        return HBCast<VORJSBFunctionValue>(first.context->globalValue()->valueForKey("inner"_hb))
            ->callWithThis(nullptr);
    });
    second.context->globalValue()->setValue(outer, "outer"_hb);
    LogLines log;
    // The error doesn't become one of the second context: the call gives undefined, and the log
    // tells of it once, with its original line. Within the first context the script's catch gets
    // the thrown object with its code.
    EXPECT_EQ(second.run("outer()"), "undefined");
    EXPECT_EQ(log.take(), std::vector<std::string>{"JS Exception [object Object] (line 2)"});
    EXPECT_EQ(first.run("try { inner() } catch (error) { error.code }"), "7");
}

// The application's own way to end a script. No handler is called then.
TEST(VORJSBRun, EndsScriptsThatTheApplicationInterrupts)
{
    ScriptContext scripts(false);
    JSContext* cx = scripts.context->JSContext();
    // False makes the engine end the script in a way that neither catch nor finally can stop, so
    // the loop in the finally block isn't entered.
    JS_AddInterruptCallback(cx, [](JSContext*) { return false; });
    for (const char* script :
        {"while (true);", "try { while (true); } finally { while (true); }"}) {
        // Asked for before the script starts, and answered when the engine next checks for
        // interrupts.
        JS_RequestInterruptCallback(cx);
        EXPECT_EQ(scripts.evaluate(script), nullptr);
        EXPECT_EQ(scripts.errors, "");
    }
    // With interrupts off, a script that recurses without end gets an ordinary error again, which
    // reaches the handler.
    JS_DisableInterruptCallback(cx);
    EXPECT_EQ(scripts.run("const endless = () => endless(); endless()"),
        "InternalError: too much recursion at test.js:1");
}

// Transactions

TEST(VORJSBRun, ClosesWhatAFailedScriptHasOpened)
{
    ScriptContext scripts;
    auto node = VORNode::node();
    double opacity = 1;
    // The scripts leave a lock, a transaction or both open when they throw, the last one inside an
    // async function.
    for (const char* script : {"VORTransaction.lock(); throw 1", "VORTransaction.begin(); throw 1",
             "VORTransaction.lock(); VORTransaction.begin(); VORTransaction.begin(); throw 1",
             "(async () => { VORTransaction.lock(); throw 1 })()"}) {
        scripts.run(script);
        EXPECT_EQ(VORTransaction::currentState(), 0);
        // Halved each time, to 0.5, 0.25, 0.125 and 0.0625, so that an earlier round's value can't
        // pass for this one's.
        opacity /= 2;
        // On another thread, which a lock left behind by the script would hold up.
        std::thread([&] {
            VORTransactionScope scope;
            VORTransaction::setAnimationDuration(0);
            node->setOpacity(opacity);
        }).join();
        EXPECT_EQ(HBCast<VORNode>(node->presentationInstance())->opacity(), opacity) << script;
    }
    // A script that succeeds keeps its transaction open, so that a later one can commit it.
    scripts.run("VORTransaction.begin()");
    EXPECT_EQ(VORTransaction::currentState(), 1);
    scripts.run("VORTransaction.commit()");
}
