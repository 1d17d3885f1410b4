/*
 * Checks how a brief is sent and restored, which steps hold the user up, and how a client's
 * profile fills gaps. Rows of the table are merged over a minimal brief and its expected result,
 * so that they state only the difference.
 */
import { describe, expect, it } from "vitest";
import { toggled } from "../../kit/toggled.js";
import { briefOf, canLeaveStep, EMPTY_BRIEF, intakeOf, withProfile } from "./plan-brief.js";

/**
 * Just enough to pass all steps. The padding around the texts makes the cases check trimming too.
 */
const least = {
  ...EMPTY_BRIEF,
  texts: { businessName: " Acme ", goals: "Grow\n" },
  channels: ["seo"],
};
const asked = { businessName: "Acme", goals: "Grow", channels: ["seo"] };

describe("a brief", () => {
  it.each([
    ["what was left open", {}, {}],
    ["lists of blank lines", { texts: { ...least.texts, locations: " \n\n", region: " " } }, {}],
    ["packages without a name", { packages: [{ name: " ", price: "$5", summary: "All" }] }, {}],
    [
      "nothing else",
      {
        texts: {
          ...least.texts,
          competitors: "https://a.example \n\nhttps://b.example",
          launchDate: "2026-09-01",
        },
        packages: [{ name: " Growth", price: "$2,500", summary: "" }],
        adFormats: ["radio", "ooh"],
      },
      {
        competitors: ["https://a.example", "https://b.example"],
        launchDate: "2026-09-01",
        packages: [{ name: "Growth", price: "$2,500", summary: "" }],
        adFormats: ["radio", "ooh"],
      },
    ],
  ])("is sent without %s, and can be restored from what was sent", (_, filled, sent) => {
    const intake = intakeOf({ ...least, ...filled });
    // The strict comparison also fails on keys that are present but undefined, so an open field
    // must really be absent.
    expect(intake).toStrictEqual({ ...asked, ...sent });
    // Compares two intakes instead of two briefs, because trimming can't be undone: " Acme " comes
    // back as "Acme".
    expect(intakeOf(briefOf(intake))).toStrictEqual(intake);
  });

  it("can only continue with a name, goals and a channel", () => {
    const steps = Array.from({ length: 10 }, (_, step) => step);
    // Steps without a requirement can be left even with an empty brief.
    expect(steps.filter((step) => !canLeaveStep(EMPTY_BRIEF, step))).toEqual([0, 1, 7]);
    expect(steps.filter((step) => !canLeaveStep(least, step))).toEqual([]);
  });

  it("fills its empty fields from the client's profile", () => {
    const profile = { name: "Acme Inc.", target_audience: "Bakers" };
    expect(withProfile(least, profile).texts).toEqual({ ...least.texts, audience: "Bakers" });
    expect(withProfile(EMPTY_BRIEF, { ...profile, target_audience: null }).texts).toEqual({
      businessName: "Acme Inc.",
    });
  });

  it("moves a channel to the end if it is switched on again", () => {
    expect(toggled(toggled(["paid", "seo"], "paid"), "paid")).toEqual(["seo", "paid"]);
  });
});
