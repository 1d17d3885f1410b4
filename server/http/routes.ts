/*
 * Maps a request's method and raw target to the function that answers it. `loadRoute` goes through
 * `ROUTES` from the top, takes the first entry whose method and path both fit and lets that entry
 * load its handler. The handlers for health, tRPC and the page are imported together with this
 * table, while the others come through dynamic imports, whose modules the runtime keeps for later
 * requests.
 */
import type { Answer } from "./exchange.js";
import { callProcedure } from "./routes/call-procedure.js";
import { answerHealth } from "./routes/health.js";
import { answerWithPage } from "./routes/web-ui.js";

interface Route {
  /** Defaults to every method. */
  method?: "GET" | "POST";
  /** The start of the request's target. */
  path: string;
  /** Whether the target must be exactly `path`, without a query. */
  exact?: true;
  /** Loads the route's module on its first request. */
  load(): Promise<Answer>;
}

/** The first route that matches a request answers it. Requests without a match get the page. */
const ROUTES: readonly Route[] = [
  { method: "GET", path: "/api/health", exact: true, load: async () => answerHealth },
  {
    method: "POST",
    path: "/api/create-task",
    exact: true,
    load: async () => (await import("./routes/create-task.js")).createTask,
  },
  {
    method: "GET",
    path: "/api/tasks",
    // Matches by its start, because the project arrives in the query, as in
    // `/api/tasks?project=x`.
    load: async () => (await import("./routes/list-tasks.js")).listTasks,
  },
  {
    method: "POST",
    path: "/api/upload-design",
    load: async () => (await import("./routes/upload-design.js")).uploadDesign,
  },
  {
    method: "POST",
    path: "/api/upload-image",
    load: async () => (await import("./routes/upload-image.js")).uploadImage,
  },
  {
    method: "GET",
    path: "/api/focus-image",
    load: async () => (await import("./routes/focus-image.js")).answerFocusImage,
  },
  {
    method: "GET",
    path: "/api/focus-asset",
    load: async () => (await import("./routes/focus-asset.js")).answerFocusAsset,
  },
  {
    method: "GET",
    path: "/api/card-asset",
    load: async () => (await import("./routes/card-asset.js")).answerCardAsset,
  },
  {
    method: "GET",
    path: "/api/review-file?",
    // The `?` is part of the path, so a target without a query doesn't match here and gets the
    // page.
    load: async () => (await import("./routes/review-file.js")).answerReviewFile,
  },
  {
    method: "GET",
    path: "/api/email-inline-image",
    load: async () => (await import("./routes/mail-picture.js")).answerMailPicture,
  },
  {
    method: "GET",
    path: "/oauth/google/callback",
    load: async () => (await import("./routes/google-callback.js")).answerGoogleCallback,
  },
  {
    method: "GET",
    path: "/dna-preview/",
    load: async () => (await import("./routes/design-preview.js")).answerDesignPreview,
  },
  { path: "/trpc/", load: async () => callProcedure },
  { path: "/trpc", exact: true, load: async () => callProcedure },
];

/**
 * Expects the target with its query still attached, so `/api/health?x=1` differs from the exact
 * path and gets the page. For a route without a method, the request's method is compared with
 * itself and fits.
 */
export async function loadRoute(method: string | undefined, target: string): Promise<Answer> {
  const route = ROUTES.find(
    (each) =>
      (each.method ?? method) === method &&
      (each.exact ? target === each.path : target.startsWith(each.path)),
  );
  return route ? route.load() : answerWithPage;
}
