/*
 * Renders brand guides and compares the whole text, because comments, indentation and the order of
 * sections must survive the edits. `guideOf` checks the fixed first line and returns the rest, so
 * that the tests only spell out the guide itself. The cases cover the three things that are put
 * into a guide: the organization's voice, local file paths and the sending policy.
 */
import { describe, expect, it } from "vitest";
import { NEUTRAL_BRAND, type OrgBrand } from "../org-brand.js";
import { renderBrandingYml } from "./branding-yml.js";

const HEAD =
  "# Written by Plenara from the Acme brand. Change it in Quellan, the organization's Brand page. Edits here are replaced.\n";
/**
 * The quotes must be escaped in the YAML. `$&` has a special meaning in the replacement text of
 * `String.replace`, so it shows whether values are inserted literally.
 */
const voice = { tone: 'Warm, "dry"', bannedWords: ["synergy"], bannedPhrases: [], rules: ["Say $& plainly"] };
const VOICE = [
  ...["", "voice:", '  tone: "Warm, \\"dry\\""', "  banned_words:", '    - "synergy"'],
  ...["  banned_phrases: []", "  rules:", '    - "Say $& plainly"', ""],
].join("\n");

function guideOf(lines: string[], more: Partial<OrgBrand> = {}, files?: { logoPath?: string }): string {
  const guideYaml = lines.join("\n");
  const text = renderBrandingYml({ ...NEUTRAL_BRAND, companyName: "Acme", guideYaml, ...more }, files);
  expect(text?.startsWith(HEAD)).toBe(true);
  return text?.slice(HEAD.length) ?? "";
}

const yaml = (...lines: string[]) => `${lines.join("\n")}\n`;
/**
 * What is appended to a guide without an e-mail section. It comes after the guide's own lines but
 * before the voice.
 */
const POLICY = ["email:", "  sendPolicy: draft_only"];

describe("renderBrandingYml", () => {
  it.each([
    ["indented lines", ["voice:", "  tone: Cold", "", "  rules: [a]", "font: Inter"]],
    ["a comment inside", ["voice:", "  tone: Cold", "# Agreed in May", "", "  rules: [a]", "font: Inter"]],
    [
      "a list from the first column",
      ["voice:", "# Ours", "- tone: Cold", "-", "  rules: [a]", "font: Inter"],
    ],
  ])("replaces the guide's voice with the organization's if the guide has %s", (_, lines) => {
    // The old voice must go completely, including the lines after a blank line or a comment. If
    // `rules` stayed behind, it would end up outside any section.
    expect(guideOf(lines, { voice })).toBe(yaml("font: Inter", ...POLICY) + VOICE);
  });

  it("keeps a comment with the section after it", () => {
    const lines = ["voice:", "  tone: Cold", "# Type", "font: Inter"];
    expect(guideOf(lines, { voice })).toBe(yaml("# Type", "font: Inter", ...POLICY) + VOICE);
  });

  it("inserts this machine's file paths only where the guide has paths", () => {
    const lines = ["path: a", "logo:", "    alt: Acme", "    path: old.svg", "other:", "  path: b"];
    // Only the `path` inside `logo` may change, and it keeps its indentation of four spaces. The
    // entries of the same name at the top and in `other` stay as they are.
    const text = guideOf(lines, {}, { logoPath: '/home/$&/a "b".svg' });
    expect(text).toBe(
      yaml(
        ...["path: a", "logo:", "    alt: Acme", '    path: "/home/$&/a \\"b\\".svg"', "other:", "  path: b"],
        ...POLICY,
      ),
    );
    expect(guideOf(["logo:", "  alt: Acme"], {}, { logoPath: "/a.svg" })).not.toContain("/a.svg");
  });

  it.each([
    ["a policy of its own", ["email:", "    footer: yes", "    sendPolicy: send_allowed", "", ""], 4],
    ["no entries", ["email: # soon", "font: Inter"], 2],
    ["a comment first", ["email:", "# Footer", "   footer: yes"], 3],
  ])("adds the sending policy to an e-mail section with %s", (_, lines, indent) => {
    // Builds the expected text from the input: the old policy and the blank lines are dropped, and
    // the new policy goes directly below the header, even before a comment. Its indentation is
    // that of the first real entry, or two spaces if there is none.
    const [head = "", ...rest] = lines.filter((line) => line && !line.includes("sendPolicy"));
    const policy = `${" ".repeat(indent)}sendPolicy: draft_only`;
    expect(guideOf(lines)).toBe(yaml(head, policy, ...rest));
  });

  it.each([
    ["a value on its line", ["email: {footer: yes}"]],
    ["a list", ["email:", "- footer"]],
    ["tabs", ["email:", "\tfooter: yes"]],
  ])("adds no policy to an e-mail section with %s", (_, lines) => {
    // An entry below any of these headers could make the YAML invalid, so the guide must come back
    // unchanged.
    expect(guideOf(lines, { emailSendPolicy: "send_allowed" })).toBe(yaml(...lines));
  });

  it("returns null without a guide, and keeps a company name with a line break on one line", () => {
    expect(renderBrandingYml({ ...NEUTRAL_BRAND, companyName: "Acme", guideYaml: " \n" })).toBeNull();
    const text = renderBrandingYml({
      ...NEUTRAL_BRAND,
      companyName: "A\nemail: x",
      guideYaml: "font: Inter",
    });
    // With the line break kept, "email: x" would be the second line here and count as a section.
    expect(text?.split("\n")[1]).toBe("font: Inter");
  });
});
