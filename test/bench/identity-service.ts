/*
 * Imitates the service where a user signs in and a device gets its credential for the team cloud.
 * The steps build on each other: authorizing stores a challenge and redirects with a code, the
 * exchange checks the verifier against that challenge and returns an access token, and
 * provisioning takes that token and registers a new credential in `cloud.tokens`. Tests change
 * `consent`, `refuseWith` and `organizations` on the returned object, and the handlers read them
 * on each request.
 */
import { createHash } from "node:crypto";
import {
  type CloudReply,
  type CloudRequest,
  listenOnLoopback,
  matchRoute,
  type Route,
} from "./cloud-http.js";
import { ticketTokenRoutes } from "./marrowby.js";
import { fileSandbox } from "./sandbox.js";
import type { TeamCloud } from "./team-cloud.js";

/** The identity service on the loopback address, with the ticket service's routes for tokens. */
export interface IdentityService {
  url: string;
  requests: CloudRequest[];
  requestsTo(route: Route): CloudRequest[];
  organizations: { uuid: string; name: string }[];
  /** The code of a 409 response, if the service refuses to issue credentials. Null if it issues them. */
  refuseWith: string | null;
  /** Whether the user agrees in the browser. */
  consent: "given" | "denied";
  close(): Promise<void>;
}

const ACCESS_TOKEN = "access-token";

/**
 * Starts the service. The credentials that it issues are tokens of this team cloud. A new one for a device revokes the
 * previous one.
 */
export async function openIdentityService(cloud: TeamCloud): Promise<IdentityService> {
  const challenges = new Map<string, string>();
  const issued = new Map<string, string>();
  const requests: CloudRequest[] = [];

  // The first matching route answers. The handlers use `service`, which is assigned further down,
  // so they must not run before the server has started.
  const routes: [Route, (request: CloudRequest) => CloudReply | Promise<CloudReply>][] = [
    ["GET /oauth/authorize", authorize],
    ["POST /oauth/token", exchange],
    ["POST /api/provisioned-credentials", provision],
    ["GET /api/organizations", () => ({ json: { organizations: service.organizations } })],
    ...ticketTokenRoutes,
  ];

  function authorize({ query }: CloudRequest): CloudReply {
    const back = new URL(query.redirect_uri ?? "");
    back.searchParams.set("state", query.state ?? "");
    if (service.consent === "denied") {
      back.searchParams.set("error", "access_denied");
      back.searchParams.set("error_description", "You said no.");
    } else {
      // The code is the same each time, so a later sign-in replaces the challenge of an earlier
      // one.
      challenges.set("code-1", query.code_challenge ?? "");
      back.searchParams.set("code", "code-1");
    }
    return { status: 302, headers: { location: back.href } };
  }

  function exchange({ body }: CloudRequest): CloudReply {
    const form = new URLSearchParams(String(body));
    const proof = createHash("sha256")
      .update(form.get("code_verifier") ?? "")
      .digest("base64url");
    // An unknown code has no challenge, which never equals a hash, so it is refused just like a
    // wrong verifier.
    if (challenges.get(form.get("code") ?? "") !== proof)
      return { status: 400, json: { error: "invalid_grant" } };
    return { json: { access_token: ACCESS_TOKEN, refresh_token: "refresh", expires_in: 3600 } };
  }

  function provision({ token, body }: CloudRequest): CloudReply {
    if (token !== ACCESS_TOKEN) return { status: 401, json: { error: "Who are you?" } };
    if (service.refuseWith) return { status: 409, json: { error: "Not yet.", code: service.refuseWith } };
    // The whole body is the key, so a request that differs in any field counts as another device.
    // Refused requests return before this point and leave the earlier credential valid.
    const device = JSON.stringify(body);
    const earlier = issued.get(device);
    if (earlier) cloud.tokens.delete(earlier);
    // The request count keeps values distinct when a known device asks again, as `issued` doesn't
    // grow then. If a device's first request is the third overall, it gets `minted-0-3`, and
    // asking again right away gives `minted-1-4`.
    const value = `minted-${issued.size}-${requests.length}`;
    issued.set(device, value);
    cloud.tokens.add(value);
    return { json: { value, kind: "brain", connection: { workersUrl: cloud.url, mcpTransport: "http" } } };
  }

  const server = await listenOnLoopback(async (request) => {
    requests.push(request);
    const route = routes.find(([route]) => matchRoute(route, request));
    return route ? route[1](request) : { status: 404, json: { error: "Not found" } };
  });
  const service: IdentityService = {
    url: server.url,
    requests,
    requestsTo: (route) => requests.filter((request) => matchRoute(route, request)),
    organizations: [],
    refuseWith: null,
    consent: "given",
    close: server.close,
  };
  fileSandbox().onClose(server.close);
  return service;
}
