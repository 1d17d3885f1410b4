import { Children, isValidElement, type ReactNode } from "react";

/** Each value must be unique within its list. */
export interface SelectOption {
  value: string;
  label: string;
  /** Shown below the label. The search includes it. */
  secondary?: string;
}

/** Returns the options whose label or secondary text contains the query. A blank query returns all. */
export function filterOptions(options: readonly SelectOption[], query: string): readonly SelectOption[] {
  const words = query.trim().toLowerCase();
  if (!words) return options;
  return options.filter(({ label, secondary = "" }) =>
    [label, secondary].some((text) => text.toLowerCase().includes(words)),
  );
}

/**
 * Returns the option that Enter selects: the only one that is left, or the one whose whole label the user has typed.
 * Undefined if there is none.
 */
export function optionForEnter<Option>(
  shown: readonly Option[],
  labelOf: (option: Option) => string,
  query: string,
): Option | undefined {
  const typed = query.trim().toLowerCase();
  const exact = shown.filter((option) => labelOf(option).toLowerCase() === typed);
  const [only, ...others] = exact.length > 0 ? exact : shown;
  return others.length === 0 ? only : undefined;
}

/** Returns the trigger's text for several selected options, in the order of the list. Empty if none is selected. */
export function summarizeChoice(options: readonly SelectOption[], values: readonly string[]): string {
  const labels = options.filter(({ value }) => values.includes(value)).map(({ label }) => label);
  return labels.length > 2 ? `${labels[0]} +${labels.length - 1} more` : labels.join(", ");
}

/**
 * Reads the options of a native select, so that a long list can be shown with a search. Null if there is anything but
 * plain options, such as a group, a disabled option or markup.
 */
export function collectPlainOptions(children: ReactNode): SelectOption[] | null {
  const options: SelectOption[] = [];
  for (const child of Children.toArray(children)) {
    if (child === "") continue;
    if (!isValidElement<{ value?: unknown; disabled?: boolean; children?: ReactNode }>(child)) return null;
    if (child.type !== "option" || child.props.disabled) return null;
    const value = String(child.props.value ?? "");
    const label = optionText(child.props.children);
    if (label === null) return null;
    options.push({ value, label: label || value });
  }
  return options;
}

/** Returns an option's text. Null if the option contains anything else. */
export function optionText(content: ReactNode): string | null {
  if (content === undefined || content === null) return "";
  if (typeof content === "string" || typeof content === "number") return String(content);
  if (!Array.isArray(content)) return null;
  const isText = content.every((part) => typeof part === "string" || typeof part === "number");
  return isText ? content.join("") : null;
}
