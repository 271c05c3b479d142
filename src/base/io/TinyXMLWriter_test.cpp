/*
 * Builds, parses and saves documents through BVTinyXMLWriter and compares the outcome with literal
 * text, the tree or an error code. The input ranges from plain documents to text that is torn,
 * nested too deep or overloaded with attributes. Damaged text may leave a partial document without
 * raising, so tests ask HasError or walk the tree after Parse. The last cases work on real files
 * in a test folder, one of them judged by xmllint.
 */
#include "base/io/TinyXMLWriter.h"

#include <gtest/gtest.h>
#include <string>
#include <tinyxml.h>

#include "base/core/Error_test.h"
#include "base/io/FileSpec.h"
#include "base/platform/Platform_test.h"

namespace {

using std::string;

string Repeat(const char* text, i32 count) {
  string all;
  for (i32 i = 0; i < count; ++i) all += text;
  return all;
}

// A BVError from Parse goes through to the test, while milder damage shows just in the text
// returned.
string Read(const char* text) {
  BVTinyXMLWriter xml;
  xml.Parse(text);
  return xml.ToString().CStr();
}

TEST(XML, DocumentsAreBuiltElementByElement) {
  BVTinyXMLWriter xml;
  xml.AddDeclaration("1.0", "UTF-8", "yes");
  TiXmlElement* root = xml.NewRootElement("Root");
  TiXmlElement* a = xml.AddTextElement("A", "x < y", root);
  xml.SetAttribute("k", "\"v\"", xml.AddElement("B", root));
  EXPECT_STREQ(xml.ToString().CStr(),
               "<?xml version=\"1.0\" encoding=\"UTF-8\" standalone=\"yes\" ?>\n"
               "<Root>\n"
               "    <A>x &lt; y</A>\n"
               "    <B k='&quot;v&quot;' />\n"
               "</Root>\n");
  EXPECT_EQ(xml.GetRootElement(), root);
  EXPECT_EQ(xml.FindElement(nullptr, "A", false), a);
  EXPECT_EQ(xml.FindElement(root, "C", false), nullptr);
  // With next set the name plays no part: what follows A is B, though the name is empty.
  TiXmlElement* b = xml.FindElement(a, "", true);
  EXPECT_EQ(xml.GetValue(b), "B");
  EXPECT_EQ(xml.GetAttribute(b, "k"), "\"v\"");
  EXPECT_EQ(xml.GetAttribute(b, "none"), "");
  EXPECT_EQ(xml.FindElement(b, "", true), nullptr);
  BVArray<TiXmlElement*> children;
  EXPECT_EQ(xml.GetChildElements(xml.GetFirstChildElement(root), children), 2);
  EXPECT_EQ(children[1], b);
  EXPECT_ERROR(BVError::ArgErr, xml.GetValue(nullptr));

  BVTinyXMLWriter copy = xml;
  // From here on root, a, b and children point to elements that are gone, so the copy is asked for
  // its own root.
  xml.Clear();
  EXPECT_EQ(xml.GetRootElement(), nullptr);
  EXPECT_EQ(copy.GetValue(copy.GetRootElement()), "Root");
}

TEST(XML, TextIsAlwaysUTF8) {
  const string expected = "<?xml version=\"1.0\" encoding=\"UTF-8\" ?>\n<a>\xC3\xA9\xC3\xBC</a>\n";
  // The byte E9 is read as Latin-1 and becomes C3 A9; the reference 252 gives C3 BC under either
  // encoding.
  EXPECT_EQ(Read("<?xml version='1.0' encoding='ISO-8859-1'?><a>\xE9&#252;</a>"), expected);
  EXPECT_EQ(Read("<?xml version='1.0' encoding='utf-8'?><a>\xC3\xA9&#xFC;</a>"), expected);
  EXPECT_EQ(Read("<a>&#233;</a>"), "<a>\xC3\xA9</a>\n");
}

TEST(XML, ADocumentTypeHidesNothing) {
  // Neither the apostrophe and ] in the comment nor the ]> in the entity value may end the
  // document type early.
  EXPECT_EQ(Read("<!DOCTYPE a [<!-- don't ] --> <!ENTITY e \"]>\"> ]><a>x</a>").substr(0, 11),
            "<!DOCTYPE a");
  BVTinyXMLWriter xml;
  xml.Parse("<!DOCTYPE a [<!-- don't ] --> <!ENTITY e \"]>\"> ]><a>x</a>");
  ASSERT_NE(xml.GetRootElement(), nullptr);
  EXPECT_STREQ(xml.GetRootElement()->GetText(), "x");
}

TEST(XML, TornTextIsAnError) {
  for (const char* text : {"", "no xml", "<a>", "<a><b></a>", "<a><![CDATA[x</a>", "<?xml"}) {
    BVTinyXMLWriter xml;
    xml.Parse(text);
    EXPECT_TRUE(xml.HasError()) << text;
  }
}

TEST(XML, AttributesOfOneElementAreLimited) {
  string attributes;
  BVTinyXMLWriter xml;
  for (i32 i = 0; i < 100000; ++i) {
    // By now the text holds a0 to a999, which must pass; the full 100000 must not. Each value is
    // itself an equals sign, so counting those signs would give 2000 here.
    if (i == 1000) xml.Parse(("<a" + attributes + "/>").c_str());
    attributes += " a" + std::to_string(i) + "='='";
  }
  EXPECT_STREQ(xml.GetRootElement()->Attribute("a999"), "=");
  EXPECT_ERROR(BVError::FormatErr, xml.Parse(("<a" + attributes + "/>").c_str()));
}

i32 CountLevels(const TiXmlElement* element) {
  i32 levels = 0;
  for (; element; element = element->FirstChildElement()) ++levels;
  return levels;
}

TEST(XML, DepthIsLimited) {
  BVTinyXMLWriter xml;
  xml.Parse((Repeat("<a>", 500) + Repeat("</a>", 500)).c_str());
  EXPECT_FALSE(xml.HasError());
  // The 1000 pairs are siblings, and tags within a comment, CDATA or a quoted value open nothing,
  // so the depth here is 2.
  xml.Parse(("<a>" + Repeat("<b/><c x='>'></c>", 1000) + "<!--" + Repeat("<d>", 1000) +
             "--><![CDATA[" + Repeat("<d>", 1000) + "]]></a>")
                .c_str());
  EXPECT_FALSE(xml.HasError());
  const string deep = Repeat("<a>", 100000);
  EXPECT_ERROR(BVError::FormatErr, xml.Parse(deep.c_str()));
  EXPECT_FALSE(xml.HasError());  // the last good document is still there
  // Whatever comes first, elements must not hide from the count.
  for (const char* start :
       {"</x></x>", "<?xml version=\"><!--\"?>", "<?xml x=\"a version=\"><!--\"?>",
        "<!x \"><!--\">", "<1 \">", "<a x='/'><!-- </a> -->", "<!DOCTYPE a [\">", "<a>\xE9<!--x-->",
        "<?x '>", "<\x7F>"}) {
    try {
      // Raising and reading a shallow tree are both accepted. After raising, xml still holds the
      // document from before, whose depth is checked instead.
      xml.Parse((start + deep).c_str());
    } catch (const BVError& error) {
      EXPECT_EQ(error.GetCode(), BVError::FormatErr);
    }
    EXPECT_LE(CountLevels(xml.GetRootElement()), 500) << start;
  }
}

using XMLFiles = TestFolder;

// The judge is libxml2: what we write, other programs must read.
TEST_F(XMLFiles, OtherProgramsReadWhatWeWrite) {
  BVTinyXMLWriter xml;
  xml.AddDeclaration("1.0", "UTF-8", "");
  TiXmlElement* root = xml.NewRootElement("Root");
  string all;
  // Takes each byte but 0, so control characters and improper UTF-8 must be written in a form XML
  // permits.
  for (i32 i = 1; i < 256; ++i) all += static_cast<char>(i);
  xml.AddTextElement("A", all.c_str(), root);
  xml.SetAttribute("b", (all + "]]>&#x<b>").c_str(), root);
  const string path = folder + "written.xml";
  xml.SaveFile(BVFileSpec(path.c_str()));
  // Needs xmllint on the path; without it the shell answers nonzero and the test fails.
  EXPECT_EQ(std::system(("xmllint --noout '" + path + "'").c_str()), 0);

  BVTinyXMLWriter read;
  read.LoadFile(path.c_str());
  EXPECT_EQ(read.GetFileName(), path.c_str());
  EXPECT_EQ(read.ToString(), xml.ToString());
}

TEST_F(XMLFiles, LineEndsDontMatter) {
  BVTinyXMLWriter xml;
  xml.LoadFile(Put("lines.xml", "<a>\r\n<b x='1\r\n2'/>\r\n</a>\r\n").c_str());
  EXPECT_EQ(xml.GetAttribute(xml.FindElement(nullptr, "b", false), "x"), "1\n2");
}

}  // namespace
