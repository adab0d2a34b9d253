// What ICU needs of C++'s run time: allocation, and casts to the type that an object really has.
#include <cstdint>
#include <cstdlib>
#include <mutex>
#include <new>
#include <typeinfo>

// Whoever calls these writes to what they give without a look, and at address 0 lie data of all processes.
void *operator new(size_t size) noexcept(false) {
  void *memory = malloc(size);
  if (!memory) __builtin_trap();
  return memory;
}
void *operator new[](size_t size) noexcept(false) { return operator new(size); }
void *operator new(size_t size, const std::nothrow_t &) noexcept { return malloc(size); }
void operator delete(void *memory) noexcept { free(memory); }
void operator delete[](void *memory) noexcept { free(memory); }
void operator delete(void *memory, size_t) noexcept { free(memory); }

_LIBCPP_BEGIN_NAMESPACE_STD
void __call_once(volatile once_flag::_State_type &done, void *argument, void (*function)(void *)) {
  if (done) return;
  function(argument);
  done = ~once_flag::_State_type(0);
}
_LIBCPP_END_NAMESPACE_STD

std::type_info::~type_info() {}

// The compiler describes each class in one of these three forms.
namespace __cxxabiv1 {

struct __class_type_info : std::type_info {
  ~__class_type_info() override;
  // The part of an object of this class that has the wanted one, or null.
  virtual const char *part(const std::type_info &wanted, const char *object) const;
};
__class_type_info::~__class_type_info() {}
const char *__class_type_info::part(const std::type_info &wanted, const char *object) const {
  return wanted == *this ? object : nullptr;
}

struct __si_class_type_info : __class_type_info {
  ~__si_class_type_info() override;
  const char *part(const std::type_info &wanted, const char *object) const override;
  const __class_type_info *base;
};
__si_class_type_info::~__si_class_type_info() {}
const char *__si_class_type_info::part(const std::type_info &wanted, const char *object) const {
  return wanted == *this ? object : base->part(wanted, object);
}

struct __vmi_class_type_info : __class_type_info {
  ~__vmi_class_type_info() override;
  const char *part(const std::type_info &wanted, const char *object) const override;
  unsigned flags, count;
  struct {
    const __class_type_info *type;
    long offset;  // above 8 bits of flags; ICU has no virtual bases
  } bases[1];
};
__vmi_class_type_info::~__vmi_class_type_info() {}
const char *__vmi_class_type_info::part(const std::type_info &wanted, const char *object) const {
  if (wanted == *this) return object;
  for (unsigned i = 0; i < count; i++)
    if (const char *found = bases[i].type->part(wanted, object + (bases[i].offset >> 8))) return found;
  return nullptr;
}

extern "C" {

void *__dynamic_cast(const void *object, const __class_type_info *, const __class_type_info *wanted,
                     ptrdiff_t) {
  // Before an object's functions lie its distance from the whole object, and the type of that.
  const intptr_t *functions = *static_cast<const intptr_t *const *>(object);
  const auto *type = reinterpret_cast<const __class_type_info *>(functions[-1]);
  return const_cast<char *>(type->part(*wanted, static_cast<const char *>(object) + functions[-2]));
}

void __cxa_pure_virtual() { __builtin_trap(); }
int __cxa_guard_acquire(char *done) { return !*done; }
void __cxa_guard_release(char *done) { *done = 1; }
void __cxa_guard_abort(char *) {}
void *__dso_handle;
}

}  // namespace __cxxabiv1
