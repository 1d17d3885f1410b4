import { ownValue, textOf } from "../../../common/json.js";
import { readStored, recordOf, writeStored } from "../stored.js";

const KEY = "voxbury:typedClients";
const KEPT = 50;

/**
 * Returns the name that was typed on this machine for a client without published designs. It is stored, because days
 * can pass between the brief and the first publishing. Empty if there is none.
 */
export function typedClientName(slug: string): string {
  return textOf(ownValue(recordOf(readStored(KEY)), slug));
}

/** Remembers a client's name. `before` is the address that the name led to until the last key press, and is removed. */
export function keepClientName(slug: string, name: string, before: string): void {
  const others = Object.entries(recordOf(readStored(KEY))).filter(
    ([known]) => ![slug, before].includes(known),
  );
  const names = [...others.slice(1 - KEPT), ...(slug ? [[slug, name]] : [])];
  writeStored(KEY, JSON.stringify(Object.fromEntries(names)));
}
