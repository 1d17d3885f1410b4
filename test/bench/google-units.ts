import { type CloudRequest, matchRoute, type Route } from "./cloud-http.js";

const MINUTE_MS = 60_000;
const MAILBOX = "/gmail/v1/users/me";

/** The price of requests to Gmail, in units. Other requests cost one unit. */
const PRICES: readonly (readonly [Route, number])[] = [
  [`GET ${MAILBOX}/threads`, 10],
  [`GET ${MAILBOX}/threads/*`, 120],
  [`POST ${MAILBOX}/threads/*/modify`, 10],
  [`GET ${MAILBOX}/messages`, 10],
  [`GET ${MAILBOX}/messages/*`, 20],
  [`GET ${MAILBOX}/labels`, 10],
  [`GET ${MAILBOX}/labels/*`, 10],
];
export const HEAD_PRICES = { threads: 40, messages: 20 } as const;

/** Google gives each user a number of units per minute, and refuses requests above that. */
export class GoogleUnits {
  perMinute = 6_000;
  /** The number of requests refused so far. */
  refused = 0;
  private readonly spent: { at: number; units: number }[] = [];

  spentLately(): number {
    const since = Date.now() - MINUTE_MS;
    return this.spent.reduce((sum, { at, units }) => (at > since ? sum + units : sum), 0);
  }

  /** Spends units. Returns false if the user has too few left. */
  take(units: number): boolean {
    if (this.spentLately() + units > this.perMinute) {
      this.refused++;
      return false;
    }
    this.spent.push({ at: Date.now(), units });
    return true;
  }

  takeFor(request: CloudRequest): boolean {
    return this.take(PRICES.find(([route]) => matchRoute(route, request))?.[1] ?? 1);
  }
}
