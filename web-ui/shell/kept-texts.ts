import { useLayoutEffect } from "react";
import { UnsavedStorage } from "../kit/forms/unsaved-storage.js";
import { KeptState, useKeptState } from "./kept-state.js";

/** The typed texts by their `textKey`, which identifies the field that a text was typed in. */
type Texts = Record<string, string | undefined>;

/**
 * Append this to the `textKey` of a text that may be a password or a key. Such a text is lost when the tab is closed.
 */
export const SECRET = " (secret)";

/** Keeps the texts that users type in fields, even after the page was closed. */
export class KeptTexts extends KeptState<Texts> {
  private readonly drawer: UnsavedStorage;

  constructor(name: string) {
    super({});
    this.drawer = new UnsavedStorage(name, () =>
      Object.entries(this.get()).flatMap(([textKey, value]) =>
        value === undefined
          ? []
          : [{ name: textKey, value, isOfTab: value === "" || textKey.endsWith(SECRET) }],
      ),
    );
    for (const { name: textKey, value } of this.drawer.takeOwn()) this.keep(textKey, value);
  }

  /** Call this when a field shows. An empty field gets the text that was typed in it in a tab that is closed now. */
  readonly resume = (textKey: string): void => {
    if (!this.get()[textKey]) this.keep(textKey, this.drawer.take(textKey));
  };

  /** Checks whether there is a text whose `textKey` starts with `beginning`. Also finds texts from closed tabs. */
  hasText(beginning: string): boolean {
    const left = this.drawer.look(beginning).map(({ name, value }): [string, unknown] => [name, value]);
    return [...Object.entries(this.get()), ...left].some(
      ([textKey, text]) => textKey.startsWith(beginning) && typeof text === "string" && text.trim() !== "",
    );
  }

  drop(beginning: string): void {
    this.drawer.takeAll(beginning);
    const textKeys = Object.keys(this.get()).filter((textKey) => textKey.startsWith(beginning));
    this.change(Object.fromEntries(textKeys.map((textKey) => [textKey, undefined])));
  }

  private keep(textKey: string, text: unknown): void {
    if (typeof text === "string") this.change({ [textKey]: text });
  }
}

/** Returns the text that was typed in a field. Undefined if nothing was typed. */
export function useKeptText(texts: KeptTexts, textKey: string): string | undefined {
  useLayoutEffect(() => texts.resume(textKey), [texts, textKey]);
  return useKeptState(texts, (all) => all[textKey]);
}
