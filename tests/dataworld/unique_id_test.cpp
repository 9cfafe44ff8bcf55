/*
 * Checks that GetUniqueId draws on the same rising counter as the document's own call, so ids
 * never repeat between them, and that document 0 yields 0.
 */
#include "src/dataworld/UniqueId.h"

#include <gtest/gtest.h>

#include "document/qor_udm_core.h"

TEST(UniqueId, ComesFromTheDocument) {
  EXPECT_EQ(qor::GetUniqueId(0), 0u);
  _QorUdmNewDocumentInfo info;
  info.path = "run.xmbl";
  info.app_version = "1";
  info.build_date = "today";
  const QorUdmDocumentId document = qor_udm_document_new(&info);
  const uint32_t first = qor::GetUniqueId(document);
  EXPECT_GT(qor::GetUniqueId(document), first);
  EXPECT_GT(qor_udm_document_new_id(document), first + 1);
  qor_udm_document_free(document);
}
