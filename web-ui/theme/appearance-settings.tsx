/*
 * Draws the controls for the theme, the colour-vision filter, the contrast and the interface
 * scale. The component keeps no state of its own: it reads the appearance from the store, and each
 * palette swatch, select or switch passes just its own field to `setAppearance`. The store merges
 * that field into the record and notifies its listeners, which renders the controls again with the
 * new values.
 */
import type { ReactNode } from "react";
import { Field } from "../kit/field.js";
import { Select } from "../kit/select.js";
import { Switch } from "../kit/switch.js";
import { type CvdMode, cvdModes, type UiScale, uiScales } from "./appearance.js";
import { setAppearance, useAppearance } from "./appearance-store.js";
import { paletteGroups } from "./palettes.js";
import { SystemThemeSwatch, ThemeSwatch } from "./theme-swatch.js";

/**
 * The `Record` type makes the compiler demand a label for each mode. The order of the options
 * comes from `cvdModes`, not from here.
 */
const cvdLabels: Record<CvdMode, string> = {
  none: "None",
  protanopia: "Protanopia (red–green, red-weak)",
  deuteranopia: "Deuteranopia (red–green, green-weak)",
  tritanopia: "Tritanopia (blue–yellow)",
  achromatopsia: "Achromatopsia (monochromacy)",
};

/**
 * As with the modes, a new scale doesn't compile without a label here, and `uiScales` sets the
 * order.
 */
const scaleLabels: Record<UiScale, string> = {
  sm: "Small",
  md: "Medium (default)",
  lg: "Large",
  xl: "Extra large",
};

/** The appearance settings of this machine. Each change is applied and saved at once. */
export function AppearanceSettings() {
  // The hook subscribes to the store, so a change made in another window also moves the selection
  // here. `themeId` is the stored choice, not the palette in use: with "system", only the "Follow
  // OS" swatch is active, and the palette that the system's mode leads to isn't marked.
  const { themeId, cvdMode, highContrast, uiScale } = useAppearance();
  // A select reports its value as a plain string. Looking it up in `cvdModes` or `uiScales` gives
  // it the narrow type that `setAppearance` takes, without a cast.
  return (
    <div className="flex flex-col gap-5">
      <SwatchGroup caption="Follow OS">
        <SystemThemeSwatch active={themeId === "system"} />
      </SwatchGroup>
      {paletteGroups().map(({ group, palettes }) => (
        <SwatchGroup key={group} caption={group}>
          {palettes.map((palette) => (
            <ThemeSwatch
              key={palette.id}
              palette={palette}
              active={themeId === palette.id}
              onClick={() => setAppearance({ themeId: palette.id })}
            />
          ))}
        </SwatchGroup>
      ))}
      <Field
        label="Colour-blind mode"
        hint="Applies a colour-vision filter for users with colour-vision deficiency."
      >
        <Select
          value={cvdMode}
          onChange={({ target }) =>
            setAppearance({ cvdMode: cvdModes.find((mode) => mode === target.value) })
          }
        >
          {cvdModes.map((mode) => (
            <option key={mode} value={mode}>
              {cvdLabels[mode]}
            </option>
          ))}
        </Select>
      </Field>
      <Switch
        checked={highContrast}
        onChange={(isOn) => setAppearance({ highContrast: isOn })}
        label="High contrast"
        hint="Boosts border and text contrast for improved legibility."
      />
      <Field label="Interface scale" hint="Adjusts the root font size across the entire UI.">
        <Select
          value={uiScale}
          onChange={({ target }) =>
            setAppearance({ uiScale: uiScales.find((scale) => scale === target.value) })
          }
        >
          {uiScales.map((scale) => (
            <option key={scale} value={scale}>
              {scaleLabels[scale]}
            </option>
          ))}
        </Select>
      </Field>
    </div>
  );
}

/**
 * The caption serves twice: as the visible heading and, through `aria-label`, as the name that
 * screen readers announce for the group.
 */
function SwatchGroup({ caption, children }: { caption: string; children: ReactNode }) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: the swatches aren't form fields.
    <div role="group" aria-label={caption}>
      <p className="mb-1.5 text-label font-medium text-muted">{caption}</p>
      <div className="flex flex-wrap gap-2">{children}</div>
    </div>
  );
}
