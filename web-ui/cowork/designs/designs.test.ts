import { describe, expect, it } from "vitest";
import { previewAddress, reviewLinkOf, shownPage } from "./design-preview.js";
import {
  EMPTY_DESIGN,
  isComplete,
  type NewDesign,
  requestOf,
  withBetterTexts,
  withExample,
  withProfile,
} from "./new-design.js";
import { canGenerate, inputLabel } from "./studio-form.js";

const design = (changes: Partial<NewDesign>): NewDesign => ({ ...EMPTY_DESIGN, ...changes });
const brief = { uploadId: "u1", filename: "answers.YAML" };
const picture = { uploadId: "u2", filename: "logo.png" };

describe("a client's brand profile", () => {
  const profile = {
    ...{ name: "Joe's", description: "Coffee", vision: "Calm", future: "Ten shops" },
    competitors: ["https://a.test", "https://b.test"],
  };

  it("fills in what is open", () => {
    expect(withProfile(design({ projectName: " " }), profile)).toMatchObject({
      ...{ projectName: "Joe's", brandDescription: "Coffee", brandVision: "Calm\n\nTen shops" },
      competitors: "https://a.test\nhttps://b.test",
    });
  });

  it("changes nothing that was typed, and tells the future once", () => {
    const typed = design({
      ...{ projectName: "Bar", brandDescription: "Wine", brandVision: "Soon: Ten shops", competitors: "c" },
    });
    expect(withProfile(typed, profile)).toEqual(typed);
    const empty = { name: null, description: null, vision: null, future: null, competitors: [] };
    expect(withProfile(EMPTY_DESIGN, empty)).toEqual(EMPTY_DESIGN);
  });
});

it.each<[string, Partial<NewDesign>, boolean]>([
  ["without a name", { brandDescription: "Coffee" }, false],
  ["without a word of the brand", { projectName: "Bar" }, false],
  ["with a description", { projectName: "Bar", brandDescription: "Coffee" }, true],
  ["with files that say what to build", withExample(design({ projectName: "Bar" }), brief), true],
  ["with files that only show the brand", withExample(design({ projectName: "Bar" }), picture), false],
])("can be started %s: %#", (_, changes, isEnough) => {
  expect(isComplete(design(changes))).toBe(isEnough);
});

it("asks the server for what was typed, without blanks around it", () => {
  const typed = design({
    ...{ projectName: " Bar ", competitors: " a.test \n\n b.test", clientSlug: "joe", exampleMode: "source" },
  });
  expect(requestOf(typed)).toEqual({
    ...{
      projectName: "Bar",
      clientSlug: "joe",
      domain: "",
      competitors: ["a.test", "b.test"],
      brandDescription: "",
    },
    ...{ brandVision: "", buildType: "website", paletteIntent: "logo" },
  });
  expect(requestOf(withExample(typed, picture))).toMatchObject({
    exampleUploadId: "u2",
    exampleMode: "source",
  });
});

it("gives the own words back after an agent has changed them", () => {
  const texts = { brandDescription: "Coffee", brandVision: "Calm" };
  const better = { brandDescription: "Slow coffee", brandVision: "A calm room", future: "Ten shops" };
  const changed = withBetterTexts(design(texts), texts, better);
  expect(changed).toMatchObject({ brandVision: "A calm room\n\nTen shops", before: texts });
  const typed = { ...texts, brandVision: "Calm, and typed since" };
  expect(withBetterTexts(design(typed), texts, better)).toMatchObject({
    ...{ brandDescription: "Slow coffee", brandVision: "Calm, and typed since" },
  });
});

describe("the preview of a design", () => {
  const pages = [
    { file: "index.html", name: "Home" },
    { file: "a b.html", name: "A B" },
  ];

  it.each([
    ["a b.html", "a b.html"],
    ["gone.html", "index.html"],
  ])("shows for %j the page %j", (chosen, shown) => {
    expect(shownPage(pages, chosen)).toBe(shown);
  });

  it("leads to the page of the card", () => {
    expect(previewAddress("a1", "bar/", "a b.html")).toBe("/dna-preview/a1/bar/a%20b.html");
  });

  it("has a link for the client once all of it is known", () => {
    const card = { previewClientSlug: "joe", previewVersion: 2 };
    expect(reviewLinkOf(" https://r.test// ", card)).toBe("https://r.test/joe/v2");
    expect(reviewLinkOf(undefined, card)).toBeNull();
    expect(reviewLinkOf("https://r.test", { previewClientSlug: "joe" })).toBeNull();
  });
});

describe("the form of a cartridge", () => {
  it.each([
    ["aspectRatio", "Aspect Ratio"],
    ["start__frame-url", "Start frame url"],
  ])("calls %s %s", (name, label) => {
    expect(inputLabel(name)).toBe(label);
  });

  it("is complete when all that is required is there", () => {
    const inputs = [{ name: "prompt", required: true }, { name: "toString" }];
    const cartridge = { id: "image", label: "Image", inputs, cost: null };
    expect(canGenerate(cartridge, { prompt: " " })).toBe(false);
    expect(canGenerate(cartridge, { prompt: "Bread" })).toBe(true);
    expect(canGenerate(undefined, { prompt: "Bread" })).toBe(false);
  });
});
