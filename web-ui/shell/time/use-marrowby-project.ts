/*
 * Chooses the project for a card's time from several sources. The user's pick wins, then the
 * project in the ticket's key, then the one linked to the board, then the one found through the
 * git remote. The remote is only asked about if there is no ticket and the link query has ended
 * without a project.
 */
import { useState } from "react";
import { projectKeyOf } from "../../../common/tickets.js";
import { rpc } from "../../kit/rpc.js";
import type { PinnedProject } from "../marrowby-project-picker.js";
import { type MarrowbyProject, recentMarrowbyProjects } from "../marrowby-projects.js";

const FRESH_MS = 60_000;

/**
 * Returns the Marrowby project that a card's time probably belongs to, unless the user picks another one, and the
 * projects to offer first.
 */
export function useMarrowbyProject(slug: string, ticketKey: string | null) {
  const [picked, pick] = useState<MarrowbyProject | null>(null);
  const [recent] = useState(() => recentMarrowbyProjects(slug));
  const link = rpc.marrowby.projectLink.useQuery({ slug }, { staleTime: FRESH_MS });
  const { enabled, projectKey, projectName } = link.data ?? {};
  const ofBoard = enabled && projectKey ? { key: projectKey, name: projectName ?? "" } : null;
  const isAsked = ticketKey === null && !link.isPending && !ofBoard;
  const remote = rpc.marrowby.projectsForRepo.useQuery({ slug }, { staleTime: FRESH_MS, enabled: isAsked });
  const found = remote.data?.projects ?? [];
  // If the remote leads to several projects, none is preselected, but all of them are still
  // offered as pinned.
  const likely = ofBoard?.key ?? (found.length === 1 ? found[0]?.key : undefined) ?? null;
  const key = picked?.key ?? (ticketKey ? projectKeyOf(ticketKey) : likely);
  // The order matters for known, which takes the first entry that has the right key and a name. A
  // linked project without a name is passed over there, so a recent one with the same key can
  // supply it.
  const pinned: PinnedProject[] = [
    ...(ofBoard ? [{ ...ofBoard, note: "This board" }] : []),
    ...recent.map((project) => ({ ...project, note: "Used on this board" })),
    ...found.map((project) => ({ ...project, note: "From the git remote" })),
  ];
  return {
    key,
    pinned,
    pick,
    /** The project with its name. Null if the name isn't known. */
    known: [picked, ...pinned].find((project) => project?.key === key && project.name) ?? null,
    missing: key || !remote.data || found.length > 0 ? null : missingText(remote.data.remote),
    queries: [link, remote],
  };
}

function missingText(remote: string | null): string {
  return remote === null
    ? "This project folder has no git origin remote, so Marrowby cannot find its project. Pick the project above, or Skip."
    : "This repository is not linked to a Marrowby project. Pick the project above, or link it on the project's General settings in Marrowby.";
}
