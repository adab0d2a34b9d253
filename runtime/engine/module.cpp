#include "runtime/engine/module.h"

#include <js/Promise.h>
#include <js/StreamConsumer.h>

#include <cstring>

#include "common/crypto.h"
#include "common/files.h"

namespace kivo::engine {
namespace {

using Bytes = std::span<const uint8_t>;

std::string_view as_text(Bytes bytes) { return {reinterpret_cast<const char*>(bytes.data()), bytes.size()}; }
Bytes as_bytes(std::string_view text) { return {reinterpret_cast<const uint8_t*>(text.data()), text.size()}; }

// Receives the precompiled form of a module, on one of the engine's threads.
struct Receiver : JS::OptimizedEncodingListener {
  std::string code;
  std::atomic<uint32_t> references = 0;  // by the engine, which doesn't own this
  MozExternalRefCountType AddRef() override { return ++references; }
  MozExternalRefCountType Release() override { return --references; }
  void storeOptimizedEncoding(const uint8_t* bytes, size_t size) override { code = as_text({bytes, size}); }
};

// What compileStreaming reads next on this thread: a module, if there is a receiver for
// its precompiled form, or else such a form.
thread_local Bytes stream;
thread_local Receiver* stream_receiver;

bool consume_stream(JSContext*, HandleObject, JS::MimeType, JS::StreamConsumer* consumer) {
  if (!stream_receiver) {
    consumer->consumeOptimizedEncoding(stream.data(), stream.size());
  } else if (consumer->consumeChunk(stream.data(), stream.size())) {
    consumer->streamEnd(stream_receiver);
  }
  return true;
}

// The engine saves and loads code only this way. It trusts precompiled code blindly.
RefPtr<JS::WasmModule> compile_stream(const Settings& settings, Bytes bytes, Receiver* receiver) {
  RefPtr<JS::WasmModule> code;
  on_new_thread(settings, [&](JSContext* cx) {
    JS::InitConsumeStreamCallback(cx, consume_stream, [](JSContext*, size_t) {});
    stream = bytes;
    stream_receiver = receiver;
    RootedObject global(cx, JS::CurrentGlobalOrNull(cx)), library(cx, get(cx, global, "WebAssembly"));
    RootedValue any_object(cx, JS::ObjectValue(*library)), result(cx);
    call_method(cx, library, "compileStreaming", JS::HandleValueArray(any_object), &result);
    RootedObject promise(cx, &result.toObject());
    js::RunJobs(cx);  // waits for the compiling threads
    result = JS::GetPromiseResult(promise);
    if (JS::GetPromiseState(promise) != JS::PromiseState::Fulfilled) {
      JS_SetPendingException(cx, result);
      throw_failure(cx);
    }
    RootedObject module(cx, &result.toObject());
    code = JS::GetWasmModule(module);
  });
  return code;
}

// What the engine gets of a module.
struct Source {
  explicit Source(Bytes module) : interface(module), bytes(module) {
    if (interface.start) bytes = changed = with_start_exported(module, *interface.start);
  }
  Interface interface;
  std::vector<uint8_t> changed;
  Bytes bytes;
};

// False on a disk that is full or read only, which keeps no guest from running.
bool make_private(const std::filesystem::path& folder) try {
  files::private_dir(folder);
  return true;
} catch (const Error& error) {
  for (int expected : {ENOSPC, EDQUOT, EROFS})
    if (error.number() == expected) return false;
  throw;
}

// What processes left behind that ended while they saved this file.
void remove_drafts(const std::filesystem::path& path) {
  for (const auto& entry : std::filesystem::directory_iterator(path.parent_path())) {
    const std::filesystem::path& other = entry.path();
    if (other.extension() == ".tmp" && other.stem().stem() == path.stem()) std::filesystem::remove(other);
  }
}

// A file of compiled code begins with its digest, which covers the key too: no file can stand in for another.
// Then comes what the module says of itself, behind the size of that, and the code.
class CodeFile {
 public:
  CodeFile(std::filesystem::path path, std::string key) : path_(std::move(path)), key_(std::move(key)) {}

  // False when there is none, or only a damaged one.
  bool read() try {
    saved_ = files::map(path_);
    const std::string_view all = saved_.content, rest = all.substr(std::min(digest_size, all.size()));
    uint32_t size;
    if (rest.size() < sizeof size || digest_of(rest) != all.substr(0, digest_size)) return false;
    memcpy(&size, rest.data(), sizeof size);
    module = as_bytes(rest.substr(sizeof size, size));
    code = as_bytes(rest.substr(sizeof size + size));
    return true;
  } catch (const Error&) {  // as good as damaged
    return false;
  }

  void write(Bytes module, std::string_view code) const try {
    remove_drafts(path_);
    if (code.empty()) return;
    const uint32_t size = uint32_t(module.size());
    std::string rest(reinterpret_cast<const char*>(&size), sizeof size);
    rest.append(as_text(module)).append(code);
    files::atomic_write(path_, digest_of(rest) + rest);
  } catch (const std::exception&) {  // a full disk keeps no guest from running
  }

  Bytes module, code;  // as read

 private:
  static constexpr size_t digest_size = 32;

  std::string digest_of(std::string_view content) const {
    crypto::Sha256 digest;
    digest.add(key_);
    digest.add(content);
    return digest.finish();
  }

  const std::filesystem::path path_;
  const std::string key_;
  files::Mapping saved_;
};

}  // namespace

RefPtr<JS::WasmModule> compile_here(JSContext* cx, Bytes bytes) {
  auto* data = const_cast<uint8_t*>(bytes.data());
  RootedObject buffer(cx, JS::NewArrayBufferWithUserOwnedContents(cx, bytes.size(), data));
  if (!buffer) throw_failure(cx);
  RootedValue source(cx, JS::ObjectValue(*buffer));
  RootedObject module(cx, construct(cx, "Module", JS::HandleValueArray(source)));
  JS::DetachArrayBuffer(cx, buffer);  // as the object may outlive the bytes
  return JS::GetWasmModule(module);
}

Module Module::compile(std::span<const uint8_t> bytes, const Settings& settings,
                       const std::filesystem::path& cache) {
  if (!cache.empty())
    return load(
        crypto::to_hex(crypto::sha256(as_text(bytes))), [&] { return std::string(as_text(bytes)); }, settings,
        cache);
  Source source(bytes);
  RefPtr<JS::WasmModule> code;
  on_new_thread(settings, [&](JSContext* cx) {
    // Code that nobody saves may be compiled twice: a large module starts at once, and runs at
    // full speed when the optimising compiler is through with it.
    JS::ContextOptionsRef(cx).setWasmBaseline(true);
    code = compile_here(cx, source.bytes);
  });
  return Module(std::make_shared<Code>(settings, std::move(source.interface), std::move(code)));
}

Module Module::load(const std::string& digest, const std::function<std::string()>& make,
                    const Settings& settings, const std::filesystem::path& cache) {
  if (cache.empty() || !make_private(cache)) {
    const std::string module = make();
    return compile(as_bytes(module), settings);
  }
  const std::string key = crypto::sha256(build_id() + (settings.threads ? "threads" : "") +
                                         (settings.exceptions ? "exceptions" : "") + digest);
  CodeFile file(cache / (crypto::to_hex(key) + ".code"), key);
  if (file.read())
    return Module(std::make_shared<Code>(settings, Interface(file.module),
                                         compile_stream(settings, file.code, nullptr)));
  const std::string module = make();
  Source source(as_bytes(module));
  Receiver receiver;
  auto code = compile_stream(settings, source.bytes, &receiver);
  file.write(without_code(as_bytes(module)), receiver.code);
  return Module(std::make_shared<Code>(settings, std::move(source.interface), std::move(code)));
}

Module Store::compile(std::span<const uint8_t> bytes) {
  Source source(bytes);
  return Module(std::make_shared<Module::Code>(settings_, std::move(source.interface),
                                               compile_here(context_->cx(), source.bytes)));
}

const Settings& Module::settings() const { return code_->settings; }
const std::vector<ImportType>& Module::imports() const { return code_->interface.imports; }
const std::vector<ExportType>& Module::exports() const { return code_->interface.exports; }

std::span<const uint8_t> Module::custom_section(std::string_view name) const {
  auto found = code_->interface.custom_sections.find(name);
  if (found == code_->interface.custom_sections.end()) return {};
  return found->second;
}

std::optional<uint32_t> Module::element(std::string_view name) const {
  const auto& elements = code_->interface.elements;
  auto found = elements.find(name);
  if (found == elements.end()) return {};
  return found->second;
}

}  // namespace kivo::engine
