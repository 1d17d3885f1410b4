/*
 * Turns the answer to "start all" into at most one toast and, if a folder is not allowed yet, a
 * question about it. Both use the same reasons, which linesOf groups so that a shared reason takes
 * one line.
 */
import { counted } from "../../kit/counted.js";
import type { RpcOutputs } from "../../kit/rpc.js";
import type { ToastOptions, ToastTone } from "../../kit/toast-store.js";

type StartAllAnswer = Partial<RpcOutputs["session"]["startAll"]>;

interface Ways {
  toast: (message: string, tone: ToastTone, options?: ToastOptions) => void;
  askToAllow: (folder: string, said: string) => void;
}

/** Reports how many cards were started, and why the others weren't. */
export function StartAllResults(answer: StartAllAnswer, { toast, askToAllow }: Ways): void {
  // Absent fields count as nothing started and nothing skipped, and such an answer shows no toast.
  const { count = 0, skipped = [], notAllowedFolder } = answer;
  const reasons = linesOf(skipped).join("\n");
  if (count > 0) {
    const started = `Started ${counted(count, "backlog task")}`;
    // Stays until dismissed only if there are reasons to read.
    toast(
      skipped.length > 0 ? `${started}, skipped ${skipped.length}.\n\n${reasons}` : `${started}.`,
      "success",
      { sticky: skipped.length > 0 },
    );
  } else if (skipped.length > 0) {
    const cards = counted(skipped.length, "backlog card");
    toast(`Started nothing: ${cards} skipped.\n\n${reasons}`, "warn", { sticky: true });
  }
  // Separate from the toasts, so it also asks when some cards did start.
  if (notAllowedFolder) askToAllow(notAllowedFolder, reasons);
}

const NO_MORE_AGENTS = "no more agents may work at once. Press ▶ again when some have finished.";

/** Returns one line for each reason, because 130 of 135 tasks may be waiting for the same thing. */
function linesOf(skipped: NonNullable<StartAllAnswer["skipped"]>): string[] {
  // A set keeps the order in which the reasons first appear.
  const reasons = [...new Set(skipped.map(({ reason }) => reason))];
  return reasons.map((reason) => {
    const cards = skipped.filter((card) => card.reason === reason);
    const why = reason === "concurrency limit reached" ? NO_MORE_AGENTS : reason;
    // One card is named, as in "Cart: unmet dependencies"; three become "3 not started: ...".
    const [card, ...others] = cards;
    return others.length === 0 ? `${card?.title}: ${why}` : `${cards.length} not started: ${why}`;
  });
}
