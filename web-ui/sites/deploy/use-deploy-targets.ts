import { rpc } from "../../kit/rpc.js";
import { untilAnswered } from "./until-answered.js";

const FRESH_MS = 300_000;

/** Returns where the organization's sites can be deployed to. */
export function useDeployTargets() {
  return rpc.deploy.targets.useQuery(undefined, { ...untilAnswered, staleTime: FRESH_MS });
}
