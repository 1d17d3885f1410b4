import type { RpcOutputs } from "../../kit/rpc.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";

export interface RunResultDeliveryProps {
  item: CoworkItem;
  files: RpcOutputs["coworker"]["sessionStatus"]["files"];
}

/** Brings the result of a chip's run to where its form said. Stands in the rail of the run's session. */
export function RunResultDelivery(_: RunResultDeliveryProps) {
  return null;
}
