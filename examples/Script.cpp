// Runs a script that makes a scene, and saves what it looks like a second later.
#include "ZandorKit/Scripts.h"

int main(int argumentCount, char** arguments)
{
    const char* path = argumentCount > 1 ? arguments[1] : "examples/Flower.js";
    HBRef<HBError> error;
    auto text = HBFileRead(path, &error);
    if (!text) {
        HBPrint("%s: %@\n", path, HBErrorCopyLocalizedDescription(error));
        return 1;
    }

    auto context = VORJSBGlobalContext::context();
    VORInitializeJavascriptContext(context);

    auto source = HBStringCreateWithBytes(text->bytes(), text->length(), HBEncoding::UTF8);
    auto result = context->evaluateScript(source, HBStringCreate(path));
    auto scene = result ? result->objectValueOfClass<VORScene>() : nullptr;
    if (!scene)
        return 1; // the error has been printed, with its line

    auto renderer = VORRenderer::offscreenRendererWithSize({480, 360});
    renderer->setScene(scene);
    renderer->setJitteringEnabled(true);
    renderer->setSystemTime(HBClockNow() + 1);
    auto picture = renderer->copySnapshotWithSize({480, 360});
    auto file = picture ? HGImageCopyEncoded(picture, HGFileFormat::PNG) : nullptr;
    return file && HBFileWrite("scene.png", file) ? 0 : 1;
}
