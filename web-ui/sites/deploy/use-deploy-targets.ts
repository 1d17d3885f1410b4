import { cloudRead, rpc } from "../../kit/rpc.js";

const FRESH_MS = 300_000;

/** Where the organization's sites can go. */
export function useDeployTargets() {
  return rpc.deploy.targets.useQuery(undefined, { ...cloudRead, staleTime: FRESH_MS });
}
