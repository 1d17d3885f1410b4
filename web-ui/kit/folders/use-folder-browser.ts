import { keepPreviousData } from "@tanstack/react-query";
import { useState } from "react";
import { promptDialog } from "../dialog-queue.js";
import { readFailureText } from "../read-failure.js";
import { type RpcOutputs, rpc, server } from "../rpc.js";

export interface FolderBrowserState {
  /** The last listing that was read. It stays while the next one is loading. */
  listing: RpcOutputs["project"]["browse"] | undefined;
  /** The listed folder. Null if there is none or it can't be read. */
  current: string | null;
  /** Whether the user has opened another folder since the start. */
  hasMoved: boolean;
  /** The folder that is selected in the list. Null if there is none. */
  selected: string | null;
  /** The reason why the requested folder can't be listed. Null if there is no problem. */
  problem: string | null;
  /** Lists another folder. */
  open(path: string): void;
  select(path: string): void;
  /** Asks for a name and creates a folder in the listed one. */
  createFolder(): Promise<void>;
}

/**
 * Returns the state of a folder browser for this machine. It starts at `startPath`, which defaults to the home folder.
 */
export function useFolderBrowser(startPath?: string): FolderBrowserState {
  const cache = rpc.useUtils();
  const [path, setPath] = useState(startPath?.trim() || undefined);
  const [hasMoved, setMoved] = useState(false);
  const [selected, select] = useState<string | null>(null);
  const { data: listing, error } = rpc.project.browse.useQuery(
    { path },
    { placeholderData: keepPreviousData },
  );
  const current = listing && !listing.error ? listing.current : null;
  return {
    listing,
    current,
    hasMoved,
    selected,
    problem: error ? readFailureText(error) : (listing?.error ?? null),
    open(next) {
      select(null);
      setPath(next);
      setMoved(true);
    },
    select,
    async createFolder() {
      if (!listing) return;
      await promptDialog("New folder name", {
        title: "New folder",
        confirmLabel: "Create",
        async tryAnswer(name) {
          const folder = await server.project.createDir.mutate({ parent: listing.current, name });
          await cache.project.browse.invalidate();
          select(folder.path);
        },
      });
    },
  };
}
