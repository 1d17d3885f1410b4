/*
 * Keeps the agreed scope of each project in memory, with links from its items to work and flags,
 * and answers the requests about them. A project's entry is created when a route first asks for
 * it. Saving either makes a new record or edits the current one. An edit has to name the version
 * it started from, and can't drop items that still have links.
 */
import { randomUUID } from "node:crypto";
import type {
  ScopeDocument,
  ScopeFlag,
  ScopeLink,
  ScopeMatch,
  ScopeRecord,
  ScopeState,
} from "../../common/records/scope.js";
import type { CloudHandler, CloudReply, Route } from "./cloud-http.js";

/** What the cloud stores about a project's agreed scope. */
export interface CloudScope {
  scope: ScopeRecord | null;
  links: ScopeLink[];
  flags: ScopeFlag[];
  status?: ScopeState["status"];
  /** The result of every check whether work is in scope. */
  match: ScopeMatch;
}

/**
 * New scopes share this one object, so assign another `match` to a project instead of changing the
 * fields of this one.
 */
const NO_MATCH: ScopeMatch = { verdict: "no_scope", itemIds: [], exclusionId: null, reason: "" };

export function newCloudScope(): CloudScope {
  return { scope: null, links: [], flags: [], match: NO_MATCH };
}

/** Returns a scope as the cloud stores it after its document was saved. */
export function savedScope(slug: string, doc: ScopeDocument, more: Partial<ScopeRecord> = {}): ScopeRecord {
  // Since `more` is spread last, a caller can replace any of these fields, for example the file
  // name or the version.
  return {
    id: randomUUID(),
    projectSlug: slug,
    status: "active",
    fileName: "sow.md",
    docR2Key: "",
    doc,
    version: 1,
    matchMode: "suggest",
    savedBy: "ada@example.com",
    savedAt: new Date().toISOString(),
    ...more,
  };
}

interface Save {
  doc: ScopeDocument;
  fileName: string;
  /**
   * Null asks for a new scope. A number is the version that the edit started from.
   */
  baseVersion: number | null;
  /**
   * Only matters if `baseVersion` is null and the project already has a scope.
   */
  confirmReplace: boolean;
}

export function scopeRoutes(scopes: Map<string, CloudScope>): [Route, CloudHandler][] {
  const of = (slug = ""): CloudScope => {
    const scope = scopes.get(slug) ?? newCloudScope();
    // The routes change the entry they get, so a new one has to be in the map. Otherwise a link
    // added to a new project would be gone by the next request.
    scopes.set(slug, scope);
    return scope;
  };
  return [
    [
      "GET /api/projects/*/sow",
      (_, slug) => {
        const { scope, links, flags, status } = of(slug);
        return { json: { scope, links, flags, unassignedLinks: [], ...(status && { status }) } };
      },
    ],
    ["PUT /api/projects/*/sow", ({ body }, slug = "") => save(of(slug), slug, body as Save)],
    [
      "PATCH /api/projects/*/sow/settings",
      ({ body }, slug) => {
        const { scope } = of(slug);
        if (!scope) return refuse(404, "No scope yet");
        // Changes the stored record in place. The version isn't raised here, so an edit of the
        // document that began before this isn't refused as stale because of it.
        Object.assign(scope, body);
        return { json: scope };
      },
    ],
    [
      "POST /api/projects/*/sow/links",
      ({ body }, slug) => {
        const { scope, links } = of(slug);
        const link = body as Pick<ScopeLink, "itemId" | "kind" | "ref" | "title" | "source"> &
          Partial<ScopeLink>;
        const made = { id: randomUUID(), scopeId: scope?.id ?? "", createdAt: new Date().toISOString() };
        // The generated fields follow the link's own, so the body can't choose the id. A link can
        // be added even before the project has a scope.
        links.push({ ...link, ...made, prState: link.prState ?? null, createdBy: "ada@example.com" });
        return { status: 201 };
      },
    ],
    [
      "DELETE /api/projects/*/sow/links/*",
      (_, slug, id) => {
        const scope = of(slug);
        scope.links = scope.links.filter((link) => link.id !== id);
        return { status: 204 };
      },
    ],
    [
      "POST /api/projects/*/sow/flags/*/resolve",
      ({ body }, slug, id) => {
        const flag = of(slug).flags.find((entry) => entry.id === id);
        if (!flag) return refuse(404, "Flag not found");
        flag.state = (body as { action: ScopeFlag["state"] }).action;
        return { json: flag };
      },
    ],
    ["POST /api/projects/*/sow/match", (_, slug) => ({ json: of(slug).match })],
  ];
}

/**
 * Makes all checks before it changes anything, so a refused save leaves the project as it was.
 */
function save(
  project: CloudScope,
  slug: string,
  { doc, fileName, baseVersion, confirmReplace }: Save,
): CloudReply {
  const { scope, links } = project;
  if (baseVersion === null) {
    if (scope && !confirmReplace) return refuse(409, "There is a scope already.", "REPLACE_NEEDS_CONFIRM");
    project.scope = savedScope(slug, doc, { fileName });
    return { json: project.scope };
  }
  if (!scope) return refuse(409, "The scope was replaced.", "SCOPE_REPLACED");
  // If version 3 is stored, an edit based on 2 is refused, and one based on 3 is saved as version
  // 4.
  if (scope.version !== baseVersion) return refuse(409, "The scope moved on.", "STALE_VERSION");
  // Collects the items that the new document lacks but that still have links. If `a` and `b` are
  // stored, `b` has a link and the new document has only `a`, this holds `b` with its link.
  const blocked = scope.doc.items
    .filter(({ id }) => !doc.items.some((item) => item.id === id))
    .map(({ id }) => ({ itemId: id, links: links.filter(({ itemId }) => itemId === id) }))
    .filter((entry) => entry.links.length > 0);
  if (blocked.length > 0) return refuse(409, "Items with links can't go.", "ITEM_HAS_LINKS", { blocked });
  Object.assign(scope, { doc, fileName, version: baseVersion + 1 });
  return { json: scope };
}

function refuse(status: number, error: string, cause?: string, more: object = {}): CloudReply {
  return { status, json: { error, ...(cause && { cause }), ...more } };
}
