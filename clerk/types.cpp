#include "clerk/types.h"

#include <quickjs.h>
#include <unicode/ucol.h>

#include <chrono>
#include <memory>
#include <optional>

#include "clerk/finished.h"
#include "clerk/query.h"
#include "common/error.h"
#include "common/text_file.h"
#include "common/thread.h"

KIVO_TEXT_FILE(typegen_js, "clerk/typegen.js");

namespace kivo::clerk {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr size_t most_memory = 128 << 20, deepest_stack = 4 << 20;

// One run of the script.
class Generator {
 public:
  explicit Generator(const Database& database) : database_(database) {
    UErrorCode error = U_ZERO_ERROR;
    collator_.reset(ucol_open("en", &error));
    if (U_FAILURE(error)) throw Error("Cannot initialize type ordering: " + std::string(u_errorName(error)));
    runtime_.reset(JS_NewRuntime());
    if (runtime_) context_.reset(JS_NewContext(runtime_.get()));
    if (!context_) throw Error("Cannot start the type generator");
    JS_SetMemoryLimit(runtime_.get(), most_memory);
    JS_SetMaxStackSize(runtime_.get(), deepest_stack);
    JS_SetInterruptHandler(
        runtime_.get(), [](JSRuntime*, void* self) { return int(static_cast<Generator*>(self)->is_over()); },
        this);
    JS_SetContextOpaque(context_.get(), this);
    define("__compare", 2, [](JSContext* context, JSValueConst, int, JSValueConst* arguments) {
      return self(context).compare(arguments[0], arguments[1]);
    });
    define("__query", 1, [](JSContext* context, JSValueConst, int, JSValueConst* arguments) {
      return self(context).query(arguments[0]);
    });
  }

  std::string run() {
    evaluate(typegen_js, "Type generator initialization: ");
    return evaluate("Typegen.generate()", "Type generation failed: ");
  }

 private:
  static Generator& self(JSContext* context) {
    return *static_cast<Generator*>(JS_GetContextOpaque(context));
  }

  bool is_over() const { return Clock::now() > deadline_; }

  void define(const char* name, int count, JSCFunction* function) {
    const JSValue global = JS_GetGlobalObject(context_.get());
    JS_SetPropertyStr(context_.get(), global, name, JS_NewCFunction(context_.get(), function, name, count));
    JS_FreeValue(context_.get(), global);
  }

  // Nothing where it can't be made one: then the script has an exception to deal with.
  std::optional<std::string> text_of(JSValueConst value) const {
    size_t size = 0;
    const char* text = JS_ToCStringLen(context_.get(), &size, value);
    if (!text) return std::nullopt;
    std::string result(text, size);
    JS_FreeCString(context_.get(), text);
    return result;
  }

  std::string evaluate(std::string_view script, const char* trouble) {
    const JSValue value =
        JS_Eval(context_.get(), script.data(), script.size(), "typegen.js", JS_EVAL_TYPE_GLOBAL);
    const bool failed = JS_IsException(value);
    const JSValue told = failed ? JS_GetException(context_.get()) : value;
    const auto text = text_of(told);
    JS_FreeValue(context_.get(), told);
    if (failed && Clock::now() > deadline_) throw Error("Type generation timed out after 90 seconds");
    if (failed || !text) throw Error(trouble + text.value_or("no reason given"));
    return *text;
  }

  JSValue compare(JSValueConst left, JSValueConst right) const {
    const auto a = text_of(left), b = text_of(right);
    if (!a || !b) return JS_EXCEPTION;
    UErrorCode error = U_ZERO_ERROR;
    const auto order =
        ucol_strcollUTF8(collator_.get(), a->data(), int(a->size()), b->data(), int(b->size()), &error);
    return JS_NewInt32(context_.get(), order);
  }

  JSValue query(JSValueConst text) {
    const auto sql = text_of(text);
    if (!sql) return JS_EXCEPTION;
    std::string answer;
    try {
      if (is_over()) throw Error("Type generation timed out after 90 seconds");
      answer = "{\"rows\":" + rows_text(database_, *sql) + "}";
    } catch (const std::exception&) {
      answer = json::to_text({{"error", Error::current().message()}});
    }
    return JS_NewStringLen(context_.get(), answer.data(), answer.size());
  }

  template <auto free>
  struct Free {
    template <class T>
    void operator()(T* thing) const {
      free(thing);
    }
  };

  const Database& database_;
  const Clock::time_point deadline_ = Clock::now() + 90s;
  std::unique_ptr<UCollator, Free<ucol_close>> collator_;
  std::unique_ptr<JSRuntime, Free<JS_FreeRuntime>> runtime_;
  std::unique_ptr<JSContext, Free<JS_FreeContext>> context_;
};

}  // namespace

Reply<Types> generate_types(const Types& question, const std::string&) {
  std::string types;
  std::exception_ptr error;
  Thread(
      "typegen",
      [&] {
        try {
          types = Generator(question.database).run();
        } catch (...) {
          error = std::current_exception();
        }
      },
      2 * deepest_stack)
      .join();
  if (error) std::rethrow_exception(error);
  return {{}, finished(question.result, std::move(types))};
}

}  // namespace kivo::clerk
