import { RpcError } from "../../lib/rpc-error.js";
import { displayText } from "./display-text.js";
import type { FolderTrustStatus, TrustScope } from "./types.js";

type Refused = Pick<FolderTrustStatus, "root" | "displayName" | "silence">;

const PURPOSES: Record<TrustScope, string> = {
  git: "running this git command",
  all: "starting Claude",
  cursor: "starting Cursor",
};

/**
 * Thrown instead of running git or the agent in a folder whose own settings would run programs. Every catch must pass
 * this error on unchanged, because its cause makes the page offer to allow the folder.
 */
export class FolderNotTrustedError extends RpcError {
  override name = "FolderNotTrustedError";
  readonly folder: string;
  readonly displayName: string;

  constructor({ root, displayName, silence }: Refused, scope: TrustScope) {
    const name = displayText(displayName);
    super(
      "PRECONDITION_FAILED",
      silence
        ? `${silence}, so nothing is known about ${name}.`
        : `${name}'s settings run programs. Allow the folder before ${PURPOSES[scope]} in it.`,
      silence ? undefined : { type: "FOLDER_NOT_TRUSTED", folder: root, displayName },
    );
    this.folder = root;
    this.displayName = displayName;
  }
}

/** Thrown if the folder's settings have changed since the user saw them. */
export class StaleFingerprintError extends Error {
  override name = "StaleFingerprintError";

  constructor() {
    super("The folder's settings changed while the prompt was open. Review the new list.");
  }
}
