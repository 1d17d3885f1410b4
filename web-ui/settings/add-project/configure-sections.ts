/*
 * Picks the setting groups to show for a newly added project, by filtering a fixed table with two
 * flags of that project.
 */
import type { ProjectGroupKey } from "../project/groups.js";
import type { RegisteredProject } from "./use-brain-step.js";

interface Entry {
  key: ProjectGroupKey;
  heading: string;
  /**
   * An entry without this applies to every project. "code" rules out browse-only projects, and
   * "cloud" requires a synced one.
   */
  needs?: "code" | "cloud";
}

const sections: readonly { title: string; entries: readonly Entry[] }[] = [
  {
    title: "Access",
    entries: [
      { key: "reviewPassword", heading: "Review password", needs: "cloud" },
      { key: "ssh", heading: "SSH access (local only)", needs: "code" },
      { key: "doppler", heading: "Doppler env (local-only token)", needs: "code" },
    ],
  },
  {
    title: "Testing",
    entries: [
      { key: "testAccounts", heading: "Test accounts (local only)", needs: "code" },
      { key: "e2eDefaults", heading: "E2E test defaults", needs: "code" },
      { key: "devtoolsUrl", heading: "Chrome DevTools URL", needs: "code" },
    ],
  },
  { title: "Team", entries: [{ key: "clientDomains", heading: "Client email domains" }] },
];

/** Returns the settings that apply to this kind of project, grouped into sections. */
export function configureSections({
  browseOnly,
  cloudSynced,
}: Pick<RegisteredProject, "browseOnly" | "cloudSynced">) {
  // A synced browse-only project keeps just "Review password" and "Client email domains", so
  // Testing ends up empty and is dropped below. A project with code that isn't synced loses only
  // "Review password".
  const isShown = ({ needs }: Entry) => (needs === "cloud" ? cloudSynced : needs !== "code" || !browseOnly);
  return sections
    .map(({ title, entries }) => ({ title, entries: entries.filter(isShown) }))
    .filter(({ entries }) => entries.length > 0);
}
