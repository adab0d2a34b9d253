// What the emulator offers to its host, by name and type. For this room.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "runtime/engine/engine.h"

namespace kivo::compute {

// In the order in which they are looked up.
enum class Export : std::uint8_t {
  create,
  jit_config,
  jit_rotate_plan,
  jit_rotate_slot,
  jit_rotate_keep,
  jit_rotate_commit,
  fs_load,
  boot_from_fs,
  run,
  wake_ms,
  events,
  buf,
  alloc,
  free,
  blob,
  blob_buf,
  blob_raw,
  blob_failed,
  seed,
  error,
  error_len,
  tick,
  tcp_connect,
  tcp_accept,
  tcp_refuse,
  tcp_send,
  tcp_buffered,
  tcp_close,
  set_fs_cache,
  save_begin,
  save_next,
  save_abort,
  state_begin,
  state_feed,
  state_finish,
  clock_advance,
  insn_count,
  jit_stat,
  mem_ptr,
  mem_size,
  pc64,
  el,
};

// "zodudod_run"
std::string name_of(Export wanted);

// All of them. Throws an Error that names the first which is missing or of another type.
std::vector<engine::Function> find_exports(const engine::Instance& emulator);

// Others are asked for one by one.
engine::Function find_typed(const engine::Instance& emulator, const std::string& name,
                            const engine::FunctionType& type);
engine::Function find_any_type(const engine::Instance& emulator, const std::string& name);
std::int32_t read_i32_global(const engine::Instance& emulator, const std::string& name);

}  // namespace kivo::compute
