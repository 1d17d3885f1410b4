import { useSyncExternalStore } from "react";

/** State that outlives the components that show it: answers may come when those have gone. */
export class KeptState<State extends object> {
  private readonly listeners = new Set<() => void>();

  constructor(private state: State) {}

  readonly get = (): State => this.state;

  readonly change = (change: Partial<State>): void => {
    this.state = { ...this.state, ...change };
    for (const listener of this.listeners) listener();
  };

  readonly subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => {
      this.listeners.delete(listener);
    };
  };
}

/** Draws again when what is picked changes. */
export function useKeptState<State extends object, Part>(
  kept: KeptState<State>,
  pick: (state: State) => Part,
): Part {
  return useSyncExternalStore(kept.subscribe, () => pick(kept.get()));
}
