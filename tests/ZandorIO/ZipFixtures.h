#pragma once

#include <cstdio>
#include <memory>
#include <string>

// The names that another program finds in a zip file, a line each.
inline std::string listZipFile(const std::string& path)
{
    std::unique_ptr<FILE, int (*)(FILE*)> list(
        popen(("LC_ALL=C.UTF-8 cmake -E tar tf " + path).c_str(), "r"), pclose);
    char text[100];
    return {text, std::fread(text, 1, sizeof text, list.get())};
}
