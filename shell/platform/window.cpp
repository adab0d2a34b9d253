// The window, its page, and what the page and the application say to each other.

#include <gdk/gdkx.h>
#include <webkit2/webkit2.h>

#include <memory>
#include <utility>

#include "shell/platform/gtk.h"

namespace kivo::platform {
namespace {

GtkWidget* window = nullptr;  // until first shown: it takes much memory
WebKitWebView* page = nullptr;
bool page_loaded = false, window_stays = false;
std::vector<std::pair<std::string, std::string>> waiting_events;

void serve(WebKitURISchemeRequest* request, void*) {
  const File file = application.file(webkit_uri_scheme_request_get_path(request));
  g_autoptr(GBytes) content = g_bytes_new(file.content.data(), file.content.size());
  g_autoptr(GInputStream) stream = g_memory_input_stream_new_from_bytes(content);
  g_autoptr(WebKitURISchemeResponse) response =
      webkit_uri_scheme_response_new(stream, gint64(file.content.size()));
  SoupMessageHeaders* headers = soup_message_headers_new(SOUP_MESSAGE_HEADERS_RESPONSE);
  soup_message_headers_append(headers, "Content-Security-Policy", application.policy.c_str());
  webkit_uri_scheme_response_set_http_headers(response, headers);
  webkit_uri_scheme_response_set_content_type(response, file.type.c_str());
  if (file.type.empty()) webkit_uri_scheme_response_set_status(response, 404, nullptr);
  webkit_uri_scheme_request_finish_with_response(request, response);
}

gboolean take_call(WebKitUserContentManager*, JSCValue* message, WebKitScriptMessageReply* given, void*) {
  // The toolkit's part stays on the main thread, wherever the last copy goes.
  auto drop = [](WebKitScriptMessageReply* reply) {
    post([=] { webkit_script_message_reply_unref(reply); });
  };
  const std::shared_ptr<WebKitScriptMessageReply> reply(webkit_script_message_reply_ref(given), drop);
  auto answer_page = [reply](const Answer& answer) {
    static JSCContext* context = jsc_context_new();
    g_autoptr(JSCValue) text = jsc_value_new_string(context, answer.text.c_str());
    if (answer.failed)
      webkit_script_message_reply_return_error_message(reply.get(), answer.text.c_str());
    else
      webkit_script_message_reply_return_value(reply.get(), text);
  };
  g_autofree char* text = jsc_value_to_string(message);
  application.call(text, [=](const Answer& answer) { post([=] { answer_page(answer); }); });
  return TRUE;
}

// Whatever page the window shows may call the application, so it shows no other.
gboolean decide(WebKitWebView*, WebKitPolicyDecision* decision, WebKitPolicyDecisionType type, void*) {
  if (type == WEBKIT_POLICY_DECISION_TYPE_RESPONSE) return FALSE;
  auto* action =
      webkit_navigation_policy_decision_get_navigation_action(WEBKIT_NAVIGATION_POLICY_DECISION(decision));
  const std::string address = webkit_uri_request_get_uri(webkit_navigation_action_get_request(action));
  if (address.starts_with(application.id + ":")) return FALSE;
  if (address.starts_with("http")) open_address(address, [](bool) {});
  webkit_policy_decision_ignore(decision);
  return TRUE;
}

void follow_load(WebKitWebView*, WebKitLoadEvent event, void*) {
  page_loaded = event == WEBKIT_LOAD_FINISHED;
  if (!page_loaded) return;
  for (const auto& [name, detail] : std::exchange(waiting_events, {})) send_event(name, detail);
}

void reload(WebKitWebView*, int, void*) {
  if (std::exchange(page_loaded, false)) webkit_web_view_reload(page);
}

gboolean close(GtkWidget*, GdkEvent*, void*) {
  if (window_stays)
    gtk_window_iconify(GTK_WINDOW(window));
  else
    gtk_widget_hide(window);
  return TRUE;
}

void build_window() {
  WebKitWebContext* context = webkit_web_context_get_default();
  webkit_web_context_register_uri_scheme(context, application.id.c_str(), serve, nullptr, nullptr);
  page = WEBKIT_WEB_VIEW(webkit_web_view_new());
  WebKitUserContentManager* content = webkit_web_view_get_user_content_manager(page);
  g_signal_connect(content, "script-message-with-reply-received::call", G_CALLBACK(take_call), nullptr);
  webkit_user_content_manager_register_script_message_handler_with_reply(content, "call", nullptr);
  g_signal_connect(page, "decide-policy", G_CALLBACK(decide), nullptr);
  g_signal_connect(page, "load-changed", G_CALLBACK(follow_load), nullptr);
  g_signal_connect(page, "web-process-terminated", G_CALLBACK(reload), nullptr);
  // Sooner there, with less memory, and no trouble with graphics drivers.
  webkit_settings_set_hardware_acceleration_policy(webkit_web_view_get_settings(page),
                                                   WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER);
  webkit_web_view_load_uri(page, (application.id + "://app/").c_str());
  gtk_widget_show(GTK_WIDGET(page));
  window = GTK_WIDGET(g_object_new(GTK_TYPE_WINDOW, "title", application.name.c_str(), "default-width", 1000,
                                   "default-height", 700, "child", page, nullptr));
  gtk_window_add_accel_group(GTK_WINDOW(window), menu_keys());
  g_signal_connect(window, "delete-event", G_CALLBACK(close), nullptr);
}

}  // namespace

bool show_window(bool stays) {
  if (!display) return false;
  window_stays |= stays;
  if (!window) build_window();
  gtk_widget_realize(window);
  GdkWindow* shown = gtk_widget_get_window(window);  // which gets no focus if it seems older than what has it
  if (GDK_IS_X11_WINDOW(shown)) gdk_x11_window_set_user_time(shown, gdk_x11_get_server_time(shown));
  gtk_window_present(GTK_WINDOW(window));
  return true;
}

void send_event(const std::string& name, const std::string& detail) {
  if (!display || !page) return;  // a page that comes later reads how things are
  if (!page_loaded) return void(waiting_events.emplace_back(name, detail));
  GVariant* arguments = g_variant_new_parsed("{'name': <%s>, 'detail': <%s>}", name.c_str(), detail.c_str());
  webkit_web_view_call_async_javascript_function(page, "dispatchEvent(new CustomEvent(name, {detail}))", -1,
                                                 arguments, nullptr, nullptr, nullptr, nullptr, nullptr);
}

}  // namespace kivo::platform
