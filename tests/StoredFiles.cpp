/*
 * Joins VORLANE_TESTS_FOLDER and the name, without checking that the file exists.
 */
#include "StoredFiles.h"

std::string storedFile(const std::string& name)
{
    return VORLANE_TESTS_FOLDER "/" + name;
}
