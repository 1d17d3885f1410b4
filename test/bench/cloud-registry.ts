/*
 * Keeps a team's chips in memory and answers the HTTP requests about them from one shared object.
 * Publishing fills the list of chips and their files, which the list and file routes then read.
 * Making a preview takes two steps: a machine claims a chip, then either uploads the preview or
 * reports a failure, and both end the claim. A request to the developers is stored here and also
 * becomes a card on the board of the project it names.
 */
import type { CloudProject } from "./cloud-board.js";
import { type CloudDrafts, draftRoutes, newCloudDrafts } from "./cloud-drafts.js";
import type { CloudHandler, Route } from "./cloud-http.js";

interface SkillFile {
  path: string;
  content: string;
}

interface Seed {
  record: { id: string; family: string; [fact: string]: unknown };
  files: SkillFile[];
}

/** The team's registry of chips, and the requests to its developers. */
export interface CloudRegistry {
  /** Each with its family, as in the cloud's list. */
  chips: { id: string; family: string; [fact: string]: unknown }[];
  /** Files by "<id>@<version>". */
  versions: Map<string, SkillFile[]>;
  /** The example that a preview is made from, by chip. */
  samples: Map<string, { summary: string; input: Record<string, unknown> }>;
  /** Chips whose preview is being made by some machine. */
  claims: Set<string>;
  previews: Map<string, { contentType: string; base64: string; [fact: string]: unknown }>;
  failedPreviews: string[];
  requests: { cardId: string; status: string; [fact: string]: unknown }[];
  /** Chips that users are writing. */
  drafts: CloudDrafts;
}

export function newCloudRegistry(): CloudRegistry {
  return {
    chips: [],
    versions: new Map(),
    samples: new Map(),
    claims: new Set(),
    previews: new Map(),
    failedPreviews: [],
    requests: [],
    drafts: newCloudDrafts(),
  };
}

export function registryRoutes(
  registry: CloudRegistry,
  projects: Map<string, CloudProject>,
): [Route, CloudHandler][] {
  // Deleting an id that isn't in the set does nothing, so an upload or a failure report without an
  // earlier claim is accepted too.
  const release = (id = "") => registry.claims.delete(id);
  return [
    [
      "GET /api/capabilities",
      ({ query }) => ({
        json: { capabilities: registry.chips.filter(({ family }) => family === query.family) },
      }),
    ],
    [
      "PUT /api/capabilities",
      ({ body }) => {
        const { capabilities }: { capabilities: Seed[] } = Object(body);
        for (const { record, files } of capabilities) {
          // Dropping the earlier entry first means that publishing an id again replaces the chip
          // and moves it to the end, instead of listing it twice.
          registry.chips = registry.chips.filter(({ id }) => id !== record.id);
          registry.chips.push({ ...record, version: 1, enabled: true, hasSkill: files.length > 0 });
          registry.versions.set(`${record.id}@1`, files);
        }
        return { json: { count: capabilities.length } };
      },
    ],
    [
      "GET /api/capabilities/*/files",
      ({ query }, id) => {
        // Without a version in the query, the chip's own version counts: chip `a` at version 1
        // leads to the key `a@1`.
        const published = registry.chips.find((chip) => chip.id === id)?.version;
        const files = registry.versions.get(`${id}@${query.version ?? published}`);
        return files ? { json: { files } } : { status: 404, json: { error: "No such version." } };
      },
    ],
    [
      "GET /api/capabilities/*/preview",
      (_, id = "") => {
        // A claim wins over a finished preview, so a chip whose preview is being made again
        // reports "making". With neither, this is false and `own` becomes null.
        const status = registry.claims.has(id) ? "making" : registry.previews.has(id) && "ready";
        const own = status ? { status, stale: false } : null;
        return { json: { own, sample: registry.samples.get(id) ?? null } };
      },
    ],
    [
      "GET /api/capabilities/*/preview/file",
      (_, id = "") => {
        const file = registry.previews.get(id);
        return file ? { json: file } : { status: 404, json: { error: "There is no preview." } };
      },
    ],
    [
      "POST /api/capabilities/*/preview/claim",
      (_, id = "") => {
        // A second claim is refused until the first one ends with an upload or a failure report.
        if (registry.claims.has(id)) return { status: 409, json: { error: "busy" } };
        registry.claims.add(id);
        return { json: {} };
      },
    ],
    [
      "PUT /api/capabilities/*/preview",
      ({ body }, id = "") => {
        release(id);
        registry.previews.set(id, Object(body));
        return { json: {} };
      },
    ],
    [
      "POST /api/capabilities/*/preview/fail",
      (_, id = "") => {
        release(id);
        // A chip is added once per failure, so it can occur repeatedly. A preview from before
        // stays available.
        registry.failedPreviews.push(id);
        return { json: {} };
      },
    ],
    ["GET /api/requests", () => ({ json: { requests: registry.requests } })],
    [
      "POST /api/requests",
      ({ body }) => {
        const { targetProjectSlug, title, description } = Object(body);
        const project = projects.get(targetProjectSlug);
        if (!project) return { status: 404, json: { error: "Project not found" } };
        const cardId = `r${registry.requests.length + 1}`;
        // The body is spread first, so it can't choose its own card id or status.
        registry.requests.push({ ...Object(body), cardId, status: "open" });
        const now = new Date().toISOString();
        project.cards.push({
          ...{ id: cardId, title, prompt: description, column_id: "backlog" },
          ...{ position: project.cards.length, created_at: now, updated_at: now },
        });
        return { json: { cardId } };
      },
    ],
    ...draftRoutes(registry),
  ];
}
