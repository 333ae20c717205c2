#pragma once

#include <string>

// The path of a file that is kept with the tests, named relative to their folder.
std::string storedFile(const std::string& name);
