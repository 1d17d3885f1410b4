/*
 * Checks the two readers of the stored appearance against the same kinds of records:
 * `loadAppearance`, and the script that sets the mode and background for the first paint. Both get
 * a fake storage, and the script runs in a separate context with a fake page. Both must accept
 * current records, older ones and damaged ones.
 */
import { runInNewContext } from "node:vm";
import { describe, expect, it } from "vitest";
import { defaultAppearance, loadAppearance } from "./appearance.js";
import { firstPaintScript } from "./first-paint.js";
import { paletteById } from "./palettes.js";

/**
 * Returns null for a missing key, as the browser's storage does.
 */
const storageOf = (items: Record<string, string>) => ({ getItem: (key: string) => items[key] ?? null });

describe("loadAppearance", () => {
  // Each row holds a title, the stored items and the fields that differ from the defaults. An
  // empty last object thus expects the plain defaults. In the "null" row, an old light theme is
  // stored as well and must not be used, because the newer key exists. In the row with values
  // outside their lists, the 1 is read as true, the unknown words give way to the defaults, and
  // the extra field is dropped.
  it.each<[string, Record<string, string>, object]>([
    ["nothing stored", {}, {}],
    ["an old light theme", { "voxbury-theme": "light" }, { themeId: "iris-light" }],
    ["an old system theme", { "voxbury-theme": "system" }, { themeId: "system" }],
    ["any other old word", { "voxbury-theme": "dim" }, { themeId: "iris-dark" }],
    ["text that is no JSON", { "voxbury-appearance": "{" }, {}],
    ["null", { "voxbury-appearance": "null", "voxbury-theme": "light" }, {}],
    [
      "values outside their lists",
      { "voxbury-appearance": '{"themeId":"gone","cvdMode":"x","highContrast":1,"uiScale":"xxl","more":1}' },
      { highContrast: true },
    ],
    [
      "a whole record",
      {
        "voxbury-appearance":
          '{"themeId":"nord-light","cvdMode":"tritanopia","highContrast":false,"uiScale":"xl"}',
      },
      { themeId: "nord-light", cvdMode: "tritanopia", uiScale: "xl" },
    ],
  ])("reads %s", (_, items, expected) => {
    expect(loadAppearance(storageOf(items))).toEqual({ ...defaultAppearance, ...expected });
  });

  it("returns the defaults if the storage can't be read", () => {
    // Stands for a browser that denies access to the storage. The error must not reach the caller.
    const refusing = {
      getItem: () => {
        throw new Error("denied");
      },
    };
    expect(loadAppearance(refusing)).toEqual(defaultAppearance);
  });
});

describe("firstPaintScript", () => {
  /** Runs the script and returns what it set on the root element. */
  function paint(items: Record<string, string>, isSystemDark: boolean) {
    // The root starts out dark, so a light palette passes only if the script also removes that
    // class.
    const classes = new Set(["dark"]);
    const style = { backgroundColor: "", colorScheme: "" };
    // The script sees only the language's built-ins and the objects given here, so it can't lean
    // on anything from the test's own modules.
    runInNewContext(firstPaintScript(), {
      localStorage: storageOf(items),
      // Gives the same answer to whatever query the script asks.
      matchMedia: () => ({ matches: isSystemDark }),
      document: {
        documentElement: {
          style,
          classList: {
            add: (name: string) => classes.add(name),
            remove: (...names: string[]) => names.forEach((name) => void classes.delete(name)),
          },
        },
      },
    });
    return { classes: [...classes], ...style };
  }

  // The last column is the id of the palette expected on the page. The boolean says whether the
  // system is dark, and the rows with a fixed palette set it to the opposite mode to show that it
  // has no effect. The id "toString" is a property that plain objects inherit, so a careless
  // lookup would find a function instead of no palette.
  it.each<[string, Record<string, string>, boolean, string]>([
    ["the default", {}, false, "iris-dark"],
    ["a light palette", { "voxbury-appearance": '{"themeId":"solarized-light"}' }, true, "solarized-light"],
    ["the system's choice", { "voxbury-appearance": '{"themeId":"system"}' }, false, "iris-light"],
    ["the system's dark choice", { "voxbury-theme": "system" }, true, "iris-dark"],
    ["an old record", { "voxbury-theme": "light" }, true, "iris-light"],
    ["a damaged record", { "voxbury-appearance": "null" }, false, "iris-dark"],
    ["a palette that is gone", { "voxbury-appearance": '{"themeId":"toString"}' }, false, "iris-dark"],
  ])("sets the mode and background for %s", (_, items, isSystemDark, id) => {
    // The expected values come from the palette itself, so a change to its colours doesn't break
    // the test.
    const { mode, colors } = paletteById(id);
    expect(paint(items, isSystemDark)).toEqual({
      classes: [mode],
      colorScheme: mode,
      backgroundColor: colors.bgPrimary,
    });
  });
});
