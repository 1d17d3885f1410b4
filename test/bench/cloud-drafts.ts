/*
 * Keeps the unpublished versions of chips in memory and answers the requests that save, submit,
 * publish, reject and share them. A save puts a draft into the open list, a submit marks it, and a
 * publish copies its content into the registry's chips, versions and samples and takes it off the
 * list. Content hashes tie these steps together: a save, publish or rejection that names an
 * outdated hash is refused. The routes that change something and those that only read work on the
 * same registry object, so the next read shows each change.
 */
import { createHash } from "node:crypto";
import type { CloudHandler, CloudReply, CloudRequest, Route } from "./cloud-http.js";
import type { CloudRegistry } from "./cloud-registry.js";

interface ShownFile {
  contentType: string;
  base64: string;
}

interface TestRun {
  request: string;
  summary: string;
  files: (ShownFile & { path: string })[];
}

/** The request body of a save. */
interface SentDraft {
  record: { family: string; groupId: string | null; label: string; description?: string | null };
  files: { path: string; content: string }[];
  sample: { summary: string; input: Record<string, unknown> } | null;
  newChip?: boolean;
  scope?: "platform";
  tools?: string[] | null;
  dependsOn?: string | null;
  /**
   * The hash of the content the author started from: that of their own draft or, without one, of
   * the published files. If it's missing, the save skips the check for changes made in between.
   */
  baseHash?: string;
}

/** A version of a chip that isn't published yet. */
export interface CloudDraft extends SentDraft {
  id: string;
  version: number;
  /**
   * Each save starts again at "draft", even after a rejection. There is no status for published,
   * because publishing takes the draft off the open list.
   */
  status: "draft" | "submitted" | "rejected";
  /** The author's token. */
  author: string;
  /**
   * Covers the sent content without newChip and baseHash. Publish and reject compare it with the
   * hash they are given, so they act only on the content that was read.
   */
  reviewHash: string;
  reviewNote: string | null;
  reviewSample: ShownFile | null;
  /**
   * Must keep its order, because the position serves as the id: the first run is read back as
   * run-0.
   */
  testRuns: TestRun[];
}

/** Where users write, review and share chips. */
export interface CloudDrafts {
  open: CloudDraft[];
  offers: { capabilityId: string; label: string; [fact: string]: unknown }[];
  /** When each chip will be withdrawn, by id. */
  sunsets: Map<string, unknown>;
  /** Carries out the next change, but closes the connection instead of responding. */
  losesNextAnswer: boolean;
  /** Leaves out the field `mine`, like an older registry that can't edit chips. */
  isOld: boolean;
}

export const newCloudDrafts = (): CloudDrafts => ({
  open: [],
  offers: [],
  sunsets: new Map(),
  losesNextAnswer: false,
  isOld: false,
});

const STALE = "This chip changed since you opened it. Reopen it to see the latest.";

/** Returns a hash that identifies exactly this content. */
export const reviewHashOf = (content: unknown) =>
  createHash("sha256").update(JSON.stringify(content)).digest("hex");

const refuse = (error: string, status = 409): CloudReply => ({ status, json: { error } });

export function draftRoutes(registry: CloudRegistry): [Route, CloudHandler][] {
  const { drafts } = registry;
  const chipOf = (id: string) => registry.chips.find((chip) => chip.id === id);
  const draftOf = (id: string, { token }: CloudRequest) =>
    drafts.open.find((draft) => draft.id === id && draft.author === token);
  // The draft must be in the list. For any other, indexOf gives -1 and splice would take out the
  // last draft instead.
  const remove = (draft: CloudDraft) => drafts.open.splice(drafts.open.indexOf(draft), 1);

  // Makes all its checks before the first change, so a refused save leaves the registry and the
  // author's earlier draft as they were.
  function save(request: CloudRequest, id: string): CloudReply {
    const sent: SentDraft = Object(request.body);
    const own = draftOf(id, request);
    const chip = chipOf(id);
    // The first save of a new chip already registers it, so later saves of that draft must come
    // without newChip.
    if (sent.newChip && chip) return refuse(`A chip called ${id} already exists.`);
    if (!sent.newChip && !chip) return refuse("No such chip.", 404);
    if (sent.dependsOn && !chipOf(sent.dependsOn)) {
      return refuse(`This chip depends on ${sent.dependsOn}, which isn't available to your organization.`);
    }
    const published = Number(chip?.version ?? 0);
    // The author's own draft takes precedence over the published version, so they can save
    // repeatedly, each time with the hash from the last reply. With neither a draft nor a
    // published version there is nothing to match, and any baseHash counts as stale.
    const known = own?.reviewHash ?? (published ? publishedHash(registry, id, published) : undefined);
    // A package that an agent wrote isn't based on any version, so it sends no hash.
    if (sent.baseHash && known !== sent.baseHash) return refuse(STALE);
    // Without these two fields, the hash depends on the content alone: the same content saved from
    // another base keeps its hash.
    const { newChip: _, baseHash: __, ...content } = sent;
    // Nothing of an earlier draft's note, sample or test runs carries over. If version 3 is
    // published, every save gives version 4 until that is published too. A chip that was never
    // published gets version 1.
    const draft: CloudDraft = {
      ...content,
      id,
      version: published + 1,
      status: "draft",
      author: request.token ?? "",
      reviewHash: reviewHashOf(content),
      reviewNote: null,
      reviewSample: null,
      testRuns: [],
    };
    if (own) remove(own);
    drafts.open.push(draft);
    // A new chip is registered without a version, so publish can find it and saves count from 0
    // until then. orgId comes after the record, so only the scope decides it.
    if (!chip) {
      const orgId = sent.scope === "platform" ? null : "org-1";
      registry.chips.push({ id, ...sent.record, orgId, enabled: true });
    }
    return { json: { version: draft.version, reviewHash: draft.reviewHash } };
  }

  // Turns a submitted draft into the chip's current version, whoever its author is. The hash must
  // match, because a save after the reader opened the draft would otherwise publish content they
  // never saw.
  function publish({ body }: CloudRequest, id: string): CloudReply {
    const draft = drafts.open.find((one) => one.id === id && one.status === "submitted");
    const chip = chipOf(id);
    if (!draft || !chip || draft.reviewHash !== Object(body).reviewHash) {
      return refuse("This chip changed while you read it. Read it again.");
    }
    const { record, version, files, sample, tools, dependsOn } = draft;
    registry.versions.set(`${id}@${version}`, files);
    // A draft without a sample leaves the sample of the previous version in place.
    if (sample) registry.samples.set(id, sample);
    // Pins the dependency to the version it has now, or to 1 if it was never published.
    const needed = dependsOn ? [{ id: dependsOn, version: Number(chipOf(dependsOn)?.version ?? 1) }] : [];
    // Changes the chip in place, so it keeps its position in the list as well as fields that
    // aren't set here.
    Object.assign(chip, record, {
      version,
      tools: tools ?? null,
      dependsOn: needed,
      hasSkill: files.length > 0,
    });
    remove(draft);
    return { json: {} };
  }

  // Wraps a change so that it runs only on the draft that the requesting token saved for this
  // chip; others get a 404. A change that returns undefined counts as done and is answered with an
  // empty object.
  const own =
    (change: (draft: CloudDraft, request: CloudRequest) => CloudReply | undefined): CloudHandler =>
    (request, id = "") => {
      const draft = draftOf(id, request);
      return draft ? (change(draft, request) ?? { json: {} }) : refuse("No such draft.", 404);
    };

  const routes: [Route, CloudHandler][] = [
    ["PUT /api/capabilities/*/draft", (request, id = "") => save(request, id)],
    [
      "POST /api/capabilities/*/submit",
      own((draft) => {
        if (draft.status === "submitted") return refuse("Already submitted.");
        draft.status = "submitted";
        return undefined;
      }),
    ],
    ["POST /api/capabilities/*/publish", (request, id = "") => publish(request, id)],
    [
      "POST /api/capabilities/*/reject",
      ({ body }, id) => {
        const { note, reviewHash } = Object(body);
        // The rejected draft stays in the open list, so that its author can read the note and save
        // a new attempt.
        const draft = drafts.open.find((one) => one.id === id && one.reviewHash === reviewHash);
        if (!draft) return refuse("This chip changed while you read it. Read it again.");
        Object.assign(draft, { status: "rejected", reviewNote: note });
        return { json: {} };
      },
    ],
    [
      "PUT /api/capabilities/*/review-sample",
      own((draft, { body }) => {
        draft.reviewSample = Object(body);
        return undefined;
      }),
    ],
    [
      "PUT /api/capabilities/*/test-runs",
      own((draft, { body }) => {
        draft.testRuns.push(Object(body));
        return undefined;
      }),
    ],
    [
      "PUT /api/capabilities/order",
      ({ body }) => {
        const { ids }: { ids: string[] } = Object(body);
        const positionOf = ({ id }: { id: string }) => ids.indexOf(id);
        // Listed chips come first in the order of ids, the others follow in their old order: a, b,
        // c, d with the ids c, a becomes c, a, b, d. Ids without a chip have no effect.
        const moved = registry.chips
          .filter(({ id }) => ids.includes(id))
          .sort((a, b) => positionOf(a) - positionOf(b));
        const others = registry.chips.filter(({ id }) => !ids.includes(id));
        // Refills the same array rather than assigning a new one, so everything that holds it sees
        // the new order.
        registry.chips.splice(0, registry.chips.length, ...moved, ...others);
        return { json: {} };
      },
    ],
    [
      "PUT /api/capabilities/*/state",
      ({ body }, id = "") => {
        const chip = chipOf(id);
        // Gives no reply, since the id may belong to a feature: featureRoutes has the same route
        // and also returns undefined for ids it doesn't know.
        if (!chip) return undefined;
        chip.enabled = Object(body).enabled;
        return { json: {} };
      },
    ],
    [
      "PATCH /api/capabilities/*",
      ({ body }, id = "") => {
        // For an unknown id, Object() makes an empty object that takes the change and is then
        // dropped, so the reply is the same.
        Object.assign(Object(chipOf(id)), body);
        return { json: {} };
      },
    ],
    [
      "POST /api/capabilities/*/share-request",
      ({ body }, id = "") => {
        const chip = chipOf(id);
        // A chip with orgId null belongs to the whole platform already, so it can't be offered.
        if (!chip?.orgId) return refuse("Only an organization's own chip can be offered.");
        if (drafts.offers.some(({ capabilityId }) => capabilityId === id)) return refuse("Already offered.");
        const { label = id, family, orgId, sourceRepo = null } = chip;
        const { note = null } = Object(body);
        const offer = { family, orgId, orgName: "Bakers", note, sourceRepo };
        drafts.offers.push({ capabilityId: id, label: String(label), ...offer });
        return { json: {} };
      },
    ],
    [
      "POST /api/capabilities/*/share-decision",
      ({ body }, id = "") => {
        const at = drafts.offers.findIndex(({ capabilityId }) => capabilityId === id);
        if (at === -1) return refuse("Nobody offers this chip.", 404);
        // The offer goes away whatever the decision is, so a declined chip can be offered again.
        // Approval also clears orgId, which opens the chip to the platform.
        drafts.offers.splice(at, 1);
        if (Object(body).approve) Object.assign(Object(chipOf(id)), { orgId: null });
        return { json: {} };
      },
    ],
    [
      "POST /api/capabilities/*/sunset",
      ({ body }, id = "") => {
        if (!chipOf(id)) return refuse("No such chip.", 404);
        drafts.sunsets.set(id, body);
        return { json: {} };
      },
    ],
  ];
  // Wraps only the routes that change something, so a read never uses up losesNextAnswer.
  const changes = routes.map(([route, handler]): [Route, CloudHandler] => [
    route,
    async (...request) => {
      // The handler must run before the connection is dropped: the change is then in place
      // although the client got no answer. The flag is cleared after one use, so a retry is
      // answered and meets the changed state.
      const reply = await handler(...request);
      if (!reply || !drafts.losesNextAnswer) return reply;
      drafts.losesNextAnswer = false;
      return { drop: true };
    },
  ]);
  return [...changes, ...readRoutes(registry)];
}

/**
 * Hashes only the files, unlike a draft's hash, which also covers the record, sample and other
 * fields. A version without stored files counts as an empty list.
 */
const publishedHash = ({ versions }: CloudRegistry, id: string, version: number) =>
  reviewHashOf(versions.get(`${id}@${version}`) ?? []);

function readRoutes(registry: CloudRegistry): [Route, CloudHandler][] {
  const { drafts } = registry;
  // Finds a draft by version instead of author, so that others can read it too. Query values are
  // text, hence the conversion: version 4 matches "4".
  const draftOf = (id: string | undefined, { query }: CloudRequest) =>
    drafts.open.find((draft) => draft.id === id && String(draft.version) === query.version);
  const rowOf = (draft: CloudDraft, token: string | undefined) => {
    const chip = registry.chips.find(({ id }) => id === draft.id);
    return {
      versionId: `${draft.id}-${draft.version}`,
      capabilityId: draft.id,
      label: draft.record.label,
      version: draft.version,
      status: draft.status,
      orgId: chip?.orgId ?? null,
      ...(!drafts.isOld && { mine: draft.author === token }),
      reviewHash: draft.reviewHash,
      reviewNote: draft.reviewNote,
      publishedVersion: chip?.version ?? null,
      tools: draft.tools ?? null,
      dependsOn: draft.dependsOn ? [{ id: draft.dependsOn, version: 1 }] : [],
      sampleSummary: draft.sample?.summary ?? null,
      sampleInput: draft.sample?.input ?? null,
      reviewSampleType: draft.reviewSample?.contentType ?? null,
    };
  };
  return [
    [
      "GET /api/capabilities/submissions",
      ({ token }) => ({ json: { submissions: drafts.open.map((draft) => rowOf(draft, token)) } }),
    ],
    [
      "GET /api/capabilities/*/files",
      (request, id = "") => {
        // A draft takes precedence over published files of the same version. Either hash can be
        // sent back as baseHash, since save computes the published one in the same way.
        const draft = draftOf(id, request);
        if (draft) return { json: { files: draft.files, reviewHash: draft.reviewHash } };
        const { version } = request.query;
        const files = registry.versions.get(`${id}@${version}`);
        return files && { json: { files, reviewHash: publishedHash(registry, id, Number(version)) } };
      },
    ],
    [
      "GET /api/capabilities/*/review-sample",
      (request, id) => {
        const sample = draftOf(id, request)?.reviewSample;
        return sample ? { json: sample } : refuse("There is no review sample.", 404);
      },
    ],
    [
      "GET /api/capabilities/*/test-runs",
      (request, id) => ({
        json: {
          runs: (draftOf(id, request)?.testRuns ?? []).map((run, n) => ({
            ...run,
            id: `run-${n}`,
            files: run.files.map(({ path }) => ({ path })),
          })),
        },
      }),
    ],
    [
      "GET /api/capabilities/*/test-runs/*/file/*",
      (_, id, run = "", n) => {
        // The list of runs gives only file paths, and this route delivers the content by position:
        // run-1 and 0 lead to the first file of the second run. Positions that don't exist end in
        // the 404.
        const runs = drafts.open.find((draft) => draft.id === id)?.testRuns;
        const file = runs?.[Number(run.replace("run-", ""))]?.files[Number(n)];
        return file ? { json: file } : refuse("No such file.", 404);
      },
    ],
    ["GET /api/capabilities/share-requests", () => ({ json: { requests: drafts.offers } })],
  ];
}
