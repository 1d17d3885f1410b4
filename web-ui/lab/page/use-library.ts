import { useReadFailure } from "../../kit/read-failure.js";
import { rpc } from "../../kit/rpc.js";

const POLL_MS = 5_000;

/** Lists all blueprints. Polls, because agents can propose changes at any time. */
export function useLibrary() {
  const query = rpc.blueprint.listAll.useQuery(undefined, { refetchInterval: POLL_MS });
  return { rows: query.data, failure: useReadFailure(query) };
}
