import { TIME_TRACKERS } from "../../../common/time/trackers.js";
import { type RpcOutputs, rpc } from "../../kit/rpc.js";
import { useCardTimeDestinations } from "../../shell/session-procedures.js";
import { SavedSwitch } from "../dialog/saved-switch.js";

type Destination = RpcOutputs["time"]["cardDestinations"]["withoutTicket"];

function effectOf({ destination, isByHand }: Destination): string {
  if (destination === null) return "No tracker takes this board's time yet.";
  const name = TIME_TRACKERS[destination];
  if (isByHand) return `This board's time goes to ${name}, where it is logged by hand.`;
  return `Completing a card logs its time to ${name} with the values Log Time would prefill, and no dialog opens. If the entry fails, the card still goes to Done and shows a notice.`;
}

/**
 * Lets the user decide whether the time of this project's cards is logged automatically. This only applies to this
 * machine, so each member of the team decides for themselves.
 */
export function AutoLogTimeSwitch({ slug }: { slug: string }) {
  const cache = rpc.useUtils();
  const { data } = useCardTimeDestinations(slug);
  const { mutateAsync } = rpc.time.setAutoLog.useMutation({
    onSuccess: () => cache.time.cardDestinations.invalidate(),
  });
  return (
    <SavedSwitch
      label="Log time automatically"
      hint={`Only for you, on this computer. ${data ? effectOf(data.withoutTicket) : ""}`}
      checked={data?.autoLog ?? false}
      disabled={!data}
      onSave={(enabled) => mutateAsync({ slug, enabled })}
    />
  );
}
