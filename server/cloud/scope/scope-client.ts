/*
 * Sends the requests about one project's scope to the team cloud and checks each answer against a
 * schema. Reading and matching return typed data, while the other requests go through `change`,
 * which accepts an object or nothing. Saving and linking also use `makeOnce`, which can look in
 * the current scope for a change whose response got lost.
 */
import { isDeepStrictEqual } from "node:util";
import {
  type ScopeDocument,
  type ScopeLink,
  type ScopeMatch,
  type ScopeMatchMode,
  type ScopeState,
  scopeDocumentSchema,
  scopeMatchSchema,
  scopeStateSchema,
} from "../../../common/records/scope.js";
import { addressPart } from "../../lib/plain-name.js";
import { anObjectOrNothing } from "../../store/cloud/answer-shapes.js";
import { askCloud, CLOUD_LONG_LIMIT_MS, type CloudRequest } from "../../store/cloud/ask-cloud.js";
import { reasonOr } from "../../store/cloud/cloud-error.js";
import { isMadeSince, makeOnce } from "../../store/cloud/make-once.js";
import type { CloudAccess } from "../../store/context.js";

export type ScopeFlagResolution =
  { action: "in_scope"; itemId: string } | { action: "out_confirmed" } | { action: "dismissed" };

export interface WorkToMatch {
  text: string;
  kind: "card" | "commit" | "prompt";
  ref?: string;
  title?: string;
  /** Whether the team cloud stores the result. */
  record: boolean;
}

/** One project's agreed scope in the team cloud. */
export class ScopeClient {
  private readonly path: string;
  /**
   * Use this object for all requests. If the cloud refuses its token and this machine stores a newer one, `askCloud`
   * puts that into the object.
   */
  private readonly access: CloudAccess;

  /**
   * Copies the two fields, so a newer token ends up in this client's own object and not in the
   * caller's. Other properties of the argument are left behind.
   */
  constructor({ workersUrl, apiToken }: CloudAccess, slug: string) {
    this.path = `/api/projects/${addressPart(slug)}/sow`;
    this.access = { workersUrl, apiToken };
  }

  get(signal?: AbortSignal): Promise<ScopeState> {
    return askCloud(this.access, this.path, scopeStateSchema, { signal, explain: DESCRIBE_REFUSAL });
  }

  /**
   * Saves a new version of the scope. If the response gets lost, `makeOnce` looks for that version, because the cloud
   * would refuse to save it again.
   */
  save(body: { doc: ScopeDocument; fileName: string }): Promise<unknown> {
    // The stored document has been through a schema, so this one must be too, or dropped or
    // defaulted fields could make equal documents differ. If it doesn't parse, `doc` is undefined
    // and matches no stored scope.
    const { data: doc } = scopeDocumentSchema.safeParse(body.doc);
    return makeOnce<unknown>(this.access, {
      dedupeKey: ["scope", this.path, body],
      make: () => this.change("PUT", "", { json: body, silenceMs: CLOUD_LONG_LIMIT_MS }),
      find: async (since) => {
        const { scope } = await this.get();
        // The time matters as much as the content. An older version with the same content would
        // otherwise pass for the save whose response got lost.
        return scope && isMadeSince(scope.savedAt, since) && isDeepStrictEqual(scope.doc, doc) ? scope : null;
      },
    });
  }

  setMatchMode(matchMode: ScopeMatchMode): Promise<unknown> {
    return this.change("PATCH", "/settings", { json: { matchMode } });
  }

  link(
    link: Pick<ScopeLink, "itemId" | "kind" | "ref" | "title" | "source"> & { prState?: string },
  ): Promise<unknown> {
    // Title, source and pull request state don't count. A link between the same item and the same
    // work is taken for this one even if its title differs.
    const isSame = ({ itemId, kind, ref }: ScopeLink) =>
      itemId === link.itemId && kind === link.kind && ref === link.ref;
    return makeOnce<unknown>(this.access, {
      dedupeKey: ["scope link", this.path, link],
      make: () => this.change("POST", "/links", { json: link }),
      find: async () => (await this.get()).links.find(isSame) ?? null,
    });
  }

  unlink(linkId: string): Promise<unknown> {
    return this.change("DELETE", `/links/${addressPart(linkId)}`);
  }

  resolveFlag(flagId: string, resolution: ScopeFlagResolution): Promise<unknown> {
    return this.change("POST", `/flags/${addressPart(flagId)}/resolve`, { json: resolution });
  }

  match(work: WorkToMatch, signal?: AbortSignal): Promise<ScopeMatch> {
    const request = {
      method: "POST",
      json: work,
      signal,
      silenceMs: CLOUD_LONG_LIMIT_MS,
      explain: DESCRIBE_REFUSAL,
    };
    // Doesn't use `change`, because that only checks for an object, and callers read the fields of
    // a match.
    return askCloud(this.access, `${this.path}/match`, scopeMatchSchema, request);
  }

  private change(method: string, path: string, request: CloudRequest = {}): Promise<unknown> {
    // `method` and `explain` come after the spread, so `request` can't replace them.
    const more = { ...request, method, explain: DESCRIBE_REFUSAL };
    return askCloud(this.access, this.path + path, anObjectOrNothing(), more);
  }
}

/**
 * The methods above can use this constant although it is declared after the class, because they
 * run only once the module has loaded. A static field couldn't.
 */
const DESCRIBE_REFUSAL = reasonOr((status) => `Voxbury refused the request (HTTP ${status}).`);
