import { projectsForEmailDomain, senderDomain } from "../../../common/email-domains.js";
import type { TriageEntry } from "../../../common/mail/inbox.js";
import { domainOf, parseAddressList } from "../mail/address-list.js";

export interface ProjectMatch {
  slug: string | null;
  /** "model": an agent has chosen. */
  source: "card" | "email" | "domain" | "model" | "none";
  /** For the user. */
  reason: string;
  /** Several that claim the thread. */
  candidates?: string[];
}

/** In the registry's order. */
export interface MatchableProject {
  slug: string;
  name: string;
  clientEmails?: string[] | undefined;
  clientDomains?: string[] | undefined;
}

export interface ThreadPeople {
  from: string;
  to: string;
  cc?: string | undefined;
  accountEmail: string;
  triage?: TriageEntry | undefined;
}

/** Anybody may have an address there, so they say nothing about a client. */
export const FREE_MAIL_DOMAINS: ReadonlySet<string> = new Set([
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
  if (triage?.card) return { slug: triage.card.slug, source: "card", reason: "Thread has a linked card" };
  const me = accountEmail.trim().toLowerCase();
  const ownDomain = me.includes("@") ? domainOf(me) : null;
  const emails = [from, to, cc]
    .flatMap(parseAddressList)
    .map(({ email }) => email)
    .filter((email) => email !== me && domainOf(email) !== ownDomain);
  const domains = emails.map(domainOf).filter((domain) => !FREE_MAIL_DOMAINS.has(domain));
  return (
    claimed(projects, "clientEmails", emails, { source: "email", reason: "Saved address" }) ??
    claimed(projects, "clientDomains", domains, { source: "domain", reason: "Saved domain" }) ?? {
      slug: null,
      source: "none",
      reason: "No saved address or domain matches",
    }
  );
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
  if (!domain || FREE_MAIL_DOMAINS.has(domain)) return null;
  const others = projects.filter(
    ({ clientDomains }) => !clientDomains?.some((saved) => saved.toLowerCase() === domain),
  );
  return projectsForEmailDomain(domain, others)[0] ?? null;
}

/** What a project keeps when a sender is assigned to it; null for a colleague. */
export function senderProjectMapping(
  from: string,
  accountEmail: string,
): { kind: "email" | "domain"; value: string } | null {
  const email = parseAddressList(from)[0]?.email;
  if (!email) return null;
  const domain = domainOf(email);
  const me = accountEmail.trim().toLowerCase();
  if (me.includes("@") && domainOf(me) === domain) return null;
  return FREE_MAIL_DOMAINS.has(domain) ? { kind: "email", value: email } : { kind: "domain", value: domain };
}
