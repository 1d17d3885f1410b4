/*
 * Tests the parser on small inputs, then compares the real manual with the source code of the
 * interface. The sources are read as plain text. From them come the `data-help` marks, which must
 * lead to a text, and the visible texts, which must include each name that the manual prints in
 * bold.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { parseSync } from "vite";
import { describe, expect, it } from "vitest";
import { docPages, locationOfRef, parseDocLink, resolveHelpRef } from "./doc-pages.js";
import { manualPages } from "./manual-pages.js";
import { parseDocsIndex } from "./parse-docs-index.js";

/**
 * The folder that holds `common`, `web-ui` and `docs`.
 */
const root = resolve(import.meta.dirname, "../../..");

/** All pages with their sections. */
const contents = new Map(
  Object.entries({
    "start-a-project": ["before", "add", "first-task", "finish", "teammates", "problems"],
    "live-site-review": ["before", "link", "customer", "answer", "fix", "close"],
    "design-review": ["make", "publish", "share", "feedback", "new-version", "email"],
    board: ["start-task", "watch", "review", "pull-requests", "status", "more", "problems"],
    cowork: ["recent", "actions", "chat", "resources"],
    emails: ["about", "email", "send"],
    focus: ["sessions", "folder", "header", "spawn", "console", "changes", "rail", "keys"],
    home: ["filters", "search", "expand", "join", "card"],
    inbox: ["setup", "list", "actions"],
    lab: ["blueprints", "new", "canvas", "inspector", "share"],
    reviews: ["filters", "actions", "merge", "live-sites"],
    sidebar: ["add-project", "projects", "sessions", "help"],
  }),
);

/**
 * Tests are left out, because their strings and marks would otherwise count as parts of the
 * screen.
 */
const sources = ["common", "web-ui"].flatMap((folder) =>
  readdirSync(join(root, folder), { recursive: true, encoding: "utf8" })
    .filter((name) => /\.tsx?$/.test(name) && !name.includes(".test."))
    .map((name) => ({ name, text: readFileSync(join(root, folder, name), "utf8") })),
);

describe("a page of the manual", () => {
  it("is split into sections, whatever its line endings are", () => {
    // Has Windows line endings, spaces after an id and a deeper heading without an id, which must
    // stay in the body.
    const text = "# Title\r\nIntro\r\n\r\n## One {#one}  \r\n### Free\r\nBody\r\n## Two {#two}\r\n";
    expect(parseDocsIndex("page", text)).toEqual({
      page: "page",
      kind: "screen",
      title: "Title",
      intro: "Intro",
      sections: [
        { heading: "One", id: "one", body: "### Free\nBody" },
        { heading: "Two", id: "two", body: "" },
      ],
    });
  });

  it("makes the build fail if a section has no id", () => {
    const { transform } = manualPages();
    // The file's number is dropped, so "2-a.md" becomes the page "a". The "guides/" folder makes
    // it a guide, which puts that folder into the message.
    expect(() => transform("# A\n## B", "/x/docs/user/guides/2-a.md")).toThrow(
      'docs/user/guides/a.md: section "## B" has no {#id}',
    );
    // A file outside the manual's folder must pass through the plugin untouched, even if it is
    // Markdown.
    expect(transform("# A", "/x/docs/architecture.md")).toBeUndefined();
  });
});

describe("the manual", () => {
  it.each(docPages.map((doc) => [doc.page, doc] as const))("has all sections of %s", (page, doc) => {
    // Compares the order too. A page that `contents` doesn't list fails here, because its expected
    // value is undefined.
    expect(doc.sections.map(({ id }) => id)).toEqual(contents.get(page));
    // `resolveHelpRef` returns null for a whole page without an intro.
    expect(doc.intro).not.toBe("");
  });

  it("has no link to a text that doesn't exist", () => {
    const texts = docPages.flatMap(({ intro, sections }) => [intro, ...sections.map(({ body }) => body)]);
    const links = texts.flatMap((text) => [...text.matchAll(/\]\(([^)]+)\)/g)].map(([, href = ""]) => href));
    // If the pattern stopped matching, the list of dead links would be empty and the test would
    // pass without checking anything.
    expect(links.length).toBeGreaterThan(5);
    // A link of any other form, such as a web address, counts as dead too, because `parseDocLink`
    // returns null for it.
    const dead = links.filter((href) => {
      const location = parseDocLink(href);
      return (
        !location ||
        !resolveHelpRef(location.section ? `${location.page}#${location.section}` : location.page)
      );
    });
    expect(dead).toEqual([]);
  });

  it("explains each marked area of a screen", () => {
    // Finds only references written as literal strings in double quotes.
    const marks = sources.flatMap(({ text }) =>
      [...text.matchAll(/(?:data-help|dataHelp)="([^"]+)"/g)].map(([, ref = ""]) => ref),
    );
    expect(marks.length).toBeGreaterThan(15);
    expect(marks.filter((ref) => !resolveHelpRef(ref))).toEqual([]);
  });

  it("calls everything by its name on the screen", () => {
    // A bold name must equal a whole text or a whole piece of a template. Being part of a longer
    // text isn't enough.
    const shown = new Set(sources.flatMap(({ name, text }) => textsIn(name, text)));
    // The page is kept beside each name so that a failure shows where to look.
    const names = docPages.flatMap(({ page, intro, sections }) =>
      [intro, ...sections.map(({ body }) => body)].flatMap((text) =>
        [...text.matchAll(/\*\*(.+?)\*\*/g)].map(([, name = ""]) => ({ page, name })),
      ),
    );
    expect(names.filter(({ name }) => !shown.has(name))).toEqual([]);
  });
});

// Unknown and absent references both fall back to the first guide.
it.each([
  ["home#filters", { page: "home", section: "filters" }],
  ["home", { page: "home", section: "" }],
  ["nowhere", { page: "start-a-project", section: "" }],
  [undefined, { page: "start-a-project", section: "" }],
])("opens the right place for the reference %s", (ref, location) => {
  expect(locationOfRef(ref)).toEqual(location);
});

/** Returns all texts that the code may show. If a text contains values, returns the pieces around them. */
function textsIn(name: string, source: string): string[] {
  const texts: string[] = [];
  // Walks through all properties of the syntax tree, whatever the node's type, so texts in
  // attributes and plain constants are found too.
  const visit = (value: unknown): void => {
    if (typeof value !== "object" || value === null) return;
    const type = Reflect.get(value, "type");
    const text = Reflect.get(value, "value");
    if ((type === "JSXText" || type === "Literal") && typeof text === "string") {
      // JSX text may run over several lines, so line breaks and indentation become single spaces.
      texts.push(text.replace(/\s+/g, " ").trim());
    }
    // Here `value` is an object with the raw and the cooked text. `Help: ${heading}` yields
    // "Help:" and an empty string.
    if (type === "TemplateElement") texts.push(String(Reflect.get(Object(text), "cooked")).trim());
    for (const child of Object.values(value)) visit(child);
  };
  visit(parseSync(name, source).program);
  return texts;
}
