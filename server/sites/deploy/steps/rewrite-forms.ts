/*
 * Finds the forms in a page's HTML and points those with a known address to the hosting, each
 * under its own key. `findForms` scans the page once and notes attributes with their positions,
 * `addressOf` decides which of them hold an address to replace, and `rewriteForms` puts the page
 * together from the untouched pieces and the new addresses. Positions count characters of the
 * latin1 string, so text is decoded only for reading, never before measuring.
 */
import { createHash } from "node:crypto";
import type { ScannedForm } from "../../../../common/deploy/forms.js";
import { decodeReferences } from "../../../../common/html/references.js";
import { eachAttribute, NO_MARKUP, scanHtml } from "../../../../common/html/scan-html.js";
import { threadSlices } from "../../../agents/git/thread-time.js";
import { ENDPOINTS } from "../../../lib/endpoints.js";

/** The address at which the hosting handles forms itself. */
const OWN_ENDPOINT = "/_kelvaro/forms";
const RELAY = new RegExp(
  `^https?://(?:www\\.)?${ENDPOINTS.formSubmitHost.replaceAll(".", "\\.")}/(?:ajax/)?([^/?#]+)`,
  "i",
);

interface Found {
  /** The attributes of the opening tag, with their positions in the page. */
  values: Map<string, { value: string; at: number }>;
  /**
   * Null until the form's first button opens, then its text, which may be empty.
   */
  button: string | null;
  submit: string | null;
}

/**
 * Makes the forms of a page send their data to the hosting. Forms of unknown services stay as they are. Input and
 * output have one character per byte, because a page may have any encoding and only the addresses of its forms should
 * change.
 */
export async function rewriteForms(
  page: string,
  bytes: string,
): Promise<{ html: string; forms: ScannedForm[] }> {
  const forms: ScannedForm[] = [];
  const pieces: string[] = [];
  // The end of what `pieces` already covers. It only grows, because forms come in page order and
  // `addressOf` sorts the endpoints of each.
  let copied = 0;
  const slice = threadSlices();
  for (const [index, form] of (await findForms(bytes)).entries()) {
    if (slice.isOver()) await slice.next();
    const { service, recipient, endpoints } = addressOf(form);
    // The key depends only on the page's path and the form's place in it, as in `index.html#1`.
    // Staging again gives the same key, but a form inserted earlier on the page shifts the keys of
    // those after it.
    const digest = createHash("sha256")
      .update(`${page}#${index + 1}`)
      .digest("hex");
    const key = service === "unknown" ? null : digest.slice(0, 16);
    const action = key === null ? textOf(form, "action") : `${OWN_ENDPOINT}/${key}`;
    forms.push({ page, label: labelOf(form) || `Form ${index + 1}`, action, service, recipient, key });
    for (const { value, at } of endpoints) {
      pieces.push(bytes.slice(copied, at), action);
      // `value` is the raw text of the attribute, with entities still encoded, so its length is
      // exactly what has to be skipped. Quotes lie outside it and stay.
      copied = at + value.length;
    }
  }
  pieces.push(bytes.slice(copied));
  return { html: pieces.join(""), forms };
}

async function findForms(bytes: string): Promise<Found[]> {
  const slice = threadSlices();
  await slice.next();
  const forms: Found[] = [];
  let form: Found | null = null;
  let isInButton = false;
  for (const piece of scanHtml(bytes, NO_MARKUP)) {
    if (slice.isOver()) await slice.next();
    if (piece.kind === "text" && form && isInButton) form.button = `${form.button}${piece.text}`;
    if (piece.kind !== "tag") continue;
    const { name, isClosing } = piece;
    if (name === "form") {
      // A new opening tag also ends a form that was never closed.
      form = isClosing ? null : { values: valuesOf(piece), button: null, submit: null };
      if (form) forms.push(form);
      isInButton = false;
    } else if (name === "button" && form) {
      // Only the first button gives a label. A later one leaves `isInButton` false, so its text is
      // ignored.
      isInButton = !isClosing && form.button === null;
      if (isInButton) form.button = "";
    } else if (name === "input" && form && form.submit === null) {
      const values = valuesOf(piece);
      if (values.get("type")?.value.toLowerCase() === "submit")
        form.submit = values.get("value")?.value ?? "";
    }
  }
  return forms;
}

function valuesOf(tag: { start: number; name: string; attributes: string }): Found["values"] {
  const values: Found["values"] = new Map();
  // Turns offsets within the attributes into offsets within the page. In `<form action=x>` at
  // position 0, the attributes begin at 5 and the value at 8 within them, which makes 13.
  const from = tag.start + 1 + tag.name.length;
  for (const { name, value, at } of eachAttribute(tag.attributes))
    if (!values.has(name)) values.set(name, { value, at: from + at });
  return values;
}

/** Returns a part of the page as readable text: decodes UTF-8 and HTML entities, and joins white space. */
function readable(bytes: string): string {
  return decodeReferences(Buffer.from(bytes, "latin1").toString("utf8")).replace(/\s+/g, " ").trim();
}

const textOf = ({ values }: Found, name: string) => readable(values.get(name)?.value ?? "");

function labelOf(form: Found): string {
  return (
    textOf(form, "name") || textOf(form, "id") || readable(form.button ?? "") || readable(form.submit ?? "")
  );
}

function addressOf(form: Found): Pick<ScannedForm, "service" | "recipient"> & {
  endpoints: { value: string; at: number }[];
} {
  // `action` comes first, so its recipient is preferred even if `data-endpoint` stands earlier in
  // the tag.
  const candidates = ["action", "data-endpoint"].flatMap((name) => {
    const found = form.values.get(name);
    if (!found?.value) return [];
    const address = textOf(form, name);
    const target = RELAY.exec(address)?.[1];
    const isOwn = address === OWN_ENDPOINT || address === `${OWN_ENDPOINT}/`;
    return target !== undefined || isOwn ? [{ found, target }] : [];
  });
  if (candidates.length === 0) return { service: "unknown", recipient: null, endpoints: [] };
  const targets = candidates.flatMap(({ target }) => (target === undefined ? [] : [decoded(target)]));
  // A relay's target without an @ sign isn't an email address, so the recipient is then null.
  const recipient =
    targets.length > 0 ? targets.find((target) => target.includes("@")) : textOf(form, "data-recipient");
  return {
    service: targets.length > 0 ? "formsubmit" : "kelvaro",
    recipient: recipient || null,
    endpoints: candidates.map(({ found }) => found).sort((one, other) => one.at - other.at),
  };
}

function decoded(target: string): string {
  try {
    return decodeURIComponent(target);
  } catch {
    // A malformed escape such as `%zz` makes `decodeURIComponent` throw; the target is then kept
    // as written.
    return target;
  }
}
