// Feeds the files of a corpus to a fuzz target, without a fuzzer: test_fuzz_<name>
// FOLDER_OR_FILE...

#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <set>
#include <vector>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size);
extern "C" [[gnu::weak]] int LLVMFuzzerInitialize(int* argc, char*** argv);

namespace fs = std::filesystem;

int main(int argc, char** argv)
{
    if (LLVMFuzzerInitialize)
        LLVMFuzzerInitialize(&argc, &argv);
    std::set<fs::path> files;
    for (int i = 1; i < argc; ++i) {
        if (fs::is_directory(argv[i]))
            files.insert(fs::directory_iterator(argv[i]), {});
        else
            files.insert(argv[i]);
    }
    for (const fs::path& file : files) {
        fprintf(stderr, "%s\n", file.c_str());
        // Of exactly that size, so that a sanitizer sees a read beyond the end.
        std::vector<uint8_t> input(fs::file_size(file));
        if (!std::ifstream(file).read(reinterpret_cast<char*>(input.data()), input.size()))
            return 1;
        LLVMFuzzerTestOneInput(input.data(), input.size());
    }
    fprintf(stderr, "%zu inputs replayed\n", files.size());
    return files.empty() ? 1 : 0;
}
