import type { BrainRun } from "../../../../common/records/brain-load.js";
import { TextWithPlaces } from "../../../kit/text-with-places.js";
import { failureTexts } from "./failure-texts.js";

/** Shows what a run couldn't read, and what the user can do about it. */
export function RunFailures({ run: { counts } }: { run: Pick<BrainRun, "counts"> }) {
  return (counts ? failureTexts(counts) : []).map((text) => (
    <p key={text} className="text-warn wrap-anywhere">
      <TextWithPlaces>{text}</TextWithPlaces>
    </p>
  ));
}
