// The accounts of a project's users.
//   GET /health, GET /settings
//   GET, POST /admin/users; GET, PUT, DELETE /admin/users/ID     with the service role's key
#include <stdio.h>
#include <string.h>

#include "guests/old/json.h"
#include "guests/lib/net.h"
#include "guests/old/postgres.h"

static struct database *database;
static const char *secret;

static void refuse(struct answer *answer, int status, const char *code, const char *message) {
  answer->status = status;
  addf(&answer->body, "{\"code\":%d,\"error_code\":\"%s\",\"msg\":%s}", status, code, json_quoted(message));
}

static void refuse_rows(struct answer *answer, const struct rows *rows) {
  if (same(rows->code, "23505"))
    refuse(answer, 422, "email_exists", "A user with this email address or phone number exists already");
  else if (after(rows->code, "22") || after(rows->code, "23"))
    refuse(answer, 400, "validation_failed", rows->message);
  else if (after(rows->code, "08") || after(rows->code, "53") || after(rows->code, "57"))
    refuse(answer, 503, "request_timeout", rows->message);
  else refuse(answer, 500, "unexpected_failure", rows->message);
}

// Users -----------------------------------------------------------------------------------

// A row `u` of auth.users as others see it.
#define USER                                                                                           \
  "(jsonb_strip_nulls(jsonb_build_object('id', u.id, 'aud', u.aud, 'role', u.role, 'email', u.email,"  \
  " 'email_confirmed_at', u.email_confirmed_at, 'phone', coalesce(u.phone, ''),"                       \
  " 'phone_confirmed_at', u.phone_confirmed_at, 'confirmed_at', u.confirmed_at,"                       \
  " 'last_sign_in_at', u.last_sign_in_at, 'banned_until', u.banned_until, 'created_at', u.created_at," \
  " 'updated_at', u.updated_at, 'is_anonymous', u.is_anonymous)) ||"                                   \
  " jsonb_build_object('app_metadata', coalesce(u.raw_app_meta_data, '{}'),"                           \
  " 'user_metadata', coalesce(u.raw_user_meta_data, '{}'), 'identities', (select coalesce(jsonb_agg("  \
  "   jsonb_build_object('identity_id', i.id, 'id', i.provider_id, 'user_id', i.user_id,"              \
  "   'identity_data', i.identity_data, 'provider', i.provider, 'email', i.email,"                     \
  "   'last_sign_in_at', i.last_sign_in_at, 'created_at', i.created_at, 'updated_at', i.updated_at)"   \
  "   order by i.created_at), '[]') from auth.identities i where i.user_id = u.id)))"

// Gives the one user, whose id or JSON is in the first row.
static void answer_user(struct answer *answer, struct rows rows) {
  if (!rows.code && rows.count && rows.values[0][0] != '{')
    rows = ask(database, 0, "select " USER " from auth.users u where id = $1", rows.values[0]);
  if (rows.code) refuse_rows(answer, &rows);
  else if (!rows.count) refuse(answer, 404, "user_not_found", "User not found");
  else add(&answer->body, rows.values[0]);
}

static int number_parameter(const struct request *request, const char *name, int otherwise, int most) {
  const char *text = request_parameter(request, name);
  int number = text && strlen(text) < 10 ? atoi(text) : 0;
  return number < 1 ? otherwise : number > most ? most : number;
}

static void list_users(const struct request *request, struct answer *answer) {
  const int page = number_parameter(request, "page", 1, 1000000),
            size = number_parameter(request, "per_page", 50, 1000);
  struct rows rows = ask(database, 0,
                         "select coalesce(jsonb_agg(" USER
                         " order by u.created_at desc, u.id), '[]'),"
                         " (select count(*) from auth.users) from (select * from auth.users"
                         " order by created_at desc, id limit $1 offset $2) u",
                         textf("%d", size), textf("%lld", (page - 1LL) * size));
  if (rows.code || !rows.count) return refuse_rows(answer, &rows);
  const long long total = atoll(rows.values[1]), last = total ? (total + size - 1) / size : 1;
  addf(&answer->headers, "X-Total-Count: %lld\r\nLink: ", total);
  if (page < last)
    addf(&answer->headers, "</admin/users?page=%d&per_page=%d>; rel=\"next\", ", page + 1, size);
  addf(&answer->headers, "</admin/users?page=%lld&per_page=%d>; rel=\"last\"\r\n", last, size);
  addf(&answer->body, "{\"users\":%s,\"aud\":\"authenticated\"}", rows.values[0]);
}

// What the request's body $1 says of a user.
#define WISH                                                                                            \
  "with wish as (select (b ->> 'id')::uuid as id, b ->> 'role' as role, lower(b ->> 'email') as email," \
  "    nullif(b ->> 'phone', '') as phone,"                                                             \
  "    extensions.crypt(b ->> 'password', extensions.gen_salt('bf', 10)) as password,"                  \
  "    case when (b ->> 'email_confirm')::bool then now() end as email_confirmed_at,"                   \
  "    case when (b ->> 'phone_confirm')::bool then now() end as phone_confirmed_at,"                   \
  "    b ? 'ban_duration' as ban, case b ->> 'ban_duration' when 'none' then null"                      \
  "      else now() + (b ->> 'ban_duration')::interval end as banned_until,"                            \
  "    coalesce(nullif(b -> 'app_metadata', 'null'), '{}') as app_metadata,"                            \
  "    coalesce(nullif(b -> 'user_metadata', 'null'), '{}') as user_metadata"                           \
  "  from (select $1::jsonb) _(b)), "

static const char creation[] = WISH
    "made as (insert into auth.users(id, aud, role, email, phone, encrypted_password, email_confirmed_at,"
    "    phone_confirmed_at, banned_until, raw_app_meta_data, raw_user_meta_data)"
    "  select coalesce(id, gen_random_uuid()), 'authenticated', coalesce(role, 'authenticated'), email, phone,"
    "    password, email_confirmed_at, phone_confirmed_at, banned_until,"
    "    jsonb_build_object('provider', $2::text, 'providers', jsonb_build_array($2::text)) || app_metadata,"
    "    user_metadata from wish returning *),"
    " identity as (insert into auth.identities(user_id, provider, provider_id, identity_data)"
    "  select id, $2, id, jsonb_strip_nulls(jsonb_build_object('sub', id, 'email', email, 'phone', phone,"
    "    'email_verified', email_confirmed_at is not null, 'phone_verified', phone_confirmed_at is not null))"
    "  from made)"
    " select id from made";

static const char change[] = WISH
    "changed as (update auth.users u set email = coalesce(wish.email, u.email), updated_at = now(),"
    "    phone = coalesce(wish.phone, u.phone), role = coalesce(wish.role, u.role),"
    "    encrypted_password = coalesce(wish.password, u.encrypted_password),"
    "    email_confirmed_at = coalesce(u.email_confirmed_at, wish.email_confirmed_at),"
    "    phone_confirmed_at = coalesce(u.phone_confirmed_at, wish.phone_confirmed_at),"
    "    banned_until = case when wish.ban then wish.banned_until else u.banned_until end,"
    "    raw_app_meta_data = coalesce(u.raw_app_meta_data, '{}') || wish.app_metadata,"
    "    raw_user_meta_data = coalesce(u.raw_user_meta_data, '{}') || wish.user_metadata"
    "  from wish where u.id = $2 returning u.*),"
    " identity as (update auth.identities i set updated_at = now(), identity_data = identity_data ||"
    "    jsonb_strip_nulls(jsonb_build_object('email', changed.email, 'phone', changed.phone))"
    "  from changed where i.user_id = changed.id and i.provider in ('email', 'phone'))"
    " select id from changed";

static void create_user(struct answer *answer, const char *body) {
  const char *email = json_text(json_member(body, "email")), *phone = json_text(json_member(body, "phone"));
  if (!email && !phone)
    return refuse(answer, 400, "validation_failed", "Cannot create a user without either an email or phone");
  answer_user(answer, ask(database, 0, creation, body, email ? "email" : "phone"));
}

static void delete_user(struct answer *answer, const char *id, const char *body) {
  if (json_is_true(json_member(body, "should_soft_delete")))
    return refuse(answer, 501, "not_supported", "Users can only be deleted whole here");
  answer_user(answer, ask(database, 0, "delete from auth.users where id = $1 returning '{}'", id));
}

static void manage_users(const struct request *request, struct answer *answer, const char *id) {
  struct caller caller = caller_of(request, secret, "anon");
  if (caller.refusal || !request_header(request, "authorization"))
    return refuse(answer, caller.refusal ? 403 : 401, caller.refusal ? "bad_jwt" : "no_authorization",
                  caller.refusal ?: "This endpoint requires a Bearer token");
  if (!same(caller.role, "service_role")) return refuse(answer, 403, "not_admin", "User not allowed");

  const char *method = request->method, *body = request->body_size ? json_read(request->body) : "{}";
  if (!body || *body != '{')
    return refuse(answer, 400, "bad_json", "Could not read the body as a JSON object");
  const char *password = json_text(json_member(body, "password"));
  if (password && (strlen(password) < 6 || strlen(password) > 72))  // the hash would take no notice of more
    return refuse(answer, 422, "weak_password", "A password has 6 to 72 characters");

  if (!*id && same(method, "GET")) return list_users(request, answer);
  if (!*id && same(method, "POST")) return create_user(answer, body);
  if (*id && same(method, "GET"))
    return answer_user(answer, ask(database, 0, "select id from auth.users where id = $1", id));
  if (*id && same(method, "PUT")) return answer_user(answer, ask(database, 0, change, body, id));
  if (*id && same(method, "DELETE")) return delete_user(answer, id, body);
  refuse(answer, 405, "method_not_allowed", "Method not allowed");
}

// Settings --------------------------------------------------------------------------------

static const char *is_on(const char *variable) { return same(getenv(variable), "true") ? "true" : "false"; }

static void show_settings(struct answer *answer) {
  static const char *const providers[][2] = {{"apple", "APPLE"},
                                             {"azure", "AZURE"},
                                             {"github", "GITHUB"},
                                             {"gitlab", "GITLAB"},
                                             {"google", "GOOGLE"}};
  add(&answer->body, "{\"external\":{\"email\":true,\"phone\":false");
  for (size_t i = 0; i < sizeof providers / sizeof *providers; i++)
    addf(&answer->body, ",\"%s\":%s", providers[i][0],
         is_on(textf("AUTHD_EXTERNAL_%s_ENABLED", providers[i][1])));
  addf(&answer->body, "},\"disable_signup\":%s,\"mailer_autoconfirm\":%s,\"phone_autoconfirm\":false}",
       is_on("AUTHD_DISABLE_SIGNUP"), is_on("AUTHD_MAILER_AUTOCONFIRM"));
}

static void handle(struct request *request, struct answer *answer) {
  const char *users = after(request->path, "/admin/users");
  if (users && (!*users || *users == '/')) return manage_users(request, answer, users + (*users == '/'));
  const bool read = same(request->method, "GET") || same(request->method, "HEAD");
  if (read && same(request->path, "/health"))
    add(&answer->body,
        "{\"version\":\"1\",\"name\":\"auth\",\"description\":\"Accounts of a local project\"}");
  else if (read && same(request->path, "/settings")) show_settings(answer);
  else refuse(answer, 404, "not_found", "This service has no such function");
}

int main(int count, char **arguments) {
  const char *url = getenv("AUTHD_DB_DATABASE_URL");
  secret = getenv("AUTHD_JWT_SECRET");
  if (!url || !secret || !(database = open_database(url, "auth"))) {
    fprintf(stderr, "auth: AUTHD_DB_DATABASE_URL and AUTHD_JWT_SECRET are needed\n");
    return 1;
  }
  if (count > 1 && same(arguments[1], "migrate")) {  // the tables come with the database
    struct rows rows = ask(database, 0, "select from auth.users, auth.identities limit 0");
    if (rows.code) fprintf(stderr, "auth: %s\n", rows.message);
    return rows.code ? 1 : 0;
  }
  const int listener = net_given_listener(0);
  const struct http_service service = {.handle = handle, .largest_body = 1 << 20};
  return serve_http(&service, &listener, 1);
}
