/**
 * Builds the text that `initSiteWorkRepo` writes to CLAUDE.md. The name becomes the top heading
 * and the two addresses fill the list under "Site"; the rest is fixed.
 */
export interface SiteWorkDetails {
  /** The project's name. */
  name: string;
  siteUrl: string;
  loginUrl: string;
}

/** Returns the instructions for an agent that works on a site through its admin pages. */
export function siteWorkInstructions({ name, siteUrl, loginUrl }: SiteWorkDetails): string {
  // The text starts right after the backtick and its lines aren't indented, because line breaks
  // and spaces inside the template would end up in the file.
  return `# ${name}

This folder is the workspace for a site that Kelvaro did not build. The work is done through the site's admin in the browser. This folder has no site code.

## Site

- Site: ${siteUrl}
- Login page: ${loginUrl}

## Signing in

1. At the start of every session, before any change, open the login page in the browser (chrome-devtools).
2. Tell the person to sign in in that browser window. Then wait for the person to confirm.
3. Make sure that the admin is signed in. If it is not, ask the person again.
4. Never ask for, type or store a password or a sign-in code.
5. If the site signs the person out during the work, stop and ask the person to sign in again.

## Changes

- Make changes only through the site's admin in the browser.
- After each change, open the live page and check the change.
- Record what you changed, and on which page, in the task notes.
`;
}
