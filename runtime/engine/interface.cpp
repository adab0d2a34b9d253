/*
 * Reads a module's binary form to learn its imports, exports, start function, small custom
 * sections and the places of functions in its first element segment, and writes changed copies of
 * modules. for_each_section cuts the bytes into sections and a Reader walks through each one's
 * content, throwing an Error when it runs out. Definitions gathers types under the numbers the
 * format gives them, so types and definitions have to come before the exports that refer to them,
 * as the format's section order ensures.
 */
#include "runtime/engine/interface.h"

#include "common/error.h"

namespace kivo::engine {
namespace {

struct Section {
  enum { custom = 0, types = 1, imports = 2, exports = 7, start = 8, elements = 9, code = 10, data = 11 };
};
// The order is that of the format: bytes read from imports and exports are used as these values,
// and `function` is written out as one. `kinds` is their count.
enum Kind { function, table, memory, global, tag, kinds };

// A cursor over bytes that it doesn't own, which have to outlive it. All reads go through `take`,
// the one place that checks the length.
class Reader {
 public:
  explicit Reader(std::span<const uint8_t> bytes) : rest_(bytes) {}

  bool empty() const { return rest_.empty(); }
  size_t left() const { return rest_.size(); }

  std::span<const uint8_t> take(size_t count) {
    if (count > rest_.size()) throw Error("the module is cut short");
    auto taken = rest_.first(count);
    rest_ = rest_.subspan(count);
    return taken;
  }
  uint8_t byte() { return take(1)[0]; }

  // Seven bits per byte, lowest first, with the top bit set on all but the last: 0x90 0x4e gives
  // 16 + (78 << 7) = 10000. 32 bits need at most five bytes, so a fifth that asks for more is an
  // error.
  uint32_t number() {
    uint64_t read = 0;
    for (int shift = 0; shift < 35; shift += 7) {
      uint8_t part = byte();
      read |= uint64_t(part & 0x7f) << shift;
      if (!(part & 0x80)) return uint32_t(read);
    }
    throw Error("the module is damaged");
  }
  std::string text() {
    auto bytes = take(number());
    return {bytes.begin(), bytes.end()};
  }
  Type type() { return Type(byte()); }
  std::vector<Type> types() {
    // Each type is a single byte here, so the count is also a length, and is checked before the
    // list grows.
    auto bytes = take(number());
    std::vector<Type> list;
    for (uint8_t byte : bytes) list.push_back(Type(byte));
    return list;
  }

 private:
  std::span<const uint8_t> rest_;
};

// Calls `visit(id, content)` for each section.
template <class Visit>
void for_each_section(std::span<const uint8_t> module, Visit visit) {
  static constexpr uint8_t magic[] = {0, 'a', 's', 'm', 1, 0, 0, 0};
  if (module.size() < 8 || !std::equal(std::begin(magic), std::end(magic), module.begin()))
    throw Error("this is not a WebAssembly module");
  Reader reader(module.subspan(8));
  while (!reader.empty()) {
    int id = reader.byte();
    // The visitor gets the content without id and size, so its reader can't run on into the next
    // section.
    visit(id, reader.take(reader.number()));
  }
}

// The types of everything that the module has, in the engine's numbering: first what is
// imported, then what the sections define.
class Definitions {
 public:
  // Gives its number among those of its kind.
  uint32_t read(int kind, Reader& reader) {
    if (kind == function) {
      functions_.push_back(reader.number());
      signature(functions_.back());  // or it is damaged
      return uint32_t(functions_.size() - 1);
    }
    ExternType type = read_type(kind, reader);
    // Only reached with a kind that read_type knows, which keeps the index within the array.
    known_[kind].push_back(std::move(type));
    return uint32_t(known_[kind].size() - 1);
  }
  void read_signature(Reader& reader) {
    if (reader.byte() != 0x60) throw Error("the module has types that are not supported");
    FunctionType type;
    type.parameters = reader.types();
    type.results = reader.types();
    signatures_.push_back(type);
  }
  ExternType at(int kind, uint32_t index) const {
    if (kind == function && index < functions_.size()) return signature(functions_[index]);
    // A function's index that is too large ends up here as well: `known_` holds nothing for
    // functions, so it is refused.
    if (kind >= kinds || index >= known_[kind].size()) throw Error("the module is damaged");
    return known_[kind][index];
  }

 private:
  ExternType read_type(int kind, Reader& reader) {
    switch (kind) {
      case table: {
        Type element = reader.type();
        return TableType{element, limits(reader.byte(), reader)};
      }
      case memory: {
        int flags = reader.byte();
        // Bit 0 of the flags announces a maximum, bit 1 a shared memory: 3, 2, 16 is a shared one
        // of 2 to 16 pages.
        return MemoryType{limits(flags, reader), (flags & 2) != 0};
      }
      case global: {
        Type value = reader.type();
        return GlobalType{value, reader.byte() != 0};
      }
      case tag:
        // Skips the attribute byte that comes before the signature's index.
        reader.byte();
        return TagType{signature(reader.number()).parameters};
      default:
        throw Error("the module is damaged");
    }
  }
  static Limits limits(int flags, Reader& reader) {
    Limits limits{.minimum = reader.number()};
    if (flags & 1) limits.maximum = reader.number();
    return limits;
  }
  const FunctionType& signature(uint32_t index) const {
    if (index >= signatures_.size()) throw Error("the module is damaged");
    return signatures_[index];
  }

  std::vector<FunctionType> signatures_;
  std::vector<uint32_t> functions_;       // by signature: there may be tens of thousands
  std::vector<ExternType> known_[kinds];  // all others
};

// Over the expression that gives a global its first value.
void skip_expression(Reader& reader) {
  // Goes instruction by instruction, as 0x0b can also be part of an operand: `i32.const 11` is
  // 0x41 0x0b, followed by the 0x0b that ends it. Codes without a case are passed over as having
  // no operand.
  for (int code = reader.byte(); code != 0x0b; code = reader.byte()) {
    switch (code) {
      case 0x23:
      case 0xd2:
        reader.number();
        break;  // global.get, ref.func
      case 0x41:
      case 0x42:
        // An i64 may take ten bytes, more than `number` accepts, so this just looks for the byte
        // without the top bit.
        while (reader.byte() & 0x80) {
        }
        break;  // i32.const, i64.const
      case 0x43:
        reader.take(4);
        break;  // f32.const
      case 0x44:
        reader.take(8);
        break;  // f64.const
      case 0xd0:
        reader.take(1);
        break;  // ref.null
      case 0xfd:
        // One byte for the rest of the instruction's code and 16 for the value.
        reader.take(17);
        break;  // v128.const
    }
  }
}

// The reverse of Reader::number: 300 becomes 0xac 0x02, and zero a single zero byte.
void append_number(std::vector<uint8_t>& bytes, uint32_t number) {
  for (; number >= 0x80; number >>= 7) bytes.push_back(uint8_t(number | 0x80));
  bytes.push_back(uint8_t(number));
}

void append_section(std::vector<uint8_t>& module, int id, std::span<const uint8_t> content) {
  module.push_back(uint8_t(id));
  append_number(module, uint32_t(content.size()));
  module.insert(module.end(), content.begin(), content.end());
}

// Keeps debug data, which may be larger than all the rest, out of memory.
bool is_kept(std::string_view name, std::span<const uint8_t> content) {
  // The size includes the section's name. Interface and without_code both ask here, so a stripped
  // module still shows the same custom sections.
  return content.size() <= (64 << 10) && !name.starts_with(".debug");
}

}  // namespace

Interface::Interface(std::span<const uint8_t> module) {
  // These sections share one form, a count and then the entries, so a single loop reads them all.
  static const std::map<int, Kind> defining = {
      {3, function}, {4, table}, {5, memory}, {6, global}, {13, tag}};
  Definitions definitions;
  std::vector<uint32_t> indexes;  // of the exports
  std::unordered_map<uint32_t, uint32_t> places;
  for_each_section(module, [&](int id, std::span<const uint8_t> content) {
    Reader reader(content);
    if (id == Section::custom) {
      std::string name = reader.text();
      // What the reader has left behind the name is the section's data. Of several sections with
      // one name, the first is kept.
      if (is_kept(name, content))
        custom_sections.try_emplace(name, content.begin() + (content.size() - reader.left()), content.end());
    } else if (id == Section::types) {
      for (uint32_t left = reader.number(); left; --left) definitions.read_signature(reader);
    } else if (id == Section::imports) {
      for (uint32_t left = reader.number(); left; --left) {
        std::string from = reader.text(), name = reader.text();
        int kind = reader.byte();
        // Imports are numbered before definitions: after two imported functions, the module's
        // first own one is number 2.
        const uint32_t index = definitions.read(kind, reader);
        imports.push_back({from, name, definitions.at(kind, index)});
      }
    } else if (id == Section::exports) {
      for (uint32_t left = reader.number(); left; --left) {
        std::string name = reader.text();
        int kind = reader.byte();
        indexes.push_back(reader.number());
        exports.push_back({name, definitions.at(kind, indexes.back())});
      }
    } else if (id == Section::start) {
      start = reader.number();
    } else if (id == Section::elements) {
      // An empty section ends at the first test, before flags that aren't there would be read. The
      // return leaves only this section.
      if (!reader.number() || reader.number() != 0) return;  // the first in the form that fills table 0
      skip_expression(reader);
      // Places count from the start of the segment, not of the table, as the offset is skipped. A
      // repeated function keeps its first place but still uses one up: 5, 7, 5, 9 gives 5 place 0,
      // 7 place 1 and 9 place 3.
      for (uint32_t place = 0, left = reader.number(); left; --left)
        places.try_emplace(reader.number(), place++);
    } else if (auto kind = defining.find(id); kind != defining.end()) {
      for (uint32_t left = reader.number(); left; --left) {
        definitions.read(kind->second, reader);
        if (kind->second == global) skip_expression(reader);
      }
    }
  });
  // Waits for all sections, since elements follow the exports. Both maps also refer to the names
  // inside `exports`, which must not grow or be changed from here on.
  for (size_t i = 0; i < exports.size(); ++i) {
    export_index.emplace(exports[i].name, i);
    // Indexes count per kind, so without this test table 0 would be taken for function 0.
    if (!std::holds_alternative<FunctionType>(exports[i].type)) continue;
    if (auto place = places.find(indexes[i]); place != places.end())
      elements.emplace(exports[i].name, place->second);
  }
}

const std::string_view start_export = "(start)";

// Needs a module that has a start section and has been read by Interface: the exports are held
// back until the start section comes, and the header is copied before it is checked.
std::vector<uint8_t> with_start_exported(std::span<const uint8_t> module, uint32_t start) {
  std::vector<uint8_t> made(module.begin(), module.begin() + 8), listed;
  uint32_t count = 0;
  for_each_section(module, [&](int id, std::span<const uint8_t> content) {
    if (id == Section::exports) {
      Reader reader(content);
      count = reader.number();
      // Keeps the entries without their count, which goes up by one. With no export section, both
      // stay empty and the start function becomes the only export.
      listed.assign(content.end() - reader.left(), content.end());
    } else if (id == Section::start) {  // stands right behind the exports
      std::vector<uint8_t> exports;
      append_number(exports, count + 1);
      exports.insert(exports.end(), listed.begin(), listed.end());
      append_number(exports, uint32_t(start_export.size()));
      exports.insert(exports.end(), start_export.begin(), start_export.end());
      exports.push_back(function);
      append_number(exports, start);
      append_section(made, Section::exports, exports);
    } else {
      append_section(made, id, content);
    }
  });
  return made;
}

// The element section stays, as Interface takes the functions' places from it. The header has to
// be present, as it is copied unchecked.
std::vector<uint8_t> without_code(std::span<const uint8_t> module) {
  std::vector<uint8_t> made(module.begin(), module.begin() + 8);
  for_each_section(module, [&](int id, std::span<const uint8_t> content) {
    if (id == Section::code || id == Section::data) return;
    if (id == Section::custom && !is_kept(Reader(content).text(), content)) return;
    append_section(made, id, content);
  });
  return made;
}

}  // namespace kivo::engine
