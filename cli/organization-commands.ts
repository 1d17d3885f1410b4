/*
 * Describes commands as data: a path, help texts, arguments, options and a function that loads the
 * action. The parser builds its commands from rows of this type and returns the called row with
 * its input. Each load imports its module only when it is called, so reading the table doesn't
 * load the commands' code. The first two rows also need the config and return a function that
 * keeps it, while the others return the module's function itself.
 */
import type { CommandRow } from "./command-table.js";

/** Commands for an organization's chips, brand and websites. */
export const ORGANIZATION_COMMANDS: readonly CommandRow[] = [
  {
    path: "capabilities-seed",
    description:
      "One-off: capture the installed chip skills into the cloud capability registry. Dry-run by default; " +
      "--apply publishes. Reads the installed skill directories only, never writes them.",
    options: [
      {
        flags: "--apply",
        description: "Actually publish. Without this, only reports what would be sent.",
      },
      {
        flags: "--family <name>",
        description:
          "Publish only one family (marketing, proposals). Without it, both are published from this machine, " +
          "which will revert another person's unpublished edits to the family you did not touch.",
      },
    ],
    // The row has no arguments, so the parser's input is just the options object.
    async load(config) {
      const { seedRegistry } = await import("./commands/capabilities-seed.js");
      return (options) => seedRegistry(config, options);
    },
  },
  {
    path: "chips-draft",
    description:
      "Save the chip packages in resources/chips as registry drafts. Dry-run by default; --apply saves. Only " +
      "updates chips the registry already has, and never submits or publishes.",
    arguments: [
      { name: "[ids...]", description: "Package ids to save. Without any, every package is used." },
    ],
    options: [
      {
        flags: "--apply",
        description: "Actually save the drafts. Without this, only prints what would be saved.",
      },
    ],
    // The parser collects the variadic argument into one array ahead of the options: `chips-draft
    // a b --apply` gives ["a", "b"] and { apply: true }. Without ids, the array is empty.
    async load(config) {
      const { saveChipDrafts } = await import("./commands/chips-draft.js");
      return (ids, options) => saveChipDrafts(config, ids, options);
    },
  },
  {
    path: "brand import",
    description: "Moved to Quellan: php artisan brand:import <organization> --yaml=<file>",
    takesAnything: true,
    // Because of takesAnything, an old call with an organization and `--yaml` still gets this
    // explanation instead of a usage error. A bare `brand import` goes through plainCall with no
    // input at all, so the action can't count on an options object.
    load: async () => (await import("./commands/brand-import.js")).explainBrandImport,
  },
  {
    path: "backfill-sites",
    description: "Seed the deployed-sites registry from the monorepo",
    options: [{ flags: "--dry-run", description: "Report what would be created without writing" }],
    // Here writing is the default, unlike in the rows with `--apply`. The flag arrives as
    // options.dryRun.
    load: async () => (await import("./commands/sites/backfill.js")).backfillSites,
  },
  {
    path: "sites list",
    description: "Print the deployed-sites registry as TSV",
    options: [{ flags: "--status <status>", description: "Only rows with this status" }],
    // Without the flag, options.status is undefined.
    load: async () => (await import("./commands/sites/list.js")).listSites,
  },
  {
    path: "sites apply",
    description: "Apply a `sites list` TSV back to the registry",
    arguments: [{ name: "<file>", description: "Path to the edited TSV" }],
    options: [{ flags: "--dry-run", description: "Report what would change without sending anything" }],
    // Gets the file first, then the options. The angle brackets make the parser refuse a call
    // without a file.
    load: async () => (await import("./commands/sites/apply.js")).applySites,
  },
  {
    path: "sites register",
    description: "Register a site that lives in its own repo (never in the monorepo)",
    arguments: [{ name: "<repo>", description: "owner/name, or a full git URL" }],
    options: [
      { flags: "--path <repoPath>", description: "Where the build lives inside that repo", default: "." },
    ],
    // The default means that options.path is "." if the flag is left out.
    load: async () => (await import("./commands/sites/register.js")).registerSite,
  },
  {
    path: "sites link-wordpress",
    description: "Link a WordPress site-registry entry into the deployed-sites registry",
    options: [
      {
        flags: "--site <wpSiteId>",
        description: "Id of the entry in the WordPress site registry (Settings → Connections → WordPress)",
        isRequired: true,
      },
      {
        flags: "--name <name>",
        description: "Display name for the deployed-sites row",
        isRequired: true,
      },
      {
        flags: "--client <clientSlug>",
        description: "Client slug for the deployed-sites row",
        isRequired: true,
      },
      { flags: "--live-url <url>", description: "The site's live URL, if it has gone live" },
    ],
    // The parser refuses the call unless the three required flags are given, so only liveUrl can
    // be undefined.
    load: async () => (await import("./commands/sites/link-wordpress.js")).linkWordpressSite,
  },
];
