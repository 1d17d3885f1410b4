/*
 * Does no import, and only reports which command replaces it.
 */
import { fail } from "../output.js";

export async function explainBrandImport(): Promise<void> {
  fail("Brand import moved to Quellan: php artisan brand:import <organization> --yaml=<file>");
}
