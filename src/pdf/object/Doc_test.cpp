#include "pdf/object/Doc_test.h"

#include "base/core/Error_test.h"
#include "base/io/Filter.h"
#include "pdf/object/ObjEnum.h"
#include "pdf/object/XMPPacket.h"

namespace {

TEST(PDFDoc, KeepsObjectsByNumber) {
  PDFDoc doc;
  EXPECT_EQ(doc.GetObjectCount(), 1);
  EXPECT_TRUE(doc.MakeRef(0).IsNull() && !doc.MakeRef(0).IsRef());
  const PDFObj first = doc.NewInt(true, 5);
  EXPECT_EQ(first.GetObjNum(), 1u);
  EXPECT_TRUE(doc.IsChanged() && doc.GetEntry(1).flags & PDFXrefEntry::kChanged);
  const PDFObj stream = doc.NewStream(true, {MakeInput("abc")});
  EXPECT_EQ(stream.GetObjNum(), 2u);
  EXPECT_EQ(stream.DictGet("Length"_pdf).GetObjNum(), 3u);
  EXPECT_EQ(stream.DictGet("Length"_pdf).GetInt(), -1);
  doc.DeleteObject(first);
  doc.DeleteObject(first);
  EXPECT_TRUE(first.IsNull());
  EXPECT_EQ(doc.MakeRef(1).GetGen(), 2u);
  EXPECT_EQ(doc.NewInt(true, 6).GetObjNum(), 4u);
  EXPECT_ERROR(BVError::PDFError, doc.AddObject(1, 9000000));
  EXPECT_TRUE(PDFObj::IsSame(doc.GetInfo(), doc.GetInfo()));
  EXPECT_EQ(doc.GetDateString().GetString().GetLength(), 23);
}

TEST(PDFDoc, RenumbersWithoutGaps) {
  PDFDoc doc;
  for (int i = 1; i <= 5; ++i) doc.NewArray(true);
  const PDFObj shared = doc.NewArray(false);
  for (u32 number : {2, 3, 4, 5, 99}) shared.ArrayAppend(doc.MakeRefValue(number, 0));
  doc.GetObject(1).ArrayAppend(shared);
  doc.GetObject(3).ArrayAppend(shared);
  doc.SetRoot(doc.MakeRef(5));
  doc.DeleteObject(doc.MakeRef(2));
  doc.DeleteObject(doc.MakeRef(4));
  doc.LinkFreeEntries();
  EXPECT_EQ(doc.GetEntry(0).offset, 2u);
  EXPECT_EQ(doc.GetEntry(2).offset, 4u);
  EXPECT_EQ(doc.GetEntry(4).offset, 65535u);
  EXPECT_EQ(doc.RemoveFreeEntries(), 2);
  EXPECT_EQ(doc.GetObjectCount(), 4);
  EXPECT_EQ(doc.GetRootNumber(), 3u);
  EXPECT_EQ(shared.ArrayAt(1).GetObjNum(), 2u);
  EXPECT_EQ(shared.ArrayAt(3).GetObjNum(), 3u);
  // What led to nothing must not lead to other objects now.
  for (i32 i : {0, 2, 4}) EXPECT_TRUE(shared.ArrayAt(i).IsNull());
}

// Nothing else refers to its objects, and their numbers may go to others.
TEST(PDFDoc, KeepsItsIdentifierForLife) {
  PDFDoc doc;
  doc.Open(MakeInput(MakePDF({"<</Type/Catalog>>", "(other)", "[4 0 R(b)]", "(id)"}, "/ID 3 0 R")));
  doc.RemoveUnusedObjects(true);
  doc.RemoveFreeEntries();
  BVBuffer file;
  doc.Save(&file);
  PDFDoc saved;
  saved.Open(MakeInput({reinterpret_cast<const char*>(file.GetData()), file.GetSize()}));
  EXPECT_EQ(saved.GetID().ArrayAt(0).GetString(), "id");
}

TEST(PDFDoc, StreamsOfTheProgram) {
  PDFDoc doc;
  const PDFObj dictionary = doc.ParseString("<</Filter/FlateDecode/Length 1>>");
  const PDFObj stream = doc.NewStream(false, {MakeInput("plain data")}, dictionary);
  EXPECT_EQ(ReadData(stream), "plain data");  // "Length" says nothing about them
  EXPECT_EQ(ReadData(stream, PDFStream::kHeld), "plain data");
  EXPECT_ERROR(BVError::UndefProc, ReadData(stream, PDFStream::kStored));
  // Twice, as a document may be saved twice.
  for (int i = 0; i < 2; ++i) {
    BVBuffer packed;
    stream.WriteStreamData(&packed, true);
    packed.Seek(0, BVStream::kFromStart);
    const PDFObj again = doc.NewStream(
        false, {BVPtr<BVStream>(&packed, false), 0, PDFStreamData::kToEnd, true}, dictionary);
    EXPECT_EQ(ReadData(again), "plain data");
    BVBuffer plain;
    again.WriteStreamData(&plain, false);
    EXPECT_EQ(plain.GetString(), "plain data");
  }
  const BVPtr<BVSeekableStream> once = BVNew<BVSeekableStream>();
  once->SetStream(MakeInput("once").Get());
  stream.SetStreamData(once, false);
  EXPECT_EQ(ReadData(stream), "once");
  EXPECT_ERROR(BVError::PDFError, ReadData(stream));
  const PDFObj odd =
      doc.NewStream(false, {MakeInput("x")}, doc.ParseString("<</Filter/LZWDecode>>"));
  BVBuffer target;  // plain data under the name of a filter would be lost
  EXPECT_ERROR(BVError::PDFError, odd.WriteStreamData(&target, true));
}

TEST(PDFDoc, MetadataAreKeptWhenTheyCannotBeRead) {
  const auto packet = [](const std::string& text) {
    return MakePDF({"<</Type/Catalog/Metadata 2 0 R>>", MakeStreamObject("", text)});
  };
  PDFDoc doc;
  doc.Open(MakeInput(packet("<x:xmpmeta><rdf:RDF><a>")));
  doc.GetMetadata(false);
  EXPECT_EQ(doc.GetMetadataPacket(), nullptr);
  doc.StoreMetadata();
  EXPECT_EQ(ReadData(doc.GetObject(2)), "<x:xmpmeta><rdf:RDF><a>");
  doc.GetMetadata(true);
  doc.GetMetadataPacket()->SetProperty("dc:creator", "Ann, Bo", false);
  doc.StoreMetadata();
  doc.GetMetadata(false);
  BVXMPPacket* const stored = doc.GetMetadataPacket();
  ASSERT_NE(stored, nullptr);
  EXPECT_GE(stored->ToString().Find("<rdf:li>Bo</rdf:li>"), 0);
  EXPECT_GE(stored->ToString().Find("end=\"w\""), 0);
  stored->RemoveProperty("rdf:Description", "xmlns:dc");
  EXPECT_EQ(stored->FindElement(nullptr, "dc:creator", 5), nullptr);
  doc.RemoveMetadata();
  EXPECT_FALSE(doc.GetRoot().DictHas("Metadata"_pdf));
}

// A picture or document goes on without them.
TEST(PDFDoc, MetadataThatNobodyCanHoldAreNone) {
  const auto repeat = [](const std::string& text, i32 count) {
    std::string all;
    while (count--) all += text;
    return all;
  };
  BVXMPPacket packet;
  EXPECT_TRUE(packet.Parse(("<a>" + repeat("<b/>", 200000) + "</a>").c_str()));
  EXPECT_FALSE(packet.Parse(("<a>" + repeat("<b/>", 2000000) + "</a>").c_str()));
  EXPECT_FALSE(packet.Parse((repeat("<a>", 1000) + repeat("</a>", 1000)).c_str()));
}

TEST(PDFDoc, MetadataLoseFiltersThatOnlyDecode) {
  PDFDoc doc;
  doc.Open(MakeInput(MakePDF({"<</Type/Catalog/Metadata 2 0 R>>",
                              MakeStreamObject("/Filter/RunLengthDecode", "\3<a/>\200")})));
  doc.GetMetadata(false);
  ASSERT_NE(doc.GetMetadataPacket(), nullptr);
  doc.StoreMetadata();
  BVBuffer saved;
  doc.Save(&saved);
  PDFDoc again;
  again.Open(MakeInput(saved.GetString().CStr()));
  EXPECT_EQ(ReadData(again.GetObject(2)).substr(0, 3), "<a ");
}

TEST(PDFDoc, MetadataOfPDFX) {
  PDFDoc doc;
  const PDFObj info = doc.ParseString(
      "<</Title<feff00540161>/Subject(caf\\351)/Author(Ann,,Bo)/ModDate(D:20180430123456Z)"
      "/Trapped/True/Producer 7>>");
  for (i32 i = 0; i < info.DictSize(); ++i) {
    doc.GetInfo().DictSet(info.DictKeyAt(i), info.DictValueAt(i));
  }
  BVXMPPacket packet;
  packet.MakeEmpty();
  WritePDFXMetadata(&packet, &doc, "PDF/X-4");
  const BVString first = packet.ToString();
  EXPECT_EQ(first.Find("<rdf:Description xmlns"), -1) << "each says what it is about";
  i32 position = 0;
  for (const char* part : {"xmlns:pdfxid", "PDF/X-4", "xmlns:xmpMM", "DocumentID>uuid:",
                           "<rdf:li xml:lang=\"x-default\">T\u0161<", "<rdf:li>Ann<", "<rdf:li>Bo<",
                           ">caf\u00E9<", "ModifyDate>2018-04-30T12:34:56Z<"}) {
    position = first.Find(part, position);
    ASSERT_GE(position, 0) << part << first.CStr();
  }
  EXPECT_GE(first.Find("<pdf:Trapped>True<"), 0);
  EXPECT_LT(first.Find("pdf:Producer"), 0);
  WritePDFXMetadata(&packet, &doc, "PDF/X-4");
  const auto getID = [](const BVString& text, const char* name) {
    return text.Mid(text.Find(name), 60);
  };
  EXPECT_EQ(getID(first, "DocumentID"), getID(packet.ToString(), "DocumentID"));
  EXPECT_FALSE(getID(first, "InstanceID") == getID(packet.ToString(), "InstanceID"));
}

// No property twice, whatever way it was written; and what stands beside others leaves them alone.
TEST(PDFDoc, MetadataOfOldAndShortForms) {
  BVXMPPacket packet;
  ASSERT_TRUE(packet.Parse(
      "<rdf:RDF xmlns:rdf='r'><rdf:Description rdf:about='' xmlns:xap='x' xmlns:pdfx='p'"
      " xap:ModifyDate='1999' pdfx:GTS_PDFXVersion='PDF/X-3'><pdfx:Other>1</pdfx:Other>"
      "<dc:title>T</dc:title></rdf:Description></rdf:RDF>"));
  packet.SetProperty("xmp:ModifyDate", "2018", false);
  EXPECT_GE(packet.ToString().Find("<xap:ModifyDate>1999<"), 0);
  packet.SetProperty("xmp:ModifyDate", "2018", true);
  packet.SetProperty("pdf:Trapped", "True", true);
  packet.RemoveProperties("pdfx");
  const BVString text = packet.ToString();
  for (const char* part : {"<xap:ModifyDate>2018<", "<dc:title>T<", "<pdf:Trapped>True<"}) {
    EXPECT_GE(text.Find(part), 0) << part << text.CStr();
  }
  for (const char* part : {"1999", "xmp:", "pdfx:G", "pdfx:O"}) {
    EXPECT_LT(text.Find(part), 0) << part << text.CStr();
  }
  EXPECT_LT(text.Find("<rdf:RDF", text.Find("<rdf:RDF") + 1), 0);
  packet.RemoveProperties("pdf");
  EXPECT_LT(packet.ToString().Find("xmlns:pdf="), 0);
}

// Prefixes are free, and only their addresses count. Nor does it matter how the text is encoded.
TEST(PDFDoc, MetadataOfAnyWriter) {
  const std::string text =
      "<?xpacket begin='\xEF\xBB\xBF'?><r:RDF "
      "xmlns:r='http://www.w3.org/1999/02/22-rdf-syntax-ns#'>"
      "<r:Description xmlns:p='http://ns.adobe.com/pdf/1.3/' xmlns:pdfx='other' p:Trapped='True'>"
      "<p:Producer>old \xC3\xA9</p:Producer><pdfx:Mine>1</pdfx:Mine></r:Description></r:RDF>";
  BVArray<BVString> forms;
  forms.Add(text.c_str());
  for (const i32 size : {2, 4}) {
    for (const bool isBig : {false, true}) {
      std::string units;
      for (const u16 unit : BVString(text.c_str()).ToUTF16()) {
        if (unit == 0) continue;
        for (i32 i = 0; i < size; ++i) {
          const i32 byte = isBig ? size - 1 - i : i;
          units += static_cast<char>(byte < 2 ? unit >> (8 * byte) : 0);
        }
      }
      forms.Add(BVString(units.data(), static_cast<i32>(units.size())));
    }
  }
  for (const BVString& form : forms) {
    BVXMPPacket packet;
    ASSERT_TRUE(packet.Parse(form));
    packet.SetProperty("pdf:Trapped", "False", true);
    EXPECT_GE(packet.ToString().Find(">old \xC3\xA9<"), 0) << packet.ToString().CStr();
    packet.SetProperty("pdf:Producer", "new", true);
    const BVString result = packet.ToString();
    for (const char* gone : {"old", "True", "p:Pro"}) {
      const i32 place = result.Find(gone);
      EXPECT_TRUE(place < 0 || result.GetAt(place - 1) == 'd') << gone << result.CStr();
    }
    EXPECT_GE(result.Find("<pdfx:Mine>1<"), 0);
    EXPECT_LT(result.Find("Producer>", result.Find("/pdf:Producer>") + 15), 0) << result.CStr();
  }
}

// Here each prefix is the usual one of what the other stands for.
TEST(PDFDoc, MetadataWithCrossedPrefixes) {
  BVXMPPacket packet;
  ASSERT_TRUE(packet.Parse(
      "<a xmlns:xmp='http://ns.adobe.com/pdf/1.3/' xmlns:pdf='http://ns.adobe.com/xap/1.0/'"
      " xmp:Producer='x' pdf:Rating='5' xmp:Keywords='y'/>"));
  const BVString text = packet.ToString();
  for (const char* part : {"xmp:Producer=\"x\"", "pdf:Rating=\"5\"", "xmp:Keywords=\"y\""}) {
    EXPECT_GE(text.Find(part), 0) << part << text.CStr();
  }
}

TEST(PDFDoc, MetadataKeepTheirLines) {
  BVXMPPacket packet;
  ASSERT_TRUE(packet.Parse(
      "<!-- > --><a b='>'>\n <b> One \r\n two  &lt;3 </b><c><![CDATA[4 < 5]]></c></a>"));
  const BVString text = packet.ToString();
  for (const char* part : {"<b>One &#x0A; two  &lt;3</b>", "<c>4 &lt; 5</c>", "<!-- > -->"}) {
    EXPECT_GE(text.Find(part), 0) << part << text.CStr();
  }
}

// Each group needs the prefixes that are declared around all of them.
TEST(PDFDoc, MetadataDoNotGrowByTheirPrefixes) {
  std::string text = "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'";
  for (i32 i = 0; i < 1000; ++i) text += " xmlns:p" + std::to_string(i) + "='a'";
  text += ">";
  for (i32 i = 0; i < 1000; ++i) text += "<rdf:Description/>";
  BVXMPPacket packet, more;
  packet.MakeEmpty();
  ASSERT_TRUE(more.Parse((text + "</rdf:RDF>").c_str()));
  packet.Append(more);
  EXPECT_LT(packet.ToString().GetLength(), static_cast<i32>(text.size()));
}

TEST(PDFDoc, DatesOfPDF) {
  const char* const cases[][2] = {{"D:20180430123456+02'00'", "2018-04-30T12:34:56+02:00"},
                                  {"D:2018", "2018-01-01T00:00:00"},
                                  {"2018", "0000-01-01T00:00:00"},
                                  {"D:2018043Z", "2018-04-01T00:00:00Z"},
                                  {"D:20180430120000+02", "2018-04-30T12:00:00+02:00"},
                                  {"D:20180430120000-03'30", "2018-04-30T12:00:00-03:30"},
                                  {"D:20180430120000+0530", "2018-04-30T12:00:00+05:30"}};
  for (const auto& c : cases) EXPECT_EQ(ParsePDFDate(c[0]).ToISOString(), c[1]);
}

}  // namespace
