/** Statistics about the team's work from the team cloud. Times are in milliseconds. */
export interface UsageTotals {
  taskCount: number;
  tokenCount: number;
  cacheTokenCount: number;
  costUsd: number;
  cacheSavingsUsd: number;
  activeUsers: number;
  durationMs: number;
  planCostUsd: number;
  planSavingsUsd: number;
}

export interface LaborRoi {
  valueUsd: number;
  hours: number;
  netUsd: number;
}

/** The statistics of one day, written as YYYY-MM-DD. */
export interface UsageDay {
  day: string;
  taskCount: number;
  tokenCount: number;
  costUsd: number;
  cacheSavingsUsd: number;
  planSavingsUsd: number;
  durationMs: number;
  activeUsers: number;
}

export interface UsageOverview {
  totals: UsageTotals;
  laborRoi: LaborRoi;
  trend: UsageDay[];
}

export interface MemberDay extends Omit<UsageDay, "planSavingsUsd" | "activeUsers"> {
  projects: string[];
  sessionCount: number;
  narrative: string | null;
}

export interface MemberUsage {
  tokenHash: string;
  /** The member's subscription for the agent, as their app reports it. */
  plan: string | null;
  totals: UsageTotals;
  laborRoi: LaborRoi;
  trend: MemberDay[];
}

export interface Engagement {
  members: {
    tokenHash: string;
    name: string;
    lastActiveDay: string | null;
    sessions7d: number;
    sessions30d: number;
  }[];
  neverOnboarded: { tokenHash: string; name: string }[];
}

export const LEADERBOARD_METRICS = ["tasks", "tokens", "savings", "planSavings", "hours"] as const;
export type LeaderboardMetric = (typeof LEADERBOARD_METRICS)[number];

/** The members are sorted by rank. */
export interface Leaderboard {
  members: { tokenHash: string; name: string; plan: string | null; value: number | null }[];
}

export interface HoursTokens {
  members: {
    tokenHash: string;
    name: string;
    plan: string | null;
    durationMs: number | null;
    tokens: number;
    cacheTokens: number;
    hoursIncludeCardTime: boolean;
  }[];
}

export interface CardTime {
  cards: {
    taskId: string;
    title: string | null;
    projectSlug: string | null;
    durationMs: number;
    users: number;
    lastActivity: string | number;
  }[];
}

export const AUDIT_KINDS = [
  "push",
  "merge",
  "skip-permissions-start",
  "assistant-approve",
  "assistant-reject",
] as const;
export type AuditKind = (typeof AUDIT_KINDS)[number];

export interface AuditLog {
  events: {
    id: string;
    occurredAt: string;
    member: string;
    kind: AuditKind;
    project: string;
    subject: string;
    detail: unknown;
  }[];
}

export interface UsageSettings {
  hoursPerTask: number;
  hourlyRateUsd: number;
  planCostPerSeatUsd: number;
  /** The number of seats that the organization pays for. Null to count the active members instead. */
  planSeats: number | null;
}

/** A member of the organization, identified by the hash of their token. */
export interface AdminUser {
  tokenHash: string;
  name: string;
  email?: string;
  role: "admin" | "member";
  lastSeenAt: string;
  createdAt: string;
}
