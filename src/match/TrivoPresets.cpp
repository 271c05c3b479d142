#include "match/TrivoPresets.h"

#include "base/settings/DataBase.h"

namespace {

void AddSettings(BVDataBase& record, const BVArray<BVString>& settings, i32 first = 0) {
  for (i32 i = first; i < settings.GetCount(); ++i) {
    const BVString& setting = settings.GetAt(i);
    const i32 equals = setting.FindChar('=');
    if (equals > 0) record.SetString(setting.Mid(0, equals), setting.Mid(equals + 1));
  }
}

}  // namespace

void BuildTrivoPresets(BVDataBase& presets) {
  for (i32 i = 0; i < kTrivoPresetTableCount; ++i) {
    const BVPresetTable& table = kTrivoPresets[i];
    const BVPtr<BVDataBase> block = BVNew<BVDataBase>();
    const BVArray<BVString> keys = BVString(table.keys).SplitAt(';'),
                            common = BVString(table.common).SplitAt(';');
    for (const BVString& row : BVString(table.rows).SplitAt('\n')) {
      if (row.IsEmpty()) continue;
      const BVArray<BVString> values = row.SplitAt(';');
      BVDataBase& record = *block->GetSubDataBase(values.GetAt(0), true);
      for (i32 k = 0; k < keys.GetCount(); ++k) {
        const BVString& value = values.GetAt(k + 1);
        if (!(value == "-")) record.SetString(keys.GetAt(k), value);
      }
      AddSettings(record, values, keys.GetCount() + 1);
      AddSettings(record, common);
    }
    presets.SetSubDataBase(table.block, block.Get());
  }
}
