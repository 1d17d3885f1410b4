import { type RpcOutputs, rpc } from "../../kit/rpc.js";
import { useCardTimeDestinations } from "../../shell/session-procedures.js";
import { SavedSwitch } from "../dialog/saved-switch.js";

type TimeDestination = NonNullable<RpcOutputs["time"]["destination"]["destination"]>;

function effectOf(tracker: TimeDestination | null): string {
  if (tracker === "clockify") return "This board's time goes to Clockify, where it is logged by hand.";
  if (tracker === null) return "No tracker takes this board's time yet.";
  const name = tracker === "teamwork" ? "Teamwork" : "Marrowby";
  return `Completing a card logs its time to ${name} with the values Log Time would prefill, and no dialog opens. If the entry fails, the card still goes to Done and shows a notice.`;
}

/** Belongs to this machine: a teammate decides for themselves. */
export function AutoLogTimeSwitch({ slug }: { slug: string }) {
  const cache = rpc.useUtils();
  const { data } = useCardTimeDestinations(slug);
  const { mutateAsync } = rpc.time.setAutoLog.useMutation({
    onSuccess: () => cache.time.cardDestinations.invalidate(),
  });
  return (
    <SavedSwitch
      label="Log time automatically"
      hint={`Only for you, on this computer. ${data ? effectOf(data.withoutTicket.destination) : ""}`}
      checked={data?.autoLog ?? false}
      disabled={!data}
      onSave={(enabled) => mutateAsync({ slug, enabled })}
    />
  );
}
