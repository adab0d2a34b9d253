#include "guests/lib/mail.h"

#include <algorithm>
#include <ctime>
#include <optional>

#include "guests/lib/crypto.h"
#include "guests/lib/stream.h"
#include "guests/lib/text.h"
#include "guests/lib/tls.h"

namespace kivo::guests {
namespace {

constexpr std::string_view refused = "the mail server refused: ";

bool is_here(const std::string& host) {
  return host == "localhost" || host.ends_with(".localhost") || host == "::1" || host.starts_with("127.");
}

// Text that may go into a header: as it is, or packed when it has more than plain letters.
std::string header_text(std::string_view text) {
  const bool plain =
      std::all_of(text.begin(), text.end(), [](char byte) { return byte >= ' ' && byte < 0x7f; });
  if (plain && text.find_first_of("\"\\<>@,;:=?") == text.npos && text.size() < 60) return std::string(text);
  std::string packed;
  while (!text.empty()) {  // in pieces of whole letters, as lines have a limit
    size_t size = std::min<size_t>(text.size(), 39);
    while (size > 30 && !starts_character(text, size)) --size;
    packed += (packed.empty() ? "=?UTF-8?B?" : "\r\n =?UTF-8?B?") + to_base64(text.substr(0, size)) + "?=";
    text.remove_prefix(size);
  }
  return packed;
}

std::string body(std::string_view type, std::string_view text) {
  std::string part =
      "Content-Type: " + std::string(type) + "; charset=utf-8\r\nContent-Transfer-Encoding: base64\r\n\r\n";
  const std::string packed = to_base64(text);
  for (size_t at = 0; at < packed.size(); at += 76) part += packed.substr(at, 76) + "\r\n";
  return part;
}

std::string date() {
  const time_t now = time(nullptr);
  char text[40];
  strftime(text, sizeof text, "%a, %d %b %Y %H:%M:%S +0000", gmtime(&now));
  return text;
}

// The talk with a server.
class Talk {
 public:
  Talk(Stream& stream, Time until) : stream_(stream), until_(until) {}

  // Says something, and hears whether the answer begins with that digit.
  Task<bool> ask(std::string line, char wanted) {
    if (!line.empty() && !co_await stream_.write(line, left())) co_return fail(stream_.failure());
    answer_.clear();
    for (std::string last = " "; last.size() < 4 || last[3] == '-';) {
      size_t end;
      while ((end = stream_.received().find('\n')) == std::string_view::npos) {
        if (stream_.received().size() > 4096) co_return fail("the mail server's answer makes no sense");
        if (!co_await stream_.receive(left())) co_return fail(stream_.failure());
      }
      last = stream_.received().substr(0, end + 1);
      stream_.use_up(end + 1);
      if (last.size() < 4 || answer_.size() > 64 << 10)
        co_return fail("the mail server's answer makes no sense");
      if (last[3] != ' ' && last[3] != '-' && last[3] != '\r' && last[3] != '\n')
        co_return fail("the mail server's answer makes no sense");
      answer_ += last;
    }
    if (answer_[0] == wanted) co_return true;
    co_return fail(std::string(refused) + answer_.substr(0, answer_.find_first_of("\r\n")));
  }

  // What it offers by that name, such as the ways to sign in; null if it doesn't.
  std::optional<std::string> offers(std::string_view what) const {
    std::string_view lines = answer_;
    while (!lines.empty()) {
      const std::string_view line = trim_blanks(cut(lines, '\n'));
      if (line.size() > 4 && same_letters(line.substr(4, what.size()), what))
        return lower_ascii(line.substr(4 + what.size()));
    }
    return std::nullopt;
  }

  bool fail(std::string why) {
    failure = std::move(why);
    return false;
  }
  Time left() const { return std::max<Time>(until_ - now(), 0); }

  std::string failure;

 private:
  Stream& stream_;
  const Time until_;
  std::string answer_;
};

}  // namespace

bool was_refused(std::string_view why) { return why.starts_with(std::string(refused) + "5"); }

bool is_mail_address(std::string_view text) {
  const size_t at = text.rfind('@');
  if (at == 0 || at == text.npos || text.size() > 254 || at > 64 || !is_utf8(text)) return false;
  const std::string_view host = text.substr(at + 1);
  if (host.empty() || host.starts_with('.') || host.ends_with('.') || host.find("..") != host.npos)
    return false;
  // With what can't be seen, an address would look like another. The halves stand for all such punctuation.
  for (const std::string_view hidden : {"\u00a0", "\u00ad", "\xe2\x80", "\xe2\x81", "\u3000", "\ufeff"})
    if (text.find(hidden) != text.npos) return false;
  return std::none_of(text.begin(), text.end(),
                      [](unsigned char byte) {
                        return byte <= ' ' || byte == 0x7f ||
                               std::string_view("<>()[]\\,;:\"").find(char(byte)) != std::string_view::npos;
                      }) &&
         text.find('@') == at;
}

std::string write_mail(const MailServer& server, const Mail& mail) {
  std::string text = "Date: " + date() + "\r\nFrom: " + header_text(server.sender_name) + " <" +
                     server.sender + ">\r\nTo: <" + mail.to + ">\r\nSubject: " + header_text(mail.subject) +
                     "\r\nMessage-ID: <" + random_name() +
                     server.sender.substr(std::min(server.sender.rfind('@'), server.sender.size())) +
                     ">\r\nMIME-Version: 1.0\r\n";
  if (mail.html.empty()) return text + body("text/plain", mail.text);
  const std::string mark = random_name();
  return text + "Content-Type: multipart/alternative; boundary=" + mark + "\r\n\r\n--" + mark + "\r\n" +
         body("text/plain", mail.text) + "--" + mark + "\r\n" + body("text/html", mail.html) + "--" + mark +
         "--\r\n";
}

Task<std::string> send_mail(const MailServer& server, Mail mail) {
  constexpr Time limit = 20 * second;
  if (!is_mail_address(mail.to) || !is_mail_address(server.sender)) co_return "not a mail address";
  const Time until = now() + limit;
  Stream stream = co_await connect(server.host, server.port, limit);
  if (!stream) co_return stream.failure();
  Talk talk(stream, until);
  const std::string hello = "EHLO localhost\r\n";

  const bool here = is_here(server.host);
  bool secure = server.port == 465;
  if (secure) {
    const std::string why = co_await encrypt(stream, server.host, talk.left(), here);
    if (!why.empty()) co_return why;
  }
  if (!co_await talk.ask("", '2') || !co_await talk.ask(hello, '2')) co_return talk.failure;
  if (!secure && talk.offers("STARTTLS")) {
    if (!co_await talk.ask("STARTTLS\r\n", '2')) co_return talk.failure;
    const std::string why = co_await encrypt(stream, server.host, talk.left(), here);
    if (!why.empty()) co_return why;
    secure = true;
    if (!co_await talk.ask(hello, '2')) co_return talk.failure;  // what was offered before counts for nothing
  }
  if (!secure && !here) co_return "the mail server offers no encryption";
  if (const auto ways = talk.offers("AUTH"); ways && !server.user.empty()) {
    const std::string secret = std::string(1, '\0') + server.user + std::string(1, '\0') + server.password;
    const bool by_login = ways->find("login") != ways->npos && ways->find("plain") == ways->npos;
    const bool known = by_login ? co_await talk.ask("AUTH LOGIN\r\n", '3') &&
                                      co_await talk.ask(to_base64(server.user) + "\r\n", '3') &&
                                      co_await talk.ask(to_base64(server.password) + "\r\n", '2')
                                : co_await talk.ask("AUTH PLAIN " + to_base64(secret) + "\r\n", '2');
    if (!known) co_return "signing in failed, as " + talk.failure;
  }
  if (!co_await talk.ask("MAIL FROM:<" + server.sender + ">\r\n", '2') ||
      !co_await talk.ask("RCPT TO:<" + mail.to + ">\r\n", '2') || !co_await talk.ask("DATA\r\n", '3') ||
      !co_await talk.ask(write_mail(server, mail) + ".\r\n", '2'))
    co_return talk.failure;
  co_await talk.ask("QUIT\r\n", '2');
  co_return "";
}

}  // namespace kivo::guests
