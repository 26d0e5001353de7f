/*
 * Checks what a table's writer and readers share in the file system: regions of memory that grow
 * and shrink, the folder and its permissions, the lock that admits one writer, and the versions of
 * single words. Regions gives its tests a folder of their own and refusal(), which tries to become
 * the writer and tells why it couldn't. Several tests play both sides in one process, or use
 * threads, children and another user's id to get in the way.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/fsuid.h>
#include <sys/stat.h>

#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <thread>

#include "Klast/RootPath.h"
#include "Mem/SharedMemWrapper.h"
#include "Mem/VersionAnchor.h"
#include "Mem/VersionedRef.h"
#include "Mem/WriterLock.h"
#include "Mem/kick.h"
#include "Mem/page.h"
#include "Pelto/DebugHandler.h"
#include "Pelto/Util.h"
#include "SharedMem/FenixFile.h"
#include "tables.h"
#include "tests/inAChild.h"

namespace Test {
namespace {

using Klast::RootPath;
using Mem::Mode;
using Mem::pageSize_;
using Mem::SharedMemWrapper;

struct Regions : testing::Test {
  // The lock lasts only until the function returns, so "none" leaves the table free again, though
  // its folder has been made. Exceptions of another type pass through and fail the test.
  std::string refusal() const try {
    const Mem::WriterLock lock(path);
    return "none";
  } catch (const Pelto::InvalidInitializeException& error) {
    return error.what();
  }

  const TablesFolder folder;
  Pelto::Platform::DebugHandler handler{"regions"};
  const RootPath path{"a/b"};
};

TEST_F(Regions, keepTheirContentsWhenResized) {
  path.open(true);
  for (const bool alwaysMoves : {false, true})
    for (const bool localMem : {false, true})
      for (const bool usesHeap : {false, true}) {
        Mem::Local::alwaysMovesIs(alwaysMoves);
        SharedMemWrapper region(handler, path, "slots", localMem);
        region.useHeapIs(usesHeap);
        ASSERT_TRUE(region.attach(32, Mode::writer)) << region.reason();
        std::strcpy(region.base(), "contents");
        // Up from 32 bytes and then down: with pages of 4096 bytes the second size is 12288. The
        // text needs 9 bytes with its final zero, so it fits into each size.
        for (const std::uint32_t size : {100'000u, 3u * pageSize_, 64u}) {
          const char* const before = region.base();
          ASSERT_TRUE(region.resize(size)) << region.reason();
          EXPECT_STREQ(region.base(), "contents");
          EXPECT_GE(region.memSize(), size);
          EXPECT_TRUE(!alwaysMoves || region.base() != before);
        }
        region.detach();
        region.removeFile();
      }
  Mem::Local::alwaysMovesIs(false);
}

// A page that is cut off under a reader would end it.
TEST_F(Regions, areNotCutUnderTheirReaders) {
  path.open(true);
  SharedMemWrapper writer(handler, path, "slots", false), reader(handler, path, "slots", false);
  EXPECT_FALSE(reader.attach(0, Mode::reader));
  EXPECT_THAT(reader.reason(), testing::HasSubstr("slots: No such file"));
  ASSERT_TRUE(writer.attach(4 * pageSize_, Mode::writer));
  ASSERT_TRUE(reader.attach(0, Mode::reader)) << reader.reason();
  writer.base()[3 * pageSize_] = 'x';
  // This succeeds without cutting the file, because the reader still has it attached. The same
  // call after reader.detach() gives the pages back.
  ASSERT_TRUE(writer.resize(pageSize_));
  EXPECT_EQ(reader.base()[3 * pageSize_], 'x');
  EXPECT_FALSE(reader.resize(5 * pageSize_));
  EXPECT_EQ(reader.base()[3 * pageSize_], 'x');
  reader.detach();
  ASSERT_TRUE(writer.resize(pageSize_));
  EXPECT_EQ(writer.memSize(), pageSize_);
  writer.removeFile();
  EXPECT_TRUE(writer.isRemoved());
}

// What was taken before the room ran out is given back.
TEST_F(Regions, surviveAFileThatCantGrow) {
  path.open(true);
  SharedMemWrapper region(handler, path, "slots", false);
  ASSERT_TRUE(region.attach(pageSize_, Mode::writer));
  std::strcpy(region.base(), "contents");
  {
    const FileSizeLimit little(20 << 20);
    EXPECT_FALSE(region.resize(40 << 20));
  }
  EXPECT_THAT(region.reason(), testing::HasSubstr("slots: File too large"));
  EXPECT_STREQ(region.base(), "contents");
  EXPECT_EQ(region.memSize(), pageSize_);
}

// From then on 32 bits can't count the seconds of a file's times.
TEST_F(Regions, surviveTheYear2038) {
  path.open(true);
  SharedMemWrapper region(handler, path, "slots", false);
  ASSERT_TRUE(region.attach(pageSize_, Mode::writer));
  const std::string touch = "touch -d 2040-01-01 " + path.prefix() + "/slots " + path.prefix();
  ASSERT_EQ(std::system(touch.c_str()), 0);
  // A stat() with 32-bit times fails with EOVERFLOW on such files, so neither call may depend on
  // one.
  EXPECT_EQ(region.memSize(), pageSize_);
  EXPECT_TRUE(path.open());
}

TEST_F(Regions, sayWhenTheirWriterWasStoppedWhileItCutsThem) {
  path.open(true);
  SharedMemWrapper writer(handler, path, "slots", false), reader(handler, path, "slots", false);
  ASSERT_TRUE(writer.attach(pageSize_, Mode::writer));
  {
    const Mem::Descriptor stopped = path.openFile("slots", O_RDWR);
    // Zeros mean the whole file, however long, and give the l_pid of 0 that this kind of lock
    // demands. It belongs to the open file rather than the process, so it stops a reader in the
    // same process too; closing the descriptor ends it.
    struct flock whole {};
    whole.l_type = F_WRLCK;
    ASSERT_EQ(::fcntl(stopped.get(), F_OFD_SETLK, &whole), 0);
    EXPECT_THROW(reader.attach(0, Mode::reader), Mem::BusyException);
  }
  EXPECT_TRUE(reader.attach(0, Mode::reader)) << reader.reason();
}

TEST_F(Regions, refuseWhatTheyCantHold) {
  path.open(true);
  for (const bool localMem : {false, true})
    for (const bool usesHeap : {false, true}) {
      SharedMemWrapper region(handler, path, "slots", localMem);
      region.useHeapIs(usesHeap);
      // 2^27 times 32 is 2^32, which wraps to 0 in 32 bits. The product must come out as a size
      // that is refused, not as an empty region.
      const std::uint32_t tooMuch = Mem::multiplyOverflowCheck(0x08000000, 32);
      EXPECT_FALSE(region.attach(tooMuch, Mode::writer));
      ASSERT_TRUE(region.attach(64, Mode::writer)) << region.reason();
      std::strcpy(region.base(), "contents");
      EXPECT_FALSE(region.resize(tooMuch));
      EXPECT_STREQ(region.base(), "contents");
    }
  SharedMemWrapper reader(handler, path, "slots", false);
  // The file left by the loop is shorter than that. If the failed reader kept its hold on the
  // file, the writer below couldn't cut it back to one page.
  EXPECT_FALSE(reader.attach(pageSize_ + 1, Mode::reader));
  SharedMemWrapper writer(handler, path, "slots", false);
  ASSERT_TRUE(writer.attach(2 * pageSize_, Mode::writer));
  ASSERT_TRUE(writer.resize(pageSize_));
  EXPECT_EQ(writer.memSize(), pageSize_) << "the reader that failed holds the file back";
}

TEST_F(Regions, noticeWritesBehindHeapMemory) {
  SharedMemWrapper region(handler, path, "slots", true);
  region.useHeapIs(true);
  region.enableHeapCheck();
  ASSERT_TRUE(region.attach(100, Mode::writer));
  // The last byte still belongs to the region, so resize() has to accept it. One byte further is
  // found at the latest by detach(), in the child process that EXPECT_DEATH starts, so this region
  // stays whole.
  region.base()[region.memSize() - 1] = 'x';
  ASSERT_TRUE(region.resize(200));
  EXPECT_DEATH(
      {
        region.base()[region.memSize()] = 'x';
        region.detach();
      },
      "nothing has written behind heap memory");
}

// Whoever the readers are, and however careful the process is with other files.
TEST_F(Regions, canBeReadByAllUsersButNotLocked) {
  const auto modeOf = [&](const std::string& file) {
    struct stat status {};
    ::stat((path.prefix() + file).c_str(), &status);
    return status.st_mode & 07777;
  };
  // Under this umask a plain open() would leave others no rights. Everything is made before the
  // old one comes back, or the modes below would prove nothing.
  const mode_t old = ::umask(0077);
  const Mem::WriterLock lock(path);
  SharedMemWrapper region(handler, path, "slots", false);
  region.attach(64, Mode::writer);
  SharedMem::FenixFile::write(path, 5);
  const Mem::Descriptor socket = Mem::kickSocketAt(path);
  ::umask(old);
  EXPECT_EQ(modeOf("/.."), 01777u);
  EXPECT_EQ(modeOf(""), 0755u);
  for (const char* file : {"/slots", "/fenix", "/writer"}) EXPECT_EQ(modeOf(file), 0644u) << file;
  // Whoever can open a lock file can lock it and keep the writer out, and on Linux connecting to a
  // socket needs the right to write to it.
  for (const char* file : {"/writer.lock", "/klast.kick"}) EXPECT_EQ(modeOf(file), 0600u) << file;
}

TEST_F(Regions, areWhereNobodyElseCouldHaveMadeThem) {
  EXPECT_EQ(path.prefix(), folder.base() + "/klast/a%2Fb");
  EXPECT_EQ(RootPath("../x.y").prefix(), folder.base() + "/klast/%2E%2E%2Fx%2Ey");
  const RootPath writable("writable"), linked("linked");
  ASSERT_TRUE(writable.open(true));
  ASSERT_EQ(::chmod(writable.prefix().c_str(), 0777), 0);
  EXPECT_FALSE(writable.open());
  ASSERT_EQ(::symlink("/tmp", linked.prefix().c_str()), 0);
  EXPECT_FALSE(linked.open());
  ASSERT_TRUE(path.open(true));
  ASSERT_EQ(::symlink("/etc/passwd", (path.prefix() + "/slots").c_str()), 0);
  EXPECT_FALSE(path.openFile("slots", O_RDONLY));
  // Opening a FIFO to read normally waits for somebody to write, so the refusal also has to come
  // without hanging.
  ASSERT_EQ(::mkfifo((path.prefix() + "/buckets").c_str(), 0644), 0);
  EXPECT_FALSE(path.openFile("buckets", O_RDONLY));
  ASSERT_EQ(::chmod((folder.base() + "/klast").c_str(), 0777), 0);
  EXPECT_FALSE(path.open()) << "anybody could rename it";
}

// Nothing is followed, and a folder that isn't empty stays.
TEST_F(Regions, replaceWhatIsNoFile) {
  path.open(true);
  const std::string target = folder.base() + "/target";
  std::ofstream(target) << "somebody's";
  const auto make = [&](int kind, const std::string& place) {
    return kind == 0   ? ::symlink(target.c_str(), place.c_str())
           : kind == 1 ? ::mkfifo(place.c_str(), 0644)
                       : ::mkdir(place.c_str(), 0755);
  };
  for (const int kind : {0, 1, 2}) {
    for (const char* name : {"/slots", "/fenix", "/fenix.new", "/klast.kick", "/writer"})
      ASSERT_EQ(make(kind, path.prefix() + name), 0) << kind << name;
    const Mem::WriterLock lock(path);
    std::string process;
    EXPECT_NE(Mem::WriterLock::readOwnerPid(path, process), 0u);
    SharedMemWrapper region(handler, path, "slots", false);
    EXPECT_TRUE(region.attach(64, Mode::writer)) << region.reason();
    EXPECT_NO_THROW(SharedMem::FenixFile::write(path, 5));
    EXPECT_TRUE(Mem::kickSocketAt(path));
    std::filesystem::remove_all(path.prefix());
    path.open(true);
  }
  EXPECT_EQ(std::filesystem::file_size(target), std::strlen("somebody's"));
  std::filesystem::create_directories(path.prefix() + "/slots/something");
  SharedMemWrapper region(handler, path, "slots", false);
  EXPECT_FALSE(region.attach(64, Mode::writer));
  EXPECT_THAT(region.reason(), testing::HasSubstr("slots: Is a directory"));
}

// A writer of root replaces what is no good, not what it can't open for want of descriptors: here
// the folder of all tables.
TEST_F(Regions, keepTheirFolderForWantOfDescriptors) {
  ASSERT_TRUE(path.open(true));
  {
    const Limit one(RLIMIT_NOFILE, limitForDescriptors(1));
    // With true, open() makes folders that it misses. The open() below makes none, so it succeeds
    // only if the old ones stayed.
    EXPECT_FALSE(path.open(true));
  }
  EXPECT_TRUE(path.open());
}

/// While it exists, this process, which is root's, works as another user.
class OtherUser {
 public:
  static constexpr uid_t id = 65534;

  // Only the effective id changes. The real one stays root's, which lets the destructor change
  // back; glibc does this for all threads of the process.
  OtherUser() { EXPECT_EQ(::seteuid(id), 0); }
  OtherUser(const OtherUser&) = delete;
  ~OtherUser() { EXPECT_EQ(::seteuid(0), 0); }
};

struct RegionsOfUsers : Regions {
  void SetUp() override {
    if (::geteuid() != 0) GTEST_SKIP() << "only root can be another user";
    ASSERT_EQ(::chmod(folder.base().c_str(), 01777), 0);
  }

  const std::string tables = folder.base() + "/klast";
};

TEST_F(RegionsOfUsers, lieInOneFolderWhoeverMadeIt) {
  for (const mode_t mode : {0700, 0777, 01777}) {
    {
      const OtherUser first;
      ASSERT_EQ(::mkdir(tables.c_str(), 0700), 0);
      ASSERT_EQ(::chmod(tables.c_str(), mode), 0);
    }
    EXPECT_EQ(refusal(), "none");
    struct stat status {};
    EXPECT_EQ(::stat(tables.c_str(), &status), 0);
    EXPECT_EQ(status.st_uid, 0u);
    EXPECT_EQ(status.st_mode & 07777, 01777u);
    {
      const OtherUser next;
      EXPECT_TRUE(RootPath("next").open(true));
    }
    std::filesystem::remove_all(tables);
  }
}

// It stays, under another name.
TEST_F(RegionsOfUsers, takeTheirNameFromWhateverHasIt) {
  const std::string target = folder.base() + "/target";
  const auto link = [&](const std::string& place) { ::symlink(target.c_str(), place.c_str()); };
  const auto file = [](const std::string& place) { std::ofstream{place}; };
  const auto directory = [](const std::string& place) { ::mkdir(place.c_str(), 0755); };
  const std::pair<std::string, std::function<void(const std::string&)>> cases[] = {
      {tables, link},
      {tables, file},
      {path.prefix(), link},
      {path.prefix(), file},
      {path.prefix(), directory}};
  ASSERT_EQ(::mkdir(target.c_str(), 0700), 0);
  for (const auto& [place, make] : cases) {
    // Inside the folder of all tables the other user can make something only once root has made
    // that folder, open to everybody.
    if (place != tables) RootPath("another").open(true);
    {
      const OtherUser first;
      make(place);
    }
    EXPECT_EQ(refusal(), "none");
    int moved = 0;
    // What was in the way now bears the same name with a dot and something behind it. No table's
    // folder looks like that, since a dot in its name is written as %2E. remove() takes a link
    // itself, not its target.
    for (const auto& each : std::filesystem::directory_iterator(place.substr(0, place.rfind('/'))))
      if (each.path().string().starts_with(place + '.'))
        moved += std::filesystem::remove(each.path());
    EXPECT_EQ(moved, 1) << place;
    std::filesystem::remove_all(tables);
  }
  struct stat status {};
  ASSERT_EQ(::stat(target.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 07777, 0700u);
  EXPECT_TRUE(std::filesystem::is_empty(target));
}

TEST_F(RegionsOfUsers, takeTheirNameAlsoWhileSomebodyFightsForIt) {
  RootPath("another").open(true);
  std::atomic<bool> isOver = false;
  // seteuid() would change the main thread too, so this one changes only the id by which the
  // kernel checks its own file access. It puts a folder, a link or nothing in the place, and each
  // start of the writer has to win all the same.
  std::thread other([&] {
    ::setfsuid(OtherUser::id);  // of this thread
    for (const char* const place = path.prefix().c_str(); !isOver;) {
      ::mkdir(place, 0777);
      ::rename(place, (tables + "/mine").c_str());
      ::symlink("/tmp", place);
      ::unlink(place);
    }
  });
  for (int starts = 0; starts < 300; ++starts) {
    EXPECT_EQ(refusal(), "none");
    Mem::WriterLock::removeFiles(path);
  }
  isOver = true;
  other.join();
}

TEST_F(RegionsOfUsers, sayWhoseFolderRefusesAWriter) {
  const auto refusalOfOther = [&] {
    const OtherUser other;
    return refusal();
  };
  const auto says = [](const std::string& reason, const std::string& place, uid_t user) {
    return testing::AllOf(testing::HasSubstr(": " + reason + " ("),
                          testing::EndsWith(place + " of user " + std::to_string(user) + ')'));
  };
  ASSERT_EQ(::mkdir(tables.c_str(), 0755), 0);
  EXPECT_THAT(refusalOfOther(), says("Permission denied", tables, 0));
  // Root's open(true) lets everybody into the folder of all tables, so the refusal moves one level
  // down, to the table's own.
  ASSERT_TRUE(path.open(true));
  EXPECT_THAT(refusalOfOther(), says("Permission denied", path.prefix(), 0));
  ASSERT_EQ(::chown(path.prefix().c_str(), 1, 1), 0);
  EXPECT_THAT(refusalOfOther(), says("Operation not permitted", path.prefix(), 1));
}

TEST_F(Regions, haveOneWriter) {
  std::string process;
  EXPECT_EQ(Mem::WriterLock::readOwnerPid(path, process), 0u);
  {
    const Mem::WriterLock lock(path);
    EXPECT_THAT(refusal(),
                testing::EndsWith("(the writer is process " + std::to_string(::getpid()) + ", " +
                                  Mem::processName() + ")"));
    EXPECT_EQ(Mem::WriterLock::readOwnerPid(path, process), static_cast<unsigned>(::getpid()));
    EXPECT_EQ(process, Mem::processName());
  }
  const Mem::WriterLock next(path);
  Mem::WriterLock::removeFiles(path);
  EXPECT_FALSE(path.open());
  // The lock called next is still held, but on a file that no longer has a name. A new writer
  // makes another file and locks that.
  EXPECT_NO_THROW(Mem::WriterLock third(path));
}

TEST_F(Regions, stayLockedByAChildOfTheWriter) {
  int ends[2];
  ASSERT_EQ(::pipe(ends), 0);
  inAChild([&] {
    const Mem::WriterLock lock(path);
    // The process that took the lock ends, but its child has inherited the descriptor and with it
    // the lock. That child has to close its copy of the writing end, or its read() would never see
    // the pipe's end.
    if (::fork() != 0) return;
    ::close(ends[1]);
    char end;
    (void)!::read(ends[0], &end, 1);  // as long as the test wants
  });
  EXPECT_THAT(refusal(), testing::HasSubstr(": it has ended, but a child"));
  // With both ends closed, read() returns 0 and the child goes, at a time of its own; hence the
  // loop.
  for (const int end : ends) ::close(end);
  while (refusal() != "none") std::this_thread::yield();
}

// Their clean-ups remove the file that others are about to lock, and its directory.
TEST_F(Regions, haveOneWriterWhileOthersLeave) {
  std::atomic<int> writers = 0;
  const auto comeAndGo = [&] {
    for (int starts = 0; starts < 500;) try {
        const Mem::WriterLock lock(path);
        // A 2 here would mean two holders at once. The count goes down again while the lock is
        // held, and before removeFiles(), after which another may lock a new file.
        EXPECT_EQ(++writers, 1);
        --writers;
        Mem::WriterLock::removeFiles(path);
        ++starts;
      } catch (const Pelto::InvalidInitializeException& error) {
        ASSERT_THAT(error.what(), testing::HasSubstr(std::strerror(EWOULDBLOCK)));
      }
  };
  std::thread other(comeAndGo);
  comeAndGo();
  other.join();
}

TEST(Words, haveVersions) {
  Mem::VersionedRef<unsigned> link;
  link.version = 0xfffffffe;
  // 0xfffffffe plus 4 wraps around to 2, and the reference isn't touched by the overflow.
  link.setRefAtomic(7, 4);
  EXPECT_EQ(link.loadAtomic().version, 2u);
  EXPECT_EQ(link.loadAtomic().ref(), 7u);
  std::ostringstream text;
  text << Mem::VerU32{{16, 5}} << ' ' << 16;
  EXPECT_EQ(text.str(), "10:5 16");
}

TEST(Words, areDumpedInTheOrderOfMemory) {
  // Groups of four bytes with a space between them and none at the end. Read as a little-endian
  // number, the first group would be 04030201.
  EXPECT_EQ(Pelto::dumpHex("\1\2\3\4\5", 5), "01020304 05");
  EXPECT_EQ(Pelto::dumpHex("\1\2\3\4", 4), "01020304");
}

TEST(Anchors, holdAsLongAsTheirWord) {
  std::uint32_t words[2] = {1, 2};
  const char* const base = reinterpret_cast<const char*>(words);
  // Version 2 at offset 4 is words[1], which ends at byte 8: so a size of 8 is enough and 7 is
  // not.
  const Mem::VersionAnchor anchor{{2, 4}, base};
  anchor.validate(base, 8);
  EXPECT_THROW(anchor.validate(base, 7), Mem::VersionMismatchException);
  // The base has to be compared before anything is read, since offset 4 from here lies behind the
  // array.
  EXPECT_THROW(anchor.validate(base + 4, 8), Mem::VersionMismatchException);
  words[1] = 3;
  EXPECT_THROW(anchor.validate(base, 8), Mem::VersionMismatchException);
  // An anchor that was never set is a mistake of the caller, not a version that has passed, hence
  // the other exception.
  EXPECT_THROW(Mem::VersionAnchor().validate(base, 8), Pelto::AssertionException);
}

}  // namespace
}  // namespace Test
