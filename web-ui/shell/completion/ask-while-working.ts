import { confirmDialog } from "../../kit/dialog-queue.js";
import { server } from "../../kit/rpc.js";
import { onceAtATime } from "../under-way.js";

/**
 * Whether a card is to be completed now. A completion ends its agent, and half of its work would be on the base: while
 * it is busy, that is asked. Its screen tells, since the state "running" also has one that waits.
 */
export async function isMeantNow(taskId: string): Promise<boolean> {
  // Null: the question stands already, and answers for this press too.
  const answer = await onceAtATime(`ask before completing ${taskId}`, async () => {
    const isWorking = await server.session.isWorking.query({ taskId }).catch(() => false);
    if (!isWorking) return true;
    return confirmDialog("Claude is still working on this card. Complete it with what is there now?", {
      title: "Complete while Claude works",
      confirmLabel: "Complete now",
    });
  });
  return answer === true;
}
