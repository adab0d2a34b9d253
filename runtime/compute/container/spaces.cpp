/*
 * Arranges the inside of a container for a process that already has namespaces of its own: limits,
 * network, listeners and files. The network is a loopback device that takes every address as its
 * own, so the sockets from open_doors() get what is meant for any server on their ports. The files
 * are an overlay of the current directory and a tmpfs, and it replaces the old root. This needs
 * rights that give_up_rights() drops, so it has to come before that.
 */
#include "runtime/compute/container/spaces.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <linux/rtnetlink.h>
#include <net/if.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "common/error.h"
#include "common/files.h"

namespace kivo::compute {
namespace {

int check(long result, const std::string& what) {
  if (result < 0) throw Error::system(what);
  return int(result);
}

// A new file; a link in its place leads nowhere.
void write_file(const char* path, std::string_view text) {
  unlink(path);
  const Fd file(check(open(path, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC | O_NOFOLLOW, 0644), path));
  check(write(file.get(), text.data(), text.size()), path);
}

void claim(const Fd& routes, unsigned char family) {
  // The parts follow each other without padding, as netlink wants them: 16 + 12 + 4 + 4 = 36
  // bytes. The length of the destination stays 0, so the route covers all addresses of the family.
  struct {
    nlmsghdr head;
    rtmsg route;
    rtattr device;
    int index;
  } request{};
  request.head = {sizeof request, RTM_NEWROUTE, NLM_F_REQUEST | NLM_F_CREATE | NLM_F_ACK, 0, 0};
  request.route.rtm_family = family;
  request.route.rtm_table = RT_TABLE_LOCAL;
  request.route.rtm_protocol = RTPROT_STATIC;
  request.route.rtm_scope = RT_SCOPE_HOST;
  request.route.rtm_type = RTN_LOCAL;
  request.device = {RTA_LENGTH(sizeof(int)), RTA_OIF};
  // The loopback device is number 1 in a new network.
  request.index = 1;
  alignas(nlmsghdr) char answer[1024] = {};
  check(send(routes.get(), &request, sizeof request, 0), "routes");
  check(recv(routes.get(), answer, sizeof answer, 0), "routes");
  // With NLM_F_ACK the kernel also answers when all went well, with 0 here; a failure is a
  // negative error number.
  const int failure = static_cast<nlmsgerr*>(NLMSG_DATA(reinterpret_cast<nlmsghdr*>(answer)))->error;
  if (failure && family == AF_INET) throw Error::system("routes", -failure);  // IPv6 may be off
}

Fd listen_everywhere(std::uint16_t port) {
  const sockaddr_in6 both{AF_INET6, htons(port), 0, in6addr_any, 0};
  const sockaddr_in four{AF_INET, htons(port), {INADDR_ANY}, {}};
  const std::string what = "port " + std::to_string(port);
  Fd door(socket(AF_INET6, SOCK_STREAM | SOCK_CLOEXEC, 0));
  if (door) {
    const int off = 0;
    // A system setting can keep IPv6 sockets from taking IPv4, and then this one socket wouldn't
    // serve both.
    setsockopt(door.get(), IPPROTO_IPV6, IPV6_V6ONLY, &off, sizeof off);
    check(bind(door.get(), reinterpret_cast<const sockaddr*>(&both), sizeof both), what);
  } else {
    door = Fd(check(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0), what));
    check(bind(door.get(), reinterpret_cast<const sockaddr*>(&four), sizeof four), what);
  }
  check(listen(door.get(), 128), what);
  return door;
}

// Of the machine's devices an app gets these.
void add_devices() {
  for (const char* folder : {"/tmp/dev", "/tmp/dev/shm"}) check(mkdir(folder, 0755), folder);
  for (const std::string device : {"null", "zero", "full", "random", "urandom"}) {
    const std::string path = "/tmp/dev/" + device;
    // A bind mount needs a file to cover, so an empty one is made first.
    write_file(path.c_str(), "");
    check(mount(("/dev/" + device).c_str(), path.c_str(), nullptr, MS_BIND, nullptr), "/dev/" + device);
  }
  for (auto [target, link] : {std::pair{"/proc/self/fd", "/tmp/dev/fd"},
                              {"/proc/self/fd/0", "/tmp/dev/stdin"},
                              {"/proc/self/fd/1", "/tmp/dev/stdout"},
                              {"/proc/self/fd/2", "/tmp/dev/stderr"}})
    check(symlink(target, link), link);
}

}  // namespace

void limit_shares() {
  constexpr std::pair<const char*, const char*> limits[] = {
      {"/proc/sys/user/max_inotify_instances", "16"},
      {"/proc/sys/user/max_inotify_watches", "8192"},
      // Who reads slowly from the app makes it hold no more than this.
      {"/proc/sys/net/ipv4/tcp_rmem", "4096 131072 262144"},
      {"/proc/sys/net/ipv4/tcp_wmem", "4096 65536 262144"}};
  // A setting that is missing or can't be written keeps its value, and the container starts all
  // the same.
  for (auto [path, value] : limits)
    if (const Fd setting(open(path, O_WRONLY | O_CLOEXEC)); setting)
      (void)!write(setting.get(), value, std::strlen(value));
}

void claim_all_addresses() {
  const Fd any(check(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0), "a socket"));
  ifreq loopback{};
  std::strcpy(loopback.ifr_name, "lo");
  loopback.ifr_flags = IFF_UP;
  // The loopback device of a new network is down, and the kernel takes no route through a device
  // in that state.
  check(ioctl(any.get(), SIOCSIFFLAGS, &loopback), "the loopback device");
  const Fd routes(check(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_ROUTE), "routes"));
  for (unsigned char family : {AF_INET, AF_INET6}) claim(routes, family);
}

// The doors are told apart by their place: the UDP socket for names is first, then come the
// listeners in ascending order of their ports.
std::vector<Fd> open_doors(const std::set<std::uint16_t>& ports) {
  const sockaddr_in any_server{AF_INET, htons(53), {INADDR_ANY}, {}};
  std::vector<Fd> doors;
  doors.emplace_back(check(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0), "a socket"));
  check(bind(doors[0].get(), reinterpret_cast<const sockaddr*>(&any_server), sizeof any_server), "port 53");
  for (std::uint16_t port : ports) doors.push_back(listen_everywhere(port));
  return doors;
}

void enter_tree(const ContainerPlan& plan) {
  // The kernel refuses a host name of more than 64 bytes, so a longer one is cut.
  check(sethostname(plan.name.data(), std::min<size_t>(plan.name.size(), 64)), "the host's name");
  // Otherwise mounts made here could spread to where these were copied from, and pivot_root
  // refuses shared ones.
  check(mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr), "private mounts");
  const std::string size = "mode=755,size=" + std::to_string(plan.memory_mb) + "m";
  check(mount("memory", "/tmp", "tmpfs", MS_NOSUID | MS_NODEV, size.c_str()), "files in memory");
  for (const char* folder : {"/tmp/changes", "/tmp/work", "/tmp/root"}) check(mkdir(folder, 0755), folder);
  // "." needs no access to what lies above it, and doesn't show that inside.
  check(mount("layer", "/tmp/root", "overlay", MS_NOSUID | MS_NODEV,
              "lowerdir=.,upperdir=/tmp/changes,workdir=/tmp/work,userxattr"),
        "layered files");
  add_devices();
  check(chdir("/tmp/root"), "/tmp/root");
  for (const char* folder : {"proc", "dev", "tmp", "etc"}) mkdir(folder, 0755);
  // Each device is a mount of its own below /tmp/dev. Without MS_REC only the empty files would
  // show.
  check(mount("/tmp/dev", "dev", nullptr, MS_BIND | MS_REC, nullptr), "/dev");
  check(mount("proc", "proc", "proc", MS_NOSUID | MS_NODEV | MS_NOEXEC, nullptr), "/proc");
  // With the same place for both, the old root ends up on top of the new one, so the next step
  // takes off the old. It has to be detached, as it is still in use.
  check(syscall(SYS_pivot_root, ".", "."), "a new root");
  check(umount2(".", MNT_DETACH), "the old root");
  check(chdir("/"), "/");
  // Whatever the image says: names are asked of us.
  write_file("/etc/resolv.conf", "nameserver 127.0.0.1\noptions timeout:2 attempts:3\n");
  write_file("/etc/hosts", "127.0.0.1 localhost " + plan.name + "\n");
  // By now this is the container's own /tmp, where every user may write but not remove the files
  // of others.
  chmod("/tmp", 01777);
  if (plan.variables.empty()) return;
  const Fd configuration(
      check(open("/.kivo/config", O_WRONLY | O_APPEND | O_CLOEXEC | O_NOFOLLOW), "/.kivo/config"));
  // The newline first, in case the file's last line has no end: "A=1" and "B=2" would otherwise
  // become "A=1B=2".
  files::write(configuration, "\n" + plan.variables);
}

}  // namespace kivo::compute
