import { withoutEnd } from "./without-end.js";

/** Mail domains as people type or paste them: with scheme, "@" or path, separated by blanks or commas. */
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

/** The domain of a sender text such as "Ann Lee <ann@client.example>"; null when it has none. */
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

/** Shorter labels, as in "ab.example", turn up in names by chance. */
const SHORTEST_LABEL = 3;

/** The slugs of the projects that claim a mail domain, followed by those whose name speaks of it. */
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
