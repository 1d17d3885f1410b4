/*
 * Checks the generated deck as text, without a browser. The deck tests read a sample or minimal
 * plan, render its slides and pick attributes or addresses out of the markup, or match patterns in
 * the generated scripts. The look tests measure the colours of the palettes and compare derived
 * values with fixed results. Expected slide modes follow from each section's index, so a change to
 * an arc or to the colour alternation shows up here.
 */
import { describe, expect, it } from "vitest";
import { contrastRatio } from "../../../../common/color-math.js";
import {
  type Depth,
  DNA_TRAITS,
  type PresentationChoices,
  type PresentationDna,
} from "../../../../common/cowork/plans/presentation.js";
import { readPlan } from "../../../../common/cowork/plans/read-plan.js";
import { pickPresentationDna } from "../look/draw-look.js";
import { SAMPLE_PLAN } from "../plan.fixture.js";
import { contrastInk } from "../portal/portal-style.js";
import { deckScripts } from "./deck-scripts.js";
import { renderPlanSections } from "./sections/render-sections.js";
import { pageColors } from "./style/palettes.js";
import { typefaceStylesheet } from "./style/typefaces.js";

const choices: PresentationChoices = { mood: "editorial", format: "both", dynamism: "full", depth: "full" };

/**
 * Overrides come after the picked traits, so a test fixes just the traits it depends on.
 */
function render(output: object, dna: Partial<PresentationDna> = {}, depth: Depth = "full"): string {
  return renderPlanSections(readPlan(output), { ...pickPresentationDna("a", choices), ...dna }, depth).text;
}

/** Returns the name and colour mode of each slide, such as "hero dark". */
const slidesOf = (html: string) =>
  [...html.matchAll(/<section class="slide" data-section="([\w-]+)"[^>]*? data-mode="(\w+)"/g)].map(
    ([, name, mode]) => `${name} ${mode}`,
  );

describe("a deck", () => {
  it("shows its sections in the order of its look, and alternates the colours", () => {
    // Light-led gives a tint at each index divisible by 3 except 0, which is dark. Here summary is
    // 1, why 2, personas 3 and the funnel starts at 4, so its slides use 4, 5 and 6: light, light,
    // tint. The slice ends before that last one.
    const light = slidesOf(render(SAMPLE_PLAN, { narrativeArc: "classic", colorMode: "light-led" }));
    expect(light.slice(0, 6)).toEqual([
      ...["hero dark", "summary light", "why light", "personas tint", "journey light", "journey light"],
    ]);
    // The three slides of the funnel count as one section, so the next one gets the colours of the second slide.
    const dark = { narrativeArc: "strategy-first", colorMode: "dark-led" } as const;
    // Dark-led gives a tint where the index leaves 2 when divided by 3. The portal header takes
    // index 1, so summary moves to 2 and the funnel to 3.
    expect(slidesOf(render({ ...SAMPLE_PLAN, portal: { preparedFor: "A" } }, dark)).slice(1, 7)).toEqual([
      ...[
        "portal-header dark",
        "summary tint",
        "journey dark",
        "journey dark",
        "journey tint",
        "pillars dark",
      ],
    ]);
  });

  it("is shorter as a pitch, and leaves out empty sections", () => {
    const pitch = slidesOf(render(SAMPLE_PLAN, { narrativeArc: "outcomes-first" }, "pitch"));
    expect(pitch.map((slide) => slide.split(" ")[0])).toEqual([
      ...["hero", "summary", "kpis", "budget", "personas", "journey", "journey", "journey", "pillars", "why"],
      "close",
    ]);
    // Summary has no check for empty content, so it appears even for a plan with just a title.
    const bare = render({ title: "Up" });
    expect(slidesOf(bare).map((slide) => slide.split(" ")[0])).toEqual(["hero", "summary", "close"]);
    expect(bare).toContain('href="#">Book a strategy call');
  });

  it("only links to pages, mails and calls", () => {
    const address = (url: string) =>
      /class="cta" href="([^"]*)"/.exec(render({ cta: { label: "Go", url } }))?.[1];
    // Browsers drop line breaks inside an address and spaces before it, so the third one would
    // still run as a script. A relative path is refused as well.
    expect(["mailto:a@b.test", "javascript:alert(1)", " java\nscript:alert(1)", "/x"].map(address)).toEqual([
      ...["mailto:a@b.test", "#", "#", "#"],
    ]);
    const hero = render({ heroImageUrl: "https://a.test/a'(b)\\c d.png" });
    // The quotes around the address show as &quot; because the whole style value is escaped again
    // for its attribute.
    expect(hero).toContain("--hero-img:url(&quot;https://a.test/a%27%28b%29%5Cc%20d.png&quot;)");
  });

  it("handles keys only in the deck format, and counts numbers up only if it has motion", () => {
    const scripts = (dynamism: "imagery" | "full", format: "scroll" | "deck") =>
      deckScripts(pickPresentationDna("a", { ...choices, dynamism }), { ...choices, format });
    // The pattern also requires the counting to come before the key handling in the joined script.
    expect(scripts("full", "deck")).toMatch(/data-count[\s\S]*keydown/);
    expect(scripts("imagery", "scroll")).not.toMatch(/data-count|preventDefault|dataset\.deck/);
  });
});

describe("a look", () => {
  it.each(DNA_TRAITS.palette)("is readable in %s", (palette) => {
    const colors = pageColors(palette);
    const grounds = { "": ["paper", "tint"], "dark-": ["dark-bg"] };
    for (const [prefix, names] of Object.entries(grounds)) {
      for (const tone of ["accent-text", "accent2-text", "muted-text"]) {
        for (const ground of names) {
          // 4.5 is the contrast that WCAG AA asks for text of normal size.
          const contrast = contrastRatio(colors[prefix + tone] ?? "", colors[ground] ?? "");
          expect(contrast, `${prefix}${tone} on ${ground}`).toBeGreaterThanOrEqual(4.5);
        }
      }
    }
  });

  it("darkens a colour only as much as necessary", () => {
    expect(pageColors("sand-oxblood")["accent-text"]).toBe("#a41e22");
    expect(["#fff", "#000000", "#2E5BFF"].map(contrastInk)).toEqual(["#111111", "#ffffff", "#ffffff"]);
  });

  it("requests its typefaces in the form that their service expects", () => {
    // The service wants the axes in alphabetical order and their values in ascending order.
    expect(typefaceStylesheet("warm-serif")).toBe(
      "https://fonts.googleapis.com/css2?family=Fraunces:opsz,wght@9..144,500;9..144,700&family=Sora:wght@400;600&family=IBM+Plex+Mono:wght@500&display=swap",
    );
  });
});
