/*
 * Builds the HTML of a message box in two forms: a page for a window of its own, and an overlay on
 * the application's page. Both share `bodyOf` and identify a button by its index in `buttons`. On
 * the page, a press calls the bridge function that `buttonCall` names, so the window must be
 * opened with a bridge called "box" that has one such function per button.
 */
import { escapeHtml } from "../../common/escape-html.js";
import type { Overlay } from "./browser/overlay.js";
import { OVERLAY_STYLE, OWN_LOOK, ownPageHtml } from "./own-page.js";
import type { MessageBox } from "./types.js";

export const BOX_WIDTH = 480;
const LINE_CHARACTERS = 56;
const LINE_HEIGHT = 23;
/** The height of the heading, the buttons and the space around them. */
const FRAME_HEIGHT = 190;
/**
 * Reached from 20 estimated lines on, because 190 + 20 * 23 is 650.
 */
const MOST_HEIGHT = 640;

/** Estimates the height of a message box, because windows don't adapt to their content. */
export function boxHeight({ message, detail = "" }: MessageBox): number {
  // An empty line still takes up one line, and so does a missing detail. A message of 60
  // characters without a detail counts 2 + 1 lines, which gives 190 + 3 * 23 = 259.
  const lines = `${message}\n${detail}`
    .split("\n")
    .map((line) => Math.ceil((line.length || 1) / LINE_CHARACTERS));
  const height = lines.reduce((sum, count) => sum + count, 0) * LINE_HEIGHT;
  return Math.min(MOST_HEIGHT, FRAME_HEIGHT + height);
}

/**
 * The bridge's functions, the `data-call` attributes and the page's Escape key all use this name,
 * so they must change together.
 */
export const buttonCall = (index: number) => `press${index}`;

/** Returns a message that the user only has to read. */
export const okBox = (box: Pick<MessageBox, "kind" | "title" | "message" | "detail">): MessageBox => ({
  ...box,
  buttons: ["OK"],
  defaultButton: 0,
  dismissed: 0,
});

const STYLE = `
main { padding: 1.5rem; display: flex; flex-direction: column; gap: 0.75rem; }
p { color: var(--quiet); white-space: pre-wrap; overflow-wrap: anywhere; }
h1 { overflow-wrap: anywhere; }
/* A message of several sentences is no heading. */
h1:has(+ p:empty) { font-size: 0.9375rem; font-weight: 400; line-height: 1.5; }
footer { margin-top: auto; padding-top: 0.75rem; display: flex; justify-content: flex-end; gap: 0.5rem; }
`;

function bodyOf(box: MessageBox, { title = "", isChosen = false }): string {
  const buttons = box.buttons.map((label, index) => {
    const isDefault = index === box.defaultButton;
    // Only the page sets `autofocus`. In an overlay the default button is merely highlighted.
    const first = isDefault ? ` class="first"${isChosen ? " autofocus" : ""}` : "";
    return `<button${first} data-call="${buttonCall(index)}">${escapeHtml(label)}</button>`;
  });
  const role = box.kind === "question" || box.kind === "info" ? "dialog" : "alertdialog";
  // The paragraph is written even without a detail, and with no space inside, because the style
  // for a lone message depends on `p:empty`.
  return `<main role="${role}" aria-labelledby="message" aria-describedby="detail">
${title}<h1 id="message">${escapeHtml(box.message)}</h1>
<p id="detail">${escapeHtml(box.detail ?? "")}</p>
<footer>${buttons.join("\n")}</footer>
</main>`;
}

/**
 * Dividing by 16 turns the width into 30rem, which equals `BOX_WIDTH` at a root font size of 16
 * pixels.
 */
const OVERLAY_POSITION = `
main { left: 50%; top: 30%; translate: -50% -30%; width: ${BOX_WIDTH / 16}rem; }
.title { font-size: 0.8125rem; }
`;

/**
 * Returns the overlay for a question that appears by itself. No button has the focus, because the user may be typing.
 */
export const messageOverlay = (box: MessageBox): Overlay => ({
  html: bodyOf(box, { title: `<p class="title">${escapeHtml(box.title)}</p>` }),
  style: `${OWN_LOOK}${OVERLAY_STYLE}${STYLE}${OVERLAY_POSITION}`,
  isMenu: false,
});

/**
 * Escape acts like the button at `dismissed`, so that index must belong to a button, otherwise the
 * bridge has no such function. The arrow keys wrap around: with three buttons, right from index 2
 * gives 3 % 3 = 0, and left from index 0 gives -1, which `at` takes as the last one.
 */
export function messageBoxHtml(box: MessageBox): string {
  return ownPageHtml({
    title: box.title,
    style: `${STYLE}main { min-height: 100%; }`,
    body: bodyOf(box, { isChosen: true }),
    script: `
const buttons = [...document.querySelectorAll("button")];
for (const button of buttons) button.addEventListener("click", () => box[button.dataset.call]());
document.querySelector("[autofocus]")?.focus();
addEventListener("keydown", ({ key }) => {
  if (key === "Escape") box.${buttonCall(box.dismissed)}();
  const at = buttons.indexOf(document.activeElement);
  const step = { ArrowRight: 1, ArrowLeft: -1 }[key];
  if (step && at >= 0) buttons.at((at + step) % buttons.length).focus();
});`,
  });
}
