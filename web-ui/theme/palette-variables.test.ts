/*
 * Checks the palette table and the CSS variables made from it. The main test rebuilds, for each
 * palette, the backgrounds that text can be on, by mixing tints into the surfaces, and measures
 * the contrast of the text, badge, border and code colours there. Other tests cover grouping, the
 * brightness of input fields, distinct text greys, and the state colours that are written both in
 * code and in the style sheets.
 */
import { readFileSync } from "node:fs";
import { describe, expect, it } from "vitest";
import { contrastRatio, mixColors, relativeLuminance } from "../../common/color-math.js";
import { paletteCssVariables, stateColors, textCssVariables } from "./palette-variables.js";
import { appPalettes, paletteById, paletteGroups } from "./palettes.js";

/**
 * The order matters: the contrast test takes the first two as page and panel.
 */
const surfaceNames = ["--color-bg", "--color-surface-1", "--color-surface-2", "--color-elev"] as const;
const tones = ["accent", "blocked", "running", "review", "warn", "done"] as const;

describe("palettes", () => {
  it("are in their groups, and their id says whether they are light", () => {
    // The counts are exact, so a palette added to the table must be counted here too.
    expect(paletteGroups().map(({ group, palettes }) => [group, palettes.length])).toEqual([
      ["Plenara", 2],
      ["Marrowby", 2],
      ["Brambly", 2],
      ["Modern", 14],
      ["Classic", 4],
      ["Accessible", 4],
    ]);
    // The first-paint script has only the id to tell light from dark, so a wrong ending would give
    // the page the wrong mode until the app's module runs.
    for (const { id, mode } of appPalettes) expect(id.endsWith("-light")).toBe(mode === "light");
    expect(paletteById("gone").id).toBe("iris-dark");
  });

  it.each([
    [
      "iris-dark",
      { "--color-elev": "#31353e", "--color-accent-ink": "#15171d", "--color-accent-text": "#a39bff" },
    ],
    [
      "iris-light",
      { "--color-elev": "#eef0f4", "--color-accent-ink": "#ffffff", "--color-accent-text": "#4b41d0" },
    ],
    ["monokai-dark", { "--color-accent-ink": "#0b0b0b", "--color-blocked": "#ff6188" }],
  ])("become CSS variables: %s", (id, expected) => {
    const variables = paletteCssVariables(paletteById(id));
    expect(variables).toMatchObject(expected);
    // `toMatchObject` ignores additional keys, so the count is what notices an added or removed
    // variable.
    expect(Object.keys(variables)).toHaveLength(15);
  });

  it.each(appPalettes.map((palette) => [palette.id, palette] as const))(
    "keep text readable: %s",
    (_, palette) => {
      const raw = paletteCssVariables(palette);
      const text = textCssVariables(palette);
      // Looks in both sets, because `--color-contrast-border` comes from `textCssVariables`
      // despite its prefix, while the fills come from the raw set.
      const color = (name: `--${string}`) => text[name] ?? raw[name] ?? "missing";
      // Accent and blocked depend on the palette. The other tones are fixed for each mode and are
      // not among the CSS variables.
      const fillOf = (tone: (typeof tones)[number]) =>
        tone === "accent" || tone === "blocked" ? color(`--color-${tone}`) : stateColors[palette.mode][tone];
      // Failures are collected instead of thrown, so one run lists all unreadable pairs of a
      // palette with their ratios.
      const unreadable: string[] = [];
      const measure = (name: string, one: string, other: string, floor: number) => {
        const ratio = contrastRatio(one, other);
        if (ratio < floor) unreadable.push(`${name} on ${other}: ${ratio.toFixed(2)}`);
      };
      const surfaces = surfaceNames.map((name) => color(name));
      const [page = "", panel = ""] = surfaces;
      // A selected row has a tint of the accent colour, and any text or badge can be on it.
      const chosen = [page, panel].map((surface) => mixColors(surface, color("--color-accent"), 0.16));
      for (const ground of [...surfaces, ...chosen]) {
        for (const role of ["ink", "muted", "faint", ...tones]) {
          measure(role, color(`--text-color-${role}`), ground, 4.5);
        }
        // Some buttons have this tint too, for example "Complete" while it isn't the next step.
        for (const tone of tones) {
          // The shares 0.14, 0.16 and 0.12 in this test repeat `BADGE_TINT`, `CHOSEN_TINT` and
          // `CHANGED_TINT`, which aren't exported. Change both places together, or the test
          // measures backgrounds that the variables weren't made for.
          const tint = mixColors(ground, fillOf(tone), 0.14);
          measure(`${tone} badge`, color(`--text-color-${tone}-badge`), tint, 4.5);
        }
        const neutral = mixColors(ground, color("--color-muted"), 0.14);
        measure("neutral badge", color("--text-color-neutral-badge"), neutral, 4.5);
      }
      for (const surface of surfaces) {
        // Rings, borders and stripes are shapes and not text, so a ratio of 3 is enough for them.
        measure("focus ring", color("--color-accent-text"), surface, 3);
        measure("contrast border", color("--color-contrast-border"), surface, 3);
      }
      // Code must be readable on the page and on panels, also in added and removed lines.
      const syntax = Object.entries(text).filter(([name]) => name.startsWith("--app-syntax-"));
      // Without this count, a renamed prefix would leave the list empty, and the loops below would
      // pass without measuring anything.
      expect(syntax).toHaveLength(12);
      for (const surface of [page, panel]) {
        const changed = (["running", "blocked"] as const).map((tone) =>
          mixColors(surface, fillOf(tone), 0.12),
        );
        for (const ground of [surface, ...changed]) {
          for (const [name, value] of syntax) measure(name, value, ground, 4.5);
          for (const role of ["ink", "muted"]) measure(role, color(`--text-color-${role}`), ground, 4.5);
        }
      }
      measure("accent button", color("--color-accent-ink"), color("--color-accent"), 4.5);
      measure("danger button", color("--text-color-on-blocked"), color("--color-blocked"), 4.5);
      measure("done button", color("--text-color-on-done"), stateColors[palette.mode].done, 4.5);
      for (const [tone, fill] of Object.entries(stateColors[palette.mode])) {
        measure(`${tone} stripe`, fill, color("--color-surface-1"), 3);
      }
      expect(unreadable).toEqual([]);
    },
  );

  it.each(
    appPalettes.filter(({ mode }) => mode === "light").map((palette) => [palette.id, palette] as const),
  )("%s: no surface is brighter than a field, and a disabled field is darker", (_, palette) => {
    const brightness = (name: `--${string}`) => relativeLuminance(paletteCssVariables(palette)[name] ?? "");
    const field = brightness("--color-field");
    // Equal brightness passes, because nothing can be brighter than a field on a page that is
    // already white.
    expect(surfaceNames.filter((name) => brightness(name) > field)).toEqual([]);
    expect(field).toBeGreaterThan(brightness("--color-surface-2"));
  });

  it("have different colours for main, secondary and faint text", () => {
    // The set drops equal colours, so a size below 3 means that adjusting the contrast, or the
    // palette itself, made two roles the same.
    const merged = appPalettes.filter((palette) => {
      const text = textCssVariables(palette);
      return (
        new Set([text["--text-color-ink"], text["--text-color-muted"], text["--text-color-faint"]]).size < 3
      );
    });
    expect(merged).toEqual([]);
  });

  it("have the same state colours as the style sheet", () => {
    // The file order must match the modes below: the dark colours are looked for in `tokens.css`,
    // the light ones in `base.css`. The text must match exactly, including letter case and the
    // space after the colon.
    const css = ["tokens.css", "base.css"].map((name) =>
      readFileSync(new URL(name, import.meta.url), "utf8"),
    );
    for (const [index, mode] of (["dark", "light"] as const).entries()) {
      for (const [tone, color] of Object.entries(stateColors[mode])) {
        expect(css[index]).toContain(`--color-${tone}: ${color};`);
      }
    }
  });
});
