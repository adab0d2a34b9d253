// Catches all that can be caught: each clean-up is a handler.
#define EXPORT(name) __attribute__((export_name(#name)))
#define HOST(name) __attribute__((import_module("host"), import_name(#name)))

extern "C" {
HOST(end) void end(int status);

static int caught;
struct Handler {
  ~Handler() { ++caught; }
};
EXPORT(guarded_end) void guarded_end(int status) {
  Handler handler;
  end(status);
}
EXPORT(times_caught) int times_caught() { return caught; }
}
