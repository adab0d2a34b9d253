// A stand-in for the emulated machine: its host sees the same exports, events and behaviour, but there is no
// Linux in it, only a small web server that the tests talk to. What the exports mean stands with the host, in
// runtime/compute/machine/exports.cpp.
#pragma once

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>

#define HOST(name) __attribute__((import_module("env"), import_name(#name)))
#define EXPORT(name) __attribute__((export_name("zodudod_" #name)))

HOST(microtick) double microtick(void);  // milliseconds since the host's start
HOST(wall_clock_ms) double wall_clock_ms(void);
HOST(host_notify) void host_notify(void);
HOST(heap_release) void heap_release(int address, int size);
HOST(jit_compile) int jit_compile(int slot, const void *bytes, int size);

// ---- base.c: memory, texts, and what the host reads

struct buffer {
  char *at;
  size_t size, room;
};
void add(struct buffer *buffer, const void *bytes, size_t size);
void add_text(struct buffer *buffer, const char *text);
void add_number(struct buffer *buffer, double number);  // a whole one
void drop(struct buffer *buffer, size_t size);          // from its start
void release(struct buffer *buffer);
void *room_for(size_t size);  // or the machine ends

enum event {
  console_event = 1,
  blob_event = 3,
  connect_event,
  established_event,
  data_event,
  finished_event,
  closed_event
};
void tell(enum event type, uint32_t id, uint32_t argument, const void *payload, size_t size);
void print(const char *line);
void show(const void *bytes);        // by the export `buf`
int fail_with(const char *message);  // returns 1, after which the host asks for the message

// ---- files.c

enum file_state { no_file, waiting, failed, unreadable, present };
enum file_state find_file(const char *path, struct buffer *content);  // asks the host for it at first

// ---- app.c

void start_app(void);
bool app_runs(void);
bool serve_app(void);     // true if there was something to do
double next_timer(void);  // machine time; less than 0: there is none
extern bool halted;

// ---- clock.c

double now(void);  // machine time
extern double busy_until;

// ---- translate.c

uint32_t calculate(uint32_t from, uint32_t to, uint32_t *translated);
