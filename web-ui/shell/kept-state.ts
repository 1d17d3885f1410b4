import { useSyncExternalStore } from "react";
import { Listeners } from "../kit/listeners.js";

/** State that outlives the components that show it: answers may come when those have gone. */
export class KeptState<State extends object> {
  private readonly listeners = new Listeners();

  constructor(private state: State) {}

  readonly get = (): State => this.state;

  readonly change = (change: Partial<State>): void => {
    this.state = { ...this.state, ...change };
    this.listeners.tell();
  };

  readonly subscribe = this.listeners.add;
}

/** Draws again when what is picked changes. */
export function useKeptState<State extends object, Part>(
  kept: KeptState<State>,
  pick: (state: State) => Part,
): Part {
  return useSyncExternalStore(kept.subscribe, () => pick(kept.get()));
}
