// What became of the spot colours of a document: what each should look like, the device values that
// stand for it now, the colour that these give, and how far apart the two are. The report is
// written in sections, to any kind of document that the caller begins and ends. One thread at a
// time.
#pragma once

#include "base/core/Error.h"
#include "chart/model/ColorChart.h"
#include "spot/SpotColorRule.h"

class BVDocWriter;

class BVSpotColorReport : public BVObject {
 public:
  BV_CLASS_NAME(BVSpotColorReport, BVObject)

  // The colours as they were converted.
  void SetItems(const BVArray<BVSpotColorReportItem>& items);
  bool IsEmpty() const { return items_.IsEmpty(); }
  // Of the device that the colours are converted for. Without it the values tell what they are for.
  void SetDeviceProfile(const BVPtr<BVICCProfile>& profile) { device_ = profile; }
  // Larger differences stand on red; below 0 none does.
  void SetDEWarningLimit(double limit) { warningLimit_ = limit; }

  // Why there is nothing to tell; code 0 when there is.
  void SetError(const BVError& error) { error_ = error; }
  const BVError& GetError() const { return error_; }

  // The last has the smallest differences first, and colours without one at the end.
  enum SortModes : i32 { kAsGiven = 0, kByName = 1, kByDifference = 2 };
  void Sort(i32 mode);  // another mode is error 3

  // Begins the document: a page that lies, a logo if the file exists, a title.
  static void BeginReport(BVDocWriter& writer, const BVString& title, const BVString& subtitle,
                          const BVFileSpec& logo, const BVString& header);
  void WriteTableSection(BVDocWriter& writer) const;
  // Patches with the device values, to be printed and measured. Colours that were not converted
  // have none; a converted one without device values is error 10. The title stands above them where
  // they begin a page.
  void WriteChart(BVDocWriter& writer, const BVString& title = BVString()) const;
  // The colours that the device gives, for other programs.
  BVColorChart GetLabChart() const;

 private:
  u32 GetDeviceType() const;
  BVString GetDeviceTitle() const;
  BVColorChart GetDeviceChart() const;  // empty when no colour was converted
  BVColorChart GetScreenChart() const;
  void WriteStatistics(BVDocWriter& writer) const;
  void WriteSpotTable(BVDocWriter& writer) const;
  void WriteSpotRow(BVDocWriter& writer, const BVSpotColorReportItem& item) const;

  BVArray<BVSpotColorReportItem> items_;
  BVArray<i32> order_;     // positions of the items
  bool hasItems_ = false;  // they were set, though there may be none
  BVPtr<BVICCProfile> device_;
  double warningLimit_ = -1;
  BVError error_;
};
