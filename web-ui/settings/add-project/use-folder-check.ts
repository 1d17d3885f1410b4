import { skipToken } from "@tanstack/react-query";
import { rpc } from "../../kit/rpc.js";
import type { FolderCheck } from "./join-verdict.js";

export interface FolderCheckState {
  /** Null until the folder was looked at without a failure. */
  found: FolderCheck | null;
  isChecking: boolean;
  error: unknown;
  again(): void;
}

/** Looks at a folder that may become a project's; at none for null. */
export function useFolderCheck(path: string | null): FolderCheckState {
  const query = rpc.project.checkLocalRepo.useQuery(path === null ? skipToken : { path }, { retry: false });
  return {
    found: (query.isSuccess && query.data) || null,
    isChecking: path !== null && query.isPending,
    error: query.error,
    again: () => void query.refetch(),
  };
}
