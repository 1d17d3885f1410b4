/*
 * Tests the plain functions behind the design dialogs, without rendering anything. The first tests
 * follow a new design from the client's profile, through the check for missing texts, to the
 * request and back into the form. The others cover the addresses and page choice of a design's
 * preview, and the labels and completeness check of the cartridge form.
 */
import { describe, expect, it } from "vitest";
import { previewAddress, reviewLinkOf, shownPage } from "../../shell/publish/design-preview.js";
import {
  designOfProfile,
  designOfRequest,
  EMPTY_DESIGN,
  missingText,
  type NewDesign,
  requestOf,
  takenExample,
} from "./new-design.js";
import { canGenerate, inputLabel } from "./studio-form.js";

/**
 * Starts from the empty design, so each test names only the fields it is about.
 */
const design = (changes: Partial<NewDesign>): NewDesign => ({ ...EMPTY_DESIGN, ...changes });
/**
 * The extension is in capitals on purpose: this file must still count as a brief that says what to
 * build, while the picture below must not.
 */
const brief = { uploadId: "u1", filename: "answers.YAML" };
const picture = { uploadId: "u2", filename: "logo.png" };

it("fills in the client's brand profile, without repeating its future plans", () => {
  const profile = {
    ...{ name: "Joe's", description: "Coffee", vision: "Calm", future: "Ten shops" },
    competitors: ["https://a.test", "https://b.test"],
  };
  expect(designOfProfile(profile)).toMatchObject({
    ...{ projectName: "Joe's", brandDescription: "Coffee", brandVision: "Calm\n\nTen shops" },
    competitors: "https://a.test\nhttps://b.test",
  });
  // The vision already contains the future plans here, so they must not be added a second time.
  const described = { ...profile, vision: "Soon: Ten shops" };
  expect(designOfProfile(described).brandVision).toBe("Soon: Ten shops");
  const empty = { name: null, description: null, vision: null, future: null, competitors: [] };
  expect(designOfProfile(empty)).toEqual(EMPTY_DESIGN);
});

it.each<[string, Partial<NewDesign>, boolean]>([
  ["without a name", { brandDescription: "Coffee" }, false],
  ["without a word of the brand", { projectName: "Bar" }, false],
  ["with a description", { projectName: "Bar", brandDescription: "Coffee" }, true],
  ["with files that say what to build", { projectName: "Bar", ...takenExample(brief) }, true],
  ["with files that only show the brand", { projectName: "Bar", ...takenExample(picture) }, false],
])("checks whether a design can start %s: %#", (_, changes, isEnough) => {
  // `missingText` returns null if nothing is missing, and otherwise something to tell the user.
  expect(missingText(design(changes)) === null).toBe(isEnough);
});

it("sends what was typed, without spaces around it", () => {
  const typed = design({
    ...{ projectName: " Bar ", competitors: " a.test \n\n b.test", clientSlug: "joe", exampleMode: "source" },
  });
  // The blank line between the competitors disappears. `exampleMode` was set to "source" but isn't
  // expected in the request, because no example was uploaded for it to apply to.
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
  const whole = { ...typed, ...takenExample(picture) };
  expect(requestOf(whole)).toMatchObject({ exampleUploadId: "u2", exampleMode: "source" });
  // Another try starts with the same content.
  const again = { ...EMPTY_DESIGN, ...designOfRequest(requestOf(whole)) };
  // The round trip gives back the same design except for the trimming: " Bar " returns as "Bar",
  // and the competitors as one address per line without the blank line.
  expect(again).toEqual({ ...whole, projectName: "Bar", competitors: "a.test\nb.test" });
});

describe("the preview of a design", () => {
  const pages = [
    { file: "index.html", name: "Home" },
    { file: "a b.html", name: "A B" },
  ];

  it.each([
    ["a b.html", "a b.html"],
    ["gone.html", "index.html"],
  ])("shows, for the choice %j, the page %j", (chosen, shown) => {
    // A chosen page that no longer exists falls back to the first page of the list.
    expect(shownPage(pages, chosen)).toBe(shown);
  });

  it("has the address of the card's page", () => {
    // The slash at the end of the folder isn't doubled, and the space in the file name is encoded
    // as %20.
    expect(previewAddress("a1", "bar/", "a b.html")).toBe("/dna-preview/a1/bar/a%20b.html");
  });

  it("has a review link if its address, client and version are known", () => {
    const card = { previewClientSlug: "joe", previewVersion: 2 };
    // Spaces around the configured address and slashes at its end are removed before the client
    // and version are added.
    expect(reviewLinkOf(" https://r.test// ", card)).toBe("https://r.test/joe/v2");
    expect(reviewLinkOf(undefined, card)).toBeNull();
    expect(reviewLinkOf("https://r.test", { previewClientSlug: "joe" })).toBeNull();
  });
});

describe("the form of a cartridge", () => {
  it.each([
    ["aspectRatio", "Aspect Ratio"],
    ["start__frame-url", "Start frame url"],
  ])("labels %s as %s", (name, label) => {
    expect(inputLabel(name)).toBe(label);
  });

  it("is complete once all required inputs are filled in", () => {
    // The second input shares its name with a method that plain objects inherit. It is optional
    // and never filled in here, so it must not keep the form from being complete.
    const inputs = [{ name: "prompt", required: true }, { name: "toString" }];
    const cartridge = { id: "image", label: "Image", inputs, cost: null };
    // A prompt of only spaces counts as empty. Without a cartridge, nothing can be generated
    // whatever the values are.
    expect(canGenerate(cartridge, { prompt: " " })).toBe(false);
    expect(canGenerate(cartridge, { prompt: "Bread" })).toBe(true);
    expect(canGenerate(undefined, { prompt: "Bread" })).toBe(false);
  });
});
