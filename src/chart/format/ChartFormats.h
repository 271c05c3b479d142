// The file formats of charts beside CGATS text, one function for each way. They fill a chart that
// is new, or write one; ColorChart chooses among them by the kind of the file. Formats that higher
// folders know are in FormatRegistry.h.
#pragma once

class BVColorChart;
class BVFileSpec;
class BVTinyXMLWriter;
template <class T>
class BVPtr;

void LoadChartFromACO(BVColorChart& chart, const BVFileSpec& file);
void SaveChartAsACO(const BVColorChart& chart, const BVFileSpec& file);
void LoadChartFromASE(BVColorChart& chart, const BVFileSpec& file);
void SaveChartAsASE(const BVColorChart& chart, const BVFileSpec& file);

// CxF3, and the XML form of CGATS.
void LoadChartFromCxF(BVColorChart& chart, const BVFileSpec& file);
void ReadChartFromCxF(BVColorChart& chart, const BVPtr<BVTinyXMLWriter>& document);
void SaveChartAsCxF(const BVColorChart& chart, const BVFileSpec& file);
void ReadChartFromCGATSXML(BVColorChart& chart, const BVPtr<BVTinyXMLWriter>& document);
void SaveChartAsCGATSXML(const BVColorChart& chart, const BVFileSpec& file);
