import { projectsForEmailDomain, senderDomain } from "../../../common/email-domains.js";
import type { TriageEntry } from "../../../common/mail/inbox.js";
import { isFreeMailDomain } from "../../lib/free-mail.js";
import { domainOf, parseAddressList } from "../mail/address-list.js";
import type { ClientProject } from "./known-client.js";

export interface ProjectMatch {
  slug: string | null;
  /** "chosen": by the user. "model": by an agent. */
  source: "chosen" | "card" | "email" | "domain" | "model" | "none";
  /** For the user. */
  reason: string;
  /** Several that claim the thread. */
  candidates?: string[];
}

/** In the registry's order. */
export interface MatchableProject extends ClientProject {
  slug: string;
  name: string;
}

export interface ThreadPeople {
  from: string;
  to: string;
  cc?: string | undefined;
  accountEmail: string;
  triage?: TriageEntry | undefined;
}

/** Saved on a project, they have never sorted a mail. Those of other mail providers do, and go on. */
const NEVER_SORTING: ReadonlySet<string> = new Set([
  "gmail.com",
  "googlemail.com",
  "outlook.com",
  "hotmail.com",
  "live.com",
  "yahoo.com",
  "icloud.com",
  "me.com",
  "aol.com",
  "proton.me",
]);

export function matchThreadToProject(
  { from, to, cc = "", accountEmail, triage }: ThreadPeople,
  projects: readonly MatchableProject[],
): ProjectMatch {
  const isThere = (slug: string | undefined) => projects.some((project) => project.slug === slug);
  const { project: chosen, card } = triage ?? {};
  if (chosen && chosen !== card?.slug && isThere(chosen)) {
    return { slug: chosen, source: "chosen", reason: "Assigned by you" };
  }
  if (card && isThere(card.slug)) {
    return { slug: card.slug, source: "card", reason: "Thread has a linked card" };
  }
  const emails = [from, to, cc]
    .flatMap(parseAddressList)
    .map(({ email }) => email)
    .filter((email) => !isOwnAddress(email, accountEmail));
  const domains = emails.map(domainOf).filter((domain) => !NEVER_SORTING.has(domain));
  return (
    claimed(projects, "clientEmails", emails, { source: "email", reason: "Saved address" }) ??
    claimed(projects, "clientDomains", domains, { source: "domain", reason: "Saved domain" }) ?? {
      slug: null,
      source: "none",
      reason: "No saved address or domain matches",
    }
  );
}

/** The user's own, or a colleague's. A mail provider's domain is nobody's own. */
function isOwnAddress(email: string, accountEmail: string): boolean {
  const me = accountEmail.trim().toLowerCase();
  const domain = domainOf(email);
  return email === me || (me.includes("@") && domain === domainOf(me) && !isFreeMailDomain(domain));
}

function claimed(
  projects: readonly MatchableProject[],
  field: "clientEmails" | "clientDomains",
  wanted: readonly string[],
  match: Pick<ProjectMatch, "source" | "reason">,
): ProjectMatch | null {
  const candidates = projects
    .filter((project) => project[field]?.some((saved) => wanted.includes(saved.toLowerCase())))
    .map(({ slug }) => slug);
  const [slug, ...others] = candidates;
  if (slug === undefined) return null;
  if (others.length === 0) return { slug, ...match };
  const reason = `Several projects claim this thread: ${candidates.join(", ")}`;
  return { slug: null, source: "none", reason, candidates };
}

/** A guess for a sender that nobody has assigned yet. */
export function suggestProjectForSender(from: string, projects: readonly MatchableProject[]): string | null {
  const domain = senderDomain(from);
  if (!domain || isFreeMailDomain(domain)) return null;
  const others = projects.filter(
    ({ clientDomains }) => !clientDomains?.some((saved) => saved.toLowerCase() === domain),
  );
  return projectsForEmailDomain(domain, others)[0] ?? null;
}

export interface SenderMapping {
  kind: "email" | "domain";
  value: string;
}

/** What a project can keep of a sender, the usual first: everybody at their domain, or them alone. Nothing of a colleague. */
export function senderMappings(from: string, accountEmail: string): SenderMapping[] {
  const email = parseAddressList(from)[0]?.email;
  if (!email || isOwnAddress(email, accountEmail)) return [];
  const domain = domainOf(email);
  const address: SenderMapping = { kind: "email", value: email };
  return isFreeMailDomain(domain) ? [address] : [{ kind: "domain", value: domain }, address];
}
