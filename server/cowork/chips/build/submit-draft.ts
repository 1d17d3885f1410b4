import { agentTranscriptPath } from "../../../agents/conversation/find-conversation.js";
import { CloudError } from "../../../store/cloud/cloud-error.js";
import type { CoworkContext } from "../../context.js";
import { chipDraftBody, packageHash } from "../package/package-content.js";
import { saveDraft } from "../save-draft.js";
import { lastAgentReply } from "./last-reply.js";
import { dependencyOf, type OpenDraft, openDraft, refused } from "./open-draft.js";
import { testRunUploadFiles } from "./result-files.js";
import { listTestRuns } from "./test-runs.js";

/** Only this many test runs are sent, because the newest ones are enough for the reviewer. */
const MAX_TEST_RUNS = 10;

const underWay = new Map<string, Promise<{ chipId: string }>>();

/**
 * Submits a run's chip to the reviewers, with its tests. This can take minutes, so a second request gets the result of
 * the first. If the second one saved the chip again, the first submission would lose its tests.
 */
export function submitDraftChip(
  ctx: CoworkContext,
  { itemId }: { itemId: string },
): Promise<{ chipId: string }> {
  const known = underWay.get(itemId);
  if (known) return known;
  const submission = submit(ctx, itemId).finally(() => underWay.delete(itemId));
  underWay.set(itemId, submission);
  return submission;
}

async function submit(ctx: CoworkContext, itemId: string): Promise<{ chipId: string }> {
  const draft = await openDraft(ctx, itemId);
  const { pkg, client, store } = draft;
  const submissions = await client.submissions().catch(() => []);
  const submission = submissions.find(({ capabilityId }) => capabilityId === pkg.id);
  if (submission?.status === "submitted") return { chipId: pkg.id };

  const tests = await listTestRuns(ctx, store, itemId, packageHash(pkg));
  if (!tests.some(({ finished }) => finished)) {
    throw refused("Run a test first, so the reviewer can see what this chip does.");
  }
  const sendable = tests.flatMap(({ request, sendable: session }) => (session ? [{ request, session }] : []));
  if (sendable.length === 0) {
    throw refused("Run a test of the current version first, so the reviewer can see what this chip does.");
  }
  await dependencyOf(draft);
  const runs = await Promise.all(
    sendable.slice(-MAX_TEST_RUNS).map(async ({ request, session }) => ({
      request,
      summary: await lastAgentReply(await agentTranscriptPath(session)),
      workspace: session.workspacePath,
    })),
  );

  await save(draft);
  // Upload one run after the other, so that only one run's files are in memory.
  for (const { workspace, ...run } of runs) {
    await client.uploadTestRun(pkg.id, { ...run, files: await testRunUploadFiles(workspace) });
  }
  await client.submit(pkg.id);
  // Forget the verdict on an earlier submission. Otherwise the author wouldn't be notified about the review of this
  // one.
  await store.update(itemId, ({ links }) => ({ links: { ...links, reviewedAs: undefined } }));
  return { chipId: pkg.id };
}

/**
 * Saves the chip in the registry. Notes on the item beforehand that the registry may have it, because the response can
 * get lost.
 */
async function save({ store, item, client, pkg, isOwn }: OpenDraft): Promise<void> {
  const note = (facts: { savingChipId?: string; submittedChipId?: string }) =>
    store.update(item.id, ({ input }) => ({ input: { ...Object(input), ...facts } }));
  if (!isOwn) await note({ savingChipId: pkg.id });
  try {
    await saveDraft(client, pkg.id, chipDraftBody(pkg, !isOwn));
  } catch (error) {
    const isRefused = error instanceof CloudError && !error.mayHaveHappened;
    if (!isOwn && isRefused) await note({ savingChipId: undefined });
    throw error;
  }
  await note({ savingChipId: undefined, submittedChipId: pkg.id });
}
