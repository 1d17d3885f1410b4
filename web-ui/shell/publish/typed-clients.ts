import { ownValue, textOf } from "../../../common/json.js";
import { readStored, recordOf, writeStored } from "../stored.js";

const KEY = "voxbury:typedClients";
const KEPT = 50;

/** How somebody has written a client here for whom nothing is published yet: between the brief and that lie days. */
export function typedClientName(slug: string): string {
  return textOf(ownValue(recordOf(readStored(KEY)), slug));
}

/** `before` is the address that followed from the name until this letter was typed. */
export function keepClientName(slug: string, name: string, before: string): void {
  const others = Object.entries(recordOf(readStored(KEY))).filter(
    ([known]) => ![slug, before].includes(known),
  );
  const names = [...others.slice(1 - KEPT), ...(slug ? [[slug, name]] : [])];
  writeStored(KEY, JSON.stringify(Object.fromEntries(names)));
}
