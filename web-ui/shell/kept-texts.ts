import { useLayoutEffect } from "react";
import { Drawer } from "../kit/forms/drawer.js";
import { KeptState, useKeptState } from "./kept-state.js";

/** By place. */
type Texts = Record<string, string | undefined>;

/** At the end of a place whose text may be a password or a key: a closed tab leaves nothing of it. */
export const SECRET = " (secret)";

/** Texts that belong to a place and outlive their page. */
export class KeptTexts extends KeptState<Texts> {
  private readonly drawer: Drawer;

  constructor(name: string) {
    super({});
    this.drawer = new Drawer(name, () =>
      Object.entries(this.get()).flatMap(([place, value]) =>
        value === undefined ? [] : [{ name: place, value, isOfTab: value === "" || place.endsWith(SECRET) }],
      ),
    );
    for (const { name: place, value } of this.drawer.takeOwn()) this.keep(place, value);
  }

  /** For a field that shows: an empty one goes on with what a closed tab has left there. */
  readonly resume = (place: string): void => {
    if (!this.get()[place]) this.keep(place, this.drawer.take(place));
  };

  /** Whether anything waits at the places whose names begin so. */
  hasText(beginning: string): boolean {
    const left = this.drawer.look(beginning).map(({ name, value }): [string, unknown] => [name, value]);
    return [...Object.entries(this.get()), ...left].some(
      ([place, text]) => place.startsWith(beginning) && typeof text === "string" && text.trim() !== "",
    );
  }

  drop(beginning: string): void {
    this.drawer.takeAll(beginning);
    const places = Object.keys(this.get()).filter((place) => place.startsWith(beginning));
    this.change(Object.fromEntries(places.map((place) => [place, undefined])));
  }

  private keep(place: string, text: unknown): void {
    if (typeof text === "string") this.change({ [place]: text });
  }
}

/** Undefined where nothing was typed. */
export function useKeptText(texts: KeptTexts, place: string): string | undefined {
  useLayoutEffect(() => texts.resume(place), [texts, place]);
  return useKeptState(texts, (all) => all[place]);
}
