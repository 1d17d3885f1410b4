import { TO_CONFIRM } from "../../../common/cowork/plans/to-confirm.js";
import { counted } from "../../kit/counted.js";

/** Warns about texts that still have to be confirmed. Shown next to the button that publishes the page. */
export function ToConfirmNote({ html }: { html: string }) {
  const count = html.split(TO_CONFIRM).length - 1;
  if (count === 0) return null;
  return (
    <p className="text-label text-warn">{`Your client reads “${TO_CONFIRM}” in ${counted(count, "place")}.`}</p>
  );
}
