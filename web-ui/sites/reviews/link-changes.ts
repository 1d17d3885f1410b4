import type { ReviewSite } from "../../../common/reviews/site.js";
import { counted } from "../../kit/counted.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import { pageCache } from "../../shell/page-cache.js";
import { runOnceAtATime } from "../../shell/under-way.js";
import { refreshReviews } from "./request-actions.js";

/**
 * When each site's link was last changed. Also counts failed changes, because only the response may have been lost.
 * Infinity while a change is in progress.
 */
const changedAt = new KeptState<Record<string, number | undefined>>({});

/**
 * Returns the link that the user can send to a customer. Null until the list was read after the last change, because
 * the earlier link may no longer work.
 */
export function useValidLink({ id, link }: ReviewSite, listedAt: number): string | null {
  const changed = useKeptState(changedAt, (all) => all[id] ?? 0);
  return listedAt > changed ? link : null;
}

export const linkChangeName = (id: string) => `review link ${id}`;

export interface LinkChange {
  question?: { text: string; title: string; confirmLabel: string };
  send: () => Promise<unknown>;
  done: string;
}

/** Returns the changes that the user can make to a site's link. */
export function linkChanges({ id, name, open_count, resolved_count }: ReviewSite) {
  const requests = counted(open_count + resolved_count, "request");
  const ask = (title: string, confirmLabel: string, text: string) => ({ title, confirmLabel, text });
  return {
    disable: {
      question: ask(
        "Disable link",
        "Disable",
        `Turn off the review link for ${name}? The customer cannot open it or send requests until it is turned back on.`,
      ),
      send: () => server.reviewSites.update.mutate({ id, enabled: false }, longCall),
      done: "Link turned off.",
    },
    enable: {
      send: () => server.reviewSites.update.mutate({ id, enabled: true }, longCall),
      done: "Link turned on.",
    },
    rotate: {
      question: ask(
        "Rotate link",
        "Rotate",
        `Make a new review link for ${name}? The old link stops working at once, so send the customer the new one.`,
      ),
      send: () => server.reviewSites.rotate.mutate({ id }, longCall),
      done: "New link made. Copy it for the customer.",
    },
    remove: {
      question: ask(
        "Delete link",
        "Delete",
        `Delete ${name}? This removes the review link and its ${requests}. The customer's link stops working. This cannot be undone.`,
      ),
      send: () => server.reviewSites.delete.mutate({ id }, longCall),
      done: `Deleted ${name}.`,
    },
  } satisfies Record<string, LinkChange>;
}

export async function changeLink(id: string, { question, send, done }: LinkChange): Promise<void> {
  if (question) {
    const { text, ...options } = question;
    if (!(await confirmDialog(text, { ...options, danger: true }))) return;
  }
  await runOnceAtATime(linkChangeName(id), async () => {
    changedAt.change({ [id]: Number.POSITIVE_INFINITY });
    let failure: string | null = null;
    try {
      await send();
    } catch (error) {
      failure = errorSentence(error, "Couldn't change the link");
    }
    changedAt.change({ [id]: Date.now() });
    // Read the reviews again even after a failure, because the team cloud may have made the change.
    await refreshReviews();
    if (failure === null) showToast(done, "success");
    else showToast(failure, "error");
  });
}

export const refreshSites = () => pageCache.reviewSites.list.invalidate();
