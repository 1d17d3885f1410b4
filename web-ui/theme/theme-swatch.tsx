/*
 * Draws the buttons for picking a theme, each with a miniature of the look it selects. Both
 * exported swatches pass coloured spans to one shared button, which adds the frame, the caption
 * and the pressed state. Nothing is remembered here: the caller says which swatch is active. It
 * also decides what a click on a palette does, whereas the system swatch writes to the appearance
 * store itself.
 */
import type { ReactNode } from "react";
import { classNames } from "../kit/class-names.js";
import { setAppearance } from "./appearance-store.js";
import type { AppPalette } from "./palettes.js";

export interface ThemeSwatchProps {
  palette: AppPalette;
  active: boolean;
  onClick: () => void;
}

/** A small preview of a palette, in its own colours. */
export function ThemeSwatch({ palette, active, onClick }: ThemeSwatchProps) {
  // The preview takes its colours from the palette object through inline styles, so it doesn't
  // depend on the theme applied to the page.
  const { label, description, colors } = palette;
  return (
    <SwatchButton label={label} title={`${label} — ${description}`} active={active} onClick={onClick}>
      <span className="relative size-full" style={{ background: colors.bgPrimary }}>
        <span className="absolute inset-x-0 top-0 h-1" style={{ background: colors.accent }} />
        <span className="absolute top-3 right-6 left-2">
          <span className="block h-1 rounded-pill opacity-90" style={{ background: colors.fgPrimary }} />
          <span
            className="mt-1.5 block h-0.5 w-[70%] rounded-pill opacity-55"
            style={{ background: colors.fgSecondary }}
          />
        </span>
        <span className="absolute top-3 right-2 size-2 rounded-pill" style={{ background: colors.accent }} />
      </span>
    </SwatchButton>
  );
}

/**
 * Stores the id "system", not a resolved palette, so `resolveThemeId` can still choose by the
 * system's setting whenever the appearance is applied.
 */
export function SystemThemeSwatch({ active }: { active: boolean }) {
  return (
    <SwatchButton
      label="System"
      title="Follow the operating system light/dark setting"
      active={active}
      onClick={() => setAppearance({ themeId: "system" })}
    >
      <span className="w-1/2" style={{ background: "#f5f7f7" }} />
      <span className="w-1/2" style={{ background: "#1c1f26" }} />
    </SwatchButton>
  );
}

interface SwatchButtonProps {
  label: string;
  title: string;
  active: boolean;
  onClick: () => void;
  /**
   * Laid out in a clipped flex row: one full-size span or two halves fill it. Hidden from screen
   * readers.
   */
  children: ReactNode;
}

/**
 * The explicit button type keeps a click from submitting a surrounding form.
 */
function SwatchButton({ label, title, active, onClick, children }: SwatchButtonProps) {
  return (
    <button
      type="button"
      title={title}
      aria-pressed={active}
      onClick={onClick}
      className={classNames(
        "flex w-32 flex-col items-center gap-1 rounded-control border px-1 pt-2 pb-1 transition-colors",
        active ? "border-accent ring-1 ring-accent" : "border-hairline hover:border-faint",
      )}
    >
      <span
        aria-hidden="true"
        className="flex h-10 w-14 overflow-hidden rounded-[0.25rem] outline outline-hairline"
      >
        {children}
      </span>
      <span className={classNames("max-w-full truncate text-label", active ? "text-ink" : "text-muted")}>
        {label}
      </span>
    </button>
  );
}
