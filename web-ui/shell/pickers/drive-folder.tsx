/*
 * Loads the contents of a Drive folder by its address and hands a file that the user clicks to the
 * caller. A submit sends the trimmed address through list, and the result, narrowed by take,
 * replaces the rows on screen. A click passes the row's file to onPick. Both go through whileBusy,
 * which records in busyWith what is running, so that further work is blocked and the waiting part
 * can say so. Closing is left to the caller.
 */
import { type FormEvent, useState } from "react";
import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import { Input } from "../../kit/input.js";
import { type RpcOutputs, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";

type DriveListing = Pick<RpcOutputs["drive"]["listFolder"], "files">;
export type DriveFile = DriveListing["files"][number];

export interface DriveFolderProps {
  take: "images" | "all";
  /**
   * The rows stay disabled until this promise settles. A rejection becomes an error toast, and the
   * resolved value is ignored.
   */
  onPick: (file: DriveFile) => Promise<unknown>;
  onClose: () => void;
  /** Lists the files of the folder at this address. */
  list?: (url: string) => Promise<DriveListing>;
  className?: string;
}

const askServer = (url: string) => server.drive.listFolder.query({ url });

/**
 * Shows the files of a Google Drive folder whose address the user enters. Stays open, so that the user can pick several
 * files.
 */
export function DriveFolder({ take, onPick, onClose, list = askServer, className }: DriveFolderProps) {
  const [url, setUrl] = useState("");
  // Null until a listing has succeeded, so that neither rows nor the text about an empty folder
  // appear before that.
  const [files, setFiles] = useState<readonly DriveFile[] | null>(null);
  const [failure, setFailure] = useState<string | null>(null);
  /** The id of the file that is being loaded, or "list" while the folder is loading. */
  const [busyWith, setBusyWith] = useState<string | null>(null);

  // The catch turns a rejection into a call of onFailed, so busyWith is still cleared afterwards
  // and the rows become usable again. There is room for one name only, so callers must not start
  // new work before the earlier work ends.
  const whileBusy = async (name: string, work: () => Promise<unknown>, onFailed: (text: string) => void) => {
    setBusyWith(name);
    await work().catch((error) => onFailed(errorSentence(error)));
    setBusyWith(null);
  };
  const show = (event: FormEvent) => {
    event.preventDefault();
    // The List button stays enabled while a file is loading, so busyWith must be checked here.
    // Otherwise "list" would overwrite the file's id.
    if (busyWith || !url.trim()) return;
    setFailure(null);
    const read = async () => {
      const listing = await list(url.trim());
      // Filters once, when the listing arrives. With take "images", a folder of two documents
      // gives an empty array and thus the text about no pictures. Earlier rows stay until this
      // point, and also if the new listing fails.
      setFiles(take === "all" ? listing.files : listing.files.filter(({ kind }) => kind === "image"));
    };
    void whileBusy("list", read, setFailure);
  };
  const pick = (file: DriveFile) =>
    void whileBusy(
      file.id,
      () => onPick(file),
      (text) => showToast(text, "error"),
    );
  return (
    <section aria-label="Drive folder" className={classNames("flex flex-col gap-3", className)}>
      <form onSubmit={show} className="flex items-center gap-2">
        <Input
          value={url}
          aria-label="Drive folder address"
          placeholder="https://drive.google.com/drive/folders/…"
          onChange={(event) => setUrl(event.target.value)}
        />
        <Button type="submit" disabled={!url.trim() || busyWith === "list"}>
          {busyWith === "list" ? "Listing…" : "List"}
        </Button>
        <IconButton label="Close Drive" onClick={onClose}>
          ×
        </IconButton>
      </form>
      <Failure>{failure}</Failure>
      {files?.length === 0 && (
        <p className="text-muted">
          {take === "images" ? "No pictures in that folder." : "No pictures or documents in that folder."}
        </p>
      )}
      {files && files.length > 0 && (
        <div className="max-h-72 overflow-y-auto">
          {files.map((file) => (
            <button
              key={file.id}
              type="button"
              disabled={busyWith !== null}
              title={file.kind === "image" ? "Add this picture" : "Use this document"}
              onClick={() => pick(file)}
              className="focus-inset flex h-8 w-full items-center gap-2 rounded-control px-2 text-left transition-colors hover:bg-surface-2 disabled:opacity-50"
            >
              <Icon name={file.kind === "image" ? "image" : "file"} className="text-faint" />
              <span className="min-w-0 truncate">{busyWith === file.id ? "Fetching…" : file.name}</span>
            </button>
          ))}
        </div>
      )}
    </section>
  );
}
