/*
 * Gives TypeScript callers the types of two functions from the plain JavaScript module
 * package-parts.mjs.
 */
import type { KeyObject } from "node:crypto";

export function writePackage(
  folder: string,
  build: { version: string; feed?: { url: string; publicKey: string } | null },
): Promise<void>;

export function writeFeed(folder: string, release: { version: string; key: KeyObject }): boolean;
