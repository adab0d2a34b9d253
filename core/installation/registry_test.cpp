#include "core/installation/registry.h"

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/resource.h>
#include <unistd.h>

#include <fstream>

#include "common/async/loops.h"
#include "common/error.h"
#include "common/files.h"
#include "common/record.h"
#include "common/refusal.h"
#include "common/sqlite.h"
#include "common/temporary.h"
#include "core/records/rules.h"

namespace kivo::installation {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

Loops loop(1);

Project project_named(std::string name) {
  Project project;
  project.id = records::new_id();
  project.name = std::move(name);
  project.credential_ref = records::new_id();
  return project;
}

std::vector<std::string> references(const std::vector<Retired>& all) {
  std::vector<std::string> references;
  for (const Retired& secrets : all) references.push_back(secrets.reference);
  return references;
}

TEST(Registry, KeepsProjectsAndTheirOrganizations) {
  Temporary folder;
  Project shop = project_named("Shop"), blog = project_named("Blog");
  {
    Registry registry(folder.path());
    EXPECT_EQ(refusal([&] { Registry second(folder.path()); }),
              "Another Kivo Desktop instance owns this data directory");
    loop.run(registry.add(shop, 1));
    files::private_dir(registry.project_directory(blog.id));
    loop.run(registry.add(blog, loop.run(registry.create_organization("Jörg & Söhne")).id));
    loop.run(registry.set_setting("port", "1"));
    loop.run(registry.set_setting("port", "2"));
  }
  Registry registry(std::filesystem::relative(folder.path()));
  EXPECT_TRUE(registry.project_directory(blog.id).is_absolute());
  EXPECT_THAT(registry.list(), ElementsAre(shop, blog));
  EXPECT_EQ(registry.setting("port"), "2");
  EXPECT_EQ(registry.organization("j-rg-s-hne").id, registry.organization_of(blog.id));
  EXPECT_EQ(loop.run(registry.create_organization("jörg söhne")).slug, "j-rg-s-hne-2");
  EXPECT_EQ(refusal([&] { loop.run(registry.delete_organization("j-rg-s-hne")); }),
            "Move or delete the organization's projects first");
  loop.run(registry.transfer_project(blog.id, "default"));
  loop.run(registry.delete_organization("j-rg-s-hne"));
  const std::int64_t newest = registry.organization("j-rg-s-hne-2").id;
  loop.run(registry.delete_organization("j-rg-s-hne-2"));
  EXPECT_EQ(loop.run(registry.create_organization("Other")).id,
            newest + 1);  // assistants may still have the old one
  EXPECT_EQ(refusal([&] { loop.run(registry.delete_organization("default")); }),
            "The default organization cannot be deleted");
  EXPECT_EQ(refusal([&] { loop.run(registry.transfer_project(blog.id, "gone")); }), "Organization not found");
  EXPECT_EQ(refusal([&] { registry.get("../x"); }), "Invalid project identifier");
  EXPECT_EQ(refusal([&] { loop.run(registry.save(project_named("None"))); }), "Project not found");

  loop.run(registry.set_state(blog.id, State::error, "broken"));
  blog.name = "Diary";
  loop.run(registry.save_settings(blog));
  EXPECT_EQ(registry.get(blog.id).last_error, "broken");
  EXPECT_EQ(files::read(registry.project_directory(blog.id) / "project.json", 9999),
            record::to_pretty_text(registry.get(blog.id)));
}

TEST(Registry, KnowsWhichSecretsNobodyUses) {
  Temporary folder;
  Registry registry(folder.path());
  Project old = project_named("Shop"), next = old;
  loop.run(registry.retire({old.credential_ref, old.id}));
  EXPECT_THAT(references(registry.retired()), ElementsAre(old.credential_ref));
  loop.run(registry.add(old, 1));
  EXPECT_THAT(registry.retired(), IsEmpty());

  next.credential_ref = records::new_id();
  loop.run(registry.retire({next.credential_ref, old.id}));
  loop.run(registry.journal({old, next}));
  EXPECT_THAT(registry.retired(), IsEmpty());
  EXPECT_EQ(registry.pending(old.id)->next, next);

  // Whatever the journal says, the secrets of the stored project stay.
  loop.run(registry.complete_update(old.id));
  EXPECT_THAT(references(registry.retired()), ElementsAre(next.credential_ref));
  loop.run(registry.journal({old, next}));
  loop.run(registry.save(next));
  loop.run(registry.complete_update(old.id));
  EXPECT_THAT(references(registry.retired()), ElementsAre(old.credential_ref));
  EXPECT_FALSE(registry.pending(old.id));
  loop.run(registry.forget_retired(old.credential_ref));

  loop.run(registry.journal({next, old}));
  loop.run(registry.remove(old.id));
  EXPECT_EQ(registry.retired(old.id).size(), 2u);
  EXPECT_THAT(registry.retired(records::new_id()), IsEmpty());
}

// So that people can stop and remove projects when the disk is full.
TEST(Registry, NeedsNoMoreRoomForChanges) {
  Temporary folder;
  Registry registry(folder.path());
  ::signal(SIGXFSZ, SIG_IGN);
  rlimit before;
  ::getrlimit(RLIMIT_FSIZE, &before);
  for (int others = 0; others < 24; others++) {
    const Project shop = project_named("Shop" + std::string(700, 'p'));
    loop.run(registry.add(shop, 1));
    loop.run(registry.add(project_named("Other" + std::string(700, 'p')), 1));
    const rlimit full = {std::filesystem::file_size(folder / "registry.sqlite"), before.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &full);
    EXPECT_NO_THROW(loop.run(registry.set_state(shop.id, State::stopping))) << others;
    EXPECT_NO_THROW(loop.run(registry.set_state(shop.id, State::deleting, std::string(500, 'e')))) << others;
    EXPECT_NO_THROW(loop.run(registry.remove(shop.id))) << others;
    ::setrlimit(RLIMIT_FSIZE, &before);
  }
}

TEST(Registry, TakesNoDirectoryThatHoldsSomethingElse) {
  namespace fs = std::filesystem;
  Temporary folder;
  const auto try_to_open = [&](const char* name) {
    fs::permissions(folder / name, fs::perms(0755));
    const std::string told = refusal([&] { Registry registry(folder / name); });
    const bool closed = fs::status(folder / name).permissions() == fs::perms(0700);
    EXPECT_EQ(closed, told.empty()) << name;
    return told;
  };
  for (const char* name : {"empty", "photos", "another's", "begun/administration", "work/projects"})
    fs::create_directories(folder / name);
  std::ofstream(folder / "photos/1.jpg") << "x";
  sqlite::open(folder / "another's/registry.sqlite", "CREATE TABLE theirs(x)");
  EXPECT_EQ(
      try_to_open("photos"),
      (folder / "photos").string() + " holds other files. Choose a new or an empty folder for your projects");
  EXPECT_NE(try_to_open("another's"), "");
  for (const char* name : {"photos", "another's"})
    EXPECT_EQ(std::distance(fs::directory_iterator(folder / name), {}), 1) << name;
  EXPECT_NE(try_to_open("work"), "");
  EXPECT_EQ(try_to_open("begun"), "");
  EXPECT_EQ(try_to_open("empty"), "");
  EXPECT_EQ(try_to_open("empty"), "");  // a restored copy may have lost its permissions
  if (::geteuid() != 0) return;
  ASSERT_EQ(::chown((folder / "empty").c_str(), 65534, 65534), 0);
  EXPECT_EQ(try_to_open("empty"),
            (folder / "empty").string() + " belongs to another user, and can't hold your projects");
}

TEST(Registry, KeepsADamagedEntryAside) {
  Temporary folder;
  Project shop = project_named("Shop"), blog = project_named("Blog"), diary = project_named("Diary");
  {
    Registry registry(folder.path());
    for (const Project& project : {shop, blog, diary}) loop.run(registry.add(project, 1));
  }
  sqlite::open(folder / "registry.sqlite",
               "UPDATE projects SET document=substr(document,2) WHERE id='" + shop.id +
                   "'; UPDATE projects SET document=replace(document,id,'x') WHERE id='" + diary.id + "'");
  Registry registry(folder.path());
  EXPECT_THAT(registry.list(), ElementsAre(blog));
  ASSERT_EQ(registry.damaged().size(), 2u);
  EXPECT_EQ(registry.damaged().front().project, shop.id);
  const std::string reason = "The registry's entry of project " + shop.id + " is damaged: ";
  EXPECT_TRUE(registry.damaged().front().reason.starts_with(reason));
  EXPECT_TRUE(refusal([&] { registry.get(shop.id); }).starts_with(reason));
}

TEST(Registry, LeavesWhatItCannotReadAlone) {
  Temporary folder;
  { Registry registry(folder.path()); }
  const auto path = folder / "registry.sqlite";
  sqlite::open(path, "PRAGMA user_version=99;");
  EXPECT_EQ(refusal([&] { Registry registry(folder.path()); }), "The project registry cannot be opened");

  std::ofstream(path) << std::string(8192, 'x');
  EXPECT_EQ(refusal([&] { Registry registry(folder.path()); }), "The project registry cannot be opened");
  EXPECT_EQ(files::read(path, 9999), std::string(8192, 'x'));

  // No new one forgets the projects that there are.
  std::filesystem::create_directory(folder / "projects" / records::new_id());
  std::ofstream(path, std::ios::trunc).close();
  EXPECT_EQ(refusal([&] { Registry registry(folder.path()); }), "The project registry cannot be opened");
  std::filesystem::remove(path);
  EXPECT_EQ(refusal([&] { Registry registry(folder.path()); }), "The project registry cannot be opened");
}

}  // namespace
}  // namespace kivo::installation
