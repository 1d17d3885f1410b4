export interface Channels {
  r: number;
  g: number;
  b: number;
}

/** The contrast that WCAG requires for text. */
export const MIN_TEXT_CONTRAST = 4.5;

const CONTRAST_STEP = 0.08;
const MAX_CONTRAST_STEPS = 24;

/** Accepts three or six hexadecimal digits, with or without "#". Anything else becomes black. */
export function parseHexColor(text: string): Channels {
  const digits = text.trim().replace(/^#/, "");
  const full = digits.length === 3 ? digits.replace(/./g, "$&$&") : digits;
  if (!/^[0-9a-f]{6}$/i.test(full)) return { r: 0, g: 0, b: 0 };
  const value = Number.parseInt(full, 16);
  return { r: value >> 16, g: (value >> 8) & 255, b: value & 255 };
}

export function toHexColor({ r, g, b }: Channels): string {
  const digits = [r, g, b].map((channel) =>
    Math.min(255, Math.max(0, Math.round(channel)))
      .toString(16)
      .padStart(2, "0"),
  );
  return `#${digits.join("")}`;
}

export function mixColors(first: string, second: string, fraction: number): string {
  const from = parseHexColor(first);
  const to = parseHexColor(second);
  const mix = (one: number, other: number) => one + (other - one) * fraction;
  return toHexColor({ r: mix(from.r, to.r), g: mix(from.g, to.g), b: mix(from.b, to.b) });
}

export function lighten(color: string, fraction: number): string {
  return mixColors(color, "#ffffff", fraction);
}

export function rgbaOf(color: string, alpha: number): string {
  const { r, g, b } = parseHexColor(color);
  return `rgba(${r}, ${g}, ${b}, ${alpha})`;
}

/** Returns how bright a colour is, as defined in WCAG 2.0: 0 for black, 1 for white. */
export function relativeLuminance(color: string): number {
  const { r, g, b } = parseHexColor(color);
  const linear = (channel: number) => {
    const value = channel / 255;
    return value <= 0.03928 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
  };
  return 0.2126 * linear(r) + 0.7152 * linear(g) + 0.0722 * linear(b);
}

export function contrastRatio(first: string, second: string): number {
  const one = relativeLuminance(first);
  const other = relativeLuminance(second);
  return (Math.max(one, other) + 0.05) / (Math.min(one, other) + 0.05);
}

/** Returns the text colour that is easier to read on a background. */
export function readableTextOn(background: string, light = "#ffffff", dark = "#0b0b0b"): string {
  return contrastRatio(light, background) >= contrastRatio(dark, background) ? light : dark;
}

/** Moves a colour towards white or black until its contrast is at least `floor`. Gives up after 24 steps. */
export function ensureContrast(color: string, background: string, floor = 3.2): string {
  const isWhiteClearer = contrastRatio("#ffffff", background) > contrastRatio("#000000", background);
  const end = isWhiteClearer ? "#ffffff" : "#000000";
  let result = color;
  for (let step = 0; step < MAX_CONTRAST_STEPS && contrastRatio(result, background) < floor; step += 1) {
    result = mixColors(result, end, CONTRAST_STEP);
  }
  return result;
}
