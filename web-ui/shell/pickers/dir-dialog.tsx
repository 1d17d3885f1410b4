import { keepPreviousData } from "@tanstack/react-query";
import { useLayoutEffect, useRef, useState } from "react";
import { Button } from "../../kit/button.js";
import { Icon } from "../../kit/icon.js";
import { Modal } from "../../kit/modal.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { rpc } from "../../kit/rpc.js";
import { NewFolderRow } from "./new-folder-row.js";

interface DirDialogProps {
  title: string;
  /** Empty for the home folder. */
  startPath: string;
  onPick: (path: string) => void;
  onClose: () => void;
}

/** Lets the user browse the folders of the server's machine, including hidden ones. A single click opens a folder. */
export function DirDialog({ title, startPath, onPick, onClose }: DirDialogProps) {
  const [path, setPath] = useState(startPath);
  const [isNaming, setNaming] = useState(false);
  const query = rpc.project.browse.useQuery(
    { path: path || undefined, includeHidden: true },
    { placeholderData: keepPreviousData },
  );
  const { data: listing } = query;
  const failure = useReadFailure(query) ?? listing?.error;
  const top = useRef<HTMLDivElement>(null);
  const folders = useRef<HTMLDivElement>(null);
  const current = listing?.current;
  useLayoutEffect(() => {
    if (current) top.current?.scrollIntoView({ block: "end" });
  }, [current]);
  // Opening a folder removes the pressed row, and naming one removes its field. Focus the list, so that the next Tab
  // leads into it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs after both changes, because each removes the element that had the focus.
  useLayoutEffect(() => {
    if (document.activeElement === document.body) folders.current?.focus({ preventScroll: true });
  }, [current, isNaming]);
  return (
    <Modal
      open
      size="lg"
      title={title}
      onClose={onClose}
      footer={
        <>
          <Button type="button" variant="ghost" className="mr-auto" onClick={() => setNaming(true)}>
            New folder
          </Button>
          <Button type="button" variant="primary" onClick={() => onPick(current ?? startPath)}>
            Use this directory
          </Button>
        </>
      }
    >
      <div className="min-h-80">
        {listing && listing.mounts.length > 0 && (
          <div className="flex flex-wrap gap-1.5 pb-2">
            {listing.mounts.map((mount) => (
              <Button
                key={mount.path}
                type="button"
                variant="ghost"
                size="sm"
                title={mount.path}
                onClick={() => setPath(mount.path)}
              >
                {mount.name}
              </Button>
            ))}
          </div>
        )}
        <div ref={top} />
        <div className="sticky -top-4 z-1 border-b border-hairline bg-surface-1 py-2">
          <p title={current} className="font-mono text-label text-muted wrap-anywhere">
            {current ?? "…"}
          </p>
          {isNaming && <NewFolderRow parent={current} onMade={setPath} onClose={() => setNaming(false)} />}
        </div>
        <div ref={folders} tabIndex={-1} className="pt-1.5 outline-none">
          {listing && listing.parent !== listing.current && (
            <FolderRow name=".." onOpen={() => setPath(listing.parent)} />
          )}
          {listing?.entries.map((entry) => (
            <FolderRow key={entry.path} name={entry.name} onOpen={() => setPath(entry.path)} />
          ))}
          {failure && <p className="px-2 py-1.5 text-blocked wrap-anywhere">{failure}</p>}
          {listing && !failure && listing.entries.length === 0 && (
            <p className="px-2 py-1.5 text-muted">No subdirectories here.</p>
          )}
        </div>
      </div>
    </Modal>
  );
}

function FolderRow({ name, onOpen }: { name: string; onOpen: () => void }) {
  return (
    <button
      type="button"
      onClick={onOpen}
      className="focus-inset flex h-8 w-full items-center gap-2 rounded-control px-2 text-left transition-colors hover:bg-surface-2 [content-visibility:auto] [contain-intrinsic-height:2rem]"
    >
      <Icon name="folder" className="text-faint" />
      <span className="min-w-0 truncate">{`${name}/`}</span>
    </button>
  );
}
