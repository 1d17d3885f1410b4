import { keepPreviousData } from "@tanstack/react-query";
import { useState } from "react";
import { promptDialog } from "../dialog-queue.js";
import { readFailureText } from "../read-failure.js";
import { type RpcOutputs, rpc, server } from "../rpc.js";

export interface FolderBrowserState {
  /** The last one that came: it stays while the next is read. */
  listing: RpcOutputs["project"]["browse"] | undefined;
  /** The listed folder; null while there is none, or when it can't be read. */
  current: string | null;
  /** Somebody has gone into another folder than the one where the list began. */
  hasMoved: boolean;
  /** The chosen folder of the list, if any. */
  selected: string | null;
  /** Why there is no list, or not the one that was asked for. */
  problem: string | null;
  /** Lists another folder. */
  open(path: string): void;
  select(path: string): void;
  /** Asks for a name and makes the folder in the listed one. */
  createFolder(): Promise<void>;
}

/** Looks through the folders of this machine, from the given one or from the home folder. */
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
