/*
 * Runs a small HTTP service that takes image jobs, answers questions about their status and serves
 * the finished picture. A job moves from creation through a countdown of status requests to an
 * error or an image address. The handlers read one shared `state` object, which a test can change
 * while the service runs. The routes are built for a base path, so the service's own address and a
 * team cloud work on the same jobs.
 */
import type { CloudReply, CloudRequest } from "./cloud-http.js";
import { openService, type Service, type ServiceRoute } from "./service.js";
import type { TeamCloud } from "./team-cloud.js";

export interface FennickJob {
  cartridgeId: string;
  args: unknown;
  /** Ends after this many more requests for its status. */
  looksLeft: number;
  error?: string;
}

/** The design studio's service. Its only cartridge makes images. */
export interface FennickService extends Service {
  /** The value for `studioToken`. `url` is the value for `studioBaseUrl`. */
  token: string;
  jobs: Map<string, FennickJob>;
  /** How the next jobs will run. */
  next: Pick<FennickJob, "looksLeft" | "error">;
  /** How often an image's address redirects before it returns the image. */
  redirects: number;
  picture: Buffer;
  /** Also makes the service available through a team cloud, under `/api/studio`. */
  serveThrough(cloud: TeamCloud): void;
}

export async function openFennick(): Promise<FennickService> {
  const token = "fennick-token";
  const state: Omit<FennickService, keyof Service | "serveThrough" | "token"> = {
    jobs: new Map(),
    next: { looksLeft: 0 },
    redirects: 0,
    picture: Buffer.from("\x89PNG picture", "latin1"),
  };
  const api = (base: `/${string}`): ServiceRoute[] => [
    [`GET ${base}/manifest`, () => ({ json: { cartridges: [IMAGE] } })],
    [
      `POST ${base}/jobs`,
      ({ body }) => {
        // The first job is `job 1`. The space means that a client must escape the id in the status
        // path.
        const jobId = `job ${state.jobs.size + 1}`;
        const { cartridgeId, args } = Object(body);
        // Spreading copies `next` into the job, so the countdown in `check` leaves `next`
        // unchanged, and a later change to `next` doesn't affect this job.
        state.jobs.set(jobId, { cartridgeId, args, ...state.next });
        return { json: { jobId } };
      },
    ],
    [`GET ${base}/jobs/*`, (_, jobId = "") => check(jobId)],
    [`POST ${base}/derive-prompt`, ({ body }) => ({ json: { prompt: `A picture of ${Object(body).blog}` } })],
  ];
  const check = (jobId: string): CloudReply => {
    const job = state.jobs.get(jobId);
    if (!job) return { status: 404, json: { error: "unknown job" } };
    // With `looksLeft: 2`, two requests get "running" and the third gets the result. An error is
    // held back in the same way.
    if (job.looksLeft > 0) {
      job.looksLeft -= 1;
      return { json: { status: "running" } };
    }
    if (job.error !== undefined) return { json: { status: "error", error: job.error } };
    // `service` is assigned further down, which works because this runs when a request arrives.
    // The address points to the service itself, even if the question came through a team cloud.
    return { json: { status: "done", assetUrl: `${service.url}/assets/${state.redirects}` } };
  };
  const asset = (_: CloudRequest, hops = "0"): CloudReply => {
    // With two redirects, `/assets/2` leads to `./1`, then to `./0`, which returns the image.
    if (Number(hops) > 0) return { status: 302, headers: { location: `./${Number(hops) - 1}` } };
    return { bytes: state.picture, headers: { "content-type": "image/png" } };
  };
  const service = await openService([...api("/api"), ["GET /assets/*", asset]], ({ path, token: given }) =>
    path.startsWith("/api/") && given !== token ? { status: 401, json: { error: "unknown token" } } : null,
  );
  // Must extend `state` itself and not a copy, because the handlers read the fields that a test
  // sets on the returned object.
  return Object.assign(state, service, {
    token,
    serveThrough(cloud: TeamCloud) {
      cloud.orgConnections = {
        upstream: "live",
        connections: { ...Object(cloud.orgConnections.connections), fennick: FENNICK_CONNECTION },
      };
      for (const [route, handler] of api("/api/studio")) cloud.handle(route, handler);
    },
  });
}

const FENNICK_CONNECTION = { configured: true, config: {}, secrets: {} };
const IMAGE = {
  id: "image",
  label: "Image",
  inputs: [
    { name: "prompt", kind: "text", required: true, placeholder: "What it shows" },
    { name: "reference", kind: "asset" },
  ],
  cost: { usd: 0.04 },
  outExt: "png",
};
