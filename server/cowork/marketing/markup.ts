import { escapeHtml } from "../../../common/escape-html.js";

/** HTML as it is sent. Only `html` makes it, so that no text from a plan gets into a page unescaped. */
export class Markup {
  constructor(readonly text: string) {}
}

/** What may stand in a template. Nothing is shown for `false`, `null` and `undefined`. */
export type Content = string | number | Markup | readonly Content[] | false | null | undefined;

/** A template whose own text is HTML and whose values are texts: they are escaped, whatever they hold. */
export function html(parts: TemplateStringsArray, ...values: readonly Content[]): Markup {
  return new Markup(parts.map((part, index) => part + rendered(values[index])).join(""));
}

function rendered(content: Content): string {
  if (content instanceof Markup) return content.text;
  if (typeof content === "string") return escapeHtml(content);
  if (typeof content === "number") return String(content);
  return content ? content.map(rendered).join("") : "";
}

/** A part of a page that we wrote ourselves: a style sheet or a script. */
export function verbatim(text: string): Markup {
  return new Markup(text);
}

export function joined(parts: readonly Markup[], separator: string): Markup {
  return new Markup(parts.map(({ text }) => text).join(separator));
}
