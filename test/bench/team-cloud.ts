import { boardRoutes, type CloudProject, newCloudProject } from "./cloud-board.js";
import { brainRoutes, type CloudBrains, newCloudBrains } from "./cloud-brain.js";
import { brandRoutes, type CloudBrand, newCloudBrand } from "./cloud-brand.js";
import { type CloudClientEmail, clientEmailRoutes } from "./cloud-client-emails.js";
import { CloudDeploys } from "./cloud-deploys.js";
import { type CloudFeature, featureRoutes } from "./cloud-features.js";
import {
  type CloudHandler,
  type CloudReply,
  type CloudRequest,
  listenOnLoopback,
  matchRoute,
  type Replacement,
  type Route,
} from "./cloud-http.js";
import { CloudBrain, memoryFileRoutes } from "./cloud-memory-files.js";
import { type CloudPlans, newCloudPlans, planRoutes, publicPlanPage } from "./cloud-plans.js";
import { type CloudRegistry, newCloudRegistry, registryRoutes } from "./cloud-registry.js";
import { type CloudReviews, newCloudReviews, reviewRoutes } from "./cloud-reviews.js";
import { type CloudScope, scopeRoutes } from "./cloud-scope.js";
import { type CloudSites, newCloudSites, siteRoutes } from "./cloud-sites.js";
import { fileSandbox } from "./sandbox.js";

/** A team cloud on the loopback address. Tests may read and change its whole state. */
export interface TeamCloud {
  /** The value for `cloud.workersUrl`. */
  url: string;
  /** A token that is accepted from the start. */
  token: string;
  /** All accepted tokens. */
  tokens: Set<string>;
  projects: Map<string, CloudProject>;
  addProject(slug: string, more?: Partial<CloudProject>): CloudProject;
  /** The agreed scopes, by project. */
  scopes: Map<string, CloudScope>;
  /** Client brains, the runs that fill them, and the team's memory. */
  brains: CloudBrains;
  /** The team's chips, and the requests to its developers. */
  registry: CloudRegistry;
  sites: CloudSites;
  /** The parts of the app that can be switched off. */
  features: CloudFeature[];
  /** The brands of the organization and its clients. */
  brand: CloudBrand;
  /** The memory files of the projects. */
  brain: CloudBrain;
  /** What clients wrote about designs and live sites. */
  reviews: CloudReviews;
  /** Deploys of client websites. */
  deploys: CloudDeploys;
  /** Emails to clients, both waiting and sent. */
  clientEmails: CloudClientEmail[];
  /** Published marketing plans. */
  plans: CloudPlans;
  /** The whole response to `/api/org-connections`. */
  orgConnections: Record<string, unknown>;
  auditEvents: unknown[];
  /** What was sent to any other path, by path. Tests may also add documents. */
  documents: Map<string, unknown>;
  /** Like an older cloud, returns no statuses when a project is linked to the ticket service. */
  forgetsStatusMap: boolean;
  /** All requests, including refused ones, the oldest first. */
  requests: CloudRequest[];
  /** Returns the requests to one route. */
  requestsTo(route: Route): CloudRequest[];
  /**
   * Replaces the response of a route, even for requests without a valid token. Returns the function that restores it.
   * The latest replacement applies. With `isDone`, the cloud first carries out the request, so that only its response
   * gets lost.
   */
  replace(route: Route, reply: CloudTrouble): () => void;
  /** Adds a route. If the handler returns undefined, the routes that were added earlier handle the request. */
  handle(route: Route, handler: CloudHandler): void;
  close(): Promise<void>;
}

export interface CloudTrouble extends Replacement {
  isDone?: boolean;
  /** Limits the replacement to these requests. */
  when?(request: CloudRequest): boolean;
}

/** Starts a team cloud. It closes with the test file at the latest. */
export async function openTeamCloud(): Promise<TeamCloud> {
  const token = "brain-token";
  const tokens = new Set([token]);
  const projects = new Map<string, CloudProject>();
  const brains = newCloudBrains();
  const registry = newCloudRegistry();
  const sites = newCloudSites();
  const features: CloudFeature[] = [];
  const brand = newCloudBrand();
  const scopes = new Map<string, CloudScope>();
  const documents = new Map<string, unknown>();
  const brain = new CloudBrain();
  const deploys = new CloudDeploys();
  const clientEmails: CloudClientEmail[] = [];
  const reviews = newCloudReviews();
  const auditEvents: unknown[] = [];
  const requests: CloudRequest[] = [];
  const plans = newCloudPlans();
  const replacements: { route: Route; reply: CloudTrouble; left: number }[] = [];
  const routes: [Route, CloudHandler][] = [
    ["* /**", (request) => keepDocument(documents, request)],
    ["GET /api/org-connections", () => ({ json: cloud.orgConnections })],
    [
      "POST /api/audit",
      ({ body }) => {
        const events =
          typeof body === "object" && body !== null && "events" in body ? body.events : undefined;
        if (!Array.isArray(events)) return { status: 400, json: { error: "events must be a list" } };
        auditEvents.push(...events);
        return { json: { accepted: events.length } };
      },
    ],
    [
      "PUT /api/projects/*/marrowby",
      ({ path, body }) => {
        const { statusMap, ...link } = { ...Object(documents.get(path)), ...Object(body) };
        const kept = cloud.forgetsStatusMap ? link : { ...link, statusMap };
        documents.set(path, kept);
        return { json: kept };
      },
    ],
    ...boardRoutes(projects),
    ...brainRoutes(brains).map(([route, handler]): [Route, CloudHandler] => [
      route,
      // A document that the test itself has added takes precedence.
      (request, ...parts) => (documents.has(request.path) ? undefined : handler(request, ...parts)),
    ]),
    ...scopeRoutes(scopes),
    ...registryRoutes(registry, projects),
    ...deploys.routes(),
    ...siteRoutes(sites),
    ...clientEmailRoutes(clientEmails),
    ...reviewRoutes(reviews),
    ...featureRoutes(features),
    ...brandRoutes(brand, documents),
    ...memoryFileRoutes(brain),
    ...planRoutes(plans),
  ];

  const answer = async (request: CloudRequest): Promise<CloudReply> => {
    const page = publicPlanPage(plans, request);
    if (page) return page;
    if (!request.token) return { status: 401, json: { error: "Missing API token" } };
    if (!tokens.has(request.token)) return { status: 403, json: { error: "Invalid API token" } };
    for (const [route, handler] of routes.toReversed()) {
      const parts = matchRoute(route, request);
      const reply = parts && (await handler(request, ...parts));
      if (reply) return reply;
    }
    return { status: 404, json: { error: "Not found" } };
  };
  const server = await listenOnLoopback(async (request): Promise<CloudReply> => {
    requests.push(request);
    const replaced = replacements.findLast(
      ({ route, reply, left }) => left > 0 && matchRoute(route, request) && (reply.when?.(request) ?? true),
    );
    if (!replaced) return answer(request);
    replaced.left -= 1;
    if (replaced.reply.isDone) await answer(request);
    return replaced.reply;
  });

  const cloud: TeamCloud = {
    url: server.url,
    token,
    tokens,
    projects,
    brains,
    registry,
    sites,
    features,
    brand,
    brain,
    addProject(slug, more) {
      const project = newCloudProject(slug, more);
      projects.set(slug, project);
      return project;
    },
    scopes,
    deploys,
    clientEmails,
    reviews,
    plans,
    orgConnections: { upstream: "unconfigured", connections: {} },
    auditEvents,
    documents,
    forgetsStatusMap: false,
    requests,
    requestsTo: (route) => requests.filter((request) => matchRoute(route, request)),
    replace(route, reply) {
      const entry = { route, reply, left: reply.times ?? Number.POSITIVE_INFINITY };
      replacements.push(entry);
      return () => {
        entry.left = 0;
      };
    },
    handle: (route, handler) => void routes.push([route, handler]),
    close: server.close,
  };
  fileSandbox().onClose(cloud.close);
  return cloud;
}

/** Stores, returns and deletes documents for all paths without a route. */
function keepDocument(
  documents: Map<string, unknown>,
  { method, path, body }: CloudRequest,
): CloudReply | undefined {
  if (method === "PUT") {
    documents.set(path, body);
    return { json: { success: true } };
  }
  if (!documents.has(path)) return undefined;
  if (method === "GET") return { json: documents.get(path) };
  if (method === "DELETE" && documents.delete(path)) return { json: { success: true } };
  return undefined;
}
