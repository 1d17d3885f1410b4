import { counted } from "../../kit/counted.js";
import type { RpcOutputs } from "../../kit/rpc.js";
import type { ToastOptions, ToastTone } from "../../kit/toast-store.js";

type StartAllAnswer = Partial<RpcOutputs["session"]["startAll"]>;

interface Ways {
  toast: (message: string, tone: ToastTone, options?: ToastOptions) => void;
  requestFolderTrust: (folder: string, options: { refused: boolean }) => void;
}

/** Tells how many cards started, and why others didn't. */
export function StartAllResults(answer: StartAllAnswer, { toast, requestFolderTrust }: Ways): void {
  const { count = 0, skipped = [], notAllowedFolder } = answer;
  const reasons = skipped.map(({ title, reason }) => `${title}: ${reason}`).join("\n");
  if (count > 0) {
    const started = `Started ${counted(count, "backlog task")}`;
    toast(
      skipped.length > 0 ? `${started}, skipped ${skipped.length}.\n\n${reasons}` : `${started}.`,
      "success",
      { sticky: skipped.length > 0 },
    );
  } else if (skipped.length > 0) {
    const cards = counted(skipped.length, "backlog card");
    toast(`Started nothing: ${cards} skipped.\n\n${reasons}`, "warn", { sticky: true });
  }
  if (notAllowedFolder) requestFolderTrust(notAllowedFolder, { refused: true });
}
