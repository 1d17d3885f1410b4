import { resolve } from "node:path";

/**
 * The value for `PLENARA_HARNESS_DIR`: a folder with skills that ship with the app. Contains a small design skill with
 * the scripts that check a design.
 */
export const SHIPPED_SKILLS = resolve(import.meta.dirname, "../stand-ins/skills");
