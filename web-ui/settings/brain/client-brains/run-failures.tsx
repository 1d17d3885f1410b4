import type { BrainRun } from "../../../../common/records/brain-load.js";
import { TextWithSettingsPaths } from "../../../kit/text-with-settings-paths.js";
import { failureTexts } from "./failure-texts.js";

/** Shows what a run couldn't read, and what the user can do about it. */
export function RunFailures({ run: { counts } }: { run: Pick<BrainRun, "counts"> }) {
  return (counts ? failureTexts(counts) : []).map((text) => (
    <p key={text} className="text-warn wrap-anywhere">
      <TextWithSettingsPaths>{text}</TextWithSettingsPaths>
    </p>
  ));
}
