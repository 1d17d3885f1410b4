const UNKNOWN_ROUTE = ["no procedure", "not found on path", "publishpreview"];

/** Whether an error means that the server doesn't know the procedure, because the server is older than the page. */
export function isUnknownRoute(error: unknown): boolean {
  const { message, data } = Object(error);
  const text = String(message ?? "").toLowerCase();
  return UNKNOWN_ROUTE.some((part) => text.includes(part)) || Object(data).code === "NOT_FOUND";
}
