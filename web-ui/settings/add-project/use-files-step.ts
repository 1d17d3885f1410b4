import { skipToken } from "@tanstack/react-query";
import { useState } from "react";
import { isCloudEnabled } from "../../../common/cloud-enabled.js";
import { type RpcOutputs, rpc } from "../../kit/rpc.js";
import { type FilesChoice, type FilesKind, isSameFolder } from "./files-choice.js";
import { type FolderCheckState, useFolderCheck } from "./use-folder-check.js";

export interface FilesStep {
  kind: FilesKind | null;
  /** Whether the team cloud is connected. Null until that is known. */
  isCloudOn: boolean | null;
  /** The folder with the project's code. Null until the user has picked it. */
  folder: string | null;
  /** The project that already uses this folder. */
  owner: RpcOutputs["project"]["list"][number] | null;
  check: FolderCheckState;
  /** The folder that browsing starts in. Null until it is known. */
  base: string | null;
  /** The folder that a clone is created in. Defaults to `base`. */
  cloneParent: string | null;
  browsing: "existing" | "clone" | null;
  /** What the user has chosen in this step. Null while the choice is incomplete or can't be used. */
  result: FilesChoice | null;
  select(kind: FilesKind): void;
  browse(kind: "existing" | "clone"): void;
  stopBrowsing(): void;
  pick(path: string): void;
  /** Replaces the picked folder, for example with the repository that contains it. */
  chooseFolder(path: string): void;
}

export function useFilesStep(): FilesStep {
  const config = rpc.config.get.useQuery();
  const base = useBrowseBase(config.isPending ? null : (config.data?.projectBrowseStartPath ?? ""));
  const [kind, setKind] = useState<FilesKind | null>(null);
  const [folder, setFolder] = useState<string | null>(null);
  const [pickedParent, setPickedParent] = useState<string | null>(null);
  const [browsing, setBrowsing] = useState<"existing" | "clone" | null>(null);

  const projects = rpc.project.list.useQuery().data ?? [];
  const owner =
    folder === null
      ? null
      : (projects.find(({ repoPath }) => repoPath && isSameFolder(repoPath, folder)) ?? null);
  const check = useFolderCheck(owner ? null : folder);
  const cloneParent = pickedParent ?? base;

  const browse = (next: "existing" | "clone") => {
    setKind(next);
    setBrowsing(next);
  };
  return {
    kind,
    isCloudOn: config.isPending ? null : isCloudEnabled(config.data),
    folder,
    owner,
    check,
    base,
    cloneParent,
    browsing,
    result: resultOf(),
    select(next) {
      if (next === "clone" || (next === "existing" && folder === null)) return browse(next);
      setKind(next);
      setBrowsing(null);
    },
    browse,
    stopBrowsing: () => setBrowsing(null),
    pick(path) {
      if (browsing === "clone") setPickedParent(path);
      else setFolder(path);
      setBrowsing(null);
    },
    chooseFolder: setFolder,
  };

  function resultOf(): FilesChoice | null {
    if (kind === "browseOnly") return { kind };
    if (kind === "clone") return cloneParent === null ? null : { kind, parent: cloneParent };
    if (kind === null || folder === null || owner || !check.found?.exists) return null;
    return { kind, path: folder, origin: check.found.origin };
  }
}

/**
 * Returns the folder that browsing starts in: the configured one, or the home folder if none is configured or it can't
 * be opened. Null until it is known.
 */
function useBrowseBase(configured: string | null): string | null {
  const wanted = configured?.trim();
  const there = rpc.project.browse.useQuery(wanted ? { path: wanted } : skipToken);
  const isWrong = there.isError || !!there.data?.error;
  const home = rpc.project.browse.useQuery(wanted === "" || isWrong ? {} : skipToken);
  if (wanted && there.data && !isWrong) return wanted;
  return home.data?.current ?? null;
}
