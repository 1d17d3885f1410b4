import type { ChipFamily } from "../../../common/cowork/chip-package.js";
import { longCall, server } from "../../kit/rpc.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import { changeRegistry } from "./change-registry.js";

type Order = readonly string[];

/** Orders of chips that the user has chosen, but that the lists from the registry don't have yet. */
const orders = new KeptState<Partial<Record<ChipFamily, Order>>>({});
let lastSend: Promise<unknown> = Promise.resolve();

export function useChangedOrder(family: ChipFamily): Order | null {
  return useKeptState(orders, (all) => all[family] ?? null);
}

/**
 * Shows the new order at once, and sends it after all earlier ones. If it can't be saved, the list shows the registry's
 * order again.
 */
export function sendOrder(family: ChipFamily, ids: readonly string[]): void {
  orders.change({ [family]: ids });
  lastSend = lastSend.then(async () => {
    if (!orders.get()[family]) return;
    const isSent = await changeRegistry(() =>
      server.capabilities.reorder.mutate({ ids: [...ids] }, longCall),
    );
    if (!isSent || orders.get()[family] === ids) orders.change({ [family]: undefined });
  });
}
