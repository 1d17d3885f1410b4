/*
 * Shows the size of a load in one line, such as "3 items · Gmail 2 · Drive 1 · about 900 tokens",
 * and below it a line for each failed read.
 */
import { ownValue } from "../../../../common/json.js";
import type { BrainLoadEstimate } from "../../../../common/records/brain-load.js";

const sourceLabels: Readonly<Record<string, string>> = {
  gemini: "Gemini notes",
  gmail: "Gmail",
  drive: "Drive",
};

export function EstimateLine({ estimate }: { estimate: BrainLoadEstimate }) {
  const { items, perSource, tokens, failed } = estimate;
  // Keeps the order in which `perSource` lists its keys. A key without a label is shown as it is.
  const sources = Object.entries(perSource).map(
    ([key, count]) => `${ownValue(sourceLabels, key) ?? key} ${count.toLocaleString()}`,
  );
  return (
    <div role="status" className="digits flex flex-col gap-1">
      <p>
        {[
          `${items.toLocaleString()} ${items === 1 ? "item" : "items"}`,
          ...sources,
          `about ${tokens.toLocaleString()} tokens`,
        ].join(" · ")}
      </p>
      {failed.map(({ key, error }) => (
        <p key={key} className="text-blocked wrap-anywhere">{`Could not read ${key}: ${error}`}</p>
      ))}
    </div>
  );
}
