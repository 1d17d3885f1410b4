/*
 * Builds the CSS of one presentation page as a single string from the presentation's look. Palette
 * and typefaces become custom properties on `:root`, which the rules after them read, such as
 * `var(--accent)` and `var(--f-display)`. Each mutation then adds a small block of its own rules.
 */
import type { Mutation, PresentationDna } from "../../../../../common/cowork/plans/presentation.js";
import { BASE_STYLE, LAST_STYLE } from "./base-style.js";
import { pageColors } from "./palettes.js";
import { pageTypefaces } from "./typefaces.js";

/** Small details by which two similar presentations differ. */
const MUTATION_STYLES: Record<Mutation, string> = {
  "oversized-numerals": `
.number{font-size:clamp(3.2rem,7vw,5.5rem);line-height:.9}
.section-index{font-size:clamp(1.2rem,1.9vw,1.6rem)}
`,
  "mono-ticker-labels": `
.eyebrow,.period,[data-section=channel] .section-index{display:inline-block;padding:.35rem .8rem;border:1px solid currentColor}
`,
  "rotated-section-index": `
@media (min-width:821px){
.section-index{position:absolute;top:.4rem;right:calc(100% + .6rem);margin:0;white-space:nowrap;writing-mode:vertical-rl;transform:rotate(180deg);opacity:.6}
.section-index+.section-title{margin-top:0}
}
`,
  "edge-bleed-rule": `
.slide:not([data-section=hero],[data-section=close]){box-shadow:inset 6px 0 var(--accent)}
`,
  "drop-cap": `
[data-section=summary] .lead{text-align:left}
[data-section=summary] .lead::first-letter{float:left;margin:.06em .12em 0 0;font:700 4.2em/.78 var(--f-display);color:var(--strong)}
`,
};

/** Returns the style sheet of a page. `more` can't override the rules for printing and reduced motion. */
export function pageStyle({ palette, typePairing, mutations }: PresentationDna, more = ""): string {
  const properties = Object.entries({ ...pageColors(palette), ...pageTypefaces(typePairing) });
  // The property names come without dashes, so `accent` turns into `--accent:#F2705F` for the
  // palette `ink-coral`.
  const root = `:root{${properties.map(([name, value]) => `--${name}:${value}`).join(";")}}`;
  // The order matters: between rules of equal weight the later one wins. Mutations can thus change
  // the base style, `more` can change both, and `LAST_STYLE` has the final word.
  return [root, BASE_STYLE, ...mutations.map((name) => MUTATION_STYLES[name]), more, LAST_STYLE].join("");
}
