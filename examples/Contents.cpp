// What is in a scene file, whoever wrote it? In metres, with Y up.
#include "ZandorKit/Vorlane.h"

// Loads the file named on the command line, or scene.dae, and prints the height of its bounding
// box and the names of its animations. The source converts axes and units while loading, so the
// difference in y is the height in metres.
int main(int argumentCount, char** arguments)
{
    auto file = HBURLCreateWithFileSystemPath(argumentCount > 1 ? arguments[1] : "scene.dae");
    auto options = HBDictionaryCreate({
        {VORSceneSourceConvertToYUpIfNeeded, kHBTrue},
        {VORSceneSourceConvertToUnit, HBNumberCreate(1.0f)},
    });
    auto source = VORSceneSource::sceneSourceWithURL(file);
    HBRef<HBError> error;
    auto scene = source->sceneWithOptions(options, &error);
    if (!scene) {
        HBPrint("%@: %@\n", file, HBErrorCopyLocalizedDescription(error));
        return 1;
    }
    VORVector3 low, high;
    scene->rootNode()->getBoundingBoxMin(&low, &high);
    HBPrint("%.2f m high\n", high.y - low.y);
    for (HBString* name : source->identifiersOfEntriesWithClass(HCAnimation::kClass))
        HBPrint("animation %@\n", name);
}
