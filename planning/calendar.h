#pragma once

class KavettaM;

namespace TIM {

// Mark the days of the shown month that hold time items.
void RefreshEditorView(KavettaM &w);
void RefreshViewerView(KavettaM &w);

}  // namespace TIM
