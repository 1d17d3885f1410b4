import { withoutEnd } from "./without-end.js";

/** Reads mail domains as people type or paste them: with a scheme, "@" or path, separated by spaces or commas. */
export function parseDomainList(text: string): string[] {
  const domains = text.split(/[\s,]+/).map((piece) => {
    const [host = ""] = piece
      .toLowerCase()
      .replace(/^https?:\/\//, "")
      .replace(/^@/, "")
      .split("/");
    return host;
  });
  return [...new Set(domains.filter((domain) => domain.includes(".")))];
}

/** The domain of a sender such as "Ann Lee <ann@client.example>". Null if there is none. */
export function senderDomain(from: string): string | null {
  const address = (/<([^<>]*)>/.exec(from)?.[1] ?? from).trim().toLowerCase();
  const at = address.lastIndexOf("@");
  if (at < 0) return null;
  const [domain = ""] = withoutEnd(address.slice(at + 1), "> ").split("/");
  return domain.includes(".") ? domain : null;
}

interface ClientProject {
  slug: string;
  name: string;
  clientDomains?: string[] | undefined;
}

/**
 * Shorter parts of a domain, such as "ab" in "ab.example", aren't searched in project names, because they often appear
 * there by chance.
 */
const SHORTEST_LABEL = 3;

/**
 * Returns the projects that list a mail domain as their client's, followed by those whose name contains the main part
 * of the domain, such as "client" in "client.example".
 */
export function projectsForEmailDomain(domain: string, projects: readonly ClientProject[]): string[] {
  const wanted = domain.toLowerCase();
  const parts = wanted.split(".");
  const label = parts.at(-2) ?? wanted;
  const claimed = projects.filter((project) =>
    project.clientDomains?.some((known) => known.toLowerCase() === wanted),
  );
  const named =
    label.length < SHORTEST_LABEL
      ? []
      : projects.filter((project) =>
          project.name
            .toLowerCase()
            .replace(/[^a-z0-9]/g, "")
            .includes(label),
        );
  return [...new Set([...claimed, ...named].map((project) => project.slug))];
}
