import { errorSentence } from "../../kit/error-sentence.js";
import { rpc } from "../../kit/rpc.js";

const FRESH_MS = 15_000;

/** What the service says to the saved key, which nobody has tried since it was typed. */
export function TrackerStatus({ tracker }: { tracker: "teamwork" | "clockify" }) {
  const { data, error } = rpc.time.trackerStatus.useQuery({ tracker }, { staleTime: FRESH_MS });
  const isFine = !error && (!data || data.state === "connected" || data.state === "missing");
  return (
    <span role="status" className={isFine ? undefined : "text-warn"}>
      {error ? errorSentence(error) : (data?.text ?? "Checking…")}
    </span>
  );
}
