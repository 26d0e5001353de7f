#pragma once

#include <array>
#include <iosfwd>
#include <string>

#include "Mem/Descriptor.h"

namespace Mem {

/// The directory of a shared table's files, in the one of all tables, which is everybody's like
/// that for temporary files. Only writers create them. Nobody uses a table's directory that others
/// could have made: one that is a link, that others may write to, or that belongs to neither root
/// nor the own user. So a writer of root serves the readers of all users, any other one those of
/// its own. Where a writer of root finds anything else, that gets another name.
class RootPath {
 public:
  /// Each byte of the name but letters, digits, '_' and '-' is escaped: the name can't lead
  /// elsewhere.
  RootPath(const char* kind, const std::string& name);

  /// The path of the directory.
  const std::string& prefix() const noexcept { return prefix_; }
  /// With which the names of its sockets begin.
  const char* socknamePrefix() const noexcept { return kind_.c_str(); }

  /// The open directory. None, with an error number, if it isn't there or can't be trusted.
  Descriptor open(bool create = false) const;
  /// A file in it, opened with these flags, never through a link. None if it isn't a regular one.
  Descriptor openFile(const char* name, int flags, unsigned mode = 0644) const;
  /// Also a link or an empty directory of this name. One that is missing already is no error.
  void removeFile(const std::string& name) const;
  /// Makes room for a file: removes what isn't one.
  void removeUnlessFile(const std::string& name) const;
  /// Removes the directory, unless files are left.
  void cleanup() const;

  /// The paths of the directory and, before it, of the two above it.
  std::array<std::string, 3> folders() const;

  /// Below which the directories of all tables lie: the memory file system, unless a test says
  /// otherwise. It is taken as it is.
  static const std::string& base() noexcept { return base_; }
  static void baseIs(const std::string& base) { base_ = base; }

 private:
  Descriptor openTables(bool create) const;

  static std::string& base_;

  std::string kind_;
  std::string directory_;
  std::string prefix_;
};

std::ostream& operator<<(std::ostream& out, const RootPath& path);

}  // namespace Mem
