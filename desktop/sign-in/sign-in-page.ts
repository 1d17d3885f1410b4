/*
 * Builds the sign-in page and the sign-up address that it links to. Style and script are fixed
 * strings, so the base address affects just the link. The script talks to the application through
 * the `quellan` object, which the window has to provide with `signIn` and `openSignup`, and shows
 * the state of a sign-in on its one button.
 */
import { escapeHtml } from "../../common/escape-html.js";
import { PRODUCT } from "../../server/cloud/identity/provisioned-credential.js";
import { ownPageHtml } from "../platform/own-page.js";

/** Returns the address where users without an account can create one. */
export function signupUrl(baseUrl: string): string {
  // The leading slash replaces a path in the base address, so a base that ends in `/app` still
  // leads to `/signup`.
  const url = new URL("/signup", baseUrl);
  url.searchParams.set("product", PRODUCT);
  return url.href;
}

/**
 * The empty area around `main` moves the window when dragged. `main` is excluded, because its
 * button and link have to receive clicks. The minimum height of `#error` reserves room, so that a
 * short message doesn't shift the layout.
 */
const STYLE = `
body { display: grid; place-content: center; padding: 2rem; text-align: center; app-region: drag; }
main { max-width: 24rem; display: grid; gap: 0.875rem; justify-items: center; app-region: no-drag; }
h1 { font-size: 1.5rem; }
small { color: var(--quiet); font-size: 0.8125rem; }
button { padding: 0.625rem 1.5rem; margin: 0.5rem 0 0; }
a { color: var(--accent); }
#error { min-height: 3rem; color: light-dark(#b3261e, #ff8a80); }
`;

const OPEN_AGAIN_MS = 5_000;

/**
 * `preventDefault` keeps the window on this page, while the application opens the address. The
 * timer has to be cleared once an answer arrives, or it would overwrite the label afterwards. A
 * rejected call becomes `undefined` and shows "Sign-in failed." After a success the button isn't
 * reset.
 */
const SCRIPT = `
const button = document.querySelector("button");
const label = button.textContent;
const error = document.querySelector("#error");
document.querySelector("a").addEventListener("click", (event) => {
  event.preventDefault();
  quellan.openSignup();
});
button.addEventListener("click", async () => {
  button.disabled = true;
  error.textContent = "";
  button.textContent = "Waiting for your browser...";
  // Let the user open the browser again, because its tab may be closed, or may have opened in another profile.
  const again = setTimeout(() => {
    button.disabled = false;
    button.textContent = "Open the browser again";
    button.focus();
  }, ${OPEN_AGAIN_MS});
  const answer = await quellan.signIn().catch(() => undefined);
  clearTimeout(again);
  if (answer?.ok) return;
  error.textContent = answer?.error || "Sign-in failed.";
  button.disabled = false;
  button.textContent = label;
  button.focus();
});
button.focus();`;

/**
 * Returns the whole page of the sign-in window. The page can only trigger two actions, and can't pass an address or a
 * text to them.
 */
export function signInPageHtml(baseUrl: string): string {
  // The script looks up the first `button`, the first `a` and `#error`, so another button or link
  // placed before these would take over their handlers.
  return ownPageHtml({
    title: "Plenara",
    style: STYLE,
    body: `<main>
<h1>Sign in to Plenara</h1>
<p>Plenara uses your Quellan account.</p>
<button class="first">Sign in with Quellan</button>
<small>This opens your browser. Plenara never sees your password.</small>
<p>No Quellan account? <a href="${escapeHtml(signupUrl(baseUrl))}">Create an account</a></p>
<small>Were you invited? Your account already exists &mdash; check your email for the invitation, then sign in above.</small>
<p id="error" role="alert"></p>
</main>`,
    script: SCRIPT,
  });
}
