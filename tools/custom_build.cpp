// Makes the container of a customised build from a folder. Each file in it is a blob and bears its name; see
// src/config/custom_build.h for those that count. The next build has the container in the program:
//
//   build/release/tools/custom_build FOLDER src/config/resources/custom_build.bin

#include "config/custom_build.h"

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <map>
#include <stdexcept>
#include <string>

#include "base/bytes/writer.h"

namespace {

std::map<std::string, std::string> read_files(const char* folder) { // raises what went wrong
    std::map<std::string, std::string> files;
    for (const auto& entry : std::filesystem::directory_iterator(folder)) {
        std::ifstream file;
        file.exceptions(std::ios::failbit | std::ios::badbit);
        file.open(entry.path(), std::ios::binary);
        std::string text(entry.file_size(), '\0');
        file.read(text.data(), static_cast<std::streamsize>(text.size()));
        files.emplace(entry.path().filename(), text);
    }
    return files;
}

void write_container(const std::map<std::string, std::string>& files, const char* path) {
    base::byte_fifo_t fifo;
    base::byte_writer_le_t writer(fifo);
    writer.write_u32(0); // the format
    writer.write_u32(static_cast<uint32_t>(files.size()));
    for (const auto& [name, text] : files) {
        writer.write_string(name);
        writer.write_string(text);
    }
    std::string container(base::text_of(fifo.unread()));
    if (container.size() > base::custom_build_size)
        throw std::length_error("the files are too large");
    container.resize(base::custom_build_size);

    std::ofstream file;
    file.exceptions(std::ios::failbit | std::ios::badbit);
    file.open(path, std::ios::binary);
    file << base::custom_build_scramble(container).view() << std::flush;
}

} // namespace

int main(int count, char** arguments) {
    if (count != 3) {
        std::fputs("Usage: custom_build FOLDER CONTAINER\n", stderr);
        return 1;
    }
    try {
        write_container(read_files(arguments[1]), arguments[2]);
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "No container: %s\n", error.what());
        return 1;
    }
}
