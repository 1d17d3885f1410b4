/*
 * Carries out the scope procedures of one project: finds its access to the team cloud, sends the
 * request and turns failures into errors with a sentence for the user. Changes go through
 * `change`, which runs follow-up work on this machine only after the cloud has accepted them. The
 * badge queries combine the cloud's state with the suggestions stored here, and they alone answer
 * with an empty value if the project has no cloud.
 */
import { isObject } from "../../../common/json.js";
import type { ScopeDocument, ScopeState } from "../../../common/records/scope.js";
import { applyProjectStart } from "../../../common/scope/project-start.js";
import { ClaudeRefusal } from "../../agents/agent/claude-print.js";
import { errorMessage, logFailure } from "../../lib/log.js";
import { appendSentence, RpcError, type RpcErrorCode } from "../../lib/rpc-error.js";
import { CloudError, mayHaveHappened } from "../../store/cloud/cloud-error.js";
import { MAY_BE_DONE } from "../../store/cloud/make-once.js";
import { platformCloudConfig, usableCloud } from "../../store/cloud/platform-cloud-config.js";
import type { CloudAccess, StoreContext } from "../../store/context.js";
import { requireProject } from "../../store/projects/require-project.js";
import {
  type CardScope,
  type CardScopeBadge,
  cardScopeBadges,
  cardScopeOf,
  NO_CARD_SCOPE,
} from "./card-badges.js";
import { traceKeptWork } from "./card-scope.js";
import { extractScopeDocument } from "./extract-scope.js";
import { ScopeClient, type ScopeFlagResolution } from "./scope-client.js";
import { changeScope, recentScopeState } from "./scope-states.js";
import {
  dismissScopeSuggestion,
  readScopeSuggestions,
  type ScopeSuggestions,
  settleSuggestion,
} from "./suggestions.js";
import { extractUploadText, type ScopeUpload } from "./upload-text.js";
import { verifyScopeSources } from "./verify-sources.js";

type Context = Pick<StoreContext, "registry" | "config">;
type ProjectRef = { slug: string };

interface ScopeProject {
  slug: string;
  name: string;
  cloud: CloudAccess;
}

/**
 * The project must be synced and the configuration must give a usable cloud. If either is missing,
 * the error is the same PRECONDITION_FAILED, and `badges` relies on that code. An unknown project
 * fails before that, in `requireProject`, with an error of its own.
 */
async function requireScopeProject(ctx: Context, { slug }: ProjectRef): Promise<ScopeProject> {
  const project = await requireProject(ctx, slug);
  const cloud = project.cloudSynced ? usableCloud(platformCloudConfig(ctx.config)) : null;
  if (!cloud) throw new RpcError("PRECONDITION_FAILED", "Sync this project to Voxbury to track scope.");
  return { slug, name: project.name, cloud };
}

export async function getScope(ctx: Context, projectRef: ProjectRef): Promise<ScopeState> {
  const { slug, cloud } = await requireScopeProject(ctx, projectRef);
  return translateErrors(new ScopeClient(cloud, slug).get());
}

/** Returns a draft for the user to review, and the text that it is based on. Stores nothing. */
export async function extractScope(
  ctx: Context,
  { upload, projectStart, ...projectRef }: ProjectRef & { upload: ScopeUpload; projectStart?: string | null },
  signal?: AbortSignal,
): Promise<{ doc: ScopeDocument; fileName: string; textChars: number; text: string }> {
  // Comes before the slow work. `saveScope` has the same requirement, so a draft for a project
  // without a cloud couldn't be saved.
  const { slug, name } = await requireScopeProject(ctx, projectRef);
  // The user can choose another file, so the original message goes to the page as a bad request.
  const text = await extractUploadText(upload, signal).catch((error) => {
    throw new RpcError("BAD_REQUEST", errorMessage(error));
  });
  const doc = await extractScopeDocument(text, name, signal).catch((error) => {
    logFailure("sow", `sow.extract failed for ${slug}`, error);
    // Only a refusal by Claude is shown in its own words. Other messages, such as the details of a
    // schema mismatch, go to the log and the user gets a general sentence.
    const sentence =
      error instanceof ClaudeRefusal
        ? error.message
        : "Plenara could not read this scope. Try a different file or try again.";
    throw new RpcError("INTERNAL_SERVER_ERROR", sentence);
  });
  // Checks the sources against the same text that Claude was given, and then applies the start
  // date. A start that was left out counts as null.
  const checked = applyProjectStart(verifyScopeSources(doc, text), projectStart ?? null);
  return { doc: checked, fileName: upload.fileName, textChars: text.length, text };
}

export interface ScopeSave {
  doc: ScopeDocument;
  fileName: string;
  /** The version that the user has edited. Null for a new document. */
  baseVersion: number | null;
  /**
   * Nothing here reads this or `baseVersion`. Both go to the cloud, and if it answers with status
   * 409, the page gets CONFLICT.
   */
  confirmReplace: boolean;
  /** Items that were merged into others. Their links move to the item that stays. */
  merges?: { from: string; into: string }[];
  fileBase64?: string;
  contentType?: string;
}

export function saveScope(
  ctx: Context,
  { slug, doc, merges, ...save }: ProjectRef & ScopeSave,
): Promise<unknown> {
  // Merges travel inside the document, not beside it. If there are none, the document stays as it
  // is and gets no `merges` key.
  const body = { ...save, doc: merges ? { ...doc, merges } : doc };
  return change(ctx, { slug }, (client) => client.save(body));
}

/** Makes a change in the team cloud. If that succeeds, runs `afterwards` on this machine. */
export async function change(
  ctx: Context,
  projectRef: ProjectRef,
  request: (client: ScopeClient) => Promise<unknown>,
  afterwards?: (project: ScopeProject) => Promise<void>,
): Promise<unknown> {
  const project = await requireScopeProject(ctx, projectRef);
  // The local step has to wait for this. If the cloud refuses, this line throws and the
  // suggestions on this machine stay as they were.
  const answer = await translateErrors(changeScope(project.cloud, project.slug, request));
  await afterwards?.(project);
  return answer;
}

export function linkToScope(
  ctx: Context,
  { slug: projectSlug, ...link }: ProjectRef & Parameters<ScopeClient["link"]>[0],
): Promise<unknown> {
  return change(
    ctx,
    { slug: projectSlug },
    (client) => client.link(link),
    async ({ slug, cloud }) => {
      // Only for a card is `ref` a card id, which is the key for suggestions and kept work.
      if (link.kind !== "card") return;
      // Needs the new link to be in the cloud already, or `traceLinks` would find no item for the
      // card and just keep the work again. It also comes before `settleSuggestion`, because the
      // kept work is stored with the suggestion.
      await traceKeptWork({ slug, cardId: link.ref, ...cloud });
      await settleSuggestion(slug, link.ref, link.itemId);
    },
  );
}

export function unlinkFromScope(
  ctx: Context,
  { linkId, cardId, ...projectRef }: ProjectRef & { linkId: string; cardId?: string },
): Promise<unknown> {
  return change(
    ctx,
    projectRef,
    (client) => client.unlink(linkId),
    async ({ slug }) => {
      // The dismissal stops `matchCardToScope` from suggesting an item for this card again.
      // Without a card id, only the link is removed.
      if (cardId) await dismissScopeSuggestion(slug, cardId);
    },
  );
}

export function resolveScopeFlag(
  ctx: Context,
  { flagId, resolution, ...projectRef }: ProjectRef & { flagId: string; resolution: ScopeFlagResolution },
): Promise<unknown> {
  return change(ctx, projectRef, (client) => client.resolveFlag(flagId, resolution));
}

export async function dismissSuggestion(
  ctx: Context,
  { cardId, ...projectRef }: ProjectRef & { cardId: string },
): Promise<{ ok: true }> {
  // Checks the project but sends nothing to the cloud, because dismissals are kept on this
  // machine.
  const { slug } = await requireScopeProject(ctx, projectRef);
  await dismissScopeSuggestion(slug, cardId);
  return { ok: true };
}

export function cardScope(
  ctx: Context,
  { cardId, ...projectRef }: ProjectRef & { cardId: string },
): Promise<CardScope> {
  // `NO_CARD_SCOPE` is also what `cardScopeOf` returns if the cloud has no scope yet, so the page
  // sees no difference between the two cases.
  return badges(ctx, projectRef, NO_CARD_SCOPE, (state, suggestions) =>
    cardScopeOf(state, suggestions, cardId),
  );
}

/** Returns the badge of each card, by card id. Leaves out cards without one. */
export function boardScope(ctx: Context, projectRef: ProjectRef): Promise<Record<string, CardScopeBadge>> {
  return badges(ctx, projectRef, {}, cardScopeBadges);
}

/**
 * Returns `none` if the project has no scope in the team cloud. Throws if the cloud fails, so that the page keeps its
 * earlier badges.
 */
async function badges<T>(
  ctx: Context,
  projectRef: ProjectRef,
  none: T,
  read: (state: ScopeState, suggestions: ScopeSuggestions) => T,
): Promise<T> {
  const project = await requireScopeProject(ctx, projectRef).catch((error: unknown) => {
    // Only the missing cloud becomes `none`. An unknown project is still an error, so a wrong slug
    // doesn't look like a board without badges.
    if (error instanceof RpcError && error.code === "PRECONDITION_FAILED") return null;
    throw error;
  });
  if (!project) return none;
  const { slug, cloud } = project;
  // The two reads don't depend on each other and run at the same time. Their order in the array
  // must match the parameters of `read`.
  return read(
    ...(await Promise.all([translateErrors(recentScopeState(cloud, slug)), readScopeSuggestions(slug)])),
  );
}

/**
 * Any other status below 500 becomes BAD_REQUEST in `toRpcError`.
 */
const REFUSALS: Partial<Record<number, RpcErrorCode>> = {
  403: "FORBIDDEN",
  404: "NOT_FOUND",
  409: "CONFLICT",
};

async function translateErrors<T>(answer: Promise<T>): Promise<T> {
  try {
    // Without `await`, a rejected promise would leave the function without passing through
    // `catch`.
    return await answer;
  } catch (error) {
    const translated = toRpcError(error);
    // `mayHaveHappened` needs the original error, because the translated one no longer has the
    // cloud's status and trouble. The added sentence tells the user that the change may have been
    // made after all.
    throw mayHaveHappened(error) && translated instanceof RpcError
      ? appendSentence(translated, MAY_BE_DONE)
      : translated;
  }
}

function toRpcError(error: unknown): unknown {
  // Other errors, such as an `RpcError` that already has its sentence, pass through unchanged.
  if (!(error instanceof CloudError)) return error;
  const { status, body, trouble, message } = error;
  if (trouble === "unreadable") {
    logFailure("sow", "sow: unreadable Worker response", error);
    // If the answer isn't JSON, it isn't from the cloud but, for example, a network's sign-in page. Then an update of
    // Plenara wouldn't help.
    const sentence =
      body === null
        ? message
        : "Voxbury returned a scope this version cannot read. Update Plenara and try again.";
    return new RpcError("INTERNAL_SERVER_ERROR", sentence);
  }
  // A request without an answer and a status such as 503 get the same sentence, because trying
  // again can help with both.
  if (trouble === "silent" || status >= 500)
    return new RpcError("INTERNAL_SERVER_ERROR", "Voxbury could not be reached. Try again in a minute.");
  // `payload` has the details that the page needs to suggest a solution, such as the items that would lose their links.
  const { error: _, cause: type, ...payload } = isObject(body) ? body : {};
  const code = REFUSALS[status] ?? "BAD_REQUEST";
  // The body's `cause` becomes `type`. A body of `{ error: "x", cause: "stale", count: 2 }` gives
  // the page `{ count: 2, type: "stale" }`. Without a cause that is a non-empty string, the error
  // carries no details, even if the body has other fields.
  return new RpcError(code, message, typeof type === "string" && type ? { ...payload, type } : undefined);
}
