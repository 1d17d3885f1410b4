import { skipToken } from "@tanstack/react-query";
import { rpc } from "../../kit/rpc.js";
import type { FolderCheck } from "./join-verdict.js";

export interface FolderCheckState {
  /** What the check has found. Null until it has ended without an error. */
  found: FolderCheck | null;
  isChecking: boolean;
  error: unknown;
  again(): void;
}

/** Returns the result of checking a folder that may become a project's. If `path` is null, checks nothing. */
export function useFolderCheck(path: string | null): FolderCheckState {
  const query = rpc.project.checkLocalRepo.useQuery(path === null ? skipToken : { path }, { retry: false });
  return {
    found: (query.isSuccess && query.data) || null,
    isChecking: path !== null && query.isPending,
    error: query.error,
    again: () => void query.refetch(),
  };
}
