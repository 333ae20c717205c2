// Reads a property list, prints it, writes it in binary form and compares what comes back.

#include "Host/Base/HBFile.h"
#include "Host/Base/HBFormat.h"
#include "Host/Base/HBPropertyList.h"

// Makes a round trip: the list at the first path is read and printed, written to the second path,
// read back from there by the same function and compared with the original. Each step that can
// fail fills the same error, which is printed with the path it concerns before the program ends.
// The exit code is 0 for equal lists, 1 for a failure or a difference and 2 for wrong arguments.
static HBRef<HBObject> readList(std::string_view path, HBRef<HBError>* error)
{
    auto data = HBFileRead(path, error);
    // Null means that the file couldn't be read or that its bytes couldn't be parsed. Both calls
    // report through the same error, so the caller needs only one check.
    return data ? HBPropertyListCreateWithData(data, error) : nullptr;
}

static int fail(std::string_view path, const HBError* error)
{
    HBPrint("%s: %@\n", path, HBErrorCopyLocalizedDescription(error));
    return 1;
}

int main(int count, char** arguments)
{
    if (count != 3) {
        HBPrint("usage: %s <property list> <binary copy>\n", arguments[0]);
        return 2;
    }
    std::string_view path = arguments[1], copyPath = arguments[2];

    HBRef<HBError> error;
    auto list = readList(path, &error);
    if (!list)
        return fail(path, error);
    HBPrint("%s holds %@\n", path, list);

    if (!HBPropertyListWriteToFile(list, copyPath, &error))
        return fail(copyPath, error);
    auto copy = readList(copyPath, &error);
    if (!copy)
        return fail(copyPath, error);

    bool isEqual = HBEqual(list, copy);
    HBPrint("%s, %u bytes in binary form, is %s\n", copyPath, HBFileGetSize(copyPath).value_or(0),
        isEqual ? "equal" : "different");
    return isEqual ? 0 : 1;
}
