import type { ChipServices } from "../agents/context.js";
import { removeChipRunFiles } from "./chip-files.js";

/** What the life of a session needs of capabilities. */
export function createChipServices(): ChipServices {
  return { removeChipRunFiles };
}
