import type { RpcInputs } from "../../kit/rpc.js";
import { longCall, rpc } from "../../kit/rpc.js";
import { useAction } from "../../kit/use-action.js";

type Switch = RpcInputs["capabilities"]["setEnabled"];

/** Switches a part of the app or a chip. Busy until the screens show it. */
export function useSwitch(refresh: () => Promise<unknown>) {
  const action = useAction(rpc.capabilities.setEnabled, {
    trpc: longCall,
    failureText: "That did not stick.",
    onDone: refresh,
  });
  return {
    isBusy: action.isBusy,
    // The button is only marked as disabled meanwhile: a really disabled one would lose the focus.
    change: (next: Switch) => {
      if (!action.isBusy) action.run(next);
    },
  };
}
