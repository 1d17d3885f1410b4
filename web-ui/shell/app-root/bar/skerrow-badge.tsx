/*
 * Asks whether the project has an installation and, if so, renders a small dot whose tooltip
 * explains what to do. Renders nothing while there is no answer yet.
 */
import { skipToken } from "@tanstack/react-query";
import { rpc } from "../../../kit/rpc.js";

const NAME = "This project still has Skerrow installed";

/**
 * Joined with blank lines, so that the tooltip shows separate paragraphs.
 */
const EXPLANATION = [
  `${NAME}.`,
  "Plenara no longer creates .skerrow, but this project has one from an earlier version. Its protocol loads into every session here, and its files block git worktree removal.",
  "Migrating moves this project's knowledge into Voxbury's shared memory first, then removes the .skerrow files. Nothing is discarded, and everything changed is backed up.",
  "You find it in the project's settings, under Sync.",
].join("\n\n");

/** Marks a project that still has files of Skerrow, the memory tool of earlier versions. */
export function SkerrowBadge({ slug }: { slug?: string | null }) {
  // Without a slug, `skipToken` prevents the request, so `data` stays undefined and no dot
  // appears.
  const { data } = rpc.project.skerrowStatus.useQuery(slug ? { slug } : skipToken, {
    retry: false,
    refetchOnWindowFocus: false,
  });
  if (!data?.installed) return null;
  return <span role="img" aria-label={NAME} title={EXPLANATION} className="size-1.5 rounded-pill bg-warn" />;
}
