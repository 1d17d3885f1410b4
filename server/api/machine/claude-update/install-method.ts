/*
 * Finds the agent's program and derives from its path which tool installed it. The path is
 * resolved through links first and then compared with the known folders of each tool, and
 * "unknown" is the answer if none fits.
 */
import { realpath } from "node:fs/promises";
import { resolveClaudeBinary } from "../../../agents/agent/agent-binary.js";

export const INSTALL_METHODS = ["brew", "npm", "installer", "unknown"] as const;
export type InstallMethod = (typeof INSTALL_METHODS)[number];

/**
 * The first match wins, so the order counts.
 */
const SIGNS: readonly [InstallMethod, RegExp][] = [
  ["brew", /\/(?:Cellar|Caskroom)\/claude-code\/|^\/opt\/homebrew\/(?:bin|Cellar)\/|^\/usr\/local\/Cellar\//],
  ["npm", /\/node_modules\/|\/npm\/claude\.cmd$/i],
  [
    "installer",
    /^\/usr\/local\/bin\/claude$|\/\.local\/bin\/claude(?:\.[eE][xX][eE])?$|\/\.local\/share\/claude\//,
  ],
];

/** Finds out from the agent's path how it was installed. */
export function detectInstallMethod(path: string): InstallMethod {
  // Lets the same patterns fit Windows: C:\Users\x\.local\bin\claude.exe is compared with forward
  // slashes and counts as "installer".
  const plainPath = path.replaceAll("\\", "/");
  return SIGNS.find(([, sign]) => sign.test(plainPath))?.[0] ?? "unknown";
}

export interface Installation {
  method: InstallMethod;
  path: string | null;
}

export async function findInstallation(): Promise<Installation> {
  const found = await resolveClaudeBinary().catch(() => null);
  if (!found) return { method: "unknown", path: null };
  // A link's own place can mislead: /opt/homebrew/bin/claude looks like "brew", but if it leads
  // into /opt/homebrew/lib/node_modules/, the method is "npm". If the link can't be resolved, the
  // path as found has to do.
  const path = await realpath(found).catch(() => found);
  return { method: detectInstallMethod(path), path };
}
