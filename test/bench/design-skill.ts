import { resolve } from "node:path";

/** Skills that ship with the app, for PLENARA_HARNESS_DIR: a small design skill, with the scripts of its detector. */
export const SHIPPED_SKILLS = resolve(import.meta.dirname, "../stand-ins/skills");
