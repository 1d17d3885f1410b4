import { errorMessage } from "../lib/log.js";
import { type RpcCause, RpcError, type RpcErrorCode } from "../lib/rpc-error.js";

/** Thrown if an agent is working on the file or, without a path, in the folder. */
export class FocusLockedError extends Error {
  override name = "FocusLockedError";

  constructor(path?: string) {
    super(`Claude is working${path ? ` on ${path}` : ""}; try again when it finishes`);
  }
}

/** Thrown for a path that can't be used, for example because it leads out of the working folder. */
export class WorkspacePathError extends Error {
  override name = "WorkspacePathError";

  constructor(
    /** "no-root": the working folder itself doesn't exist. */
    readonly reason: "no-root" | "invalid" | "outside" | "git-internal",
    message: string,
  ) {
    super(message);
  }
}

/** Thrown if the file has changed since the page read it. */
export class FileConflictError extends Error {
  override name = "FileConflictError";

  /** `currentHash` is null if the file no longer exists. */
  constructor(readonly currentHash: string | null) {
    super(currentHash === null ? "The file was deleted on disk" : "The file changed on disk");
  }
}

export class FileOpError extends Error {
  override name = "FileOpError";

  constructor(
    readonly code: "NOT_FOUND" | "EXISTS" | "IS_DIRECTORY" | "NOT_A_DIRECTORY" | "NOT_EDITABLE",
    message: string,
  ) {
    super(message);
  }
}

/** Thrown if the staged version has changed since the page read it. */
export class IndexConflictError extends Error {
  override name = "IndexConflictError";

  constructor(readonly currentId: string | null) {
    super("The staged version of this file changed; reload the diff and try again");
  }
}

export class GitInputError extends Error {
  override name = "GitInputError";
}

export class SearchQueryError extends Error {
  override name = "SearchQueryError";
}

interface RpcDetails {
  code: RpcErrorCode;
  cause?: RpcCause;
}

/** Maps errors of Focus to responses. The first match counts. */
const RPC_DETAILS: ((error: unknown) => RpcDetails | false)[] = [
  (error) =>
    error instanceof IndexConflictError && {
      code: "CONFLICT",
      cause: { type: "INDEX_CONFLICT", currentId: error.currentId },
    },
  (error) => error instanceof GitInputError && { code: "BAD_REQUEST" },
  (error) => error instanceof FocusLockedError && { code: "CONFLICT", cause: { type: "FOCUS_LOCKED" } },
  (error) =>
    error instanceof WorkspacePathError && {
      code: error.reason === "no-root" ? "NOT_FOUND" : "BAD_REQUEST",
    },
  (error) =>
    error instanceof FileConflictError && {
      code: "CONFLICT",
      cause: { type: "FILE_CONFLICT", currentHash: error.currentHash },
    },
  (error) => error instanceof FileOpError && { code: FILE_OP_CODES[error.code] ?? "BAD_REQUEST" },
  (error) => error instanceof SearchQueryError && { code: "BAD_REQUEST" },
];

const FILE_OP_CODES: Partial<Record<FileOpError["code"], RpcErrorCode>> = {
  NOT_FOUND: "NOT_FOUND",
  EXISTS: "CONFLICT",
};

/**
 * Converts an error for the response. An `RpcError` stays as it is, for example the one that asks the user to allow the
 * folder.
 */
export function toFocusRpcError(error: unknown): RpcError {
  if (error instanceof RpcError) return error;
  const message = error instanceof Error ? errorMessage(error) : "File operation failed";
  for (const answerTo of RPC_DETAILS) {
    const answer = answerTo(error);
    if (answer) return new RpcError(answer.code, message, answer.cause);
  }
  return new RpcError("INTERNAL_SERVER_ERROR", message);
}
