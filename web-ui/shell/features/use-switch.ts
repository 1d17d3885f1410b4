import type { RpcInputs } from "../../kit/rpc.js";
import { longCall, rpc } from "../../kit/rpc.js";
import { useAction } from "../../kit/use-action.js";

type Switch = RpcInputs["capabilities"]["setEnabled"];

/**
 * Returns a function that switches a part of the app or a chip on or off. `isBusy` stays true until the screens show
 * the change.
 */
export function useSwitch(refresh: () => Promise<unknown>) {
  const action = useAction(rpc.capabilities.setEnabled, {
    trpc: longCall,
    failureText: "That did not stick.",
    onDone: refresh,
  });
  return {
    isBusy: action.isBusy,
    // Checks `isBusy` itself, because the button isn't really disabled meanwhile. A disabled button would lose the
    // focus.
    change: (next: Switch) => {
      if (!action.isBusy) action.run(next);
    },
  };
}
