import { useSyncExternalStore } from "react";
import { Listeners } from "../kit/listeners.js";

/** State that outlives the components that show it, because a response may arrive after they are gone. */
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

/** Returns the part of the state that `pick` selects. Renders again when that part changes. */
export function useKeptState<State extends object, Part>(
  kept: KeptState<State>,
  pick: (state: State) => Part,
): Part {
  return useSyncExternalStore(kept.subscribe, () => pick(kept.get()));
}
