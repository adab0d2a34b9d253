/*
 * Turns the steps of a machine's start into lines of figures for the hooks, and can write a
 * tab-separated trace beside them. Marking a stage only queues it, if it is new; reporting later
 * builds its line from the emulator's counters and the host's times, and makes it the stage that
 * the following trace rows carry. Trace rows hold what was added since the row before, while stage
 * lines hold totals.
 */
#include "runtime/compute/machine/stages.h"

#include <cerrno>
#include <cinttypes>

#include "common/error.h"

namespace kivo::compute {
namespace {

// Indexed by the number of the Stage, so the order must be that of the enum.
constexpr const char* names[] = {"start",          "instantiated", "kernel_prepared", "first_console",
                                 "init_initramfs", "kivo_init",    "kivo_exec",       "ready"};

double ms(Clock::duration time) { return std::chrono::duration<double, std::milli>(time).count(); }

template <class... T>
std::string format(const char* pattern, T... values) {
  // What is longer than 199 characters is cut. The list of buckets is appended without passing
  // through here.
  char text[200];
  std::snprintf(text, sizeof text, pattern, values...);
  return text;
}

// A negative double or a NaN can't be converted to an unsigned integer, so both become 0.
std::uint64_t whole(double value) { return value > 0 ? std::uint64_t(value) : 0; }

std::string buckets(const TranslationCounts& counts) {
  std::string text;
  for (const auto& bucket : counts.buckets) {
    // Mean microseconds for one module: 4 modules in 10 ms give "4:2500". An empty bucket gives
    // "0:0" instead of a division by zero.
    const auto average =
        bucket.count
            ? std::chrono::duration_cast<std::chrono::microseconds>(bucket.took).count() / bucket.count
            : 0;
    text += (text.empty() ? "" : ",") + std::to_string(bucket.count) + ":" + std::to_string(average);
  }
  return text;
}

}  // namespace

Stages::Stages(Hooks& hooks, bool restored, const std::filesystem::path& trace)
    : hooks_(hooks), restored_(restored), trace_(nullptr, std::fclose) {
  if (trace.empty()) return;
  trace_.reset(std::fopen(trace.c_str(), "we"));
  if (!trace_) throw Error::system("cannot create " + trace.string());
  // Must come before the first write. Rows then go out in blocks, so the last ones may stay in
  // memory until a flush or the close.
  std::setvbuf(trace_.get(), nullptr, _IOFBF, 8192);
  std::fputs("#ms\tstage\tel\tpc\tinsns\tjit_insns\n", trace_.get());
}

bool Stages::reach(Stage stage) {
  const unsigned bit = 1U << unsigned(stage);
  if (restored_ && stage != Stage::start && stage != Stage::ready) return false;
  // Sets the stage's bit and looks at the mask from before: kivo_init has bit 32, and only the
  // call that finds it clear returns true.
  return !(std::exchange(reached_, reached_ | bit) & bit);
}

void Stages::mark(Stage stage) {
  if (reach(stage)) marked_.push_back(stage);
}

void Stages::report_marked(const Emulator* emulator) {
  // The list is emptied before the hooks run, so a stage marked during a hook waits for the next
  // report and doesn't disturb this loop.
  for (const Stage stage : std::exchange(marked_, {})) {
    current_ = stage;
    hooks_.on_stage(statistics(stage, emulator));
  }
}

void Stages::report(Stage stage, const Emulator* emulator) {
  mark(stage);
  report_marked(emulator);
  if (stage == Stage::ready) flush();
}

std::string Stages::statistics(Stage stage, const Emulator* emulator) const {
  const TranslationCounts none;
  const SliceTimes no_time;
  const TranslationCounts& counts = emulator ? emulator->translations() : none;
  const SliceTimes& slices = emulator ? emulator->times() : no_time;
  auto ask = [&](Export what, auto... parameters) {
    return emulator ? whole(emulator->number(what, parameters...)) : 0;
  };
  std::string text = names[unsigned(stage)];
  auto time = [&](const char* key, Clock::duration value) { text += format(" %s=%.1f", key, ms(value)); };
  auto number = [&](const char* key, std::uint64_t value) { text += format(" %s=%" PRIu64, key, value); };
  // A dash sets a figure that isn't measured here apart from a measured 0.
  auto unknown = [&](const char* key) { text += format(" %s=-", key); };

  time("ms", Clock::now() - start_);
  number("insns", ask(Export::insn_count));
  number("jit_insns", ask(Export::jit_stat, 5));
  number("jit_compiled", ask(Export::jit_stat, 0));
  number("jit_live", counts.live);
  number("jit_installed", counts.installed);
  number("rotations", slices.rotations);
  time("module_ms", counts.compiling);
  time("instance_ms", counts.instantiating);
  time("run_ms", slices.running);
  time("idle_ms", times.idle);
  time("blob_read_ms", times.reading_blobs);
  time("provide_blob_ms", times.providing_blobs);
  for (const char* key : {"rss_kb", "pss_kb", "pss_anon_kb", "pss_file_kb"}) unknown(key);
  number("linear_kb", emulator ? emulator->memory().size() / 1024 : 0);
  // The size comes as a signed number. Without the cast, 3 GiB would be negative; with it, the
  // result is 3145728.
  number("ram_kb", emulator ? std::uint32_t(emulator->integer(Export::mem_size)) / 1024 : 0);
  for (const char* key : {"ram_resident_kb", "other_resident_kb"}) unknown(key);
  number("jit_image_kb", 0);  // this engine doesn't tell how large compiled code is
  number("jit_wasm_kb", counts.wasm_bytes / 1024);
  for (const char* key : {"jit_code_kb", "jit_text_kb", "jit_image_resident_kb", "jit_released_kb"})
    number(key, 0);
  text += " module_us_by_live=" + buckets(counts);
  number("jit_inline", emulator ? emulator->compiled_inline() : 0);
  time("stall_ms", slices.stalled);
  number("stalls_2ms", slices.long_stalls);
  time("stall_max_ms", slices.longest_stall);
  return text;
}

void Stages::trace(const Emulator& emulator) {
  if (!trace_) return;
  // Growth since the last row, which also moves the mark: 500 and then 800 gives 300. A counter
  // that fell gives 0 instead of wrapping round, and the next row counts from the lower value.
  auto since = [](std::uint64_t now, std::uint64_t& before) {
    const std::uint64_t last = std::exchange(before, now);
    return now > last ? now - last : 0;
  };
  const std::uint64_t instructions = since(whole(emulator.number(Export::insn_count)), instructions_),
                      translated =
                          since(whole(emulator.number(Export::jit_stat, 5)), translated_instructions_);
  const std::int32_t level = emulator.integer(Export::el);
  const std::uint64_t counter = emulator.call(Export::pc64);
  if (std::fprintf(trace_.get(), "%.3f\t%s\t%d\t%016" PRIx64 "\t%" PRIu64 "\t%" PRIu64 "\n",
                   ms(Clock::now() - start_), names[unsigned(current_)], level, counter, instructions,
                   translated) < 0)
    throw Error::system("cannot write the trace");
}

void Stages::flush() {
  if (trace_ && std::fflush(trace_.get()) != 0) throw Error::system("cannot write the trace");
}

}  // namespace kivo::compute
