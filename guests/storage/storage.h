// The files of a project, in buckets. Who may do what is up to the policies on storage.buckets and
// storage.objects, which see the role of the request's key.
#pragma once

#include "guests/old/postgres.h"

extern struct database *database;
extern const char *secret;

// A request with what its route found in the path.
struct call {
  const struct request *request;
  struct answer *answer;
  const struct caller *caller;  // null where everybody may
  const char *bucket, *name;    // null where the path has none
  const char *body;             // JSON; {} if there is none
};

void refuse(const struct call *call, int status, const char *error, const char *message);
void refuse_rows(const struct call *call, const struct rows *rows);
void answer_value(const struct call *call, struct rows rows);  // with the first value, which is JSON

// buckets.c
void list_buckets(const struct call *call);
void create_bucket(const struct call *call);
void show_bucket(const struct call *call);
void change_bucket(const struct call *call);
void delete_bucket(const struct call *call);
void empty_bucket(const struct call *call);

// objects.c
void list_objects(const struct call *call);
void show_object(const struct call *call);
void move_object(const struct call *call);
void delete_object(const struct call *call);
void delete_objects(const struct call *call);

// upload.c
void upload(const struct call *call);
void copy_object(const struct call *call);

// download.c
void download(const struct call *call);
void download_public(const struct call *call);
void download_signed(const struct call *call);
void sign_url(const struct call *call);
void sign_urls(const struct call *call);
