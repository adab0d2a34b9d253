// Makes the table of all that kivo-wasm carries:
//
//   pack_artifacts TABLE.cpp "NAME;NAME..." FILE...
//
// The compressed contents lie beside the table, which takes them into the program.
#include <zstd.h>

#include <filesystem>
#include <fstream>
#include <iostream>
#include <sstream>

#include "common/crypto.h"
#include "common/error.h"
#include "runtime/host/image.h"

namespace {

using kivo::Error;

std::string read(const std::filesystem::path& path) {
  if (std::filesystem::is_directory(path)) return kivo::host::write_image(kivo::host::pack_directory(path));
  std::ifstream file(path, std::ios::binary);
  std::ostringstream content;
  if (!(content << file.rdbuf())) throw Error("cannot read " + path.string());
  return content.str();
}

void write(const std::filesystem::path& path, const std::string& content) {
  std::ofstream file(path, std::ios::binary);
  if (!file.write(content.data(), std::streamsize(content.size())).flush())
    throw Error("cannot write " + path.string());
}

std::string compress(const std::string& content) {
  std::string compressed(ZSTD_compressBound(content.size()), '\0');
  size_t size = ZSTD_compress(compressed.data(), compressed.size(), content.data(), content.size(), 12);
  if (ZSTD_isError(size)) throw Error(ZSTD_getErrorName(size));
  compressed.resize(size);
  return compressed;
}

void pack(const std::filesystem::path& table, std::istringstream names,
          const std::vector<std::string>& files) {
  std::ostringstream symbols, rows;
  std::string name;
  for (size_t i = 0; std::getline(names, name, ';'); ++i) {
    const std::string content = read(files.at(i));
    const std::filesystem::path file = table.parent_path() / (name + ".zst");
    write(file, compress(content));

    const std::string symbol = "kivo_artifact_" + std::to_string(i);
    symbols << "__asm__(\".section .rodata\\n"
            << symbol << ": .incbin "
            << R"(\")" << file.string() << R"(\"\n)" << symbol << "_end:\\n.previous\");\n"
            << "extern \"C\" const std::byte " << symbol << "[], " << symbol << "_end[];\n";
    rows << "    {\"" << name << "\", \"" << kivo::crypto::to_hex(kivo::crypto::sha256(content)) << "\", "
         << content.size() << ", {" << symbol << ", " << symbol << "_end}},\n";
  }
  write(table, "#include \"runtime/services/artifacts.h\"\n\n" + symbols.str() +
                   "\nnamespace kivo::services {\n\nstd::span<const Artifact> artifacts() {\n"
                   "  static const Artifact table[] = {\n" +
                   rows.str() + "  };\n  return table;\n}\n\n}  // namespace kivo::services\n");
}

}  // namespace

int main(int count, char** arguments) {
  try {
    if (count < 3) throw Error("usage: pack_artifacts TABLE.cpp NAMES FILE...");
    pack(arguments[1], std::istringstream(arguments[2]), {arguments + 3, arguments + count});
  } catch (const std::exception& error) {
    std::cerr << "pack_artifacts: " << error.what() << "\n";
    return 1;
  }
}
