/*
 * Ties what the document library hands out to C++ scopes: document handles, returned strings and
 * the log function. TestDocument creates a document and frees it at the end of the scope, Take()
 * turns a returned string into a std::string, and LogLines diverts the log for as long as it
 * lives.
 */
#pragma once

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <string>

#include "document/qor_udm_core.h"

// A document that lives as long as the test's scope.
class TestDocument {
 public:
  explicit TestDocument(const char* path = "/data/run1.xmbl", const char* version = "6.1.2",
                        bool archive = false) {
    _QorUdmNewDocumentInfo info;
    info.path = path;
    info.app_version = version;
    info.build_date = "2020-01-02";
    info.creator_os = kQorUdmOsWindows;
    info.creator_app = kQorUdmAppKelbrin;
    info.archive = archive;
    mId = qor_udm_document_new(&info);
  }
  ~TestDocument() { qor_udm_document_free(mId); }
  // A copy would free the same handle a second time.
  TestDocument(const TestDocument&) = delete;
  TestDocument& operator=(const TestDocument&) = delete;

  operator QorUdmDocumentId() const { return mId; }

  // The document as native XML.
  std::string Text() const {
    const std::unique_ptr<char, decltype(&std::free)> text(qor_udm_document_to_string(mId, nullptr),
                                                           std::free);
    return text ? text.get() : "";
  }

 private:
  QorUdmDocumentId mId;
};

// A text that the library returned, released here.
inline std::string Take(char* text) {
  // The owner releases the text only after the returned string has been built from it.
  const std::unique_ptr<char, decltype(&std::free)> owner(text, std::free);
  return text ? text : "(null)";
}

// Keeps the library's log lines in place of printing them.
class LogLines {
 public:
  LogLines() {
    // The store is shared by all instances, so lines of an earlier one must go first.
    Lines().clear();
    mPrevious = qor_udm_log_set_func(Write);
  }
  ~LogLines() { qor_udm_log_set_func(mPrevious); }

  bool Contain(const std::string& part) const {
    const std::lock_guard lock(Lock());
    return Lines().find(part) != std::string::npos;
  }

 private:
  static void Write(const char*, int level, const char* format, ...) {
    char line[1024];
    va_list arguments;
    va_start(arguments, format);
    // Messages longer than 1023 characters are cut to fit.
    std::vsnprintf(line, sizeof(line), format, arguments);
    va_end(arguments);
    // Messages may come from several threads, so appending and searching share one lock.
    const std::lock_guard lock(Lock());
    Lines() += std::to_string(level) + " " + line;
  }
  static std::string& Lines() {
    static std::string lines;
    return lines;
  }
  static std::mutex& Lock() {
    static std::mutex lock;
    return lock;
  }
  QorUdmLogFunc mPrevious;
};
