import { errorMessage } from "../../lib/log.js";

/** Marrowby refused a request. Status 0 means that it didn't answer. */
export class MarrowbyError extends Error {
  override name = "MarrowbyError";

  constructor(
    message: string,
    readonly status: number,
    /** Marrowby's messages about single fields, by the field's name. */
    readonly errors: Readonly<Record<string, unknown>> = {},
    /** Whether Marrowby may have carried out the request. */
    readonly mayHaveArrived = false,
  ) {
    super(message);
  }
}

/** Explains why there is no new ticket, and what to do before the next attempt. */
export function newTicketFailure(error: unknown): string {
  const reason = errorMessage(error) || "Marrowby could not create the ticket.";
  const isLost = error instanceof MarrowbyError && error.mayHaveArrived;
  return isLost
    ? `${reason} The ticket may be there all the same: look in Marrowby before you try again.`
    : reason;
}

/** A failure for the ticket dialogs, which react to its kind. */
export interface TicketFailure {
  ok: false;
  kind:
    | "overlap"
    | "unreachable"
    | "unauthorized"
    | "forbidden"
    | "not_found"
    | "conflict"
    | "invalid"
    | "failed";
  message: string;
  /** Set if no response came, because Marrowby may have saved the time entry all the same. */
  mayBeLogged?: true;
  overlaps?: unknown[];
  fieldErrors?: Readonly<Record<string, unknown>>;
}

const KINDS: Readonly<Record<number, TicketFailure["kind"]>> = {
  0: "unreachable",
  401: "unauthorized",
  403: "forbidden",
  404: "not_found",
  409: "conflict",
  422: "invalid",
};

export const TOKEN_REFUSED =
  "Marrowby did not accept the token. Reconnect Marrowby in Settings → Connections → Integrations.";

export function classifyMarrowbyError(error: unknown): TicketFailure {
  const message = errorMessage(error);
  if (!(error instanceof MarrowbyError)) return { ok: false, kind: "failed", message };
  const { status, errors } = error;
  const { overlaps } = errors;
  if (status === 409 && Array.isArray(overlaps)) return { ok: false, kind: "overlap", message, overlaps };
  const kind = KINDS[status] ?? "failed";
  if (kind === "unauthorized") return { ok: false, kind, message: TOKEN_REFUSED };
  return { ok: false, kind, message, ...(kind === "invalid" && { fieldErrors: errors }) };
}

/** Returns the first message about a field, if possible about the field `first`. Null if there is none. */
export function firstFieldError(errors: Readonly<Record<string, unknown>>, first?: string): string | null {
  const lists =
    first && Object.hasOwn(errors, first) ? [errors[first], ...Object.values(errors)] : Object.values(errors);
  for (const list of lists) {
    const sentence: unknown = Array.isArray(list) ? list[0] : undefined;
    if (typeof sentence === "string") return sentence;
  }
  return null;
}
