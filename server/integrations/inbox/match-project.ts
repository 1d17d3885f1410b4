import { projectsForEmailDomain, senderDomain } from "../../../common/email-domains.js";
import type { TriageEntry } from "../../../common/mail/inbox.js";
import { isFreeMailDomain } from "../../lib/free-mail.js";
import { domainOf, parseAddressList } from "../mail/address-list.js";
import type { ClientProject } from "./known-client.js";

export interface ProjectMatch {
  slug: string | null;
  /** "chosen": the user assigned the thread. "model": an agent recognized the project. */
  source: "chosen" | "card" | "email" | "domain" | "model" | "none";
  /** Why the thread matches this project, or no project. Shown to the user. */
  reason: string;
  /** The projects, if several claim the thread. */
  candidates?: string[];
}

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

/**
 * Mail providers whose domain never matches a project, even if a project has saved it. Saved domains of other providers
 * still match, because they did in earlier versions.
 */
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

/**
 * Checks whether an address belongs to the user or a colleague. Colleagues share the user's domain, unless it is a mail
 * provider's.
 */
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

/** Suggests a project for a sender that isn't assigned yet. Null if none fits. */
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

/**
 * Returns what a project can save to recognize a sender, the default first: their whole domain, or only their address.
 * Empty for the user and their colleagues.
 */
export function senderMappings(from: string, accountEmail: string): SenderMapping[] {
  const email = parseAddressList(from)[0]?.email;
  if (!email || isOwnAddress(email, accountEmail)) return [];
  const domain = domainOf(email);
  const address: SenderMapping = { kind: "email", value: email };
  return isFreeMailDomain(domain) ? [address] : [{ kind: "domain", value: domain }, address];
}
