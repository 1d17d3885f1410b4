import type { ChipFamily } from "../../../common/cowork/chip-package.js";
import { longCall, server } from "../../kit/rpc.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import { changeRegistry } from "./change-registry.js";

type Order = readonly string[];

/** Those that the lists from the registry don't show yet. */
const orders = new KeptState<Partial<Record<ChipFamily, Order>>>({});
let lastTurn: Promise<unknown> = Promise.resolve();

export function useChangedOrder(family: ChipFamily): Order | null {
  return useKeptState(orders, (all) => all[family] ?? null);
}

/** The list shows it at once. Quick changes reach the registry one after the other; after a failed one it has its say. */
export function sendOrder(family: ChipFamily, ids: readonly string[]): void {
  orders.change({ [family]: ids });
  lastTurn = lastTurn.then(async () => {
    if (!orders.get()[family]) return;
    const isSent = await changeRegistry(() =>
      server.capabilities.reorder.mutate({ ids: [...ids] }, longCall),
    );
    if (!isSent || orders.get()[family] === ids) orders.change({ [family]: undefined });
  });
}
