/** The details that a procedure sends with a refusal besides the message, so that the page can react to them. */
interface RefusalCause {
  type?: unknown;
  [detail: string]: unknown;
}

/** Returns the cause of a refusal. Null if it has none, or one of another type. */
export function refusalCause(error: unknown, type: string): RefusalCause | null {
  const cause = property(property(error, "data"), "cause");
  if (typeof cause !== "object" || cause === null || property(cause, "type") !== type) return null;
  return { ...cause };
}

export function property(value: unknown, name: string): unknown {
  return typeof value === "object" && value !== null ? Reflect.get(value, name) : undefined;
}
