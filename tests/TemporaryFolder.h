/*
 * Makes a folder with a unique name in GoogleTest's temporary directory, writes and reads files
 * there, and removes everything on destruction.
 */
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

// An empty folder that is gone with the test.
class TemporaryFolder {
public:
    TemporaryFolder()
    {
        std::string name = testing::TempDir() + "vorlane-XXXXXX";
        // Replaces the six X in place, so the path is taken only afterwards.
        if (!mkdtemp(name.data()))
            std::abort();
        path = name;
    }
    ~TemporaryFolder() { std::filesystem::remove_all(path); }
    // A copy would remove the same folder a second time, too early for the other.
    TemporaryFolder(const TemporaryFolder&) = delete;

    std::string operator/(const std::string& name) const { return path / name; }

    std::string write(const std::string& name, const std::string& content) const
    {
        // Lets names contain folders: "a/b.txt" creates a first.
        std::filesystem::create_directories((path / name).parent_path());
        std::ofstream(path / name, std::ios::binary) << content;
        return path / name;
    }

    std::string read(const std::string& name) const
    {
        std::ifstream file(path / name, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    std::filesystem::path path;
};
