import type { ScopeState } from "../../../common/records/scope.js";
import { isFresh } from "../../lib/fresh.js";
import type { CloudAccess } from "../../store/context.js";
import { ScopeClient } from "./scope-client.js";

/** How long a project's scope is reused, because every open board and card asks for it repeatedly. */
const KEPT_MS = 10_000;

interface Answer {
  askedAt: number;
  state: Promise<ScopeState>;
}

const answers = new Map<string, Answer>();

export const forgetScopeStates = (): void => answers.clear();

const keyOf = ({ workersUrl }: CloudAccess, slug: string) => `${workersUrl} ${slug}`;

/** Returns the project's scope for badges, possibly a few seconds old. A failure is kept as long as an answer. */
export function recentScopeState(cloud: CloudAccess, slug: string): Promise<ScopeState> {
  const key = keyOf(cloud, slug);
  const kept = answers.get(key);
  if (kept && isFresh(kept.askedAt, KEPT_MS)) return kept.state;
  const state = new ScopeClient(cloud, slug).get();
  answers.set(key, { askedAt: Date.now(), state });
  return state;
}

/** Changes the scope. Forgets the last answer, because it may not include the change. */
export async function changeScope<T>(
  cloud: CloudAccess,
  slug: string,
  change: (client: ScopeClient) => Promise<T>,
): Promise<T> {
  try {
    return await change(new ScopeClient(cloud, slug));
  } finally {
    answers.delete(keyOf(cloud, slug));
  }
}
