import { escapeHtml } from "../../../common/escape-html.js";

/** HTML that is safe to show. Texts from a plan must only get into it through `html`, which escapes them. */
export class Markup {
  constructor(readonly text: string) {}
}

/** The values that a template accepts. `false`, `null` and `undefined` render nothing. */
export type Content = string | number | Markup | readonly Content[] | false | null | undefined;

/** Creates HTML from a template. Escapes all values except `Markup`. */
export function html(parts: TemplateStringsArray, ...values: readonly Content[]): Markup {
  return new Markup(parts.map((part, index) => part + rendered(values[index])).join(""));
}

function rendered(content: Content): string {
  if (content instanceof Markup) return content.text;
  if (typeof content === "string") return escapeHtml(content);
  if (typeof content === "number") return String(content);
  return content ? content.map(rendered).join("") : "";
}

/** Inserts a text without escaping it. Only for our own style sheets and scripts. */
export function verbatim(text: string): Markup {
  return new Markup(text);
}

export function joinMarkup(parts: readonly Markup[], separator: string): Markup {
  return new Markup(parts.map(({ text }) => text).join(separator));
}
