/** How well AI answer engines can read a static site. */
export interface GeoResult {
  /** 0 to 100 */
  score: number;
  /** "A" to "F" */
  grade: string;
  checks: unknown[];
  findings: GeoFinding[];
  exitCode?: number;
}

/**
 * One problem found on the site. A severity of "block" fails the grade check whatever the letter
 * is; the other fields only feed the prompt.
 */
export interface GeoFinding {
  severity: string;
  id: string;
  name: string;
  fix: string;
}

/**
 * Higher is better, which the letters themselves wouldn't give, since "A" sorts before "B". Keys
 * are capitals, and a lower-case grade isn't found.
 */
const RANKS = new Map([
  ["A", 4],
  ["B", 3],
  ["C", 2],
  ["D", 1],
  ["F", 0],
]);
/**
 * Equals the rank of "B", the default minimum, so an unknown minimum such as "E" demands a B
 * instead of letting everything pass.
 */
const DEFAULT_RANK = 3;

export function meetsGeoGrade({ grade, findings }: GeoResult, minimum = "B"): boolean {
  // The two fallbacks differ on purpose of strictness: an unknown grade counts as 0, like "F", and
  // so meets only a minimum of "F".
  const isGoodEnough = (RANKS.get(grade) ?? 0) >= (RANKS.get(minimum) ?? DEFAULT_RANK);
  return isGoodEnough && !findings.some(({ severity }) => severity === "block");
}

/** The prompt for an agent that fixes the findings. */
export function geoEditorPrompt(
  { score, grade, findings }: Pick<GeoResult, "score" | "grade" | "findings">,
  folder: string,
): { system: string; user: string } {
  // Gives one line per finding, such as "- [warn] g1 (Title): Add one". If there are none, the
  // prompt says so in their place.
  const gaps = findings.map(({ severity, id, name, fix }) => `- [${severity}] ${id} (${name}): ${fix}`);
  return {
    system:
      "You are a GEO (generative engine optimization) editor. You improve an already-built static site's discoverability for AI answer engines by adding the missing technical structure. You never change the visual design, and you never invent facts.",
    user: [
      `The static site at ${folder} scored ${score}/100 (grade ${grade}) for GEO. Close these gaps by editing the site's files in place:`,
      "",
      ...(gaps.length > 0 ? gaps : ["(no specific gaps reported)"]),
      "",
      "Rules:",
      "- Add the missing <head> tags (title, meta description, canonical, Open Graph, Twitter), JSON-LD (Organization or LocalBusiness, plus WebSite and FAQPage), and any missing sitemap.xml / robots.txt / llms.txt at the site root.",
      "- Add semantic landmarks (header/main/footer) where missing and keep exactly one <h1> per page. Add an FAQ section only when the existing content supports real questions.",
      "- FACTS RULE (non-negotiable): use only facts already present in the site's content. Never invent an address, phone, rating, price, or statistic to fill a schema field. Omit an unknown field rather than fabricate it.",
      "- Do not restyle or restructure the visible design. Only add GEO structure.",
      'When done, output ONLY this JSON on the final line: {"ok":true}',
    ].join("\n"),
  };
}
