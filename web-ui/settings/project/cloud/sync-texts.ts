import { counted } from "../../../kit/counted.js";
import type { RpcOutputs } from "../../../kit/rpc.js";
import type { ToastTone } from "../../../kit/toast-store.js";
import { dayText } from "../../../shell/dates.js";

interface Notice {
  text: string;
  tone: ToastTone;
}

type BrainSync = Record<"pulled" | "pushed" | "merged" | "conflicts" | "errors", readonly unknown[]>;

/** Returns what "Sync now" did. If anything failed, the text starts with the first error. */
export function brainSyncNotice({ pulled, pushed, merged, conflicts, errors }: BrainSync): Notice {
  const parts = [
    pulled.length > 0 && `pulled ${pulled.length}`,
    pushed.length > 0 && `pushed ${pushed.length}`,
    merged.length > 0 && `merged ${merged.length}`,
    conflicts.length > 0 && counted(conflicts.length, "conflict"),
  ].filter((part) => part !== false);
  const done = parts.length > 0 ? `Brain sync done — ${parts.join(", ")}.` : "Brain files already in sync.";
  if (errors.length === 0) return { text: done, tone: "info" };
  const rest = parts.length > 0 ? ` Otherwise: ${parts.join(", ")}.` : "";
  return { text: `Brain sync failed: ${reasons(errors)}${rest}`, tone: "error" };
}

type BoardSync = Pick<
  RpcOutputs["project"]["syncToVoxbury"],
  "cardsCreated" | "cardsAlreadyThere" | "failures"
>;

/**
 * Returns the result of moving a board into the team cloud. If anything failed, the text only says that, because the
 * board wasn't moved.
 */
export function boardSyncNotice({ cardsCreated, cardsAlreadyThere, failures }: BoardSync): Notice {
  if (failures.length > 0) return { text: `Sync failed: ${reasons(failures)}`, tone: "error" };
  return {
    text: `Synced ${counted(cardsCreated, "card")} (${cardsAlreadyThere} already there).`,
    tone: "info",
  };
}

/** Returns the first failure, and how many more there are. */
function reasons(failures: readonly unknown[]): string {
  const first = String(failures[0]).replace(/\.$/, "");
  return failures.length > 1 ? `${first}, and ${failures.length - 1} more.` : `${first}.`;
}

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;

export function uploadAge(uploadedMs: number, nowMs: number): string {
  const age = nowMs - uploadedMs;
  if (age < MINUTE_MS) return "just now";
  if (age < HOUR_MS) return `${Math.round(age / MINUTE_MS)}m ago`;
  if (age < DAY_MS) return `${Math.round(age / HOUR_MS)}h ago`;
  if (age < 7 * DAY_MS) return `${Math.round(age / DAY_MS)}d ago`;
  return dayText(uploadedMs);
}
