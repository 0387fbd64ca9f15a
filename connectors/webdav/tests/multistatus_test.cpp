#include "connectors/webdav/multistatus.h"

#include <gmock/gmock.h>

#include "connectors/webdav/address.h"

namespace WEBDAV {
namespace {

using testing::ElementsAre;
using testing::FieldsAre;

constexpr std::string_view kListing = R"(<?xml version="1.0"?><!-- a remark -->
<multistatus xmlns="DAV:" xmlns:x="urn:x">
 <response>
  <href>
    /dav/a&amp;b/
  </href>
  <propstat><prop>
    <resourcetype> <x:calendar/> <collection/> </resourcetype>
    <creationdate>2006-01-02T16:04:05+01:00</creationdate>
    <x:owner><href>/not/the/item</href><getcontentlength>9</getcontentlength></x:owner>
  </prop><status>HTTP/1.1 200 OK</status></propstat>
 </response>
 <x:response>
  <x:href><![CDATA[/dav/f]]></x:href>
  <propstat><prop>
    <resourcetype/><GetContentLength> 5000000000</GetContentLength><getetag>"v1"</getetag>
    <getlastmodified>Mon, 02 Jan 2006 15:04:05 GMT</getlastmodified>
    <creationdate>(nullptr)</creationdate>
  </prop><status>HTTP/1.1 200 OK</status></propstat>
  <propstat><prop><getlastmodified/></prop><status>HTTP/1.1 404 Not Found</status></propstat>
 </x:response>
 <response><href>/dav/gone</href><status>HTTP/1.1 404 Not Found</status></response>
 <response/>
</multistatus>)";

Multistatus Parse(std::string_view text, size_t piece = 4096) {
  MultistatusParser parser;
  for (size_t at = 0; at < text.size(); at += piece) parser.Feed(text.substr(at, piece));
  return parser.Finish();
}

TEST(Multistatus, ReadsTheSameHoweverTheBytesAreCut) {
  constexpr char kTime[] = "2006-01-02T15:04:05.000Z";
  for (const size_t piece : {1, 7, 4096}) {
    EXPECT_THAT(Parse(kListing, piece).nodes,
                ElementsAre(FieldsAre("/dav/a&b/", 0, true, -1, "", kTime, ""),
                            FieldsAre("/dav/f", 0, false, 5'000'000'000, kTime, "", R"("v1")"),
                            FieldsAre("/dav/gone", 404, false, -1, "", "", "")));
  }
}

TEST(Multistatus, ADocumentThatIsCutOffAnywhereReportsNothing) {
  for (size_t length = 0; length < kListing.size(); ++length) {
    const Multistatus result = Parse(kListing.substr(0, length));
    ASSERT_TRUE(!result.well_formed && result.nodes.empty()) << length;
  }
}

TEST(Multistatus, LoadsNoOutsideFile) {
  const Multistatus result = Parse(R"(<!DOCTYPE m [<!ENTITY x SYSTEM "file:///etc/passwd">]>
      <multistatus><response><href>/&x;</href></response></multistatus>)");
  for (const nodeinfo& node : result.nodes) EXPECT_EQ(node.href, "/");
}

TEST(Address, TurnsIdsIntoUrlsAndHrefsIntoIds) {
  const Address address("https://host:8443/my dav//x%20/");
  EXPECT_EQ(address.UrlOf(""), "https://host:8443/my%20dav/x%2520");
  EXPECT_EQ(address.UrlOf("//a b/+#?%/"), "https://host:8443/my%20dav/x%2520/a%20b/%2B%23%3F%25");
  EXPECT_EQ(address.IdOf("/my%20dav/x%2520/"), "");
  EXPECT_EQ(address.IdOf("http://other/MY%20DAV/x%2520/a+b%20c/"), "/a+b c");
  EXPECT_EQ(address.IdOf("/a"), std::nullopt);
  EXPECT_EQ(address.IdOf("/my%20dav/y%2520/a"), std::nullopt);
  EXPECT_EQ(address.IdOf("/my%20dav/x%2520y/a"), std::nullopt);
  EXPECT_EQ(Address("host/dav").UrlOf("/a"), "host/dav/a");
  EXPECT_EQ(Address("http://host:81").IdOf("http://host:81"), "");
}

TEST(Address, DropsOnlyTheSchemesOwnPort) {
  const std::pair<const char*, const char*> cases[] = {
      {"https://h:443/d", "https://h/d"},       {"http://[::1]:80/d", "http://[::1]/d"},
      {"https://h:8443/d", "https://h:8443/d"}, {"https://h:80/d", "https://h:80/d"},
      {"http://h:8080/d", "http://h:8080/d"},
  };
  for (const auto& [entered, used] : cases) EXPECT_EQ(Address(entered).UrlOf(""), used);
}

}  // namespace
}  // namespace WEBDAV
