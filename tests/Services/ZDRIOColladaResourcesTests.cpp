/*
 * Checks what ZDRIOColladaExtractAndValidateResources() makes of the replies of a resources
 * service. ask() installs a Service that gives a prepared reply, runs the call and gathers its
 * result, the reported error code, the log and the consumed extensions in an Answer. The tests
 * compare whole Answers, so an unexpected log line or extension fails them too.
 */
#include "Services/ZDRIOColladaResources.h"

#include "Host/Base/HBArray.h"
#include "Host/Base/HBNumber.h"
#include "Host/Base/HBURL.h"
#include "LogLines.h"

#include <gtest/gtest.h>

namespace {

// Connects at once and replies with what the test has put into `reply`, while noting each
// extension that it is asked to consume.
struct Service : ZDRIOColladaResourcesService {
    HBRef<HBObject> reply;
    std::vector<std::string> consumed;

    bool connect() override { return true; }
    std::optional<std::string> issueReadExtension(const std::string& path) override
    {
        if (path.ends_with("unknown.dae"))
            return std::nullopt;
        return "read " + path;
    }
    HBRef<HBObject> send(HBDictionary* message) override
    {
        auto arguments =
            message->get<HBDictionary>("kZDRColladaResourcesServiceRequestArgumentsKey"_hb);
        // The extension issued for the document must arrive in the request unchanged.
        EXPECT_EQ(arguments->get<HBString>("kZDRColladaResourcesCoordinatorRequestExtensionKey"_hb)
                      ->text(),
            "read /a.dae");
        return reply;
    }
    bool consumeExtension(const HBString* extension) override
    {
        // Noted before the verdict, so a refused extension is in the list too.
        consumed.emplace_back(extension->text());
        return !extension->equals("stale");
    }
};

struct Answer {
    bool isGranted;
    int64_t reported; // code of the error that the block got
    std::vector<std::string> lines, consumed;
    bool operator==(const Answer&) const = default;
};

} // namespace

static Answer ask(HBRef<HBObject> reply, std::string_view document = "file:///a.dae")
{
    // The braces set all to zero: `reported` stays 0 when the block is never called.
    Answer answer{};
    Service service;
    service.reply = reply;
    // The service lives on this stack, so it must be taken out again before the return.
    ZDRIOSetColladaResourcesService(&service);
    LogLines log;
    bool stop = false;
    answer.isGranted = ZDRIOColladaExtractAndValidateResources(
        HBURLCreate(document).get(), HBArrayCreate().get(),
        [&](float, ZDRSceneSourceStatus, HBError* error, bool*) { answer.reported = error->code; },
        &stop);
    answer.lines = log.take();
    answer.consumed = service.consumed;
    ZDRIOSetColladaResourcesService(nullptr);
    return answer;
}

static HBRef<HBDictionary> replyWith(HBObject* arguments)
{
    return HBDictionaryCreate({{kZDRColladaResourcesServiceReplyArgumentsKey, arguments}});
}

TEST(ZDRIOColladaResources, TakesWhatTheServiceGrants)
{
    auto resource = [](HBString* extension) {
        return HBDictionaryCreate({{"extension"_hb, extension}});
    };
    // Index 1 has no extension and index 2 is refused by consumeExtension(). Each costs a log
    // line, but the rest is still consumed and access is granted.
    auto resources = HBArrayCreate({resource("first"_hb).get(), HBDictionaryCreate().get(),
        resource("stale"_hb).get(), resource("last"_hb).get()});
    auto reply = replyWith(HBDictionaryCreate(
        {{kZDRColladaResourcesCoordinatorReplyExtensionsKey,
            resources.get()}}).get());
    EXPECT_EQ(ask(reply),
        (Answer{true, 0,
            {"Vorlane IO: error, Could not get extension at index: 1.",
                "Vorlane IO: error, Could not consume extension at index: 2."},
            {"first", "stale", "last"}}));
}

TEST(ZDRIOColladaResources, SaysWhatWentWrong)
{
    // A number in place of the arguments dictionary: access is denied and the block gets -4.
    EXPECT_EQ(ask(replyWith(kHBTrue)),
        (Answer{false, -4,
            {"Vorlane IO: error, [ResourcesSandboxing] Could not unarchive reply arguments."},
            {}}));
    EXPECT_EQ(ask(replyWith(HBDictionaryCreate().get())),
        (Answer{false, -4, {"Vorlane IO: error, Could not get resource list from reply message."},
            {}}));
    // An error as the reply is only logged, and access is granted nevertheless. On Linux 32 is
    // EPIPE, hence the text.
    EXPECT_EQ(ask(HBErrorCreatePOSIX(32)),
        (Answer{true, 0, {"Vorlane IO: error, Message error: Broken pipe"}, {}}));
    // Without an extension access is denied, yet the block gets no error: `reported` is still 0.
    EXPECT_EQ(ask(nullptr, "file:///unknown.dae"),
        (Answer{false, 0, {"Vorlane IO: error, Could not issue extension for path: /unknown.dae."},
            {}}));

    // The last ask() has removed its service, so there is none to connect to. This path also has
    // to do without a block and a stop flag.
    LogLines log;
    EXPECT_FALSE(ZDRIOColladaExtractAndValidateResources(
        HBURLCreate("file:///a.dae").get(), nullptr, {}, nullptr));
    EXPECT_EQ(log.take(),
        std::vector<std::string>{"Vorlane IO: error, Could not create service connection."});
}
