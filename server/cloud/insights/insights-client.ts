import { addressPart } from "../../lib/plain-name.js";
import { readAnswer } from "../../store/cloud/cloud-api.js";
import { cloudFetch, jsonRequest } from "../../store/cloud/cloud-fetch.js";
import {
  platformCloudConfig,
  usableCloud,
  withoutTrailingSlashes,
} from "../../store/cloud/platform-cloud-config.js";
import type { CloudAccess, StoreContext } from "../../store/context.js";

export const SUGGESTION_STATES = ["new", "accepted", "dismissed"] as const;
export type SuggestionState = (typeof SUGGESTION_STATES)[number];

/** What a weekly look at the team's work has found. */
export interface Suggestion {
  id: string;
  category: "health" | "workflow" | "cost" | "memory" | "project";
  severity: "high" | "medium" | "low";
  state: SuggestionState;
  title: string;
  body: string;
  /** JSON text. */
  evidence?: string;
  project_slug?: string;
  machine_id?: string;
}

export interface Suggestions {
  suggestions: Suggestion[];
  lastRunAt: string | number | null;
  /** Figures about money are not for this member. */
  costHidden: boolean;
}

export interface Spend {
  provider: string;
  /** YYYY-MM. */
  period: string;
  amountUsd: number;
}

/** Null without the team's platform. */
export function insightsClientOf({ config }: Pick<StoreContext, "config">): InsightsClient | null {
  const cloud = usableCloud(platformCloudConfig(config));
  return cloud && new InsightsClient(cloud);
}

export class InsightsClient {
  private readonly address: string;
  private readonly access: { apiToken: string };

  constructor({ workersUrl, apiToken }: CloudAccess) {
    this.address = withoutTrailingSlashes(workersUrl);
    this.access = { apiToken };
  }

  spend = (): Promise<{ rows: unknown[] }> => this.send("/api/insights/spend");
  recordSpend = (spend: Spend): Promise<unknown> =>
    this.send("/api/insights/spend", jsonRequest("POST", spend));
  suggestions = (limit = 200): Promise<Suggestions> => this.send(`/api/suggestions?limit=${limit}`);

  setSuggestionState(id: string, state: SuggestionState): Promise<unknown> {
    return this.send(`/api/suggestions/${addressPart(id, "suggestion")}`, jsonRequest("PATCH", { state }));
  }

  private async send<T>(path: string, init: RequestInit = {}): Promise<T> {
    const response = await cloudFetch(this.access, `${this.address}${path}`, init);
    if (response.ok) return readAnswer(response);
    const said = (await response.text().catch(() => "")).slice(0, 200);
    throw new Error(`insights ${response.status}: ${said}`);
  }
}
