import { Children, isValidElement, type ReactNode } from "react";

/** Options are identified by their value, which is unique within one list. */
export interface SelectOption {
  value: string;
  label: string;
  /** Shown under the label, and searched too. */
  secondary?: string;
}

/** The options whose label or secondary text contains the words; all of them for blank words. */
export function filterOptions(options: readonly SelectOption[], query: string): readonly SelectOption[] {
  const words = query.trim().toLowerCase();
  if (!words) return options;
  return options.filter(({ label, secondary = "" }) =>
    [label, secondary].some((text) => text.toLowerCase().includes(words)),
  );
}

/** What the trigger of a multiple choice shows; empty when nothing is chosen. In the order of the options. */
export function summarizeChoice(options: readonly SelectOption[], values: readonly string[]): string {
  const labels = options.filter(({ value }) => values.includes(value)).map(({ label }) => label);
  return labels.length > 2 ? `${labels[0]} +${labels.length - 1} more` : labels.join(", ");
}

/**
 * Reads the children of a native select, so that a long list can be shown with a search. Null when they hold
 * more than plain options: a group, a disabled option, markup.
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

/** The words of an option; null when it holds anything but text. */
export function optionText(content: ReactNode): string | null {
  if (content === undefined || content === null) return "";
  if (typeof content === "string" || typeof content === "number") return String(content);
  if (!Array.isArray(content)) return null;
  const isText = content.every((part) => typeof part === "string" || typeof part === "number");
  return isText ? content.join("") : null;
}
