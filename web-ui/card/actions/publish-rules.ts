const UNKNOWN_ROUTE = ["no procedure", "not found on path", "publishpreview"];

/** Whether the server doesn't seem to know the procedure, because it is older than the page. */
export function isUnknownRoute(error: unknown): boolean {
  const { message, data } = Object(error);
  const text = String(message ?? "").toLowerCase();
  return UNKNOWN_ROUTE.some((part) => text.includes(part)) || Object(data).code === "NOT_FOUND";
}
