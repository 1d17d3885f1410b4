import { rpc } from "../../kit/rpc.js";
import { useCardTimeDestinations } from "../../shell/session-procedures.js";
import { SavedSwitch } from "../dialog/saved-switch.js";

/** Belongs to this machine: a teammate decides for themselves. */
export function AutoLogTimeSwitch({ slug, tracker }: { slug: string; tracker: "Teamwork" | "Marrowby" }) {
  const cache = rpc.useUtils();
  const { data } = useCardTimeDestinations(slug);
  const { mutateAsync } = rpc.time.setAutoLog.useMutation({
    onSuccess: () => cache.time.cardDestinations.invalidate(),
  });
  return (
    <SavedSwitch
      label="Log time automatically"
      hint={`Only for you, on this computer. Completing a card logs its time to ${tracker} with the values Log Time would prefill, and no dialog opens. If the entry fails, the card still goes to Done and shows a notice.`}
      checked={data?.autoLog ?? false}
      disabled={!data}
      onSave={(enabled) => mutateAsync({ slug, enabled })}
    />
  );
}
