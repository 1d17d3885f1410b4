/*
 * Decides whether a team project can be joined with the files that the user chose, and returns
 * either the input for the join call or a refusal with a message to show. It reads nothing from
 * disk itself. The caller has the path from `cloneTarget` checked and passes the result back as
 * `target`, and `joinVerdict` wraps what `folderToJoin` finds. The checks run in a fixed order, so
 * the first obstacle determines the reason.
 */
import { slugRefusal } from "../../../common/team-project.js";
import type { RpcInputs, RpcOutputs } from "../../kit/rpc.js";
import { type FilesChoice, isSameFolder, withoutEndSlashes } from "./files-choice.js";
import { isDesignProject, namesSameRepository, remoteUrlOf, type TeamProject } from "./team-projects.js";

export type LocalStatus = RpcOutputs["project"]["localStatus"];
export type FolderCheck = RpcOutputs["project"]["checkLocalRepo"];

export type JoinVerdict =
  | { ok: true; input: RpcInputs["project"]["joinProject"]; reconnectsBrowseOnly: boolean }
  | {
      ok: false;
      reason: "badName" | "elsewhere" | "mismatch" | "targetUnchecked" | "targetOccupied" | "noRemote";
      message: string;
    };

type Refusal = Extract<JoinVerdict, { ok: false }>;

interface JoinRequest {
  project: TeamProject;
  files: FilesChoice;
  local: LocalStatus;
  /**
   * What exists in the folder that the project would be cloned into. Null until it is known, or if nothing would be
   * cloned.
   */
  target: FolderCheck | null;
}

/** Returns the folder that the project would be cloned into. Null if it can't be cloned or doesn't need to be. */
export function cloneTarget(project: TeamProject, files: FilesChoice | null): string | null {
  if (files?.kind !== "clone" || isDesignProject(project) || !remoteUrlOf(project)) return null;
  // The slug becomes the last part of the path, so a refused slug such as `../up` must give no
  // path at all. With the parent `/code/` and the slug `shop`, the result is `/code/shop`.
  return slugRefusal(project) ? null : `${withoutEndSlashes(files.parent)}/${project.slug}`;
}

/** Returns whether a team project can be joined with the files that the user has chosen, and how. */
export function joinVerdict(request: JoinRequest): JoinVerdict {
  const { project, files, local } = request;
  const way = folderToJoin(request);
  // Only a refusal has a `reason`. After this line, `way` is the path and the clone flag, which
  // are spread into the input.
  if ("reason" in way) return way;
  return {
    ok: true,
    input: { slug: project.slug, ...way },
    reconnectsBrowseOnly: local.registered && local.browseOnly && files.kind !== "browseOnly",
  };
}

function folderToJoin({
  project,
  files,
  local,
  target,
}: JoinRequest): Refusal | { localPath: string; clone: boolean } {
  // Comes first because the slug is used below as a folder path, and is sent even for browse-only
  // joins.
  const badName = slugRefusal(project);
  if (badName) return refuse("badName", badName);

  const into = cloneTarget(project, files);
  const folder = files.kind === "existing" ? files.path : into;
  // A project that already has a folder here passes only with that same folder. A browse-only
  // registration skips this check, so it can still be connected to one.
  if (local.registered && !local.browseOnly) {
    const isThere = isDesignProject(project) || (folder !== null && isSameFolder(folder, local.repoPath));
    if (files.kind === "browseOnly" || !isThere) {
      return refuse("elsewhere", `This project is already on this machine at ${local.repoPath}.`);
    }
  }
  if (files.kind === "browseOnly") return { localPath: "", clone: false };
  if (isDesignProject(project)) return { localPath: project.slug, clone: false };

  const url = remoteUrlOf(project);
  if (files.kind === "existing") {
    // Without a remote address there is nothing to compare the origin with, so any folder is
    // accepted.
    if (!url || namesSameRepository(files.origin, url)) return { localPath: files.path, clone: false };
    return refuse(
      "mismatch",
      files.origin
        ? `This folder is a clone of ${files.origin}, not ${url}.`
        : `This folder has no git origin, so it is not a clone of ${url}.`,
    );
  }
  // Bad slugs and design projects have returned by now, so for a clone `into` is null only if
  // `url` is.
  if (!url || !into) {
    return refuse(
      "noRemote",
      `${project.name} has no repository URL on Voxbury, so the app cannot clone it. Ask a teammate who has the project to set the URL in Project settings > Sync. Or go back to step 1 and choose a folder you already have, or browse only.`,
    );
  }
  // Null also covers a check that is still running or has failed. Nothing may be cloned until the
  // folder's state is known.
  if (!target) {
    return refuse(
      "targetUnchecked",
      `Could not check ${into}. Go back to step 1 to choose another location, or check again.`,
    );
  }
  if (!target.exists) return { localPath: into, clone: true };
  // An existing clone of the same repository is used as it is. A folder without an origin never
  // matches, so it counts as occupied.
  if (namesSameRepository(target.origin, url)) return { localPath: into, clone: false };
  return refuse(
    "targetOccupied",
    `A different folder already exists at ${into}. Go back to step 1 to choose another location.`,
  );
}

function refuse(reason: Refusal["reason"], message: string): Refusal {
  return { ok: false, reason, message };
}
