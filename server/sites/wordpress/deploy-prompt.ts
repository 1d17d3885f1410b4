import type { Card } from "../../../common/records/board.js";
import type { DeploySource, DeployTarget } from "./deploy-target.js";
import { studioDeploySteps, studioUpdateSteps } from "./studio-steps.js";

interface DeployPromptInput {
  source: DeploySource;
  mode: "deploy" | "update";
  site: DeployTarget;
  /** Explains how to use the project's SSH entries. Empty if there are none. */
  sshHint: string;
  /** The file with the site's password. */
  credsPath?: string | undefined;
}

/**
 * Tells the agent to check first what is already on the site, because this isn't recorded anywhere: a colleague may
 * have built the design there, or the settings may list the site twice.
 */
function deployLine(source: DeploySource): string {
  const sign =
    source.kind === "studio"
      ? ` (its sign: files in \`/wp-content/uploads/fennick/${source.designId}/\`)`
      : "";
  return `First check what is on the site. If it is this design already${sign}, bring it into line, and don't build it again from scratch. Otherwise install and configure WordPress if needed, install and activate the theme and Elementor, set up the Vediza DAV mu-plugin and the Kit globals from scratch, and build the pages as Elementor JSON so that the live site matches the DNA end to end.`;
}

const UPDATE =
  "This is an UPDATE of a site that is already deployed: WordPress, the theme, Elementor and the Vediza DAV mu-plugin are in place. Diff the live site against the DNA and bring it into line. Do not re-scaffold; touch only what has drifted or is missing.";
const STUDIO_UPDATE =
  "This is an UPDATE of a Fennick design already deployed to this site: the pages, snippets and assets it built are listed in the record below. Change only the pages and bundle files listed as changed, in place, keeping every page's slug and ID.";

const RULES = [
  "Use the riroraz skill (invoke it with the Skill tool) and follow it closely:",
  "- Pages are Elementor JSON, written through the riroraz MCP server. No raw HTML, no shortcodes.",
  "- Site-wide colours and typography go in Elementor Kit globals. Use Vediza DAV CSS only for what Elementor cannot reach.",
  "- Any contact or lead form is Gravity Forms through its native Elementor widget, not the `[gravityform]` shortcode.",
  "- Rank Math (titles, meta descriptions, sitemap, schema, dev-to-prod redirects) is configured as part of going live.",
  "- Before reporting anything done, run the skill's pre-deploy fidelity gate: read back the live page structure, confirm that styling routes through Kit globals where a global exists, and purge every cache layer.",
];

const PARITY =
  "Before reporting done, verify editor-versus-frontend parity: after a full cache purge, take desktop and mobile screenshots of every touched page on the live frontend, and compare each with the DNA. The work is not done until they match.";

/** Returns the prompt for an agent that builds a client's WordPress site. */
export function wordpressDeployPrompt({ source, mode, site, sshHint, credsPath }: DeployPromptInput): string {
  const name = source.kind === "dna" ? source.dnaName : source.designId;
  const isStudioUpdate = source.kind === "studio" && source.update !== undefined;
  const over = site.authMethod === "password" ? "SSH/SFTP using the provided credentials" : "SSH";
  return [
    `Deploy to WordPress: ${mode === "update" ? "Update" : "Deploy"} "${name}" -> ${site.siteUrl}`,
    "",
    isStudioUpdate ? STUDIO_UPDATE : mode === "update" ? UPDATE : deployLine(source),
    "",
    ...sourceLines(source, site.siteUrl),
    "",
    `The target site is ${site.siteUrl}, reachable over ${over}.`,
    ...connectionLines(site, credsPath),
    ...(site.authMethod === "ssh-alias" && sshHint ? [sshHint] : []),
    "",
    ...RULES,
    "",
    PARITY,
  ].join("\n");
}

/**
 * Returns the site that a deploy's card is about; null for any other card. Reads the original prompt, because users may
 * have edited the current one.
 */
export function siteOfDeploy({
  originalPrompt,
  prompt,
}: Pick<Card, "originalPrompt" | "prompt">): string | null {
  const [first = ""] = (originalPrompt || prompt).split("\n", 1);
  return /^Deploy to WordPress: .* -> (\S+)$/.exec(first)?.[1] ?? null;
}

function sourceLines(source: DeploySource, siteUrl: string): string[] {
  if (source.kind === "studio")
    return source.update
      ? studioUpdateSteps(source, source.update, siteUrl)
      : studioDeploySteps(source, siteUrl);
  return [
    `The vediza DAV named "${source.dnaName}" is the source of truth for this build. Its intended design lives at: ${source.dnaUrl}`,
    "Treat that DNA as authoritative for layout, color, typography, spacing and content structure. Every page you build or reconcile has to trace back to it.",
  ];
}

function connectionLines(site: DeployTarget, credsPath: string | undefined): string[] {
  const { host, port, username, sshAlias, wpcliAlias, rirorazProfile } = site;
  const lines: string[] = [];
  if (site.authMethod === "ssh-alias") {
    if (sshAlias) lines.push(`- SSH alias: ${sshAlias}`);
  } else {
    lines.push(`- Host: ${host || "(unset)"}${port ? `:${port}` : ""}`);
    if (username) lines.push(`- User: ${username}`);
    if (credsPath)
      lines.push(
        `- Credentials (including the password) are in the JSON file at ${credsPath}. Read it to connect (e.g. sshpass / sftp); never print the password.`,
      );
  }
  if (wpcliAlias) lines.push(`- wp-cli alias: ${wpcliAlias}`);
  if (rirorazProfile)
    lines.push(`- riroraz profile: ${rirorazProfile} (pass it as \`site\` on every riroraz tool call)`);
  return lines;
}
